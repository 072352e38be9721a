/** The package tree while it is built. Every file gets in through here, and comes back as its manifest entry. */
import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join, posix } from 'node:path';
import type { ExportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import {
  INTEGRITY_NOTICE_PATH,
  MANIFEST_JSON_PATH,
  MANIFEST_TEXT_PATH,
  type PackageEntry,
  VERIFIER_PAGE,
} from '../../../shared/packages/manifest.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { forEachBounded, hashWeight, splitIntoBatches } from '../../../utils/bounded-work.ts';
import {
  type CopiedFile,
  type CopyRequest,
  copyFilesAndHashWithWorker,
  flagsOf,
  hashFileWithWorker,
  markFailure,
  toSafeFailure,
} from '../../../utils/files/index.ts';
import { MAPS_FOLDER } from '../../maps/package/map-names.ts';
import { entryAt, packagePdfPaths } from '../export-manifest.ts';
import {
  assertExportBaselineMatch,
  copyRequiredExportArtifact,
  copyRequiredExportArtifacts,
  hashRequiredExportArtifact,
} from '../required-artifacts.ts';
import type { CapturedExport } from './export-state.ts';
import { createPayloadPaths, type PayloadPaths } from './payload-paths.ts';
import type { DrainWatch } from './worker-drain.ts';

export interface OriginalCopy {
  /** The original's recorded path. */
  readonly source: string;
  readonly relativePath: string;
  /** How a failure names the file. */
  readonly label: string;
  readonly allowEmpty?: boolean;
}

interface WrittenFile {
  readonly sha256: string;
  readonly sizeBytes: number;
}

export interface CopiedOriginal {
  readonly entry: PackageEntry;
  readonly integrity: ExportOriginalCheck;
}

export interface Payload extends PayloadPaths {
  readonly directory: string;
  createFolder(directory: string): Promise<void>;
  /** Writes a generated file and reads it back. Refuses an empty one, and never replaces a file. */
  write(relativePath: string, content: Buffer | string, label: string): Promise<PackageEntry>;
  /** The same for a file that `write` makes itself, in a worker, for instance. It returns the hash of what it wrote. */
  writeBy<Written extends WrittenFile>(
    relativePath: string,
    write: (path: string) => Promise<Written>,
    label: string,
  ): Promise<PackageEntry & Written>;
  /** Copies an original, and refuses it unless the copy matches its baseline. */
  copyOriginal(copy: OriginalCopy): Promise<CopiedOriginal>;
  /**
   * The same for many, side by side; `sizeBytes` only groups them into jobs. Returns them in the order given.
   * `onCopied` gets the number of files copied so far.
   */
  copyOriginals<Copy extends OriginalCopy & { readonly sizeBytes: number }>(
    copies: readonly Copy[],
    onCopied?: (done: number) => void,
  ): Promise<(Copy & CopiedOriginal)[]>;
  /** The checked copy behind `copyOriginal`, with absolute paths, for a part that words its own failures. */
  copyFileAndHash(srcPath: string, destPath: string): Promise<CopiedFile>;
}

const FIXED_FOLDERS = [
  'Manifest',
  'Audit Timeline',
  'Link Analysis',
  MAPS_FOLDER,
  'Timeline Recon',
  'Evidence/Physical',
  'Evidence/Digital',
  'Statements',
];

export function openPayload(
  directory: string,
  { bundle, originals, job, requested }: CapturedExport,
  { watch }: DrainWatch,
): Payload {
  const fixedFiles = [
    MANIFEST_JSON_PATH,
    MANIFEST_TEXT_PATH,
    INTEGRITY_NOTICE_PATH,
    VERIFIER_PAGE,
    ...Object.values(packagePdfPaths(bundle.case.caseNo)),
  ];
  const capturedSource = (path: string) => (originals.hasSource(path) ? originals.sourceFor(path) : path);

  // The entries of an archive are compared with the hashes of these copies, which are removed afterwards.
  const copying = requested.compressedPackage ? ({ ...job, callerReadsBack: true } as const) : job;

  async function copyFilesAndHash(files: readonly CopyRequest[]) {
    const startedAt = isoNow();
    const reads = files.map((file) => ({ ...file, srcPath: capturedSource(file.srcPath) }));
    const { results } = await watch(copyFilesAndHashWithWorker(reads, copying)).catch((error) => {
      const unread = files[flagsOf(error).sourceIndex ?? -1];
      if (unread) originals.refuseUnread(unread.srcPath, error);
      throw error;
    });
    const completedAt = isoNow();
    for (const [index, { srcPath, destPath }] of files.entries()) {
      originals.acceptCopy(srcPath, results[index] as CopiedFile, { destPath, startedAt, completedAt });
    }
    return { results };
  }

  const copyFileAndHash = async (srcPath: string, destPath: string) =>
    (await copyFilesAndHash([{ srcPath, destPath }])).results[0] as CopiedFile;

  const artifactOf = ({ source, relativePath, label, allowEmpty = false }: OriginalCopy) => ({
    sourcePath: source.trim(),
    destPath: join(directory, relativePath),
    label,
    allowEmpty,
  });

  function confirm({ source, relativePath, label }: OriginalCopy, copy: CopiedFile): CopiedOriginal {
    const snapshot = originals.snapshotFor(source.trim());
    assertExportBaselineMatch({ expectedHash: snapshot.hash, actualHash: copy.hash, label });
    return { entry: entryAt(relativePath, copy.hash, copy.sizeBytes), integrity: snapshot.result };
  }

  async function createFolder(relativePath: string): Promise<void> {
    await mkdir(join(directory, relativePath), { recursive: true }).catch(failAtDestination);
  }

  async function writeBy<Written extends WrittenFile>(
    relativePath: string,
    write: (path: string) => Promise<Written>,
    label: string,
  ): Promise<PackageEntry & Written> {
    const path = join(directory, relativePath);
    await createFolder(posix.dirname(relativePath));
    const written = await watch(write(path)).catch(failAtDestination);
    const hash = await hashRequiredExportArtifact(path, label, () => watch(hashFileWithWorker(path, job)));
    if (hash !== written.sha256) {
      throw new Error('A package producer conflicts with its recorded output.');
    }
    return { ...written, ...entryAt(relativePath, hash, written.sizeBytes) };
  }

  return {
    ...createPayloadPaths(FIXED_FOLDERS, fixedFiles),
    directory,
    createFolder,
    copyFileAndHash,

    writeBy,
    write: (relativePath, content, label) =>
      writeBy(
        relativePath,
        async (path) => {
          await writeFile(path, content, { flag: 'wx', flush: true });
          const sha256 = createHash('sha256').update(content).digest('hex');
          return { sha256, sizeBytes: Buffer.byteLength(content) };
        },
        label,
      ),

    copyOriginal: async (copy) =>
      confirm(copy, await copyRequiredExportArtifact({ ...artifactOf(copy), copyFileAndHash })),

    async copyOriginals<Copy extends OriginalCopy & { readonly sizeBytes: number }>(
      copies: readonly Copy[],
      onCopied?: (done: number) => void,
    ) {
      const copied: (Copy & CopiedOriginal)[][] = [];
      let done = 0;
      await forEachBounded(
        splitIntoBatches(copies, ({ sizeBytes }) => sizeBytes),
        async ({ files }, batch) => {
          const results = await copyRequiredExportArtifacts({
            artifacts: files.map(artifactOf),
            copyFilesAndHash,
          });
          copied[batch] = files.map((copy, index) => ({
            ...copy,
            ...confirm(copy, results[index] as CopiedFile),
          }));
          done += files.length;
          onCopied?.(done);
        },
        { weight: hashWeight },
      );
      return copied.flat();
    },
  };
}

function failAtDestination(error: unknown): never {
  throw toSafeFailure(markFailure(error, { side: 'destination' }));
}
