import { existsSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { codeOf } from '../shared/errors.ts';
import type { OfferedFile } from '../shared/page-messages.ts';
import { markFailure } from '../utils/files/failure-flags.ts';
import { toSafeFailure } from '../utils/files/jobs/safe-failure.ts';
import type { ShellWindow, SystemDialogs } from './shell.ts';

const OWNER_ONLY = 0o600;

/** Asks where to save a text that the page offers. Nothing is written before the user has chosen. */
export async function saveOfferedFile(
  file: OfferedFile,
  dialogs: SystemDialogs,
  window: ShellWindow,
  withdrawn: AbortSignal,
): Promise<void> {
  const name = basename(file.name);
  try {
    const extension = extname(name).slice(1);
    const filters = [{ name: extension.toUpperCase(), extensions: [extension] }];
    const dialog = { title: file.title, defaultPath: join(startFolder(), name), filters };
    const { canceled, filePath } = await dialogs.showSaveDialog(dialog, window, withdrawn);
    if (!canceled) await writePrivateFile(filePath, file.text);
  } catch (error) {
    const { message } = toSafeFailure(markFailure(error, { side: 'destination' }));
    await dialogs.showErrorBox(`${name} was not saved`, message);
  }
}

function startFolder(): string {
  const downloads = join(homedir(), 'Downloads');
  return existsSync(downloads) ? downloads : homedir();
}

/** The text may be recovery codes. On Windows the file inherits the folder's permissions instead. */
async function writePrivateFile(path: string, text: string): Promise<void> {
  const file = await open(path, 'w', OWNER_ONLY);
  try {
    // A file that is overwritten would keep its mode.
    await file.chmod(OWNER_ONLY).catch((error) => {
      if (!['EPERM', 'ENOSYS', 'ENOTSUP'].includes(codeOf(error))) throw error; // A FAT stick has no modes.
    });
    await file.writeFile(text);
    await file.sync();
  } finally {
    await file.close();
  }
}
