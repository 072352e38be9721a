/*
 * Checks that the export save dialog yields a destination only if it is absolute, outside both
 * workspace roots and unaffected by a root that moves during the session check. Each test opens
 * its own workspace, whose `state` sets the dialog's answer and the evidence root, then reads the
 * outcome or the options that the dialog received.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import { showApprovedExportSaveDialogForEvent } from './export-destination-policy.ts';
import { openExportWorkspace } from './test-export.ts';

test('no destination may lie in the workspace, however it is reached', async (t) => {
  const { context, call, state, outputFolder } = openExportWorkspace();
  const { dataDir } = context;
  state.evidenceRoot = join(outputFolder, 'evidence');
  const refused = 'Choose a destination outside';
  const answer = (chosenPath: string) => {
    state.chosenPath = chosenPath;
    return showApprovedExportSaveDialogForEvent(context, call, {}).then(
      (destination) => (destination ? 'accepted' : 'canceled'),
      (error: Error) => error.message,
    );
  };
  // Expected texts are prefixes of the answer. The `-copy` folder shares the workspace's leading
  // characters without lying in it, so a plain text comparison would wrongly refuse it. The
  // relative name must fail before `resolve` makes it absolute.
  for (const [chosenPath, expected] of [
    [dataDir, refused],
    [join(dataDir, 'new', 'deep', 'a.pdf'), refused],
    [join(state.evidenceRoot, 'a.pdf'), refused],
    [join(`${dataDir}-copy`, 'a.pdf'), 'accepted'],
    ['a.pdf', 'Choose an absolute'],
    ['', 'canceled'],
  ] as const) {
    const given = await answer(chosenPath);
    assert.ok(given.startsWith(expected), `${chosenPath}: ${given}`);
  }
  await t.test('behind a link', { skip: noFolderLinks }, async () => {
    fs.symlinkSync(dataDir, join(outputFolder, 'link'), 'junction');
    // The file doesn't exist, so its path is resolved from the nearest existing ancestor: `link`
    // becomes `dataDir`, and the remaining names are joined back on.
    const given = await answer(join(outputFolder, 'link', 'new', 'a.pdf'));
    assert.ok(given.startsWith(refused), given);
  });
});

test('a dialog opens in the user’s own folder, whatever path a record has for a name', async () => {
  const { context, call, dialogs } = openExportWorkspace();
  const rows = [
    [join('sub', 'a.pdf'), 'a.pdf'],
    ['/srv/a.pdf', 'a.pdf'],
    ['\\\\server\\share\\a.pdf', 'a.pdf'],
    ['//server/share/a.pdf', 'a.pdf'],
    ['\\??\\UNC\\server\\a.pdf', 'a.pdf'],
    ['Z:a.pdf', 'a.pdf'],
  ] as const;
  for (const [defaultPath] of rows)
    await showApprovedExportSaveDialogForEvent(context, call, { defaultPath });
  assert.deepEqual(
    dialogs.map(({ defaultPath }) => defaultPath),
    rows.map(([, name]) => join(homedir(), 'Downloads', name)),
  );
});

test('the approval is taken before the session is checked again, and the evidence root after', async () => {
  const { context, call, state } = openExportWorkspace();
  const askWhile = (change: () => unknown) =>
    showApprovedExportSaveDialogForEvent(context, { ...call, revalidate: async () => Object(change()) }, {});
  // The file appears during revalidation, after the destination was inspected, so the approval
  // must still say that nothing stood there.
  const destination = await askWhile(() => fs.writeFileSync(state.chosenPath, 'theirs'));
  assert.equal(destination?.destinationApproval.identity.identity.exists, false);
  await assert.rejects(
    askWhile(() => Object.assign(state, { evidenceRoot: join(context.dataDir, 'other') })),
    /workspace changed while choosing/,
  );
});
