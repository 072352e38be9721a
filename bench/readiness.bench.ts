/*
 * Measures how long the check before a backup takes for 100,000 originals, and whether the
 * application still answers meanwhile. The application is started first, then its database and
 * evidence folder are filled through a second connection. The check runs five times from the page,
 * and each answer is compared with the expected counts before the medians are reported.
 */
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { openQelDb } from '../app/src/db/qel-db.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

declare const qelApi: QelApi;

/** Each case has 40 files, 15 objects with a photo, an attachment and an earlier photo, and 15 people with a photo. */
const CASES = 1000;
/**
 * For each case 40 files, 15 * 3 files of objects and 15 photos of people, which makes 100.
 */
const ORIGINALS = CASES * 100;
const ROUNDS = 5;
/**
 * Rows, log entries and intake records all carry this one value, so they agree with one another
 * wherever they speak of the same file.
 */
const HASH = 'a'.repeat(64);
const AT = '2026-01-02T03:04:05.006Z';

const workspace = newFolder('workspace');
const ends: (() => unknown)[] = [];
const { page } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) }, { workspace });
// Comes after the start, when the application has set up the workspace, and closes its own
// connection before the first check.
fillWorkspace(join(workspace, 'qel-data'));

const rounds: Awaited<ReturnType<typeof checkReadiness>>[] = [];
// The function is sent to the page as source text, so it can use the page's globals but none of
// this module's constants.
for (let round = 0; round < ROUNDS; round++) rounds.push(await page.evaluate(checkReadiness));
// A time means something only if the check saw all originals and was content with them. Otherwise
// it may have stopped early or done other work.
for (const { summary } of rounds) assert.deepEqual([summary.total, summary.blocked], [ORIGINALS, 0]);
const meaning = `ms for ${ORIGINALS} originals`;
report('backup readiness', median(rounds.map(({ ms }) => ms)), 3000, meaning);
report('the longest wait meanwhile', median(rounds.map(({ longestWait }) => longestWait)), 50, 'ms');
for (const end of ends) await end();

/** Runs in the page, and sends small requests all the while. */
async function checkReadiness() {
  const start = performance.now();
  // ms is also the signal for the loop below: it stays 0 until the check has answered.
  let [ms, longestWait] = [0, 0];
  const checking = qelApi.dbBackupReadiness().then(({ summary }) => {
    ms = performance.now() - start;
    return summary;
  });
  while (!ms) {
    const asked = performance.now();
    // The time of this round trip shows how long a small request has to wait while the check is
    // running.
    await qelApi.cancelFileJob('none');
    longestWait = Math.max(longestWait, performance.now() - asked);
    // Leaves a pause between requests, so that they do not become a load of their own.
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return { ms, longestWait, summary: await checking };
}

function fillWorkspace(dataDir: string): void {
  const { db, addLog, runImmediateTransaction } = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
  // Remembers the folders already made, which saves a call to mkdirSync for nearly every file in a
  // case's own folder.
  const folders = new Set<string>();

  function write(...names: string[]): string {
    const path = join(dataDir, 'evidence', ...names);
    if (!folders.has(dirname(path))) mkdirSync(dirname(path), { recursive: true });
    folders.add(dirname(path));
    writeFileSync(path, '');
    return path;
  }
  // The keys of the row serve as column names and as named parameters. The returned row id is used
  // as the id by which later rows and folders refer to this one.
  function insert(table: string, row: object): number {
    const columns = Object.keys(row);
    const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map((name) => `:${name}`)})`;
    return Number(db.prepare(sql).run(row).lastInsertRowid);
  }
  const intakeOf = (sourceKind: string) => ({
    version: 1,
    sha256: HASH,
    sizeBytes: 0,
    startedAt: AT,
    completedAt: AT,
    operationId: 'bench',
    sourceKind,
  });

  function addFile(case_id: number, caseNo: string, name: string): void {
    const path = write(caseNo, name);
    insert('evidence', {
      case_id,
      item_type: 'file',
      original_name: name,
      stored_name: name,
      path,
      sha256_hash: HASH,
    });
  }
  function addObject(case_id: number): void {
    // The row goes in first, because its id names the folder of its files and stands in the log
    // entries. The paths are added at the end.
    const evidenceId = insert('evidence', { case_id, item_type: 'physical', original_name: 'Knife' });
    // The names are taken in order, and each gets a file and a log entry. The row has room for one
    // photo, so the path of the earlier one is found in the log alone.
    const [earlier, image_path, attachment_path] = ['earlier.jpg', 'photo.jpg', 'report.pdf'].map((name) => {
      const filePath = write('_physical', `ev-${evidenceId}`, name);
      const [mediaType, noun] = name.endsWith('pdf') ? ['attachment', 'file'] : ['photo', 'photo'];
      const verifiedIntake = intakeOf('selected_source_file');
      const meta = { evidenceId, mediaType, filePath, sha256: HASH, sizeBytes: 0, verifiedIntake };
      const message = `Physical evidence ${noun} attached: Knife`;
      addLog({ level: 'Audit', category: 'Custody', caseId: case_id, message, meta });
      return filePath;
    });
    assert(earlier);
    db.prepare(
      'UPDATE evidence SET image_path = ?, attachment_path = ?, attachment_hash = ? WHERE id = ?',
    ).run(image_path, attachment_path, HASH, evidenceId);
  }
  function addPerson(case_id: number, caseNo: string): void {
    // As with objects, the key must exist before the path can contain it.
    const entityKey = insert('case_people', { case_id, first_name: 'Ana', photo_original_hash: HASH });
    const originalPath = write(caseNo, '_entity-photos', 'person', String(entityKey), 'face.jpg');
    db.prepare('UPDATE case_people SET photo_original_path = ? WHERE id = ?').run(originalPath, entityKey);
    const entityType = 'person';
    const verifiedIntake = intakeOf('received_upload_bytes');
    const current = {
      originalPath,
      originalHash: HASH,
      originalSize: 0,
      baselineOrigin: 'verified_intake',
      verifiedIntake,
    };
    const identity = { caseId: case_id, entityType, entityKey };
    // No photo came before this one, so the revision has no previous state.
    const entityPhotoRevision = { version: 1, recordedAt: AT, identity, current, previous: null };
    const meta = { entityType, entityKey, sha256: HASH, entityPhotoRevision };
    addLog({ level: 'Audit', category: 'Case', caseId: case_id, message: 'Person photo updated', meta });
  }

  // One transaction for 1,000 cases, 55,000 evidence rows, 15,000 people and 60,000 log entries,
  // instead of a commit for each. The files on disk are written along the way and are not part of
  // it.
  runImmediateTransaction(() => {
    for (let number = 1; number <= CASES; number++) {
      const caseNo = `CASE-${number}`;
      const caseId = insert('cases', { case_no: caseNo, status: 'Active' });
      for (let count = 0; count < 40; count++) addFile(caseId, caseNo, `camera-${count}.mp4`);
      for (let count = 0; count < 15; count++) addObject(caseId);
      for (let count = 0; count < 15; count++) addPerson(caseId, caseNo);
    }
  });
  db.close();
}
