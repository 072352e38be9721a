/** Checks a package ZIP against its own manifest. A manifest rewritten to fit is exposed only by the ZIP's recorded hash. */
import { existsSync } from 'node:fs';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { MAX_MANIFEST_BYTES } from '../../shared/outputs/export-capacity.ts';
import { HIDDEN_ENTRY, mayHideEntry } from '../../shared/packages/hidden-entries.ts';
import {
  INTEGRITY_NOTICE_PATH,
  INTEGRITY_NOTICE_PURPOSE,
  MANIFEST_JSON_PATH,
} from '../../shared/packages/manifest.ts';
import {
  findManifestPath,
  findOriginalName,
  getManifestPrefix,
  isLeftByFileManager,
  listDeclarations,
  MANIFEST_TOO_LARGE,
  type ParsedManifest,
  packagePathKey,
  parseManifest,
} from '../../shared/packages/manifest-rules.ts';
import {
  type CheckedPackage,
  type EntryTiming,
  type ManifestVerificationEntry,
  type PackageFileResult,
  type PackageVerificationResult,
  type VerificationFailure,
  verificationVerdict,
} from '../../shared/packages/verification.ts';
import { isRecord, readRecord, readText } from '../../shared/values/read.ts';
import {
  digestZipEntry,
  getLocalEntryDataInfo,
  normalizeAndValidateEntryName,
  type ZipEntry,
  type ZipEntryHash,
  type ZipReader,
} from '../../utils/files/index.ts';
import {
  assertEncryptedProfiles,
  assertZipUnchanged,
  withZipReader,
} from '../outputs/entries/verify-zip-entries.ts';
import { hashPackageEntries, type PackageVerificationOptions } from './hash-package-entries.ts';

/** A declaration and the archive's entry at its path. */
interface DeclaredFile {
  readonly declared: ManifestVerificationEntry;
  readonly entry: ZipEntry | undefined;
}

const NO_MANIFEST =
  'No Manifest/manifest.json found inside the ZIP. This ZIP cannot be verified because it has no embedded QEL integrity manifest.';
const NO_ENCRYPTED_MANIFEST = 'No Manifest/manifest.json found inside the encrypted ZIP.';

/**
 * Leaves the code key out altogether when no code is given, so that spreading a failure into a
 * larger result adds no undefined field.
 */
const failure = (reason: string, code?: VerificationFailure['code']): VerificationFailure => ({
  ok: false,
  reason,
  ...(code && { code }),
});

/** Never throws: every failure, a cancel included, is a result. */
export async function verifyZipPackageContents(
  zipPath: string,
  options: PackageVerificationOptions = {},
): Promise<PackageVerificationResult> {
  // Both checks come before the reader is opened, so that each gives its own plain reason. The
  // extension is compared without regard to case: "case.ZIP" passes, "case.zip.bak" does not.
  if (!existsSync(zipPath)) return failure(`File not found: ${zipPath}`);
  if (!/\.zip$/i.test(zipPath)) return failure('Not a .zip file');
  return withZipReader(zipPath, async (reader): Promise<PackageVerificationResult> => {
    const entries = [...reader.entries.values()];
    // Directory entries end in a slash. They hold no data to hash, so they must not count as
    // undeclared files later.
    const files = entries.filter(({ name }) => !name.endsWith('/'));
    // One encrypted entry is enough to choose the encrypted route, where an archive that mixes
    // both kinds gets its own failure code.
    if (!entries.some(({ encrypted }) => encrypted)) return verifyFiles(reader, files, options, false);
    // Errors of the encrypted route are caught in here, not by the outer catch, so that even a
    // wrong password yields a result that is still marked as encrypted below.
    const result = await verifyEncryptedFiles(reader, files, options).catch((error) =>
      codeOf(error) === 'INVALID_PASSWORD'
        ? failure('The export package password is incorrect.', 'invalid_password')
        : failure(messageOf(error) || 'Encrypted ZIP verification failed.'),
    );
    // The cipher is named only for a result that is ok, because only then has
    // assertEncryptedProfiles passed for the files.
    return { ...result, encrypted: true, ...(result.ok && { encryption: 'AES-256' }) };
  }).catch((error) => failure(messageOf(error) || 'ZIP verification failed.'));
}

/**
 * Returns the expected refusals, but lets errors from the profile check and from decryption escape
 * to the caller, which turns them into failures. The password is asked for first, so a mixed
 * archive is reported as such only once a password was given.
 */
async function verifyEncryptedFiles(
  reader: ZipReader,
  files: readonly ZipEntry[],
  options: PackageVerificationOptions,
): Promise<PackageVerificationResult> {
  if (!options.password) {
    return failure(
      'This export package is AES-256 encrypted. Enter its package password to verify it.',
      'password_required',
    );
  }
  // An empty list would pass the next check, since every() is true for it. That can happen with an
  // archive whose only encrypted entries are directories.
  if (!files.length) return failure('Encrypted ZIP contains no files.');
  if (!files.every(({ encrypted }) => encrypted)) {
    return failure(
      'The ZIP mixes encrypted and unencrypted files and is not a valid protected QEL package.',
      'partially_encrypted_archive',
    );
  }
  assertEncryptedProfiles(reader, files);
  return verifyFiles(reader, files, options, true);
}

/**
 * Whether the ZIP is a package: it holds a manifest, and just the files that this declares. Reads only the manifest, and
 * of an encrypted ZIP only the names. A package that was exported without a manifest is known by its integrity notice.
 * That doesn't list all files, so compare the ZIP's recorded hash, too.
 */
export const isPackageZip = (zipPath: string): Promise<boolean> =>
  withZipReader(zipPath, async (reader) => {
    // Looks at the one fixed path, whereas readDeclaredFiles can also work with a manifest below a
    // prefix. Nothing in this function catches errors: a malformed declaration rejects the promise
    // instead of giving false, so callers have to handle both.
    if (!reader.entries.has(MANIFEST_JSON_PATH)) return hasIntegrityNotice(reader);
    const files = [...reader.entries.values()].filter(({ name }) => !name.endsWith('/'));
    // Without a password the manifest can't be read, so all that is asked of an encrypted ZIP is
    // that no file in it is left unencrypted.
    if (files.some(({ encrypted }) => encrypted)) return files.every(({ encrypted }) => encrypted);
    const found = await readDeclaredFiles(reader, files, {}, false);
    // Stricter than verification, which tolerates files left by a file manager and reports a
    // missing file as one result among others. Here either makes the answer false.
    return found.ok && !found.fileManagerFiles.length && found.declaredFiles.every(({ entry }) => entry);
  });

async function hasIntegrityNotice(reader: ZipReader): Promise<boolean> {
  const notice = reader.entries.get(INTEGRITY_NOTICE_PATH);
  // There is no password at hand, so an encrypted notice counts as none.
  if (!notice || notice.encrypted) return false;
  const { buffer } = await digestZipEntry(reader, notice, {
    collect: true,
    maxOutputBytes: MAX_MANIFEST_BYTES,
  });
  // JSON.parse throws on text that isn't JSON, so a broken notice rejects rather than giving
  // false.
  return readRecord(JSON.parse(String(buffer))).purpose === INTEGRITY_NOTICE_PURPOSE;
}

/**
 * The step that isPackageZip and verifyFiles share. It reads the contents of the manifest alone
 * and pairs each declaration with an entry by path. A declaration without an entry is no failure
 * here, since it stays in the list with entry undefined and the callers judge it. A file without a
 * declaration does fail, unless a file manager left it.
 */
async function readDeclaredFiles(
  reader: ZipReader,
  files: readonly ZipEntry[],
  options: PackageVerificationOptions,
  isEncrypted: boolean,
): Promise<
  | VerificationFailure
  | {
      readonly ok: true;
      readonly manifest: ParsedManifest;
      readonly declaredFiles: readonly DeclaredFile[];
      readonly fileManagerFiles: readonly string[];
    }
> {
  const manifestPath = findManifestPath(files.map(({ name }) => name));
  const manifestEntry = files.find(({ name }) => name === manifestPath);
  if (!manifestEntry) return failure(isEncrypted ? NO_ENCRYPTED_MANIFEST : NO_MANIFEST, 'manifest_required');
  // Compares the size recorded in the ZIP before anything is decrypted, so an oversized manifest
  // is refused without spending work on it.
  if (isEncrypted && manifestEntry.uncompSize > MAX_MANIFEST_BYTES) return failure(MANIFEST_TOO_LARGE);
  const { buffer } = await digestZipEntry(reader, manifestEntry, {
    collect: true,
    maxOutputBytes: MAX_MANIFEST_BYTES,
    password: options.password,
    signal: options.signal,
  });
  const manifest = parseManifest(String(buffer));

  // Declared paths are relative to the package's root, which may lie deeper in the ZIP. With the
  // prefix "Case 5/", a declared "Files/a.jpg" is looked up as "Case 5/Files/a.jpg".
  const prefix = getManifestPrefix(manifestEntry.name);
  // The map and the lookup below must build their keys with the same function. If two files share
  // a key, the later one wins, and the earlier one then turns up among the undeclared files.
  const byPath = new Map(files.map((file) => [packagePathKey(file.name), file]));
  const declaredFiles = buildManifestEntries(manifest).map((declared) => ({
    declared,
    entry: byPath.get(packagePathKey(prefix + normalizeAndValidateEntryName(declared.relativePath))),
  }));
  // Membership is by object identity, not by name. The manifest is added because it need not
  // declare itself. Missing entries add undefined, which matches no file.
  const expected = new Set([manifestEntry, ...declaredFiles.map(({ entry }) => entry)]);
  const undeclared = files.filter((file) => !expected.has(file)).map(({ name }) => name);
  const unexpectedEntries = undeclared.filter((name) => !isLeftByFileManager(name));
  if (unexpectedEntries.length) {
    const reason = `ZIP contains ${unexpectedEntries.length} file(s) that are not declared in manifest.json.`;
    return { ...failure(reason, 'unexpected_archive_entries'), unexpectedEntries };
  }
  // Past the check above, the undeclared names that remain are just those that a file manager
  // left.
  return { ok: true, manifest, declaredFiles, fileManagerFiles: undeclared };
}

/**
 * The order matters: the list of files is settled before the costly hashing, and the ZIP is
 * checked for changes after the last read, so that the check covers all of them.
 */
async function verifyFiles(
  reader: ZipReader,
  files: readonly ZipEntry[],
  options: PackageVerificationOptions,
  isEncrypted: boolean,
): Promise<PackageVerificationResult> {
  const found = await readDeclaredFiles(reader, files, options, isEncrypted);
  if (!found.ok) return found;
  const { manifest, declaredFiles, fileManagerFiles } = found;
  const { results, diagnostics } = await compareFiles(reader, declaredFiles, options);
  const { total, intact, modified } = verificationVerdict(results, true);
  // In a damaged archive a wrong offset leaves room too, and the file's own result says more.
  if (intact === total && (await hidesEntry(reader))) return failure(HIDDEN_ENTRY);
  assertZipUnchanged(reader);
  // Here ok means that the check ran to its end, not that the files are intact, which only the
  // summary tells. Of 5 files with 3 intact and 1 modified, 1 is left as unverifiable.
  return {
    ok: true,
    manifest,
    results,
    ...readHeader(manifest),
    summary: { total, intact, modified, unverifiable: total - intact - modified },
    diagnostics: { ...(isEncrypted && { engine: 'qel-winzip-aes' }), ...diagnostics },
    fileManagerFiles,
  };
}

/**
 * Where an entry's data begins has to be read from its local header, because the central directory
 * records only where that header starts.
 */
const hidesEntry = (reader: ZipReader): Promise<boolean> =>
  mayHideEntry(
    [...reader.entries.values()],
    reader.centralOffset,
    (entry) => getLocalEntryDataInfo(reader, entry).dataOffset,
  );

/**
 * A declaration that is no record or has no path throws and so ends the whole verification. A
 * missing hash is merely flagged, and becomes the result of that one file.
 */
function buildManifestEntries(manifest: ParsedManifest): ManifestVerificationEntry[] {
  const entries = listDeclarations(manifest).map(({ type, declaration }) => {
    if (!isRecord(declaration)) throw new Error(`manifest.json contains an invalid ${type} declaration.`);
    const relativePath = readText(declaration.relativePath);
    if (!relativePath) throw new Error(`manifest.json ${type} declaration is missing relativePath.`);
    const sha256 = readText(declaration.sha256);
    const filename = readText(declaration.filename);
    // Number.isFinite doesn't convert, so a size written as the text "1024" becomes null, and
    // readResult then compares no size for that file.
    const sizeBytes = Number.isFinite(declaration.sizeBytes) ? Number(declaration.sizeBytes) : null;
    const originalName = findOriginalName(declaration);
    const fields = { type, filename, originalName, relativePath, sha256, sizeBytes, missingHash: !sha256 };
    // The computed fields are spread last, so they replace whatever the manifest has under the
    // same names. Its other fields are kept.
    return { ...declaration, ...fields };
  });
  // Without this, zero intact files out of zero would equal the total and look like a success.
  if (!entries.length) throw new Error('manifest.json contains no file entries to verify.');
  return entries;
}

/**
 * These values are what the manifest claims, and nothing here compares them with another source.
 */
const readHeader = (manifest: ParsedManifest) => ({
  caseNo: readText(readRecord(manifest.case).caseNo),
  caseTitle: readText(readRecord(manifest.case).title),
  exportedAt: readText(manifest.exportedAt) || null,
  exportedBy: readText(manifest.exportedBy) || null,
  software: readText(manifest.software) || null,
  formatVersion: readText(manifest.formatVersion) || null,
});

/**
 * Hashes the entries first and then walks the declarations in manifest order, so the results keep
 * that order however the hashing was scheduled.
 */
async function compareFiles(
  reader: ZipReader,
  files: readonly DeclaredFile[],
  options: PackageVerificationOptions,
): Promise<Pick<CheckedPackage, 'results' | 'diagnostics'>> {
  const [started, cpuAtStart] = [performance.now(), process.cpuUsage()];
  // A set, so that an entry declared twice is hashed once and both declarations read the same
  // outcome. Where the manifest has no hash there is nothing to compare, so the entry is not
  // hashed for that declaration.
  const toHash = new Set(
    files.flatMap(({ declared, entry }) => (entry && !declared.missingHash ? entry : [])),
  );
  const { outcomes, ...bytes } = await hashPackageEntries(reader, toHash, files.length, options);
  // Given the earlier reading, cpuUsage returns the difference, for the whole process and in
  // microseconds. Hence the division by 1000 below.
  const [elapsedMs, cpu] = [performance.now() - started, process.cpuUsage(cpuAtStart)];

  const entryTimings: EntryTiming[] = [];
  const methodCounts: Record<string, number> = {};
  const results = files.map(({ declared, entry }, index) => {
    const outcome = entry && !declared.missingHash ? outcomes.get(entry.name) : undefined;
    // The missing entry takes precedence: a declaration with neither a file nor a hash is reported
    // as missing_entry.
    if (!entry || !outcome) return unreadResult(declared, entry ? 'missing_manifest_hash' : 'missing_entry');
    // For a WinZip AES entry the method field only marks the encryption, and the real compression
    // method stands in the AES extra field.
    const method = entry.aes?.actualMethod ?? entry.method;
    methodCounts[method] = (methodCounts[method] ?? 0) + 1;
    // The index is the one-based place in the manifest. Files that were not read add no timing, so
    // with the second of three missing the indexes are 1 and 3.
    entryTimings.push({
      index: index + 1,
      type: declared.type,
      method,
      compressedBytes: entry.compSize,
      uncompressedBytes: entry.uncompSize,
      elapsedMs: roundMs(outcome.elapsedMs),
    });
    return readResult(declared, entry, outcome);
  });
  // The throughput of 5,000,000 bytes in 250 ms is 20,000,000 bytes per second, and an elapsed
  // time of 0 gives 0 instead of a division by zero. Sorting a copy for the slowest entry leaves
  // the timings in manifest order.
  const diagnostics = {
    archiveBytes: reader.fileSize,
    entryCount: files.length,
    ...bytes,
    elapsedMs: roundMs(elapsedMs),
    cpuUserMs: cpu.user / 1000,
    cpuSystemMs: cpu.system / 1000,
    throughputBytesPerSecond: elapsedMs && Math.round((bytes.bytesProcessed / elapsedMs) * 1000),
    methodCounts,
    slowestEntry: entryTimings.toSorted((one, other) => other.elapsedMs - one.elapsedMs)[0] ?? null,
    entryTimings,
  };
  return { results, diagnostics };
}

const roundMs = (milliseconds: number): number => Number(milliseconds.toFixed(3));

/** Sets every field of the outcome, so that a manifest can't bring its own. */
const unreadResult = (
  declared: ManifestVerificationEntry,
  reason: PackageFileResult['reason'],
): PackageFileResult => ({
  ...declared,
  match: null,
  reason,
  actualHash: null,
  expectedSizeBytes: declared.sizeBytes,
  actualSizeBytes: null,
  sizeMatch: null,
  archiveSizeConsistent: null,
  verificationError: null,
});

/**
 * Starts from the unread outcome and replaces its reason only once the entry was read without an
 * error.
 */
function readResult(
  declared: ManifestVerificationEntry,
  { uncompSize }: ZipEntry,
  { hash, error }: ZipEntryHash,
): PackageFileResult {
  // Null means that the manifest states no size. That doesn't stand in the way of a match, whereas
  // false does.
  const sizeMatch = declared.sizeBytes === null ? null : declared.sizeBytes === uncompSize;
  // The size found replaces the declared one, which lives on as expectedSizeBytes. Declared 100
  // and found 120 gives expectedSizeBytes 100, sizeBytes 120 and sizeMatch false.
  const found = {
    ...unreadResult(declared, 'unreadable_entry'),
    sizeBytes: uncompSize,
    actualSizeBytes: uncompSize,
    sizeMatch,
  };
  // The match stays null here, because an entry that can't be read proves neither that the file is
  // intact nor that it was modified.
  if (error) return { ...found, verificationError: error.message || 'ZIP entry verification failed.' };
  const match = hash === declared.sha256 && sizeMatch !== false;
  // The reader fails an entry whose length differs from the declared one.
  return { ...found, match, reason: null, actualHash: hash, archiveSizeConsistent: true };
}
