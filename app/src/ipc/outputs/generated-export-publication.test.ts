/*
 * Takes a generated document through the whole export, from the save dialog through guard, staging
 * and publication to the audit row. `exportLog` is that path, and its two hooks let a test change
 * the world either between approval and publication or during a guard check. The tests then
 * compare the files in the output folder, the audit rows and the answer or error that the caller
 * gets.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pretendFatVolume } from '../../../../tests/fat-volume.ts';
import { getIntegrityStaging } from '../../utils/files/index.ts';
import { isRecentlyRevealablePath } from '../files/revealable-paths.ts';
import { showApprovedExportSaveDialogForEvent } from './export-destination-policy.ts';
import { guardExport } from './export-guard.ts';
import { publishGeneratedExport } from './generated-export-publication.ts';
import { auditExport } from './saved-output-answer.ts';
import { type ExportWorkspace, openExportWorkspace } from './test-export.ts';

/** `afterDialog` runs once; `check` runs in every check of the guard. */
const exportLog = (
  { context, call, db }: ExportWorkspace,
  { afterDialog = () => {}, check = () => {} } = {},
) =>
  guardExport(context, call, async (guard) => {
    const destination = await showApprovedExportSaveDialogForEvent(context, call, { defaultPath: 'log.csv' });
    assert.ok(destination);
    afterDialog();
    // `destination` brings the path together with the approval taken in the dialog, so a change
    // made by `afterDialog` is judged against what stood there when the user chose.
    return publishGeneratedExport({
      ...destination,
      guard: guard.withCheck(check),
      buffer: Buffer.from('new'),
      kind: 'log_csv',
      audit: auditExport(db, () => ({ message: 'Log exported' })),
    });
  });

for (const volume of ['an ordinary volume', 'FAT']) {
  test(`a document is saved, replaced, verified and audited on ${volume}`, async (t) => {
    if (volume === 'FAT') pretendFatVolume(t);
    const workspace = openExportWorkspace();
    const { chosenPath } = workspace.state;
    await exportLog(workspace);
    fs.rmSync(chosenPath);
    // If the first export's `new` still stood here, a replacement that did nothing would pass, so
    // other bytes take its place.
    fs.writeFileSync(chosenPath, 'old');
    const answer = await exportLog(workspace);

    const sha256 = createHash('sha256').update('new').digest('hex');
    assert.deepEqual(workspace.outputs(), { saved: 'new' });
    assert.deepEqual(
      [answer.ok, answer.sha256, answer.filePath, answer.warning],
      [true, sha256, chosenPath, undefined],
    );
    // Row 0 belongs to the first export.
    const { actor, meta } = workspace.auditRows()[1] ?? assert.fail();
    assert.deepEqual(
      [actor, meta.outputReceipt.sha256, meta.outputReceipt.outputId],
      ['Ana', sha256, answer.outputId],
    );
    assert.ok(isRecentlyRevealablePath(chosenPath));
    assert.ok(!fs.existsSync(join(getIntegrityStaging().root, answer.operationId)));
  });
}

/**
 * Name, change after the dialog, expected message, and expected files afterwards. A foreign file
 * at the destination has to survive; the other rows leave the folder empty.
 */
const REFUSALS: readonly [string, (workspace: ExportWorkspace) => unknown, RegExp, object][] = [
  ['a sign-out', ({ state }) => Object.assign(state, { isSignedIn: false }), /Not authenticated/, {}],
  ['a closed window', ({ closeWindow }) => closeWindow(), /canceled/, {}],
  [
    'another evidence root',
    ({ state }) => Object.assign(state, { evidenceRoot: '/x' }),
    /workspace changed/,
    {},
  ],
  [
    'a file at the destination',
    ({ state }) => fs.writeFileSync(state.chosenPath, 'theirs'),
    /destination changed/,
    { saved: 'theirs' },
  ],
];

for (const [name, change, message, outputs] of REFUSALS) {
  test(`${name} after the dialog refuses the export`, async () => {
    const workspace = openExportWorkspace();
    await assert.rejects(exportLog(workspace, { afterDialog: () => void change(workspace) }), message);
    assert.deepEqual([workspace.outputs(), workspace.auditRows()], [outputs, []]);
  });
}

test('a window closed during the copy saves nothing and leaves nothing beside the destination', async () => {
  const workspace = openExportWorkspace();
  // Closes the window once a check sees a file in the folder. At that time it is the hidden
  // candidate and the final name is still free, so the export can be given up entirely.
  const check = () => void (Object.keys(workspace.outputs()).length && workspace.closeWindow());
  await assert.rejects(exportLog(workspace, { check }), {
    message: /was not saved/,
    cleanupIncomplete: true,
  });
  assert.deepEqual(workspace.outputs(), {});
});

test('a window closed after the publication leaves a verified file, and says that it is not recorded', async () => {
  const workspace = openExportWorkspace();
  // Waits for the final name instead. The outcome is settled before the cancellation ends the run,
  // so it stays `match` although no audit row is written.
  const check = () => void (workspace.outputs().saved && workspace.closeWindow());
  const { ok, verificationOutcome, reason, warning } = await exportLog(workspace, { check });
  assert.deepEqual([ok, verificationOutcome, reason], [false, 'match', 'completion_registration_failed']);
  assert.match(warning ?? '', /not recorded in case history/);
  assert.deepEqual([workspace.outputs(), workspace.auditRows()], [{ saved: 'new' }, []]);
});
