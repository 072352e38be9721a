import { lstatSync, readFileSync } from 'node:fs';
import { type FileHandle, open as openFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../../shared/errors.ts';
import { type FileStamp, isSameStamp, stampOf } from '../../utils/files/index.ts';
import { attachOfflineMapContext, offlineMapError } from '../offline-map-error.ts';
import {
  type CheckedMapPackage,
  isTileArchive,
  MANIFEST_FILE,
  MAX_MANIFEST_BYTES,
  type MapPackageFile,
  manifestFromEnvelope,
} from '../package/manifest.ts';
import { type PackageRules, verifyFiles } from '../package/package-jobs.ts';
import { assertPlainPath } from '../plain-path.ts';
import type { MapStoreState } from './records.ts';

export interface VerifiedMapFile extends MapPackageFile {
  readonly path: string;
  /** As the file was while it was hashed. */
  readonly stamp: FileStamp;
  /** Tile archives stay open. All other files are small, and are hashed again whenever they are read. */
  readonly handle: FileHandle | undefined;
}

export interface VerifiedMapPackage extends CheckedMapPackage {
  readonly files: ReadonlyMap<string, VerifiedMapFile>;
}

/** The package that the state names. Nothing of it is used before every byte has been verified. */
export interface InstalledMap {
  /** Checks the signature and the manifest, and reads no other file. */
  describe(state: MapStoreState): CheckedMapPackage;
  /**
   * Returns null if no package is installed. Callers share one verification. With `verify: false` none is started: the
   * result is null unless there has been one.
   */
  open(
    state: MapStoreState,
    options?: { readonly verify?: boolean | undefined },
  ): Promise<VerifiedMapPackage | null>;
  /** Lets the next `open` try again what has failed. */
  forgetFailure(): void;
  /** Ends a verification that is under way, and closes the files. */
  close(): Promise<void>;
}

/** A verification that failed. It isn't repeated for every tile: only once the files change, or after a pause. */
interface Failure {
  readonly identity: string;
  readonly faultyFile: string | undefined;
  readonly error: unknown;
  readonly attempts: number;
  readonly retryAt: number;
}

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;
/** Failures that may pass by themselves. */
const TRANSIENT = ['EACCES', 'EPERM', 'EBUSY', 'EMFILE', 'ENFILE', 'EIO', 'ENOSPC', 'ETIMEDOUT'];

const isTransient = (error: unknown): boolean =>
  error instanceof Error && (TRANSIENT.includes(codeOf(error)) || isTransient(error.cause));

/** Whether the file still lies at its path as it was verified. */
export function isUntouched({ path, stamp }: VerifiedMapFile): boolean {
  const stats = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return stats !== undefined && isSameStamp(stamp, stampOf(stats));
}

/** Changes whenever the file at this path does. */
function identityOfFile(path: string): string {
  const stats = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return stats
    ? [stats.dev, stats.ino, stats.mode, stats.nlink, stats.size, stats.mtimeNs, stats.ctimeNs].join()
    : 'missing';
}

function identityOfFolder(path: string): string {
  const { dev, ino, mode } = lstatSync(path, { bigint: true });
  return [dev, ino, mode].join();
}

export function createInstalledMap(root: string, { keys, appVersion }: PackageRules): InstalledMap {
  let described: { readonly identity: string; readonly checked: CheckedMapPackage } | undefined;
  let opened:
    | {
        readonly identity: string;
        readonly cancel: AbortController;
        readonly verified: Promise<VerifiedMapPackage>;
      }
    | undefined;
  let failure: Failure | undefined;

  function identify(folder: string): string {
    assertPlainPath(folder);
    const manifest = identityOfFile(join(folder, MANIFEST_FILE));
    return [folder, identityOfFolder(root), identityOfFolder(folder), manifest].join(' ');
  }

  function readManifest(folder: string): CheckedMapPackage {
    const file = join(folder, MANIFEST_FILE);
    const invalid = (cause?: unknown) =>
      offlineMapError('map_manifest_invalid', { detail: 'Installed map metadata is invalid.', cause });
    if (Number(assertPlainPath(file)?.size) > MAX_MANIFEST_BYTES) throw invalid();
    const text = readFileSync(file, 'utf8');
    let envelope: unknown;
    try {
      envelope = JSON.parse(text);
    } catch (error) {
      throw invalid(error);
    }
    return manifestFromEnvelope(envelope, keys, appVersion);
  }

  function inspect(state: MapStoreState) {
    const folder = join(root, state.installationId ?? '');
    const identity = identify(folder);
    if (described?.identity !== identity) described = { identity, checked: readManifest(folder) };
    const { checked } = described;
    if (checked.digest !== state.digest || checked.manifest.generation !== state.generation) {
      throw offlineMapError('map_content_integrity', {
        detail: 'The installed map identity has changed.',
      });
    }
    return { folder, identity, checked };
  }

  async function verify(
    folder: string,
    checked: CheckedMapPackage,
    signal: AbortSignal,
  ): Promise<VerifiedMapPackage> {
    const files = new Map<string, VerifiedMapFile>();
    try {
      const stamps = await verifyFiles(folder, checked.manifest.files, signal);
      for (const file of checked.manifest.files) {
        const path = join(folder, file.sha256);
        const stamp = stamps.get(file.sha256) as FileStamp;
        const handle = isTileArchive(file.name) ? await openFile(path) : undefined;
        files.set(file.name, { ...file, path, stamp, handle });
        if (handle && !isSameStamp(stamp, stampOf(await handle.stat({ bigint: true })))) {
          throw offlineMapError('map_content_integrity', { detail: 'The installed map file changed.' });
        }
      }
      return { ...checked, files };
    } catch (error) {
      await closeFiles(files);
      const { packageIdentity } = checked;
      throw attachOfflineMapContext(error, { stage: 'content', packageIdentity });
    }
  }

  const closeFiles = (files: VerifiedMapPackage['files']) =>
    Promise.allSettled([...files.values()].map(({ handle }) => handle?.close()));

  /** A failure stands for as long as the package and the file at fault stay as they are. */
  const identityOfFailure = (identity: string, faultyFile: string | undefined) =>
    faultyFile ? `${identity} ${identityOfFile(faultyFile)}` : identity;

  function startVerification(folder: string, identity: string, checked: CheckedMapPackage, attempts: number) {
    const cancel = new AbortController();
    const started = { identity, cancel, verified: verify(folder, checked, cancel.signal) };
    started.verified.catch((error) => {
      if (opened !== started) return;
      opened = undefined;
      const faultyFile = faultyFileOf(error);
      const pause = Math.min(FIRST_PAUSE_MS * 2 ** (attempts - 1), LONGEST_PAUSE_MS);
      const retryAt = isTransient(error) ? performance.now() + pause : Number.POSITIVE_INFINITY;
      failure = {
        identity: identityOfFailure(identity, faultyFile),
        faultyFile,
        error,
        attempts,
        retryAt,
      };
    });
    return started;
  }

  async function close(): Promise<void> {
    const last = opened;
    opened = undefined;
    failure = undefined;
    last?.cancel.abort(offlineMapError('map_busy')); // The reason that whoever waits for the result gets.
    const files = await last?.verified.then(
      (verified) => verified.files,
      () => null,
    );
    if (files) await closeFiles(files);
  }

  return {
    describe: (state) => inspect(state).checked,
    async open(state, { verify = true } = {}) {
      if (!state.digest) return null;
      const { folder, identity, checked } = inspect(state);
      const isSameFailure = failure?.identity === identityOfFailure(identity, failure?.faultyFile);
      if (failure && isSameFailure && (!verify || performance.now() < failure.retryAt)) throw failure.error;
      const attempts = isSameFailure ? (failure?.attempts ?? 0) + 1 : 1;
      if (opened && opened.identity !== identity) await close();
      if (verify && !opened) {
        failure = undefined;
        opened = startVerification(folder, identity, checked, attempts);
      }
      return opened?.verified ?? null;
    },
    forgetFailure() {
      failure = undefined;
    },
    close,
  };
}

/** The verifying worker names the file whose check failed. */
function faultyFileOf(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  return 'verificationFile' in error ? String(error.verificationFile) : faultyFileOf(error.cause);
}
