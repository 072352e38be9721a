/*
 * Tests the recording of first-observed baselines through the readiness handlers, on a workspace
 * with files and a database. `openWorkspace` prepares originals without hashes and returns
 * `record` and `readiness`, which call those handlers directly. The tests send the request
 * constants below, changed where a case needs it, and then look at the refusal code, the audit
 * row, the readiness summary or the report's inventory. Each test opens a workspace of its own, so
 * a baseline recorded in one can't refuse a request in another.
 */
import assert from 'node:assert/strict';
import { appendFileSync, linkSync, rmSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { FirstObservedRequest, FirstObservedResult } from '../../shared/backup/readiness.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { buildReportOriginalInventory } from '../outputs/originals/report-original-inventory.ts';
import { hashOf, openOriginalsWorkspace } from '../outputs/originals/test-originals.ts';
import { registerBackupReadinessHandlers } from './readiness-handlers.ts';

const PERSON = { kind: 'entity_photo', entityType: 'person', entityKey: 1 };
const PHOTO = { kind: 'custody_photo', evidenceId: 1 };
const ATTACHMENT = { kind: 'custody_attachment', evidenceId: 1 };
/**
 * The name differs in letter case from the file `old.jpg` that `openWorkspace` writes, so
 * recording it shows that retained names match in any case.
 */
const EARLIER = { kind: 'custody_retained', evidenceId: 1, mediaRole: 'photo', retainedName: 'OLD.jpg' };

/** Case 1 has a knife with a photo, an attachment and an earlier photo, and a person and a van with photos. None has a hash. */
function openWorkspace(t: TestContext) {
  const workspace = openOriginalsWorkspace(t);
  const { context, call, db, write, insert } = workspace;
  const media = (name: string) => write(`_physical/ev-1/${name}`);
  const paths = { image_path: media('photo.jpg'), attachment_path: media('report.pdf') };
  insert('evidence', { item_type: 'physical', original_name: 'Knife', ...paths });
  // No column of the evidence row names this photo; the custody log entry does, and its null hash
  // leaves the photo without a baseline.
  const earlier = { evidenceId: 1, mediaType: 'photo', filePath: media('old.jpg'), sha256: null };
  const message = 'Physical evidence photo attached: Knife';
  db.addLog({ level: 'Audit', category: 'Custody', caseId: 1, message, meta: earlier });
  insert('case_people', { photo_original_path: write('C-1/_entity-photos/person/1/face.jpg') });
  // Vehicles stand as JSON in the case's row and have a text as their key, while the person is a
  // table row with the number 1, so both types of key are tried.
  const van = { _qelEntityId: 'van', photoOriginalPath: write('C-1/_entity-photos/vehicle/van/van.jpg') };
  db.db.prepare('UPDATE cases SET vehicles_json = ?').run(JSON.stringify([van]));

  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  // Collects the handlers by channel instead of registering them, so that `ask` can call them
  // directly.
  const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
  registerBackupReadinessHandlers({ ...context, attach } as unknown as IpcHandlerContext);
  const ask = (channel: string, payload: object) => Promise.resolve(handlers[channel]?.(payload, call));
  return {
    ...workspace,
    paths,
    readiness: async () => JSON.parse(JSON.stringify(await ask('db:backupReadiness', {}))),
    // Values are `unknown` so that a test can send wrong types. The request is spread last and may
    // replace the case or the reason, whose outer spaces are there to be trimmed.
    record: (request: Partial<Record<keyof FirstObservedRequest, unknown>>) =>
      ask('integrity:recordFirstObservedBaseline', {
        caseId: 1,
        reason: ' Found in an old cabinet ',
        ...request,
      }) as Promise<FirstObservedResult>,
  };
}

const codeOf = (result: FirstObservedResult) => (result.ok ? 'ok' : result.code);

test('a request is refused for its reason first, then for what it names', async (t) => {
  const { record, insert, write } = openWorkspace(t);
  insert('evidence', { path: write('C-1/a.txt') });
  // The first row breaks both rules, and the code for the reason must win. 2001 characters are one
  // too many. The later rows have a good reason but a wrong kind, type, role, case or name.
  const rows: [Parameters<typeof record>[0], code: string][] = [
    [{ reason: ' \n ', kind: 'x' }, 'reason_required'],
    [{ reason: 'x'.repeat(2001) }, 'reason_required'],
    [{ reason: 'a\u0007b' }, 'reason_required'],
    [{ reason: ['a'] }, 'reason_required'],
    [{}, 'not_eligible'],
    [{ kind: 'evidence_primary', evidenceId: 2 }, 'not_eligible'],
    [{ ...PHOTO, mediaRole: 'attachment' }, 'not_eligible'],
    [{ ...PHOTO, caseId: '1' }, 'not_eligible'],
    [{ ...PHOTO, caseId: 2 }, 'not_eligible'],
    [{ ...PHOTO, evidenceId: -1 }, 'not_eligible'],
    [{ ...EARLIER, mediaRole: null }, 'not_eligible'],
    [{ ...EARLIER, retainedName: '../old.jpg' }, 'not_eligible'],
    [{ ...EARLIER, retainedName: undefined }, 'not_eligible'],
    [{ ...PERSON, entityKey: '1' }, 'not_eligible'],
    [{ ...PERSON, entityType: 'vehicle', entityKey: '-van' }, 'not_eligible'],
  ];
  for (const [request, code] of rows) {
    assert.equal(codeOf(await record(request)), code, JSON.stringify(request).slice(0, 100));
  }
});

test('an observed hash becomes the baseline for readiness and reports, once, and goes with its case', async (t) => {
  const { record, readiness, paths, db, context } = openWorkspace(t);
  const before = await readiness();
  assert.deepEqual([before.summary.total, before.summary.firstObservedEligible], [5, 5]);
  assert.doesNotMatch(JSON.stringify(before), /_physical|phase|code/);

  const van = { ...PERSON, entityType: 'vehicle', entityKey: 'van' };
  const requests = [PHOTO, ATTACHMENT, EARLIER, PERSON, van];
  for (const request of requests) {
    // 1998 letters, a tab and a full stop make 2000 characters, exactly the limit. The tab must
    // survive, because it isn't at an end.
    const reason = `${'x'.repeat(1998)}\t.`;
    const result = await record({ ...request, reason });
    assert.ok(result.ok, codeOf(result));
    const { auditId, sha256, observedAt } = result.observation;
    const row = db.db
      .prepare<[number], { actor: string; meta_json: string }>(
        'SELECT actor, meta_json FROM logs WHERE id = ?',
      )
      .get(auditId);
    const meta = JSON.parse(row?.meta_json ?? '');
    assert.deepEqual(
      [row?.actor, meta.sha256, meta.observedAt, meta.reason, meta.userId],
      ['Ana', sha256, observedAt, reason, 7],
    );
    assert.equal(codeOf(await record(request)), 'baseline_exists');
  }
  const stored = db.db.prepare('SELECT attachment_hash FROM evidence').pluck().get();
  assert.equal(stored, hashOf('_physical/ev-1/report.pdf'));

  const { blockers, summary } = await readiness();
  assert.deepEqual(blockers, []);
  const counts = { total: 5, ready: 5, blocked: 0, firstObservedEligible: 0, firstObservedBaselines: 5 };
  assert.deepEqual(summary, counts);
  const { entries } = await buildReportOriginalInventory({
    db,
    caseId: 1,
    dataRoot: context.dataDir,
    assertOwner() {},
    selection: { evidenceIds: 'all', entities: 'all' },
  });
  assert.deepEqual(
    entries.map(({ baseline }) => `${baseline.status} ${baseline.origin}`),
    entries.map(() => 'valid first_observed'),
  );
  // The comparison above would also hold for an empty list, so the count is pinned too.
  assert.equal(entries.length, 4);

  rmSync(paths.attachment_path);
  // A recorded baseline is judged before the file, so the deleted attachment isn't reported as
  // missing.
  assert.equal(codeOf(await record(ATTACHMENT)), 'baseline_exists');
  db.db.exec("UPDATE cases SET status = 'Archived', archived = 1");
  db.purgeCase(1, 'Ana');
  assert.equal((await readiness()).summary.total, 0);
});

test('nothing is recorded for a file that is lost, linked, moved away or changed meanwhile', async (t) => {
  const { record, paths, db, state, insert, write } = openWorkspace(t);
  const countRows = () => db.db.prepare('SELECT count(*) FROM logs').pluck().get();
  const rows = countRows();

  // Not awaited, so that the file grows while the request is under way and no longer has the stamp
  // taken before hashing.
  const changing = record(PHOTO);
  appendFileSync(paths.image_path, 'more');
  assert.equal(codeOf(await changing), 'changed_during_check');

  const signedOut = record(PHOTO);
  state.isSignedIn = false;
  // A lost session rejects the call; it isn't one of the refusals that come back as a result.
  await assert.rejects(signedOut, /Not authenticated/);
  state.isSignedIn = true;

  // A second hard link is enough for the original to be refused as unreadable. Once its own name
  // is removed it counts as missing, although the link still holds the contents.
  linkSync(paths.image_path, `${paths.image_path}.link`);
  assert.equal(codeOf(await record(PHOTO)), 'file_unreadable');
  rmSync(paths.image_path);
  assert.equal(codeOf(await record(PHOTO)), 'file_missing');
  insert('case_people', { photo_original_path: write('elsewhere/face.jpg') });
  assert.equal(codeOf(await record({ ...PERSON, entityKey: 2 })), 'unmanaged_identity');
  // No attempt above may leave a row in the log, neither a baseline nor a trace of the refusal.
  assert.equal(countRows(), rows);
});

test('of two requests at once, one records', async (t) => {
  const { record } = openWorkspace(t);
  // The two kinds are written by different database methods, so each is raced. Either request may
  // win, hence the sorting.
  for (const request of [ATTACHMENT, PERSON]) {
    const results = await Promise.all([record(request), record(request)]);
    assert.deepEqual(results.map(codeOf).sort(), ['baseline_exists', 'ok']);
  }
});
