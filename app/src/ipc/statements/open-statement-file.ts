/** Opens a retained file for reading. The viewer gets a private copy, because it could change what it opens. */
import { basename, join } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { canOpenFile } from '../../shared/statements/statement-record.ts';
import { readId } from '../../shared/values/read.ts';
import { copyFileAndHashWithWorker, removeDirIfExists } from '../../utils/files/index.ts';
import { getQelTempRoot } from '../../utils/qel-temp-root.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { createWorkFolder, STATEMENT_VIEW_PREFIX } from '../workspace/recovery/leftover-folders.ts';
import { resolveStatementArtifactPath } from './artifact-paths.ts';

const refusal = (message: string) => new QelError('QEL_STATEMENT_FILE_NOT_OPENED', message);

/**
 * Sets up one viewer that remembers its temporary folders. They can't be deleted right after
 * opening, since the external program may still be reading, so they stay until the app quits.
 */
export function createStatementFileViewer({
  shell,
  caseDb,
  dataDir,
  beforeQuit,
}: Pick<IpcHandlerContext, 'shell' | 'caseDb' | 'dataDir' | 'beforeQuit'>) {
  const folders: string[] = [];
  // The list is read when the callback runs, so it includes folders added after this line.
  beforeQuit(() => Promise.all(folders.map((folder) => removeDirIfExists(folder))));

  return async (statementId: unknown, file: unknown): Promise<{ readonly ok: true }> => {
    const statement = caseDb.ensureDb().requireStatement(readId(statementId));
    // Any value other than "signedCopy" selects the original.
    const [storedPath, sha256] =
      file === 'signedCopy'
        ? [statement.signedCopyRelativePath, statement.signedCopySha256]
        : [statement.originalRelativePath, statement.originalSha256];
    if (!canOpenFile(storedPath)) throw refusal("This file can't be opened from here.");

    const folder = createWorkFolder(getQelTempRoot(), STATEMENT_VIEW_PREFIX);
    // Noted before the copying starts, so a folder whose copy fails is still removed at quit.
    folders.push(folder);
    const copy = join(folder, basename(storedPath));
    const { hash } = await copyFileAndHashWithWorker(resolveStatementArtifactPath(dataDir, storedPath), copy);
    // The hash comes from the same pass that made the copy, so a mismatch is caught before the
    // viewer sees anything.
    if (hash !== sha256) {
      await removeDirIfExists(folder);
      throw refusal('The stored file has changed: it no longer matches its recorded SHA-256.');
    }
    await shell.openPath(copy);
    return { ok: true };
  };
}
