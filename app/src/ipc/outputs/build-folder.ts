/**
 * The hidden folder beside a destination in which a large output is built, so that publishing it is a rename. The
 * folder is registered with the staging operation: after a crash, the sweep removes it.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import { BUILD_FOLDER_MARKER, type IntegrityStagingOperation, removeTree } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { ExportOriginalCapture } from './originals/capture-types.ts';

/** What an export has made so far. */
export interface BuildResources {
  capture?: ExportOriginalCapture;
  buildFolder?: string;
}

/** Notes the folder in `made` before its registration, so that `disposeOfBuild` also finds it if that fails. */
export function createBuildFolder(
  outputPath: string,
  operation: IntegrityStagingOperation,
  made: BuildResources,
): string {
  const name = `.${basename(outputPath)}.partial-${randomUUID().slice(0, 8)}`;
  made.buildFolder = join(dirname(outputPath), name);
  operation.registerWorkspace(made.buildFolder);
  return made.buildFolder;
}

/** Returns whether nothing remains. While a worker may still use the build folder, all is left to the sweep. */
export async function disposeOfBuild(
  { capture, buildFolder }: BuildResources,
  isDraining = false,
): Promise<boolean> {
  const keepOperation = isDraining || (buildFolder !== undefined && !(await removeBuildFolder(buildFolder)));
  return !(await capture?.dispose({ keepOperation }))?.cleanupIncomplete;
}

/** Removes the contents first: the sweep only finishes a folder that still has its marker file. */
async function removeBuildFolder(folder: string): Promise<boolean> {
  try {
    lstatSync(dirname(folder)); // On an unplugged drive the folder only seems to be gone.
    // A link put in the folder's place is removed, but never listed.
    const names = existsSync(folder) && lstatSync(folder).isDirectory() ? readdirSync(folder) : [];
    for (const name of names) if (name !== BUILD_FOLDER_MARKER) await removeTree(join(folder, name));
    await removeTree(folder);
    return true;
  } catch (error) {
    logFor('outputs').warn('A build folder was left for recovery.', { code: codeOf(error) });
    return false;
  }
}
