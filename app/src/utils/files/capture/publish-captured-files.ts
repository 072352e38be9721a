import { existsSync, linkSync, lstatSync } from 'node:fs';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { allEnded } from '../../flow.ts';
import { withHidden } from '../../hidden.ts';
import type { PathComponentIdentity } from '../artifact-path-identity.ts';
import { flushFolder, flushFolderAsync } from '../durable-json.ts';
import { markFailure, markPublication } from '../failure-flags.ts';
import { removeFileSync, renamePathSync, verifyOnRetry } from '../rename-remove.ts';
import type { CaptureDescriptor, PreviousOutput, PublishedCapture } from './captures.ts';
import { moveIntoClaim, supportsHardLinks } from './destination-names.ts';
import {
  type FileIdentities,
  type FileIdentityRecord,
  type FileStamp,
  identitiesOfNow,
  identityChanged,
} from './file-identity.ts';

/** Files published per turn of the event loop. */
const PUBLICATION_CHUNK = 16;

/** During a publication a file has two names for a moment. */
const ANY_LINK_COUNT = { allowHardLinks: true };

const OUTPUT_CHANGED = 'The published output changed before completion.';
const BACKUP_CHANGED = 'Previous-output cleanup stopped because its identity changed.';
const CLEANUP_STOPPED = 'Published output cleanup stopped because its identity changed.';

export interface PublicationOptions {
  /** Keeps replaced outputs under their backup names and reports them, instead of deleting them. */
  readonly retainPrevious?: boolean;
  /** Caches, by folder, whether hard links and stable file ids are supported. Share it within one operation. */
  readonly capabilityCache?: Map<string, boolean>;
  /** Runs for each file under its final name, before its identity is taken. */
  readonly protect?: (path: string) => void;
}

/** `previousOutputs` is non-enumerable, and present only with `retainPrevious`. */
export type PublishedCaptures = readonly PublishedCapture[] & {
  readonly previousOutputs?: readonly PreviousOutput[];
};

/** Gives every candidate its final name, or none. Synchronous, so no other host work sees a partial result. */
export function publishCapturedFiles(
  captures: readonly CaptureDescriptor[],
  options: PublicationOptions = {},
): PublishedCaptures {
  const steps = publish(captures, { ...options, chunkSize: Number.POSITIVE_INFINITY });
  let step = steps.next();
  while (!step.done) {
    try {
      for (const folder of step.value) flushFolder(folder);
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next();
  }
  return step.value;
}

/** As `publishCapturedFiles`, but yields to the event loop between chunks. Throw from `beforeChunk` to roll back. */
export async function publishCapturedFilesInChunks(
  captures: readonly CaptureDescriptor[],
  options: PublicationOptions & { readonly beforeChunk?: () => void } = {},
): Promise<PublishedCaptures> {
  const steps = publish(captures, { ...options, chunkSize: PUBLICATION_CHUNK });
  let step = steps.next();
  while (!step.done) {
    try {
      await allEnded([nextTurn(), ...step.value.map(flushFolderAsync)]);
    } catch (error) {
      step = steps.throw(error);
      continue;
    }
    step = steps.next();
  }
  return step.value;
}

/** The expected identity of a file after a rename, which changes only its ctime. */
interface Moved {
  readonly folder: readonly PathComponentIdentity[];
  readonly stamp: FileStamp | null;
}

/** The state of one capture. `previous` and `output` are set as soon as the backup and the final name exist. */
interface Placement {
  readonly capture: CaptureDescriptor;
  readonly hasLinks: boolean;
  readonly backupPath: string;
  previous?: Moved;
  output?: Moved;
}

interface Chunking {
  readonly chunkSize: number;
  readonly beforeChunk?: () => void;
}

/** Each `yield` is a pause, and names the folders to flush before continuing. */
type Steps<Result> = Generator<readonly string[], Result, void>;

function* publish(
  captures: readonly CaptureDescriptor[],
  {
    retainPrevious = false,
    capabilityCache = new Map(),
    protect,
    ...chunking
  }: PublicationOptions & Chunking,
): Steps<PublishedCaptures> {
  const placements: Placement[] = [];
  const published: PublishedCapture[] = [];
  try {
    yield* inChunks(captures, chunking, (chunk, now) => {
      for (const { sourceIdentity, candidateIdentity, destinationIdentity } of chunk) {
        for (const record of [sourceIdentity, candidateIdentity, destinationIdentity]) now.assert(record);
      }
      for (const capture of chunk) {
        const { candidatePath, destPath } = capture;
        const hasLinks = supportsHardLinks(dirname(destPath), capabilityCache);
        const placement = { capture, hasLinks, backupPath: `${candidatePath}.previous` };
        placements.push(placement);
        place(placement);
      }
    });
    // Flush the new names: the database may be on another volume and keep its row through a power cut.
    yield [...new Set(captures.map(({ destPath }) => dirname(destPath)))];
    chunking.beforeChunk?.();
    yield* inChunks(placements, chunking, (chunk, now) => {
      for (const { capture } of chunk) protect?.(capture.destPath);
      published.push(...chunk.map((placement) => describe(placement, now)));
    });
  } catch (error) {
    throw yield* rollBack(captures, placements, chunking.chunkSize, error);
  }

  try {
    const previousOutputs = yield* settleBackups(placements, chunking.chunkSize, retainPrevious);
    return retainPrevious ? withHidden(published, { previousOutputs }) : published;
  } catch (error) {
    const partial = new QelError('FILE_JOB_PUBLICATION_PARTIAL', messageOf(error), { cause: error });
    const paths = captures.map(({ destPath }) => destPath);
    throw markPublication(markFailure(partial, { cleanupIncomplete: true }), {
      committed: true,
      publishedPaths: paths,
      attemptedPaths: paths,
      cleanupIncomplete: true,
      remainingCandidates: [],
    });
  }
}

function* inChunks<Item>(
  items: readonly Item[],
  { chunkSize, beforeChunk }: Chunking,
  visit: (chunk: readonly Item[], now: FileIdentities) => void,
): Steps<void> {
  for (let start = 0; start < items.length; start += chunkSize) {
    if (start > 0) {
      yield [];
      beforeChunk?.();
    }
    visit(items.slice(start, start + chunkSize), identitiesOfNow());
  }
}

/** Gives a candidate its final name. Fails if a file there may not be replaced. */
function place(placement: Placement): void {
  const { capture, hasLinks, backupPath } = placement;
  const { candidatePath, candidateIdentity, destPath, destinationIdentity } = capture;
  const isTaken = destinationIdentity.identity.exists;
  if (isTaken && !capture.overwrite) {
    throw new QelError('FILE_JOB_DESTINATION_EXISTS', 'The destination already exists.');
  }
  if (!hasLinks) {
    if (isTaken) placement.previous = moveWithoutLinks(destPath, backupPath, destinationIdentity);
    placement.output = moveWithoutLinks(candidatePath, destPath, candidateIdentity);
  } else if (isTaken) {
    linkSync(destPath, backupPath);
    placement.previous = movedFrom(destinationIdentity);
    const verify = () => [
      assertSameFile(candidatePath, movedFrom(candidateIdentity)),
      assertSameFile(destPath, movedFrom(destinationIdentity)),
    ];
    renamePathSync(candidatePath, destPath, verifyOnRetry(verify));
    placement.output = movedFrom(candidateIdentity);
  } else {
    linkSync(candidatePath, destPath);
    placement.output = movedFrom(candidateIdentity);
    removeFileSync(
      candidatePath,
      verifyOnRetry(() => assertSameFile(candidatePath, placement.output)),
    );
  }
}

const movedFrom = ({ identity, stamp }: FileIdentityRecord): Moved => ({
  folder: identity.parents.slice(0, -1),
  stamp,
});

/** On FAT a rename changes the file id, so the new id is read right after the rename. */
function moveWithoutLinks(from: string, to: string, record: FileIdentityRecord): Moved {
  moveIntoClaim(from, to, () => assertSameFile(from, movedFrom(record)));
  const { dev, ino } = lstatSync(to, { bigint: true });
  const { folder, stamp } = movedFrom(record);
  return { folder, stamp: stamp && { ...stamp, dev: String(dev), ino: String(ino) } };
}

function describe({ capture, hasLinks, output }: Placement, now: FileIdentities): PublishedCapture {
  const { destPath, hash, sizeBytes } = capture;
  const { identity, stamp: contentStamp } = assertMoved(now.inspect(destPath), output, OUTPUT_CHANGED);
  return withHidden(
    { destPath, hash, sizeBytes },
    { publishedIdentity: { ...identity, contentStamp }, unstableFileIds: !hasLinks },
  );
}

/** Throws unless the found file is the expected one and unmodified; returns its record. */
function assertMoved(
  found: FileIdentityRecord,
  expected: Moved | undefined,
  message: string,
  fields: readonly (keyof FileStamp)[] = ['dev', 'ino', 'size', 'mtimeNs'],
): FileIdentityRecord & { readonly stamp: FileStamp } {
  const { folder, stamp } = movedFrom(found);
  const isSame =
    stamp &&
    fields.every((field) => stamp[field] === expected?.stamp?.[field]) &&
    isDeepStrictEqual(folder, expected?.folder);
  if (!isSame) throw identityChanged(message);
  return { ...found, stamp };
}

const assertSameFile = (path: string, expected: Moved | undefined) =>
  assertMoved(identitiesOfNow().inspect(path, ANY_LINK_COUNT), expected, OUTPUT_CHANGED);

function* settleBackups(
  placements: readonly Placement[],
  chunkSize: number,
  retain: boolean,
): Steps<PreviousOutput[]> {
  const retained: PreviousOutput[] = [];
  yield* inChunks(placements, { chunkSize }, (chunk, now) => {
    for (const { backupPath: path, previous } of chunk) {
      if (!previous) continue;
      const identity = assertMoved(now.inspect(path), previous, BACKUP_CHANGED);
      if (retain) retained.push({ path, identity });
      else
        removeFileSync(
          path,
          verifyOnRetry(() => assertSameFile(path, previous)),
        );
    }
  });
  return retained;
}

/** Restores every final name. Returns the error, marked with whatever could not be undone. */
function* rollBack(
  captures: readonly CaptureDescriptor[],
  placements: readonly Placement[],
  chunkSize: number,
  thrown: unknown,
): Steps<Error> {
  const publishedPaths: string[] = [];
  const remainingCandidates: string[] = [];
  let cleanupIncomplete = false;
  yield* inChunks(placements.toReversed(), { chunkSize }, (chunk, now) => {
    for (const placement of chunk) {
      try {
        undoPlacement(placement, now);
      } catch {
        cleanupIncomplete = true;
        if (holdsOutput(placement)) publishedPaths.unshift(placement.capture.destPath);
      }
    }
  });
  yield* inChunks(captures, { chunkSize }, (chunk) => {
    const candidates = chunk.map(({ candidatePath }) => candidatePath);
    remainingCandidates.push(...candidates.filter((path) => existsSync(path)));
  });
  return markPublication(markFailure(thrown, cleanupIncomplete ? { cleanupIncomplete } : {}), {
    committed: false,
    publishedPaths,
    attemptedPaths: placements.flatMap(({ capture, output }) => (output ? [capture.destPath] : [])),
    cleanupIncomplete,
    remainingCandidates,
  });
}

function undoPlacement(
  { capture, hasLinks, backupPath, previous, output }: Placement,
  now: FileIdentities,
): void {
  const { destPath } = capture;
  const assertBackup = (at: FileIdentities) =>
    previous && assertMoved(at.inspect(backupPath, ANY_LINK_COUNT), previous, BACKUP_CHANGED);
  // Where file ids are stable, the id alone proves that the output is ours, even if it was written to.
  const fields = hasLinks ? (['dev', 'ino'] as const) : undefined;
  const assertBoth = (at: FileIdentities) => {
    assertBackup(at);
    if (output) assertMoved(at.inspect(destPath, ANY_LINK_COUNT), output, CLEANUP_STOPPED, fields);
  };
  assertBoth(now);
  const retry = verifyOnRetry(() => assertBoth(identitiesOfNow()));

  if (previous && hasLinks) {
    if (output) renamePathSync(backupPath, destPath, retry);
    else removeFileSync(backupPath, retry);
    return;
  }
  if (output) removeFileSync(destPath, retry);
  if (previous) moveIntoClaim(backupPath, destPath, () => assertBackup(identitiesOfNow()));
}

/** Whether the final name still holds the output. An unreadable path counts as yes. */
function holdsOutput({ capture, output }: Placement): boolean {
  if (!output) return false;
  try {
    const found = lstatSync(capture.destPath, { bigint: true, throwIfNoEntry: false });
    return String(found?.ino) === output.stamp?.ino && String(found?.dev) === output.stamp?.dev;
  } catch {
    return true;
  }
}
