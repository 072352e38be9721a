import type { FileStamp } from '../../utils/files/index.ts';
import { jobRunner, startJobWorker } from '../../utils/job-worker.ts';
import { attachOfflineMapContext } from '../offline-map-error.ts';
import type { CheckedMapPackage, MapPackageFile, PublisherKeys } from './manifest.ts';

const WORKER = 'map-package-worker.js';

/** What a package is checked against. */
export interface PackageRules {
  readonly keys: PublisherKeys;
  readonly appVersion: string;
}

export interface ByteProgress {
  readonly done: number;
  readonly total: number;
}

type FileStamps = ReadonlyMap<string, FileStamp>;

/** Work that takes as long as a package is large. */
export interface MapPackageJobs {
  /** Opens a package for `extractFiles` and checks its manifest. */
  readonly openPackage: {
    readonly payload: PackageRules & { readonly file: string };
    readonly result: CheckedMapPackage;
  };
  /** Writes the files of the open package into an empty folder, each under its hash, and then the manifest. */
  readonly extractFiles: {
    readonly payload: { readonly folder: string };
    readonly result: undefined;
    readonly progress: ByteProgress;
  };
  /** Reads every file of an installed package, and returns their stamps by hash. */
  readonly verifyFiles: {
    readonly payload: { readonly folder: string; readonly files: readonly MapPackageFile[] };
    readonly result: FileStamps;
  };
}

interface ExtractOptions extends PackageRules {
  readonly signal?: AbortSignal | undefined;
  /** Called before anything is written. Throws to refuse the package. */
  readonly onManifest: (checked: CheckedMapPackage) => void;
  readonly onProgress: (progress: ByteProgress) => void;
}

/** Unpacks a package into an empty folder and checks every byte. After a failure, the caller removes the folder. */
export async function extractPackage(
  file: string,
  folder: string,
  { keys, appVersion, signal, onManifest, onProgress }: ExtractOptions,
): Promise<CheckedMapPackage> {
  const worker = startJobWorker<MapPackageJobs>(WORKER);
  let checked: CheckedMapPackage | undefined;
  try {
    checked = await worker.run('openPackage', { file, keys, appVersion }, { signal });
    onManifest(checked);
    await worker.run('extractFiles', { folder }, { signal, onProgress });
    return checked;
  } catch (error) {
    throw checked ? attachOfflineMapContext(error, { packageIdentity: checked.packageIdentity }) : error;
  } finally {
    await worker.close();
  }
}

const runPackageJob = jobRunner<MapPackageJobs>(WORKER);

export const verifyFiles = (
  folder: string,
  files: readonly MapPackageFile[],
  signal: AbortSignal,
): Promise<FileStamps> => runPackageJob('verifyFiles', { folder, files }, { signal });
