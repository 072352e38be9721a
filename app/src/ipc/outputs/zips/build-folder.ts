/**
 * A ZIP is built in a hidden folder beside its destination, so that publishing is a rename. The export registers that
 * folder with its staging operation: after a crash, the sweep removes both.
 */
import { lstatSync, mkdtempSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { codeOf } from '../../../shared/errors.ts';
import { markFailure, removeTree } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { ExportGuard } from '../export-guard.ts';
import type { ExportOriginalCapture } from '../originals/capture-types.ts';
import { captureExportOriginals } from '../originals/export-original-snapshots.ts';

/** The names of what is built inside the build folder. */
export const BUILD_NAMES = { copies: 'files', archive: 'selected.zip' } as const;

/** The temporary folders that an export has made so far. */
export interface ZipStaging {
  capture?: ExportOriginalCapture;
  buildFolder?: string;
}

/** Notes each folder in `made` as soon as it exists, so that `cleanUpZipStaging` also finds it after a failure here. */
export async function openZipStaging(
  guard: ExportGuard,
  zipPath: string,
  made: ZipStaging,
): Promise<Required<ZipStaging>> {
  made.capture = await captureExportOriginals({ ...guard, descriptors: [], estimatedOutputBytes: 0 });
  try {
    made.buildFolder = mkdtempSync(join(dirname(zipPath), `.${basename(zipPath)}.partial-`));
  } catch (error) {
    throw markFailure(error, { side: 'destination' });
  }
  made.capture.operation.registerWorkspace(made.buildFolder);
  return { capture: made.capture, buildFolder: made.buildFolder };
}

/** Returns whether nothing remains. While a worker may still use the folders, they are left to the sweep. */
export async function cleanUpZipStaging(
  { capture, buildFolder }: ZipStaging,
  isDraining = false,
): Promise<boolean> {
  const keepOperation = isDraining || (buildFolder !== undefined && !(await removeBuildFolder(buildFolder)));
  return !(await capture?.dispose({ keepOperation }))?.cleanupIncomplete;
}

/** Removes the contents first: the sweep only finishes a folder that still has its marker file. */
async function removeBuildFolder(folder: string): Promise<boolean> {
  try {
    lstatSync(dirname(folder)); // On an unplugged drive the folder only seems to be gone.
    for (const name of Object.values(BUILD_NAMES)) await removeTree(join(folder, name));
    await removeTree(folder);
    return true;
  } catch (error) {
    logFor('outputs').warn('A build folder was left for recovery.', { code: codeOf(error) });
    return false;
  }
}
