/** What the checks of a ZIP and of a folder against their expected files have in common. */
import {
  type ExpectedEntry,
  type FileJobOptions,
  runFileJob,
  throwIfCancelled,
} from '../../../utils/files/index.ts';
import { runSynchronousCheck } from '../export-guard.ts';

export {
  describePackageEntryInventory,
  type ExpectedEntry,
  isByteCount,
  normalizeExpectedZipEntries,
  type PackageEntryInventory,
} from '../../../utils/files/index.ts';

export interface VerificationOptions {
  readonly signal?: AbortSignal | undefined;
  /** Runs before and after every file. It must be synchronous, and throws to stop the check. */
  readonly assertCurrent?: () => unknown;
  readonly onEntryVerified?: (entry: ExpectedEntry & { readonly index: number }) => unknown;
  /** Replaces the worker job that hashes a file of a folder, or a published ZIP. */
  readonly hashFile?:
    | ((path: string) => Promise<{ readonly hash: string; readonly sizeBytes: number }>)
    | undefined;
}

export function assertMayVerify({ signal, assertCurrent }: VerificationOptions): void {
  throwIfCancelled(signal);
  if (assertCurrent) runSynchronousCheck(assertCurrent, 'Package guards must run synchronously.');
}

export const hashQuietly = (filePath: string, signal?: FileJobOptions['signal']) =>
  runFileJob('hashFile', { filePath }, { signal, broadcast: false });
