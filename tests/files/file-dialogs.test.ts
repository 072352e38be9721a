/*
 * Checks how the page's requests for dialogs become dialogs of the system, and how the user's
 * choice travels back. A table pairs a request and a prepared choice with the dialog expected on
 * screen and the answer expected by the page. The loop sets the choice first, since the request
 * that follows consumes it.
 */
import assert from 'node:assert/strict';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { askOne, setUp } from '../access/ask-host.ts';
import { openApp } from '../open-app.ts';

test('the page asks for dialogs of the system, and gets what the user has chosen', async (t) => {
  const app = await openApp(t);
  const token = await setUp(app.page);
  const anyFile = { title: '', defaultPath: '', filters: [], choose: 'file' };
  const downloads = (name: string) => join(homedir(), 'Downloads', name);
  const zip = { name: 'ZIP', extensions: ['zip'] };

  // The suggested path decides where a dialog starts: 'a/report.pdf' keeps only its last part and
  // lands in Downloads, '/a/b.pdf' stays as it is, and the two network forms of a share end up as
  // an empty path.
  const rows: [channel: string, payload: object, chosen: unknown, shown: object, answer: object][] = [
    ['pickDirectory', {}, '/x', { title: 'Choose Folder', choose: 'folder' }, { filePath: '/x' }],
    ['pickDirectory', { title: 'To' }, null, { title: 'To', choose: 'folder' }, { canceled: true }],
    [
      'showSave',
      { defaultPath: 'a/report.pdf', filters: [zip, { name: 'All', extensions: ['*'] }] },
      '/y',
      { title: '', defaultPath: downloads('report.pdf'), filters: [zip, { name: 'All', extensions: ['*'] }] },
      { filePath: '/y' },
    ],
    ['showSave', { defaultPath: '/a/b.pdf' }, null, { defaultPath: '/a/b.pdf' }, { canceled: true }],
    ['showOpen', { properties: ['openFile'] }, '/z', anyFile, { filePaths: ['/z'] }],
    ['showOpen', { defaultPath: '\\??\\UNC\\server\\share' }, '/z', anyFile, { filePaths: ['/z'] }],
    [
      'showOpen',
      { properties: ['openFile', 'multiSelections'], defaultPath: '\\\\server\\share' },
      ['/a', '/b'],
      { ...anyFile, choose: 'files' },
      { filePaths: ['/a', '/b'] },
    ],
  ];
  for (const [channel, payload, chosen, shown, answer] of rows) {
    app.answerDialogs(chosen);
    const given = await askOne(app.page, `dialog:${channel}`, { ...payload, token });
    // A row names canceled only where the choice is null; its answer then overrides the false
    // given here.
    assert.deepEqual(given, { canceled: false, ...answer });
    const dialog = app.shownDialogs().at(-1)?.dialog;
    // Only the fields that the row names are compared, because the shown dialog fills in the
    // others.
    assert.deepEqual(dialog, { ...dialog, ...shown });
  }
});
