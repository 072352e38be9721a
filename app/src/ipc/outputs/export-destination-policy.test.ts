import assert from 'node:assert/strict';
import fs from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  showApprovedExportSaveDialogForEvent,
  showExportSaveDialogForEvent,
} from './export-destination-policy.ts';
import { openExportWorkspace } from './test-export.ts';

test('no destination may lie in the workspace, however it is reached', async () => {
  const { context, call, state, outputFolder, dialogs } = openExportWorkspace();
  const { dataDir } = context;
  state.evidenceRoot = join(outputFolder, 'evidence');
  fs.symlinkSync(dataDir, join(outputFolder, 'link'), 'junction');
  const refused = 'Choose a destination outside';
  for (const [chosenPath, plain, approved] of [
    [dataDir, refused, refused],
    [join(dataDir, 'new', 'deep', 'a.pdf'), refused, refused],
    [join(outputFolder, 'link', 'new', 'a.pdf'), refused, refused],
    [join(state.evidenceRoot, 'a.pdf'), 'accepted', refused],
    [join(`${dataDir}-copy`, 'a.pdf'), 'accepted', 'accepted'],
    ['a.pdf', 'accepted', 'Choose an absolute'],
    ['', 'canceled', 'canceled'],
  ] as const) {
    state.chosenPath = chosenPath;
    for (const [ask, expected] of [
      [showExportSaveDialogForEvent, plain],
      [showApprovedExportSaveDialogForEvent, approved],
    ] as const) {
      const outcome = await ask(context, call, { defaultPath: join('sub', 'a.pdf') }).then(
        (destination) => (destination ? 'accepted' : 'canceled'),
        (error: Error) => error.message,
      );
      assert.ok(outcome.startsWith(expected), `${chosenPath}: ${outcome}`);
    }
  }
  assert.equal(dialogs[0]?.defaultPath, join(homedir(), 'Downloads', 'a.pdf'));
});

test('the approval is taken before the session is checked again, and the evidence root after', async () => {
  const { context, call, state } = openExportWorkspace();
  const askWhile = (change: () => unknown) =>
    showApprovedExportSaveDialogForEvent(context, { ...call, revalidate: async () => Object(change()) }, {});
  const destination = await askWhile(() => fs.writeFileSync(state.chosenPath, 'theirs'));
  assert.equal(destination?.destinationApproval.identity.identity.exists, false);
  await assert.rejects(
    askWhile(() => Object.assign(state, { evidenceRoot: join(context.dataDir, 'other') })),
    /workspace changed while choosing/,
  );
});
