/** An export builds every part that was asked for or fails as a whole, with one message that names the part. */
import { createHash } from 'node:crypto';
import fs, { type Stats } from 'node:fs';
import { resolve } from 'node:path';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { type CopiedFile, type CopyRequest, targetPathKey } from '../../utils/files/index.ts';

export interface RequiredArtifact {
  readonly sourcePath: string;
  readonly destPath: string;
  /** How the failure message names the part. */
  readonly label: string;
  /**
   * Lets a copy of zero bytes pass. Otherwise it fails the export.
   */
  readonly allowEmpty?: boolean;
}

export const describeExportError = (error: unknown): string =>
  messageOf(error).trim() || 'Unknown export error.';

/**
 * Accepts a plain message as well as an error, and never returns, so it can end a catch handler or
 * an expression. The label `gone` gives "gone export was requested but failed: ...".
 */
export function failRequestedExportPart(label: string, error: unknown): never {
  // This refusal names its file, and reads the same whether the copy or an earlier check found the change.
  if (codeOf(error) === 'PACKAGE_ORIGINAL_REFUSED') throw error;
  throw new Error(`${label} export was requested but failed: ${describeExportError(error)}`, {
    cause: error,
  });
}

/**
 * For synchronous work only: a promise returned by `work` would reject outside this try. The copy
 * functions therefore add their own `catch`.
 */
function asPart<Result>(label: string, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    return failRequestedExportPart(label, error);
  }
}

/**
 * Puts the path and the problem before the system's message and keeps the original error as the
 * cause.
 */
function statOrExplain(path: string, problem: string): Stats {
  try {
    return fs.statSync(path);
  } catch (cause) {
    throw new Error(`${problem} at ${path}: ${describeExportError(cause)}`, { cause });
  }
}

/**
 * Its errors aren't wrapped by `asPart`. A caller that wants the usual message for a failed part
 * has to do that, as both copy functions do.
 */
export function assertRequiredExportArtifact(
  filePath: string,
  label: string,
  { allowEmpty = false } = {},
): Stats {
  if (!filePath) throw new Error(`${label} path was not resolved.`);
  const stats = statOrExplain(filePath, `${label} was not created`);
  // A size of 0 fails unless `allowEmpty` is set. A folder fails either way.
  if (!stats.isFile() || !(stats.size || allowEmpty))
    throw new Error(`${label} was empty or not a file at ${filePath}.`);
  return stats;
}

/**
 * An empty source passes here. It is refused after the copy, by `assertCopied`, unless empty files
 * are allowed.
 */
export const assertRequiredExportSource = (sourcePath: string, label: string): Stats =>
  asPart(label, () => {
    if (!sourcePath.trim()) throw new Error('Source file path was not resolved.');
    const stats = statOrExplain(sourcePath, 'Source file is missing');
    if (!stats.isFile()) throw new Error(`Source file is not readable at ${sourcePath}.`);
    return stats;
  });

/**
 * Gives no `allowEmpty`, so an empty file is refused before it is hashed.
 */
export async function hashRequiredExportArtifact(
  filePath: string,
  label: string,
  hashFile: (path: string) => Promise<string>,
): Promise<string> {
  assertRequiredExportArtifact(filePath, label);
  const hash = await hashFile(filePath).catch((cause) => {
    throw new Error(`${label} could not be hashed: ${describeExportError(cause)}`, { cause });
  });
  // Rejects a blank result only. Whether the text has the form of a SHA-256 isn't checked.
  if (!hash.trim()) throw new Error(`${label} did not produce a SHA-256 hash.`);
  return hash;
}

/** Writes a file that ships with the application into the package. Never replaces a file. */
export const writeBundledExportArtifact = ({ sourcePath, destPath, label }: RequiredArtifact) =>
  asPart(label, () => {
    const bytes = fs.readFileSync(sourcePath);
    if (!bytes.length) throw new Error('The bundled file is empty.');
    // With `wx` the write fails if the path exists, and `flush` has the data put on disk before
    // the file is closed.
    fs.writeFileSync(destPath, bytes, { flag: 'wx', flush: true });
    // Hash and size describe the bytes in memory that were just written. The file isn't read back.
    return { hash: createHash('sha256').update(bytes).digest('hex'), sizeBytes: bytes.length };
  });

/**
 * Returns what the copier returned, with any further fields of its type, once the copy on disk has
 * been checked.
 */
export async function copyRequiredExportArtifact<Copy extends CopiedFile>(
  request: RequiredArtifact & { copyFileAndHash(srcPath: string, destPath: string): Promise<Copy> },
): Promise<Copy> {
  const { sourcePath, destPath, label, copyFileAndHash } = request;
  assertCopyable(request);
  const copy = await copyFileAndHash(sourcePath, destPath).catch((error) =>
    failRequestedExportPart(label, error),
  );
  asPart(label, () => assertCopied(request, copy));
  return copy;
}

interface BatchCopy {
  readonly artifacts: readonly RequiredArtifact[];
  readonly allowEmpty?: boolean;
  /**
   * Must return one result per file, in the order of the request.
   */
  copyFilesAndHash(files: readonly CopyRequest[]): Promise<{ readonly results: readonly CopiedFile[] }>;
}

/** Checks every source first, then copies all in one job. Returns the copies in the order of the request. */
export async function copyRequiredExportArtifacts(batch: BatchCopy): Promise<readonly CopiedFile[]> {
  const { copyFilesAndHash } = batch;
  // A blank label would leave the message without a name. An empty file is allowed if either the
  // part or the whole batch says so.
  const artifacts = batch.artifacts.map((artifact) => ({
    ...artifact,
    label: artifact.label.trim() || 'Export artifact',
    allowEmpty: Boolean(artifact.allowEmpty || batch.allowEmpty),
  }));
  if (!artifacts.length) return [];
  for (const artifact of artifacts) assertCopyable(artifact);

  // An error of the job as a whole can't be pinned on one part, so it gets a general name.
  const fail = (error: unknown) => failRequestedExportPart('Export artifacts', error);
  const files = artifacts.map(({ sourcePath, destPath }) => ({ srcPath: sourcePath, destPath }));
  const { results } = await copyFilesAndHash(files).catch(fail);
  // Results are matched to parts by index. One too few would leave a part without a copy, and one
  // too many would go unnoticed.
  if (results.length !== files.length)
    fail(`Batch copy returned ${results.length} results for ${files.length} files.`);

  return artifacts.map((artifact, index) =>
    asPart(artifact.label, () => {
      const copy = results[index] as CopiedFile;
      assertCopied(artifact, copy);
      // Both paths are resolved and turned into keys first, so a different spelling of the same
      // target isn't taken for a wrong order.
      if (targetPathKey(resolve(copy.destPath)) !== targetPathKey(resolve(artifact.destPath))) {
        throw new Error('Batch copy result order did not match the requested destination.');
      }
      // Hands back the path as the caller spelled it, whatever form the job reported.
      return { ...copy, destPath: artifact.destPath };
    }),
  );
}

function assertCopyable({ sourcePath, destPath, label }: RequiredArtifact): void {
  assertRequiredExportSource(sourcePath, label);
  if (!destPath) failRequestedExportPart(label, 'Destination path was not resolved.');
}

/**
 * Looks at the file on disk rather than at the size that the copier reported.
 */
function assertCopied({ destPath, allowEmpty = false }: RequiredArtifact, copy: CopiedFile): void {
  assertRequiredExportArtifact(destPath, 'Copied artifact', { allowEmpty });
  if (!copy.hash.trim()) throw new Error('Copied artifact did not produce a SHA-256 hash.');
}

/**
 * Both hashes are normalized, so upper and lower case compare as equal. A missing or malformed
 * baseline fails even if the actual hash is just as empty.
 */
export function assertExportBaselineMatch(copy: {
  readonly expectedHash: string | null;
  readonly actualHash: string;
  readonly label?: string;
}): void {
  asPart(copy.label || 'Evidence', () => {
    const baseline = normalizeSha256(copy.expectedHash);
    if (!baseline)
      throw new Error('No valid immutable SHA-256 baseline is stored. Verify the evidence before exporting.');
    // The baseline is not empty here, so an actual hash that can't be normalized counts as a
    // mismatch.
    if (normalizeSha256(copy.actualHash) !== baseline) {
      throw new Error('Copied bytes do not match the immutable intake SHA-256 baseline.');
    }
  });
}
