/** Compares the files of a package, ZIP or folder, with its manifest. */
import {
  type DeclarationType,
  findOriginalName,
  isLeftByFileManager,
  listDeclarations,
  normalizePath,
  type ParsedManifest,
  packagePathKey,
} from '../src/shared/packages/manifest-rules.ts';
import { normalizeSha256 } from '../src/shared/values/hash.ts';
import { readRecord, readText } from '../src/shared/values/read.ts';
import { fmtBytes } from './format.ts';
import { isUnsafePath } from './read-zip.ts';
import { hashReadableStream } from './streams.ts';

export interface PackageFile {
  /** Normalized. */
  readonly path: string;
  /**
   * Called once a manifest entry has been matched to the file, so files that no entry names are
   * reported without being opened.
   */
  open(): Promise<ReadableStream<Uint8Array>>;
}

export type ResultType = DeclarationType | 'unlisted_folder' | 'unexpected_file' | 'file_manager_file';
export type Status =
  'INTACT' | 'MODIFIED' | 'MISSING' | 'COULD NOT READ' | 'NOT IN MANIFEST' | 'FROM A FILE MANAGER';

interface VerifierEntry {
  readonly type: ResultType;
  readonly filename: string;
  /** See `findOriginalName`. */
  readonly originalName: string;
  readonly relativePath: string;
  readonly sha256: string;
  /**
   * Null when the manifest gives no finite number. The hash alone then decides, and the result
   * carries the measured size.
   */
  readonly sizeBytes: number | null;
}

export interface VerifierResult extends VerifierEntry {
  readonly status: Status;
  /**
   * Set when the file was read to its end, so INTACT and MODIFIED results have it and the other
   * statuses do not.
   */
  readonly actualHash?: string;
}

/**
 * Awaited, so that the page can draw. Throws to end a run that a later one has replaced. `reading` is the file or folder
 * that is read next.
 */
export type ShowProgress = (label: string, percent: number, reading: string) => Promise<void>;

export interface PackageContents {
  readonly manifest: ParsedManifest;
  readonly manifestFile: PackageFile;
  /**
   * Joined to declared paths without a separator, so it has to bring its own slash: "Case1/" and
   * "a/b.txt" give "Case1/a/b.txt".
   */
  readonly prefix: string;
  readonly files: readonly PackageFile[];
  readonly unlistedFolders: readonly string[];
  /** In a folder, a file that can't be read is a finding. In a ZIP, the archive itself is damaged. */
  readonly onReadError: 'report' | 'throw';
}

/**
 * Checks the whole manifest before it opens a file, then reads the declared files one after
 * another in manifest order. Whatever no entry has claimed by then follows as undeclared files,
 * and the folders that could not be listed come last.
 */
export async function compareFiles(
  { manifest, manifestFile, prefix, files, unlistedFolders, onReadError }: PackageContents,
  showProgress: ShowProgress,
): Promise<VerifierResult[]> {
  const entries = buildManifestEntries(manifest);
  const byPath = new Map(files.map((file) => [file.path, file]));
  const byKey = new Map(files.map((file) => [packagePathKey(file.path), file]));
  // Of two files whose paths differ only in letter case, one is compared and the other stays undeclared.
  const undeclared = new Set(files.filter((file) => file !== manifestFile));
  // An unknown or negative size counts as 0, so it cannot pull the progress backwards.
  const declaredBytes = ({ sizeBytes }: VerifierEntry) => Math.max(sizeBytes ?? 0, 0);
  const totalBytes = entries.reduce((sum, entry) => sum + declaredBytes(entry), 0);
  const results: VerifierResult[] = [];
  let doneBytes = 0;

  // With 300 of 1000 bytes done and 200 read of a 500-byte entry, processed is 500, the share 0.5
  // and the bar at 16 + 40 = 56 %. A file longer than declared is capped at its declared size. One
  // declared as 0 or without a size counts every byte read, which can push the share past 1, so
  // the bar stops at 96 until the run is complete.
  function showEntry(entry: VerifierEntry, bytesSoFar: number): Promise<void> {
    const processed = doneBytes + Math.min(bytesSoFar, declaredBytes(entry) || bytesSoFar);
    const share = totalBytes ? processed / totalBytes : results.length / entries.length;
    return showProgress(
      `Verifying ${results.length + 1} of ${entries.length}: ${entry.filename || entry.relativePath} (${fmtBytes(processed)} of ${fmtBytes(totalBytes)})`,
      Math.min(96, Math.round(16 + share * 80)),
      entry.relativePath,
    );
  }

  async function compare(entry: VerifierEntry): Promise<VerifierResult> {
    const path = prefix + entry.relativePath;
    const key = packagePathKey(path);
    // The exact path goes first, because the map by key keeps just the last of several files that
    // share a key.
    const file = byPath.get(path) ?? byKey.get(key);
    if (!file) {
      // The added slash keeps an unlisted folder "data" from claiming "data2/x". A file below such
      // a folder may well exist, so it is not called missing.
      const isUnlisted = unlistedFolders.some((folder) => key.startsWith(`${packagePathKey(folder)}/`));
      return { ...entry, status: isUnlisted ? 'COULD NOT READ' : 'MISSING' };
    }
    // Done before reading, so that a file that fails to open is reported once and does not turn up
    // again as undeclared.
    undeclared.delete(file);
    // Stands outside the try: an error from the progress display must end the run and not be
    // recorded as an unreadable file.
    await showEntry(entry, 0);
    try {
      const { actualHash, actualSizeBytes } = await hashReadableStream(await file.open(), (bytes) =>
        showEntry(entry, bytes),
      );
      // Without a declared size, the measured size is compared with itself and passes.
      const isIntact =
        actualHash === entry.sha256 && (entry.sizeBytes ?? actualSizeBytes) === actualSizeBytes;
      return { ...entry, actualHash, sizeBytes: actualSizeBytes, status: isIntact ? 'INTACT' : 'MODIFIED' };
    } catch (error) {
      if (onReadError === 'throw') throw error;
      return { ...entry, status: 'COULD NOT READ' };
    }
  }

  for (const entry of entries) {
    const result = await compare(entry);
    results.push(result);
    // A missing or unreadable file still adds its declared size, since totalBytes includes it and
    // the bar would otherwise lag behind.
    doneBytes += declaredBytes(entry.sizeBytes === null ? result : entry);
  }
  await showProgress('Complete', 100, manifestFile.path);
  // The pattern takes the last path segment and keeps a closing slash, so "root/data/" gives
  // "data/" and a folder remains recognizable.
  const undeclaredEntry = (type: ResultType, path: string): VerifierEntry => ({
    type,
    filename: /[^/]*\/?$/.exec(path)?.[0] ?? path,
    originalName: '',
    relativePath: path.startsWith(prefix) ? path.slice(prefix.length) : path,
    sha256: '',
    sizeBytes: null,
  });
  for (const { path } of undeclared) {
    results.push(
      isLeftByFileManager(path)
        ? { ...undeclaredEntry('file_manager_file', path), status: 'FROM A FILE MANAGER' }
        : { ...undeclaredEntry('unexpected_file', path), status: 'NOT IN MANIFEST' },
    );
  }
  for (const path of unlistedFolders) {
    results.push({ ...undeclaredEntry('unlisted_folder', `${path}/`), status: 'COULD NOT READ' });
  }
  return results;
}

/**
 * One bad entry rejects the whole manifest. The comparison can therefore rely on a normalized
 * relative path and a usable hash in each entry.
 */
function buildManifestEntries(manifest: ParsedManifest): VerifierEntry[] {
  const entries = listDeclarations(manifest).map(({ type, index, declaration }) => {
    const fields = readRecord(declaration);
    const subject = `${type === 'auxiliary' ? 'auxiliary_file' : type} manifest entry`;
    const path = readText(fields.relativePath);
    if (isUnsafePath(path)) {
      throw new Error(`${subject} ${index + 1} is missing a relative path or uses an unsafe path.`);
    }
    const relativePath = normalizePath(path);
    const sha256 = normalizeSha256(fields.sha256);
    if (!sha256) throw new Error(`${subject} ${relativePath} has a missing or invalid SHA-256.`);
    // The key is looked for first because Number('') is 0, which would declare an empty file where
    // the size is merely unknown. Text that is not a number ends as null as well.
    const size = 'sizeBytes' in fields ? Number(readText(fields.sizeBytes)) : Number.NaN;
    const sizeBytes = Number.isFinite(size) ? size : null;
    const names = { filename: readText(fields.filename), originalName: findOriginalName(fields) };
    return { type, ...names, relativePath, sha256, sizeBytes };
  });
  if (!entries.length) throw new Error('manifest.json contains no file hash entries to verify.');
  return entries;
}
