import { existsSync, mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { BUILD_FOLDER_MARKER, type IntegrityStagingOperation } from '../../../utils/files/index.ts';
import { type BuildResources, createBuildFolder } from '../../outputs/build-folder.ts';

export interface ExportStagingWorkspace {
  readonly root: string;
  /** The package tree. */
  readonly payloadDir: string;
  /** Where a ZIP of the payload is written. */
  readonly archivePath: string;
}

/** `packagePath` has no extension. */
export function createExportStagingWorkspace(
  packagePath: string,
  operation: IntegrityStagingOperation,
  made: BuildResources,
): ExportStagingWorkspace {
  const root = createBuildFolder(packagePath, operation, made);
  const payloadDir = join(root, 'payload');
  mkdirSync(payloadDir);
  return { root, payloadDir, archivePath: join(root, `${basename(packagePath)}.zip`) };
}

/** Looks for the marker file, not the folder: a later copy creates a removed folder again. */
export function describeExportStagingFailure(error: unknown, { root }: ExportStagingWorkspace): unknown {
  if (existsSync(join(root, BUILD_FOLDER_MARKER))) return error;
  return new Error(
    'The temporary export workspace was removed while QEL was building the package. Keep the selected destination folder unchanged until export completes, then try again.',
    { cause: error },
  );
}
