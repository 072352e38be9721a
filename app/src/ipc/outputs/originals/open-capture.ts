/*
 * Guards the use of originals that were already checked, and ends with the removal or retention of
 * their staging folder. A use selects snapshots by policy, runs one consumer, then hashes the
 * private copies again before it hands over the result. The running consumer, the disposal and the
 * retain flag are shared state: they refuse overlapping or late uses, make disposal wait, and
 * decide whether the folder may go.
 */
import { codeOf, QelError } from '../../../shared/errors.ts';
import type { ArtifactId, ExportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import {
  type FileJobOptions,
  type FileReadLease,
  flagsOf,
  type IntegrityStagingOperation,
  runFileJob,
} from '../../../utils/files/index.ts';
import { withHidden } from '../../../utils/hidden.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type {
  CaptureDisposal,
  ExportOriginalCapture,
  OriginalSnapshot,
  SnapshotContext,
  SnapshotRequest,
} from './capture-types.ts';
import { isAdmitted, policyRefusal } from './original-checks.ts';

export interface CheckedOriginals {
  readonly operation: IntegrityStagingOperation;
  readonly results: readonly ExportOriginalCheck[];
  /** Only for the originals that were read. */
  readonly snapshots: ReadonlyMap<ArtifactId, OriginalSnapshot>;
  /** Over all private copies; null if there are none. */
  readonly lease: FileReadLease | null;
  readonly job: FileJobOptions;
  assertOwner(): void;
  refresh(): Promise<void>;
}

const closed = (message = 'The export capture has closed.') =>
  new QelError('EXPORT_ORIGINAL_CLOSED', message);

/** Lends checked originals to consumers until it is disposed of. */
export function openCapture(checked: CheckedOriginals): ExportOriginalCapture {
  const { operation, results, lease, job, assertOwner, refresh } = checked;
  /** Set when a private copy changed unnoticed or a worker may still run: the folder is then left to recovery. */
  let mustRetain = false;
  let consuming: Promise<unknown> | undefined;
  // Set by the first call of dispose and never cleared; from then on new uses are refused.
  let disposal: Promise<CaptureDisposal> | undefined;

  /** Without a list, checks every private copy. */
  function assertCopies(snapshots?: readonly OriginalSnapshot[]): void {
    assertOwner();
    if (mustRetain) throw closed('Export capture protection is incomplete.');
    if (!snapshots) lease?.assertHeld();
    for (const { privatePath } of snapshots ?? []) if (privatePath) lease?.assertHeld(privatePath);
  }

  function select({ selections }: SnapshotRequest): OriginalSnapshot[] {
    if (new Set(selections.map(({ artifactId }) => artifactId)).size < selections.length) {
      throw new TypeError('Export consumption policy is invalid.');
    }
    // One refused selection fails the whole request, and the snapshots keep the order of the
    // request.
    return selections.map(({ artifactId, policy }) => {
      const snapshot = checked.snapshots.get(artifactId);
      if (snapshot && isAdmitted(snapshot.result, policy)) return snapshot;
      // An original that could not be read has a check but no snapshot, so the refusal can name
      // its fault. An unknown identity gets the general sentence only.
      throw policyRefusal(results.find((check) => check.artifactId === artifactId));
    });
  }

  /** The lease is no lock: another program can change a copy and put its times back. */
  async function hashAgain(snapshot: OriginalSnapshot): Promise<void> {
    if (!snapshot.privatePath) return;
    assertCopies([snapshot]);
    const { hash, sizeBytes } = await runFileJob('hashFile', { filePath: snapshot.privatePath }, job);
    // The lease is checked on both sides of the hash, because it could be lost while the worker
    // reads.
    assertCopies([snapshot]);
    if (hash === snapshot.hash && sizeBytes === snapshot.sizeBytes) return;
    mustRetain = true;
    throw new QelError(
      'EXPORT_ORIGINAL_CAPTURE_CHANGED',
      'A private export capture changed. The export was stopped.',
    );
  }

  async function consume<Result>(
    snapshots: readonly OriginalSnapshot[],
    consumer: (context: SnapshotContext) => Promise<Result>,
  ): Promise<Result> {
    try {
      await refresh();
      assertCopies();
      const result = await consumer({
        snapshots,
        signal: job.signal,
        // Doesn't look at the disposal, so a consumer that is already running can finish after
        // dispose was called.
        assertCurrent: () => assertCopies(snapshots),
      });
      // Hashing after the consumer is done covers the whole time in which it could read the
      // copies. If one differs, its result is withheld.
      for (const snapshot of snapshots) await hashAgain(snapshot);
      await refresh();
      assertCopies();
      return result;
    } catch (error) {
      if (flagsOf(error).workerDrainIncomplete) mustRetain = true;
      throw error;
    } finally {
      consuming = undefined;
    }
  }

  async function close(keepOperation: boolean): Promise<CaptureDisposal> {
    // Waits for the consumer whether it succeeds or fails, and only then releases the lease. The
    // retain flag is read afterwards because the consumer's last steps may still set it.
    await Promise.allSettled([consuming]);
    lease?.release();
    return disposeOfOperation(operation, mustRetain || keepOperation);
  }

  const capture: Omit<ExportOriginalCapture, 'operation'> = {
    results,
    async use(request, consumer) {
      if (disposal || mustRetain) throw closed();
      if (consuming)
        throw new QelError('EXPORT_ORIGINAL_BUSY', 'An export capture consumer is still running.');
      // A refused selection throws here, before anything is marked as running, so the capture
      // stays free for the next use.
      const running = consume(select(request), consumer);
      // The consumer's run first awaits a refresh, so its finally block can't clear this field
      // before it is set.
      consuming = running;
      return running;
    },
    assertCurrent() {
      if (disposal) throw closed();
      assertCopies();
    },
    dispose({ keepOperation = false } = {}) {
      // Repeated calls share the first disposal, so a different keepOperation in a later call has
      // no effect.
      disposal ??= close(keepOperation);
      return disposal;
    },
  };
  return Object.freeze(withHidden(capture, { operation }));
}

/** Removes the staging folder, or leaves it to recovery if it must stay or can't be removed. */
export async function disposeOfOperation(
  operation: IntegrityStagingOperation,
  mustRetain: boolean,
): Promise<CaptureDisposal> {
  try {
    if (!mustRetain) {
      await operation.cleanup();
      return { cleanupIncomplete: false, retained: false };
    }
  } catch (error) {
    logFor('outputs').warn('An export staging folder was left for recovery.', { code: codeOf(error) });
  }
  // Reached when the folder must stay, and also when its cleanup failed; both are reported alike.
  operation.retain();
  return { cleanupIncomplete: true, retained: true };
}
