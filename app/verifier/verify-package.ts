/*
 * Checks an exported package, either as a ZIP or as a folder already listed, against the manifest
 * inside it. Both ways find the manifest, read it under a size limit, parse it, and let
 * `compareFiles` judge the files relative to the manifest's prefix. They differ in how they take a
 * failed read: the ZIP way asks for an error, the folder way for a report among the results. A
 * package without a usable manifest ends in an error with advice, not in an outcome.
 */
import { codeOf, messageOf } from '../src/shared/errors.ts';
import { MAX_MANIFEST_BYTES } from '../src/shared/outputs/export-capacity.ts';
import { HIDDEN_ENTRY } from '../src/shared/packages/hidden-entries.ts';
import { MANIFEST_JSON_PATH } from '../src/shared/packages/manifest.ts';
import {
  findManifestPath,
  getManifestPrefix,
  MANIFEST_TOO_LARGE,
  normalizePath,
  type ParsedManifest,
  parseManifest,
} from '../src/shared/packages/manifest-rules.ts';
import { countOf } from '../src/shared/text.ts';
import { compareFiles, type PackageFile, type ShowProgress, type VerifierResult } from './compare-files.ts';
import { longPathAdvice } from './long-paths.ts';
import { hidesEntry, openZipEntry, readZipBlob, ZIP_ADVICE } from './read-zip.ts';
import { readStreamText } from './streams.ts';
import { judgeResults } from './verdict.ts';

export interface VerificationOutcome {
  readonly manifest: ParsedManifest;
  readonly results: readonly VerifierResult[];
  /** The package's name. */
  readonly label: string;
}

/** All paths begin with the chosen folder's name. */
export interface FolderListing {
  /**
   * Files are opened later through their `open`, so a listing can hold files that will turn out
   * unreadable.
   */
  readonly files: readonly PackageFile[];
  readonly unlistedFolders: readonly string[];
}

const EXPECTED = 'Expected: Manifest/manifest.json';
const NO_MANIFEST_IN_ZIP = `No manifest found inside this ZIP\n\n${EXPECTED}\n\nZIP verification requires an embedded QEL integrity manifest. If this package was already extracted, use Verify Extracted Folder instead. If it was exported with manifest generation disabled, re-export with manifest generation enabled to use ZIP verification.`;
const NO_MANIFEST_IN_FOLDER = `No manifest found in the selected folder\n\n${EXPECTED}\n\nMake sure you selected the top-level extracted QEL export folder.`;

export async function verifyZip(zip: File, showProgress: ShowProgress): Promise<VerificationOutcome> {
  await showProgress('Reading ZIP index...', 2, zip.name);
  const entries = await readZipBlob(zip).catch((error) => {
    // Errors that carry the `ZIP_ADVICE` code already tell the user what to do and pass unchanged;
    // others get a prefix that says what failed.
    throw codeOf(error) === ZIP_ADVICE ? error : new Error(`Could not read ZIP: ${messageOf(error)}`);
  });
  // Nothing is unpacked yet: each file gets a function that opens its entry when called. Names
  // that end in a slash stand for folders and have no content to check.
  const files = entries
    .map((entry) => ({ path: normalizePath(entry.name), open: () => openZipEntry(zip, entry) }))
    .filter(({ path }) => !path.endsWith('/'));
  await showProgress('Locating manifest...', 14, MANIFEST_JSON_PATH);
  const manifestFile = findManifestFile(files);
  if (!manifestFile) throw new Error(NO_MANIFEST_IN_ZIP);
  const manifest = parseManifestText(await readManifestText(manifestFile));
  const prefix = getManifestPrefix(manifestFile.path);
  const contents = {
    manifest,
    manifestFile,
    prefix,
    files,
    unlistedFolders: [],
    onReadError: 'throw',
  } as const;
  const results = await compareFiles(contents, showProgress);
  // Looked at only when everything else is intact, as a package that fails anyway keeps its
  // detailed results. An entry found here replaces the good verdict with an error.
  if (judgeResults(results).isVerified && (await hidesEntry(zip, entries))) throw new Error(HIDDEN_ENTRY);
  return { manifest, results, label: zip.name };
}

export async function verifyFolder(
  listing: FolderListing,
  showProgress: ShowProgress,
): Promise<VerificationOutcome> {
  const manifestFile = findManifestFile(listing.files);
  // The number of folders that couldn't be opened changes the message, because the manifest may
  // lie in one of them.
  if (!manifestFile) throw new Error(describeMissingManifest(listing.unlistedFolders.length));
  await showProgress('Reading manifest...', 12, manifestFile.path);
  const prefix = getManifestPrefix(manifestFile.path);
  // Covers only opening and reading, so errors from parsing keep their own words. The path is
  // shown without the prefix, as "Manifest/manifest.json".
  const text = await readManifestText(manifestFile).catch(() => {
    const path = manifestFile.path.slice(prefix.length);
    throw new Error(`Could not read ${path} from the selected folder. ${longPathAdvice('Its')}`);
  });
  const manifest = parseManifestText(text);
  // Brings along `unlistedFolders`, so that `compareFiles` gets the unopened folders together with
  // the files.
  const contents = { ...listing, manifest, manifestFile, prefix, onReadError: 'report' } as const;
  // "Export/Manifest/manifest.json" gives "Export".
  const label = manifestFile.path.split('/')[0] || 'Selected export folder';
  return { manifest, results: await compareFiles(contents, showProgress), label };
}

/**
 * Picks by path alone and reads nothing. Without a match the result is undefined, and each caller
 * words its own error.
 */
function findManifestFile(files: readonly PackageFile[]): PackageFile | undefined {
  const manifestPath = findManifestPath(files.map(({ path }) => path));
  return files.find(({ path }) => path === manifestPath);
}

const readManifestText = async (file: PackageFile): Promise<string | null> =>
  readStreamText(await file.open(), MAX_MANIFEST_BYTES);

function parseManifestText(text: string | null): ParsedManifest {
  // Null is how `readStreamText` says that the limit was passed. An empty manifest is a different
  // case and goes on to the parser.
  if (text === null) throw new Error(MANIFEST_TOO_LARGE);
  return parseManifest(text);
}

function describeMissingManifest(unlistedCount: number): string {
  if (!unlistedCount) return NO_MANIFEST_IN_FOLDER;
  const advice = longPathAdvice(unlistedCount === 1 ? 'Its' : 'Their');
  return `No manifest found in the selected folder. The browser could not open ${countOf(unlistedCount, 'folder')} inside it, and the manifest may be there. ${advice}`;
}
