/*
 * Fills a log with hand-made audit rows and checks which baseline, refusal or move the history
 * readers and resolvers draw from it. The row builders start from one photo and one move of it,
 * and a case overrides just the members it is about. `openLog` inserts the rows in the order given
 * into a database of its own and returns the readers of both history factories, so the position of
 * a row in a case decides its audit id and which hash counts as the first.
 */
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCustodyBaselineHistories, MAX_HISTORY_BYTES, MAX_HISTORY_ROWS } from './baseline-history.ts';
import { ATTACHED_MESSAGES, FIRST_OBSERVED_MESSAGES, RELOCATION_MESSAGE } from './baseline-records.ts';
import { createCustodyMediaRelocations, resolveCustodyBaseline } from './custody-media-baselines.ts';
import { createCustodyMediaHistories, recordedCustodyMediaHash } from './custody-media-history.ts';

/**
 * Sixty-four hex digits give this the form of a SHA-256; `B` is the hash that disagrees with it.
 */
const A = 'a'.repeat(64);
const B = 'b'.repeat(64);
const TIME = '2026-03-05T10:00:00.000Z';
/**
 * `resolve` makes the path absolute on the platform that runs the test. `NEW` differs from it in
 * the root alone and keeps the folder of item 1, which an owned move needs.
 */
const OLD = resolve('/old/_physical/ev-1/p.jpg');
const NEW = resolve('/new/_physical/ev-1/p.jpg');
/**
 * The attachment hash sits in the row itself, so an attachment can have a baseline while the log
 * is empty.
 */
const ITEM = { id: 1, case_id: 1, sha256_hash: null, attachment_hash: B };
const OTHER = { id: 2, case_id: 1 };
const PHOTO = { evidenceId: 1, mediaType: 'photo', filePath: OLD, sha256: A, sizeBytes: 3 };
/**
 * The audit id is 1 because the attachment that the move starts from is the first row of its case.
 */
const EDGE = {
  version: 1,
  caseId: 1,
  evidenceId: 1,
  role: 'photo',
  attachmentAuditId: 1,
  fromPath: OLD,
  toPath: NEW,
};

/**
 * A string is stored as it stands, which lets a case hold broken JSON, a repeated key or padding
 * that `JSON.stringify` could not produce.
 */
type Row = readonly [message: string, meta: object | string];
const attached = (meta = {}): Row => [`${ATTACHED_MESSAGES.photo} Phone`, { ...PHOTO, ...meta }];
const verified = (sourceKind = 'selected_source_file') =>
  attached({
    verifiedIntake: {
      version: 1,
      sha256: A,
      sizeBytes: 3,
      startedAt: TIME,
      completedAt: TIME,
      operationId: 'op',
      sourceKind,
    },
  });
const observed = (meta = {}): Row => [
  FIRST_OBSERVED_MESSAGES.photo,
  { ...PHOTO, baselineOrigin: 'first_observed', observedAt: TIME, reason: 'Backup', ...meta },
];
const moved = (...edges: object[]): Row => [RELOCATION_MESSAGE, { custodyMediaRelocations: edges }];

function openLog(rows: readonly Row[]) {
  const { db, unit } = openTestDatabase({});
  const insert = db.prepare(`INSERT INTO logs (id, ts, level, category, case_id, actor, message, meta_json)
    VALUES (?, '', 'Audit', ?, 1, 'Ana', ?, ?)`);
  for (const [index, [message, meta]] of rows.entries()) {
    // The category follows from the message: a relocation is a Storage row, which
    // `loadCustodyMediaHistory` does not select.
    const category = message === RELOCATION_MESSAGE ? 'Storage' : 'Custody';
    insert.run(index + 1, category, message, typeof meta === 'string' ? meta : JSON.stringify(meta));
  }
  return { ...createCustodyBaselineHistories(unit), ...createCustodyMediaHistories(unit) };
}
const historyOf = (rows: readonly Row[]) => openLog(rows).readCustodyBaselineHistory(ITEM);

test("a photo's baseline is what the log recorded at exactly its path", () => {
  const unknown = 'recorded_origin_unknown';
  // Each case gives the rows, the path that is checked, and the expected hash, origin and issue.
  // In the third, the log knows the photo at `OLD` but not at `NEW`, so the hash is null and the
  // issue is `unavailable`; the move in the fourth closes that gap.
  for (const [rows, path, expected] of [
    [[verified()], OLD, [A, 'verified_intake', null]],
    [[verified('received_upload_bytes')], OLD, [A, unknown, null]],
    [[verified()], NEW, [null, unknown, 'unavailable']],
    [[verified(), moved(EDGE)], NEW, [A, 'verified_intake', null]],
    [[attached({ sha256: null }), observed()], OLD, [A, 'first_observed', null]],
    [[attached(), observed()], OLD, [A, unknown, null]],
    [[attached({ sha256: B }), observed()], OLD, [B, unknown, 'conflicting']],
    [[], OLD, [null, unknown, null]],
  ] as const) {
    const { hash, origin, issue } = resolveCustodyBaseline(historyOf(rows), ITEM, 'photo', path);
    assert.deepEqual([hash, origin, issue], expected, JSON.stringify(rows));
  }
  // With no record at all, the attachment still resolves to `B` from its row, without an issue.
  const { hash, issue } = resolveCustodyBaseline(historyOf([]), ITEM, 'attachment', NEW);
  assert.deepEqual([hash, issue], [B, null]);
});

test('a malformed row makes unavailable exactly the roles and items that it could be about', () => {
  const both = 'photo,attachment';
  // `own` and `other` are the joined unavailable roles of `ITEM` and `OTHER`, and '' means none. A
  // row whose item can't be told affects both items; one that names item 1 leaves item 2 alone.
  // The last four cases lie on and just past the row and byte limits.
  const cases: [Row[], own: string, other: string][] = [
    [[[ATTACHED_MESSAGES.attachment, '{']], 'attachment', 'attachment'],
    [[[RELOCATION_MESSAGE, '{']], both, both],
    [[attached({ evidenceId: '1' })], 'photo', 'photo'],
    [[attached({ evidenceId: 0 })], 'photo', 'photo'],
    [[attached({ evidenceId: undefined })], 'photo', 'photo'],
    [[attached({ evidenceId: 3, filePath: 7 })], '', ''],
    [[[ATTACHED_MESSAGES.photo, '{"evidenceId":3,"evidenceId":1}']], 'photo', ''],
    [[attached({ mediaType: 'attachment' })], 'photo', ''],
    [[attached({ filePath: 'p.jpg' })], 'photo', ''],
    [[attached({ sha256: 5 })], 'photo', ''],
    [[observed({ reason: ' ' })], 'photo', ''],
    [[observed({ observedAt: '2026-03-05T10:00:00Z' })], 'photo', ''],
    [[attached(), moved(EDGE, EDGE, EDGE)], both, both],
    [[attached(), moved({ ...EDGE, attachmentAuditId: 2 })], both, ''],
    [[attached(), moved({ ...EDGE, caseId: 2 })], both, ''],
    [[attached(), moved({ ...EDGE, extra: 1 })], both, ''],
    [[attached(), moved({ ...EDGE, toPath: resolve('/new/_physical/ev-2/p.jpg') })], both, ''],
    [[attached(), attached({ sha256: B }), moved(EDGE)], 'photo', ''],
    [Array(MAX_HISTORY_ROWS).fill(attached()), '', ''],
    [Array(MAX_HISTORY_ROWS + 1).fill(attached()), both, ''],
    [[[ATTACHED_MESSAGES.photo, JSON.stringify(PHOTO).padEnd(MAX_HISTORY_BYTES)]], '', ''],
    [[[ATTACHED_MESSAGES.photo, JSON.stringify(PHOTO).padEnd(MAX_HISTORY_BYTES + 1)]], both, ''],
  ];
  for (const [index, [rows, ...expected]] of cases.entries()) {
    const histories = [...openLog(rows).readCustodyBaselineHistories([ITEM, OTHER]).values()];
    assert.deepEqual(
      histories.map(({ unavailable }) => [...unavailable].join()),
      expected,
      `case ${index}`,
    );
  }
  // The items of one call must belong to one case.
  assert.throws(() => openLog([]).readCustodyBaselineHistories([ITEM, { id: 2, case_id: 2 }]), TypeError);
});

test("the identity changes with the item's own rows only", () => {
  // The attachment of item 1 is in each history, so a difference comes from the added rows alone.
  const identityWith = (...rows: Row[]) => historyOf([attached(), ...rows]).identity;
  assert.equal(identityWith(attached({ evidenceId: 2 }), [RELOCATION_MESSAGE, {}]), identityWith());
  assert.notEqual(identityWith(moved(EDGE)), identityWith());
});

test('a move carries a baseline only when the old path has exactly one', () => {
  const row = { ...ITEM, image_path: OLD, attachment_path: null };
  const edgesFor = (...rows: Row[]) =>
    createCustodyMediaRelocations(historyOf(rows), row, { ...row, image_path: NEW });
  // Two records that agree count as one baseline, and the edge names the lower of their audit ids,
  // 1.
  assert.deepEqual(edgesFor(attached(), attached()), [EDGE]);
  assert.deepEqual(edgesFor(attached(), attached({ sha256: B })), []);
  assert.deepEqual(edgesFor(), []);
});

test('versions are indexed by name, keep their first hash and follow a replacement into another root', () => {
  const second = resolve('/new/_physical/ev-1/q.jpg');
  const replacement = attached({
    filePath: second,
    sha256: 'short',
    retainedPrevious: true,
    previousFilePath: NEW,
  });
  // The id is text and the hash has a leading space and capitals; this reader still files the row
  // under item 1 and stores `A`. The replacement then names p.jpg in the new folder, which moves
  // the first version there.
  const versions = openLog([attached({ evidenceId: '1', sha256: ` ${A.toUpperCase()}` }), replacement])
    .loadCustodyMediaHistory(1)
    .get(1);
  assert.ok(versions);
  assert.deepEqual(
    [...versions.values()].map(({ filePath }) => filePath),
    [NEW, second],
  );
  // The lookup takes the name alone, without regard to folder or case, so this path finds p.jpg.
  assert.equal(recordedCustodyMediaHash(versions, 'photo', 'D:\\x\\P.JPG'), A);
  // `short` was stored unchecked; its form is tested when the hash is asked for.
  assert.throws(() => recordedCustodyMediaHash(versions, 'photo', second), /no valid recorded SHA-256/);

  const { loadCustodyMediaHistory } = openLog([attached(), attached({ sha256: B }), attached()]);
  assert.throws(() => loadCustodyMediaHistory(1), { code: 'CUSTODY_BASELINE_CONFLICT' });
  const marked = loadCustodyMediaHistory(1, { conflicts: 'mark' }).get(1)?.get('photo:p.jpg');
  // The third row repeats `A`, yet the mark that `B` caused stays.
  assert.deepEqual([marked?.sha256, marked?.conflict], [A, true]);
});
