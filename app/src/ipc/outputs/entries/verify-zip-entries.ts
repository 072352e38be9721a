/** Proves that a ZIP holds exactly the expected files, each with its hash and size. */
import { type BigIntStats, fstatSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { readList } from '../../../shared/values/read.ts';
import { INVENTORY_CHUNK } from '../../../utils/bounded-work.ts';
import {
  assertQelEncryptedEntryProfile,
  closeZipReader,
  collectLocalEntryInfo,
  consumeZipEntry,
  digestZipEntry,
  ensureDir,
  flushFolder,
  isSameStamp,
  type LocalEntryInfo,
  markFailure,
  openZipReader,
  renamePathSync,
  stampOf,
  supportsHardLinks,
  verifyOnRetry,
  type ZipEntry,
  type ZipEntryDigest,
  type ZipReader,
} from '../../../utils/files/index.ts';
import {
  assertMayVerify,
  type ExpectedEntry,
  hashQuietly,
  normalizeExpectedZipEntries,
  type VerificationOptions,
} from './expected-entries.ts';

export interface ZipVerificationOptions extends VerificationOptions {
  /** Required when the files are encrypted. */
  readonly password?: string | undefined;
  /** By entry name, what another check has just read from this very archive. Those entries aren't read again. */
  readonly knownDigests?: ReadonlyMap<string, Pick<ZipEntryDigest, 'hash' | 'sizeBytes'>>;
}

export interface ExpectedZipVerification {
  readonly ok: true;
  readonly entryCount: number;
  readonly entries: readonly ExpectedEntry[];
}

const EXACT = { bigint: true } as const;

export async function withZipReader<Result>(
  path: string,
  use: (reader: ZipReader) => Promise<Result>,
): Promise<Result> {
  const reader = openZipReader(path);
  return use(reader).finally(() => closeZipReader(reader));
}

/** Whether both the open file and the path still are what the reader opened. */
const isUnchanged = ({ fd, zipPath, identity }: ZipReader): boolean =>
  [fstatSync(fd, EXACT), statSync(zipPath, { ...EXACT, throwIfNoEntry: false })].every(
    (stats) => stats && isSameStamp(identity, stampOf(stats)),
  );

const ENTRIES_DIFFER = 'ZIP_ENTRIES_DIFFER';

/** The expected entries that a check has found missing or changed; none for any other failure. */
export const differingPathsOf = (error: unknown): readonly unknown[] =>
  codeOf(error) === ENTRIES_DIFFER ? readList((error as { relativePaths?: unknown }).relativePaths) : [];

export function assertZipUnchanged(reader: ZipReader): void {
  if (!isUnchanged(reader)) throw new Error('The package archive changed during verification.');
}

export const verifyZipEntriesAgainstExpected = (
  zipPath: string,
  expected: readonly ExpectedEntry[],
  options: ZipVerificationOptions = {},
): Promise<ExpectedZipVerification> =>
  withZipReader(zipPath, (reader) => verifyExpectedZipEntriesWithReader(reader, expected, options));

export async function verifyExpectedZipEntriesWithReader(
  reader: ZipReader,
  expected: readonly ExpectedEntry[],
  options: ZipVerificationOptions = {},
): Promise<ExpectedZipVerification> {
  function guard(): void {
    assertMayVerify(options);
    assertZipUnchanged(reader);
  }

  guard();
  const { entries, lowerCasePaths } = normalizeExpectedZipEntries(expected);
  const files = [...reader.entries.values()].filter(({ name }) => !name.endsWith('/'));
  const digestOf = chooseDigester(reader, files, options);
  const names = new Set(files.map(({ name }) => name));
  const missing = entries.map(({ relativePath }) => relativePath).filter((path) => !names.has(path));
  const unexpected = [...names].filter((name) => !lowerCasePaths.has(name.toLowerCase()));
  if (missing.length || unexpected.length) {
    const list = (paths: readonly string[]) => paths.join(', ') || 'none';
    throw new QelError(
      ENTRIES_DIFFER,
      `ZIP entry set did not match the export plan. Missing: ${list(missing)}. Unexpected: ${list(unexpected)}.`,
      { relativePaths: missing },
    );
  }

  for (const [index, entry] of entries.entries()) {
    if (index % INVENTORY_CHUNK === 0) {
      await nextTurn();
      guard();
    }
    const file = reader.entries.get(entry.relativePath) as ZipEntry;
    const known = options.knownDigests?.get(file.name);
    const digest = known ?? (await digestOf(file));
    if (!known) guard();
    if (digest?.hash !== entry.sha256 || digest.sizeBytes !== entry.sizeBytes) {
      throw new QelError(
        ENTRIES_DIFFER,
        `ZIP entry integrity did not match the evidence record for ${entry.relativePath}.`,
        { relativePaths: [entry.relativePath] },
      );
    }
    if (!options.onEntryVerified) continue;
    await options.onEntryVerified({ ...entry, index });
    guard();
  }
  return { ok: true, entryCount: entries.length, entries };
}

/** An encrypted archive has all its headers checked before the first entry is read. */
function chooseDigester(
  reader: ZipReader,
  files: readonly ZipEntry[],
  { password, signal }: ZipVerificationOptions,
): (entry: ZipEntry) => Promise<ZipEntryDigest | null> {
  if (!files.some(({ encrypted }) => encrypted))
    return ({ name }) => consumeZipEntry(reader, name, { signal });
  if (!password) throw new Error('Encrypted package entry verification requires its password.');
  if (!files.every(({ encrypted }) => encrypted)) {
    throw new Error('Package verification refuses mixed encrypted and unencrypted files.');
  }
  assertEncryptedProfiles(reader, files);
  return (file) => digestZipEntry(reader, file, { password, signal });
}

/** Checks every local header, and that each of the files is encrypted as Kestrune encrypts. */
export function assertEncryptedProfiles(reader: ZipReader, files: readonly ZipEntry[]): void {
  const headers = collectLocalEntryInfo(reader);
  for (const file of files) assertQelEncryptedEntryProfile(file, headers.get(file.name) as LocalEntryInfo);
}

/** Whether `verifyAndPublishZipEntries` failed after the ZIP had got its final name. The file stays there. */
export const failedAfterPublishing = (error: unknown): boolean =>
  error instanceof Error && 'published' in error && error.published === true;

/**
 * Verifies a staged ZIP, then renames it to the destination, replacing a file there. The handle stays open across the
 * rename, which proves that the published file is the verified one. `beforePublish` is the caller's last, synchronous check.
 */
export const verifyAndPublishZipEntries = (
  stagedZipPath: string,
  destinationPath: string,
  expected: readonly ExpectedEntry[],
  options: ZipVerificationOptions & { readonly beforePublish?: () => void } = {},
): Promise<
  ExpectedZipVerification & { readonly destinationPath: string; readonly publishedSha256: string }
> =>
  withZipReader(stagedZipPath, async (reader) => {
    const verification = await verifyExpectedZipEntriesWithReader(reader, expected, options);
    const staged = await hashQuietly(stagedZipPath, options.signal);
    const changed = () => new Error('Verified ZIP staging path changed before publication.');
    if (!isSameStamp(staged.stamp, reader.identity) || staged.sizeBytes !== reader.fileSize) throw changed();
    function assertPublishable(): void {
      options.beforePublish?.();
      if (!isUnchanged(reader)) throw changed();
    }

    assertPublishable();
    ensureDir(dirname(destinationPath));
    renamePathSync(stagedZipPath, destinationPath, verifyOnRetry(assertPublishable));
    try {
      flushFolder(dirname(destinationPath));
      await confirmPublished(reader, destinationPath, staged.hash, options);
    } catch (error) {
      throw Object.assign(markFailure(error, {}), { published: true, destinationPath });
    }
    return { ...verification, destinationPath, publishedSha256: staged.hash };
  });

/** FAT changes a file's id with its name, so there the file is hashed again, even after a late cancel. */
async function confirmPublished(
  { fd, fileSize }: ZipReader,
  path: string,
  hash: string,
  { hashFile = hashQuietly }: VerificationOptions,
): Promise<void> {
  const published = statSync(path, EXACT);
  if (supportsHardLinks(dirname(path))) {
    if (isSameFile(published, fstatSync(fd, EXACT), fileSize)) return;
    throw new Error('Published ZIP is not the same file that was verified.');
  }
  const read = Number(published.size) === fileSize ? await hashFile(path) : null;
  if (read?.hash !== hash || read.sizeBytes !== fileSize) {
    throw new Error('The published ZIP did not match the verified bytes.');
  }
}

/** Ignores the times, which a rename may change. */
const isSameFile = (one: BigIntStats, other: BigIntStats, size: number): boolean =>
  one.dev === other.dev && one.ino === other.ino && Number(one.size) === size;
