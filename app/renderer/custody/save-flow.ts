/**
 * The page's side of recording a custody event.
 *
 *   prepare  the host checks the item's originals and answers with a token
 *   review   only if a check failed: the user gives a reason, or gives up
 *   commit   the host records the event
 *
 * Every end other than a confirmed commit releases the host's pending check. The answer to that release also tells
 * whether a commit went through whose own answer was lost.
 */
import type { QelApi } from '../../src/shared/channels/bridge.ts';
import type { CustodyFacts } from '../../src/shared/custody/custody-event.ts';
import type {
  CustodyCancelResult,
  CustodyPrepareResult,
} from '../../src/shared/custody/custody-recording.ts';
import { readId } from '../../src/shared/values/read.ts';

export type SavePhase = 'prepare' | 'review' | 'commit';

export interface ExceptionAcknowledgement {
  readonly exceptionReason: string;
  readonly acknowledgeException: true;
}

export interface RecordedEvent {
  readonly custodyEventId: number;
  readonly warning: string | null;
}

interface SaveRequest {
  readonly caseId: number;
  readonly evidenceId: number;
  readonly facts: CustodyFacts;
  readonly expected?: { readonly latestEventId: number | null };
  /** Whether the caller still wants the event. Not asked once the commit has been sent. */
  readonly isCurrent: () => boolean;
}

export interface SaveFlow {
  /** Resolves to null if the attempt was cancelled and nothing was recorded. */
  start(request: SaveRequest): Promise<RecordedEvent | null>;
  cancel(): Promise<void>;
  isBusy(): boolean;
}

interface Needs {
  readonly api: Pick<QelApi, 'evidenceCustodyPrepare' | 'evidenceCustodyCommit' | 'evidenceCustodyCancel'>;
  /** Resolves to null if the user gives up or the signal aborts. */
  reviewException(
    prepared: CustodyPrepareResult,
    options: { readonly signal: AbortSignal },
  ): Promise<ExceptionAcknowledgement | null>;
  onPhase(phase: SavePhase): void;
}

interface Operation {
  readonly requestId: string;
  readonly controller: AbortController;
  phase: SavePhase;
  token?: string;
  /** The cancel request by token, shared by everyone who waits for the release. */
  released?: Promise<CustodyCancelResult> | undefined;
}

export function createSaveFlow({ api, reviewException, onPhase }: Needs): SaveFlow {
  let active: Operation | null = null;

  function enter(operation: Operation, phase: SavePhase): void {
    operation.phase = phase;
    onPhase(phase);
  }

  /** A cancel by request id may arrive too early or too late for the host, so only one by token is final. */
  function release(operation: Operation): Promise<CustodyCancelResult> {
    if (!operation.token) return api.evidenceCustodyCancel({ requestId: operation.requestId });
    operation.released ??= api.evidenceCustodyCancel({ operationToken: operation.token }).catch((error) => {
      operation.released = undefined;
      throw error;
    });
    return operation.released;
  }

  async function record(
    operation: Operation,
    { isCurrent, ...event }: SaveRequest,
  ): Promise<RecordedEvent | null> {
    const { requestId, controller } = operation;
    const isWanted = () => !controller.signal.aborted && isCurrent();
    enter(operation, 'prepare');
    const prepared = await api.evidenceCustodyPrepare({ ...event, requestId });
    operation.token = prepared.operationToken;

    let acknowledgement: ExceptionAcknowledgement | null = null;
    if (prepared.requiresException && isWanted()) {
      enter(operation, 'review');
      acknowledgement = await reviewException(prepared, { signal: controller.signal });
    }
    if (!isWanted() || (prepared.requiresException && !acknowledgement)) {
      await release(operation);
      return null;
    }

    enter(operation, 'commit');
    const answer = await api.evidenceCustodyCommit({ operationToken: operation.token, ...acknowledgement });
    if (!readId(answer.custodyEventId)) {
      throw new Error('QEL could not confirm the recorded event. Reload the item before trying again.');
    }
    return { custodyEventId: answer.custodyEventId, warning: answer.integrityWarning };
  }

  async function settleFailure(operation: Operation, failure: unknown): Promise<RecordedEvent | null> {
    const isCanceled = operation.controller.signal.aborted;
    const wasCommitting = operation.phase === 'commit';
    const released = await release(operation).catch((error) => {
      throw isCanceled && !wasCommitting ? error : failure;
    });
    if (released.committed && released.custodyEventId) {
      const warning = 'Custody event recorded, but its response was interrupted. Reload the item.';
      return { custodyEventId: released.custodyEventId, warning };
    }
    if (isCanceled && (!wasCommitting || released.canceled)) return null;
    throw failure;
  }

  return Object.freeze({
    async start(request) {
      if (active) throw new Error('A custody event is already being checked. Wait for it to finish.');
      const operation: Operation = {
        requestId: crypto.randomUUID(),
        controller: new AbortController(),
        phase: 'prepare',
      };
      active = operation;
      try {
        return await record(operation, request);
      } catch (failure) {
        return await settleFailure(operation, failure);
      } finally {
        active = null;
      }
    },
    async cancel() {
      if (!active) return;
      active.controller.abort();
      await release(active);
    },
    isBusy: () => active !== null,
  } satisfies SaveFlow);
}
