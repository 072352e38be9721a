import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { normalizeCaseNumberingSettings } from '../app/src/shared/settings/case-numbering.ts';
import { median, report, timed } from './measure.ts';

const CASES = 10_000;
const AUDIT_ROWS = 1_000_000;
/** One case has far more rows than the others. */
const BUSY_CASE = 5_000;
const BUSY_ROWS = 100_000;
const ROUNDS = 25;
/** Every nth case is closed and has a vehicle photo. */
const ENDED = 20;

const dbPath = join(mkdtempSync(join(tmpdir(), 'cases-')), 'qel.sqlite');
fillWorkspace();
const cases = openQelDb({ dbPath });

/** The median of many runs, with the database's pages cached. */
async function measureRequest(name: string, limit: number, request: () => unknown): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) times.push(await timed(request));
  report(name, median(times), limit, `ms with ${CASES} cases and ${AUDIT_ROWS} audit rows`);
}

await measureRequest('listing the cases', 50, () => cases.listCases());
await measureRequest('opening a case', 30, () =>
  cases.getCaseBundle(BUSY_CASE, { includeEntityPhotos: false }),
);
await measureRequest('creating a case', 5, () => {
  const numbering = normalizeCaseNumberingSettings(cases.getSetting('case_numbering'));
  cases.createCase({ caseNo: cases.generateCaseNumber(numbering), title: 'Burglary', investigator: 'Ana' });
});
let purged = 0;
await measureRequest('purging a case', 500, () => {
  purged += ENDED;
  cases.db.prepare("UPDATE cases SET status = 'Archived', archived = 1 WHERE id = ?").run(purged);
  cases.purgeCase(purged, 'Ana');
});
cases.db.close();

function fillWorkspace(): void {
  const { db } = openQelDb({ dbPath });
  db.exec('BEGIN');
  const year = new Date().getFullYear();
  const addCase = db.prepare(`
    INSERT INTO cases (case_no, title, description, type, priority, status, investigator, opened_at, updated_at)
    VALUES (?, 'Burglary at the harbour', 'Two men seen near the east gate', 'Fraud', 'MED', 'Active', 'Ana', ?, ?)`);
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  for (let id = 1; id <= CASES; id++) {
    const time = daysAgo(((id * 7919) % CASES) / 10);
    addCase.run(`CASE-${year}-${String(id).padStart(4, '0')}`, time, time);
  }
  db.exec(`
    INSERT INTO case_map_workspaces SELECT 'map-' || id, id, 'Map', 1, 'Ana', '', '' FROM cases;
    INSERT INTO evidence (case_id, item_type, original_name) SELECT id, 'file', 'camera.mp4' FROM cases;
    INSERT INTO evidence (case_id, item_type, original_name) SELECT id, 'physical', 'Knife' FROM cases WHERE id % 5 = 0;
    INSERT INTO evidence_custody_events (evidence_id, event_type, actor, resulting_state, created_at)
      SELECT id, 'received', 'Ana', 'in_custody', '2026-01-01' FROM evidence WHERE item_type = 'physical';
    INSERT INTO tasks (case_id, title) SELECT id, 'Call the witness' FROM cases;
    INSERT INTO findings (case_id, title) SELECT id, 'The lock was open' FROM cases;
    INSERT INTO tags (id, name, normalized_name) VALUES (1, 'Night', 'night');
    INSERT INTO case_tags (case_id, tag_id) SELECT id, 1 FROM cases;
    INSERT INTO case_people (case_id, phone) SELECT id, '+45 55 ' || id FROM cases;
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id)
      SELECT id, id, 'person', id, 'phone', '4555' || id FROM cases WHERE id <= 2000;
    UPDATE cases SET status = 'Closed', closed_at = updated_at,
      vehicles_json = json_array(json_object('plate', 'AB 1', 'photo', hex(zeroblob(100000)))) WHERE id % ${ENDED} = 0;`);
  const log = db.prepare(`
    INSERT INTO logs (ts, level, category, case_id, actor, message, meta_json)
    VALUES (?, 'Audit', 'Evidence', ?, 'Ana', 'Evidence updated', '{"fields":["note"]}')`);
  for (let row = 0; row < AUDIT_ROWS; row++) {
    log.run(daysAgo((AUDIT_ROWS - row) / 1000), row < BUSY_ROWS ? BUSY_CASE : (row % CASES) + 1);
  }
  db.exec('COMMIT');
  db.close();
}
