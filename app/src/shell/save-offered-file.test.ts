/*
 * Saves into a missing folder through fake dialogs and checks that the user is told.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saveOfferedFile } from './save-offered-file.ts';
import type { ShellWindow, SystemDialogs } from './shell.ts';

test('a file that finds no place is not taken for saved', async () => {
  const errors: string[] = [];
  const dialogs = {
    showSaveDialog: async () => ({ canceled: false, filePath: '/missing/folder/codes.txt' }),
    showErrorBox: async (title, text) => void errors.push(`${title}: ${text}`),
  } satisfies Partial<SystemDialogs>;
  const offered = { title: 'Save', name: 'codes.txt', text: 'a' };
  const { signal } = new AbortController();
  // This must resolve: the failed `open` is caught and shown in the error box, whose title and
  // text the fake joins with a colon.
  await saveOfferedFile(offered, dialogs as never, {} as ShellWindow, signal);
  assert.match(errors.join(), /^codes\.txt was not saved: The destination folder was not found\./);
});
