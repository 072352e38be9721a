import { type BuildResources, createBuildFolder } from '../build-folder.ts';
import type { ExportGuard } from '../export-guard.ts';
import { captureExportOriginals } from '../originals/export-original-snapshots.ts';

/** The names of what is built inside the build folder. */
export const BUILD_NAMES = { copies: 'files', archive: 'selected.zip' } as const;

/** Notes each folder in `made` as soon as it exists, so that `disposeOfBuild` also finds it after a failure here. */
export async function openZipStaging(
  guard: ExportGuard,
  zipPath: string,
  made: BuildResources,
  estimatedOutputBytes = 0,
): Promise<Required<BuildResources>> {
  const capture = await captureExportOriginals({ ...guard, descriptors: [], estimatedOutputBytes });
  made.capture = capture;
  return { capture, buildFolder: createBuildFolder(zipPath, capture.operation, made) };
}
