/*
 * Runs the Save As service on a workspace with one evidence row and one small stored file, and
 * judges the outcomes by the answer, the output files and the audit rows. A save whose hash
 * matches ends with a copy at once. One with no hash or another hash returns an operationToken,
 * which the same call then hands to review or cancel. Several tests change the item or its window
 * between those two steps, to show that the earlier check doesn't outlive its basis.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pretendFatVolume } from '../../../../tests/fat-volume.ts';
import type { Call } from '../access/call.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { createEvidenceSaveAsService } from './evidence-save-as-service.ts';

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

/** Item 1, "a.txt", whose stored file holds "stored". */
function openItem(baseline: string | null = sha256('stored'), caseFolder = 'C-1') {
  const workspace = openExportWorkspace();
  const { context, call, db, state } = workspace;
  // With another folder than that of the item's case, the file exists and the row points to it,
  // but save must refuse it as not being in managed storage.
  const path = join(state.evidenceRoot, caseFolder, 'HO_a.txt');
  fs.mkdirSync(join(path, '..'), { recursive: true });
  fs.writeFileSync(path, 'stored');
  db.db
    .prepare(
      "INSERT INTO evidence (case_id, item_type, original_name, path, sha256_hash) VALUES (1, 'file', 'a.txt', ?, ?)",
    )
    .run(path, baseline);
  const service = createEvidenceSaveAsService(context);
  return {
    ...workspace,
    path,
    // Object() returns any, so the tests can read fields that only some of the result types have.
    save: async (more = {}) => Object(await service.save({ evidenceId: 1, caseId: 1, ...more }, call)),
    // The default reason has outer spaces and an inner line break: the first are trimmed, the
    // second must survive into the audit row.
    review: async (operationToken: string, more = {}, by = call) =>
      Object(
        await service.review({ operationToken, reason: ' For the\nlab ', acknowledge: true, ...more }, by),
      ),
    cancel: (operationToken: string) => service.cancel({ operationToken }, call),
  };
}

for (const isFat of [false, true]) {
  test(`a matching original replaces the approved file and is audited${isFat ? ' on FAT' : ''}`, async (t) => {
    if (isFat) pretendFatVolume(t);
    const { save, state, outputs, auditRows } = openItem();
    // The chosen path is occupied, so the output proves a replacement and not merely a new file.
    fs.writeFileSync(state.chosenPath, 'old');
    const { ok, savedTo, qualifications } = await save();
    assert.deepEqual(
      [ok, savedTo, qualifications, outputs()],
      [true, state.chosenPath, [], { saved: 'stored' }],
    );
    const { message, meta } = auditRows()[0] ?? assert.fail();
    assert.deepEqual(
      [message, meta.integrity.comparison, meta.output.sha256],
      ['Evidence downloaded: a.txt', 'match', sha256('stored')],
    );
  });
}

for (const [baseline, finding] of [
  [null, 'original_baseline_absent'],
  [sha256('other'), 'original_hash_mismatch'],
] as const) {
  test(`${finding}: the copy needs a reason, and says what it is`, async () => {
    const { save, review, call, outputs, auditRows } = openItem(baseline);
    const { operationToken } = await save();
    // These are refused before the token is looked up, so the same token still works further down.
    // The number 1 shows that acknowledge must be exactly true.
    for (const fault of [
      { reason: ' ' },
      { reason: 'x'.repeat(2001) },
      { reason: 'a\fb' },
      { acknowledge: 1 },
    ]) {
      assert.match((await review(operationToken, fault)).error, /^Enter a reason/);
    }
    // The copied session has equal contents but is another object, which is enough to make the
    // call a stranger to the token.
    const stranger = { ...call, session: { ...call.session } } as Call;
    assert.match((await review(operationToken, {}, stranger)).error, /no longer available/);
    assert.deepEqual(outputs(), {});

    const { ok, reviewCopy, qualifications } = await review(operationToken);
    assert.deepEqual([ok, reviewCopy, qualifications], [true, true, [finding, 'review_copy']]);
    const { message, meta } = auditRows()[0] ?? assert.fail();
    assert.equal(message, 'Evidence copied for review: a.txt');
    assert.deepEqual(meta.review, { reason: 'For the\nlab', acknowledged: true, userId: 7 });
    // A token is good for one copy; its second use fails like an unknown one.
    assert.match((await review(operationToken)).error, /no longer available/);
  });
}

type Item = ReturnType<typeof openItem>;
/**
 * “forged” is as long as “stored”, six bytes, so the file's size can't give the change away.
 */
const MEANWHILE: readonly [string, (item: Item, token: string) => unknown, RegExp][] = [
  ['its file changes', ({ path }) => fs.writeFileSync(path, 'forged'), /changed after it was checked/],
  [
    'it is renamed',
    ({ db }) => db.db.exec("UPDATE evidence SET stored_name = 'b'"),
    /source file or workspace changed/,
  ],
  ['its review is canceled', ({ cancel }, token) => cancel(token), /no longer available/],
  ['its window closes', ({ closeWindow }) => closeWindow(), /no longer available/],
];
for (const [name, change, error] of MEANWHILE) {
  test(`a checked item is not saved if ${name}`, async () => {
    // Without a baseline the save stops at the review, which leaves a gap to make the change in.
    const item = openItem(null);
    const { operationToken } = await item.save();
    await change(item, operationToken);
    assert.match((await item.review(operationToken)).error, error);
    assert.deepEqual([item.outputs(), item.auditRows()], [{}, []]);
  });
}

test('a cancel during the review copy stops it', async () => {
  const { save, review, cancel, outputs } = openItem(null);
  const { operationToken } = await save();
  // The review is called first and not awaited, so the cancel comes while it is under way. The
  // answer must read as a cancel, not as an error about a lost token.
  const [answer] = await Promise.all([review(operationToken), cancel(operationToken)]);
  assert.deepEqual([answer.canceled, outputs()], [true, {}]);
});

test('a copy that is missing from case history says so, although its cleanup is pending too', async () => {
  for (const baseline of [sha256('stored'), null]) {
    const { save, review, db } = openItem(baseline);
    // The trigger makes each insert into logs fail, so the copy gets written but its audit row
    // doesn't.
    db.db.exec("CREATE TRIGGER full BEFORE INSERT ON logs BEGIN SELECT RAISE(ABORT, 'full'); END");
    const first = await save();
    // With a baseline the first save publishes; without one it's the review that does, so both
    // routes to the audit are covered.
    const { ok, artifactCreated, warning } = baseline ? first : await review(first.operationToken);
    assert.deepEqual([ok, artifactCreated], [false, true]);
    assert.match(warning, /not recorded in case history/);
  }
});

test('what cannot be checked is not saved', async () => {
  // In turn: an unknown key, a real file that isn't the row's, a recorded hash that can't be
  // compared (which isn't offered for review either), and a file in another case's folder.
  for (const [item, payload, error] of [
    [openItem(), { overwrite: true }, /unsupported fields/],
    [openItem(), { sourcePath: process.execPath }, /does not match the evidence record/],
    [openItem('not a hash'), {}, /could not be verified or copied/],
    [openItem(sha256('stored'), 'C-2'), {}, /not in managed evidence storage/],
  ] as const) {
    assert.match((await item.save(payload)).error, error);
    assert.deepEqual(item.outputs(), {});
  }
});
