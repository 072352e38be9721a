import { writeFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { messageOf } from '../shared/errors.ts';
import type { ShellWindow, SystemDialogs, WindowNotices } from './shell.ts';

/** Lets the user choose where a text goes that the page has written for them. Until then no disk sees it. */
export async function saveOfferedFile(
  { name, text }: WindowNotices['fileOffered'],
  dialogs: SystemDialogs,
  window: ShellWindow,
): Promise<void> {
  try {
    const extension = extname(name).slice(1);
    const filters = [{ name: extension.toUpperCase(), extensions: [extension] }];
    const { canceled, filePath } = await dialogs.showSaveDialog({ defaultPath: name, filters }, window);
    if (!canceled) await writeFile(filePath, text);
  } catch (error) {
    await dialogs.showErrorBox(`${name} was not saved`, messageOf(error));
  }
}
