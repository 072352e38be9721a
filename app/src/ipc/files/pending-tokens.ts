/**
 * Checked work that waits for its user's decision, behind a single-use token: at most one entry per window.
 *
 *   preparing   the check runs; there is no token yet
 *   ready       the token is out and the expiry timer runs
 *   committing  the token was used; a cancel signals the commit and waits for its outcome
 *   canceling   waits for the check to end, then disposes of its value
 *
 * An entry is cancelled by its owner, its timer, its window's end or reload, the window's next check, the end of
 * its session, a change of its account and the host's end. Every way out disposes of the value exactly once and
 * forgets the entry, even if the disposal fails: a failed cleanup is reported and never blocks a sign-out.
 */
import { randomBytes } from 'node:crypto';
import type { SessionRecord } from '../../shared/session.ts';
import { readRecord } from '../../shared/values/read.ts';
import type { PageRequest } from '../../shell/shell.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { PendingChecks } from '../access/pending-checks.ts';

/** Window and session are compared by identity. */
export interface TokenOwner extends Pick<PageRequest, 'frame'> {
  readonly window: Pick<PageRequest['window'], 'isClosed' | 'on'>;
  readonly session: SessionRecord;
}

export interface PendingValue {
  /** Counts as incomplete if it throws or returns `cleanupIncomplete`, `retained` or `workerDrainIncomplete`. */
  dispose?(): unknown;
}

export interface PendingTokenLimits {
  /** A monotonic clock in milliseconds. */
  readonly now?: () => number;
  readonly ttlMs?: number;
  readonly limit?: number;
  /** Refuse a window's next check as `committing` while its previous one is being cancelled, instead of waiting. */
  readonly isBusyWhileCanceling?: boolean;
}

export type TokenRefusal =
  | 'canceled' // The registry has stopped, or the check was cancelled while it ran.
  | 'committing' // The window's previous entry is being committed.
  | 'overtaken' // Another check of the same window got in first.
  | 'full'
  | 'unknown' // No ready entry of this owner has the token.
  | 'expired';

export interface Cleanup {
  readonly cleanupIncomplete: boolean;
}

export interface Committed<Result> extends Cleanup {
  readonly result: Result;
}

/** A cancel that meets a running commit gets that commit's outcome if it succeeds. */
export type CancelOutcome<Result> = Committed<Result> | Cleanup;

export interface PendingTokens<Value extends PendingValue, Result> extends PendingChecks {
  /** Runs the check, after cancelling the window's previous entry. `requestId` names it until it has a token. */
  prepare(
    owner: TokenOwner,
    check: (signal: AbortSignal) => Value | Promise<Value>,
    requestId?: string,
  ): Promise<{ readonly token: string; readonly value: Value }>;
  /** Uses the token up. An error of `work` is passed on, marked `cleanupIncomplete` if the disposal failed too. */
  commit(
    owner: TokenOwner,
    token: string,
    work: (value: Value, signal: AbortSignal, isExpired: () => boolean) => Result | Promise<Result>,
  ): Promise<Committed<Result>>;
  /** Returns null if the owner has no such entry. */
  cancel(
    owner: TokenOwner,
    which: { readonly token: string } | { readonly requestId: string },
  ): Promise<CancelOutcome<Result> | null>;
  /** Cancels every entry and refuses new ones from then on. */
  dispose(): Promise<Cleanup>;
}

interface Entry<Value, Result> {
  readonly owner: TokenOwner;
  readonly requestId: string | undefined;
  readonly controller: AbortController;
  readonly stopWatching: readonly (() => void)[];
  state: 'preparing' | 'ready' | 'committing' | 'canceling';
  checking?: Promise<Value>;
  ready?: { readonly token: string; readonly value: Value; readonly expiresAt: number };
  timer?: NodeJS.Timeout;
  committing?: Promise<Committed<Result>>;
  dropping?: Promise<Cleanup>;
}

export function createPendingTokens<Value extends PendingValue, Result>(
  refuse: (reason: TokenRefusal) => Error,
  {
    now = () => performance.now(),
    ttlMs = 5 * 60_000,
    limit = 64,
    isBusyWhileCanceling,
  }: PendingTokenLimits = {},
): PendingTokens<Value, Result> {
  type Own = Entry<Value, Result>;
  const entries = new Map<TokenOwner['window'], Own>();
  let isStopped = false;

  function entryOf({ window, frame, session }: TokenOwner): Own | undefined {
    const entry = entries.get(window);
    return entry?.owner.frame === frame && entry.owner.session === session ? entry : undefined;
  }

  function admit(owner: TokenOwner, requestId: string | undefined): Own {
    if (isStopped || owner.window.isClosed) throw refuse('canceled');
    if (entries.has(owner.window)) throw refuse('overtaken');
    if (entries.size >= limit) throw refuse('full');
    const entry: Own = {
      owner: { ...owner },
      requestId,
      controller: new AbortController(),
      state: 'preparing',
      stopWatching: (['closed', 'crashed', 'navigating'] as const).map((notice) =>
        owner.window.on(notice, () => void cancelEntry(entry)),
      ),
    };
    entries.set(owner.window, entry);
    return entry;
  }

  async function cancelEntry(entry: Own): Promise<CancelOutcome<Result>> {
    if (entry.state !== 'committing') entry.state = 'canceling';
    clearTimeout(entry.timer);
    entry.controller.abort(refuse('canceled'));
    // A failed commit is reported to its own caller.
    return (await entry.committing?.catch(() => undefined)) ?? drop(entry);
  }

  function drop(entry: Own): Promise<Cleanup> {
    entry.dropping ??= disposeOfValue(entry.checking).then((cleanupIncomplete) => {
      entries.delete(entry.owner.window);
      for (const stop of entry.stopWatching) stop();
      return { cleanupIncomplete };
    });
    return entry.dropping;
  }

  async function commitThenDrop(entry: Own, work: () => Result | Promise<Result>) {
    try {
      return { result: await work(), ...(await drop(entry)) };
    } catch (error) {
      const cleanup = await drop(entry);
      throw cleanup.cleanupIncomplete && error instanceof Error ? Object.assign(error, cleanup) : error;
    }
  }

  async function cancelAll(isMeant: (owner: TokenOwner) => boolean): Promise<Cleanup> {
    const meant = [...entries.values()].filter(({ owner }) => isMeant(owner));
    const outcomes = await Promise.all(meant.map(cancelEntry));
    return { cleanupIncomplete: outcomes.some(({ cleanupIncomplete }) => cleanupIncomplete) };
  }

  return Object.freeze({
    async prepare(owner, check, requestId) {
      const previous = entries.get(owner.window);
      const isBusy =
        previous?.state === 'committing' || (isBusyWhileCanceling && previous?.state === 'canceling');
      if (isBusy && !isStopped) throw refuse('committing');
      if (previous) await cancelEntry(previous);
      const entry = admit(owner, requestId);
      const { signal } = entry.controller;
      entry.checking = Promise.resolve(signal).then(check);
      try {
        const value = await entry.checking;
        signal.throwIfAborted();
        const token = randomBytes(32).toString('hex');
        entry.state = 'ready';
        entry.ready = { token, value, expiresAt: now() + ttlMs };
        entry.timer = setTimeout(() => cancelEntry(entry), ttlMs).unref();
        return { token, value };
      } catch (error) {
        await drop(entry);
        throw error;
      }
    },

    async commit(owner, token, work) {
      const entry = entryOf(owner);
      if (entry?.state !== 'ready' || entry.ready?.token !== token) throw refuse('unknown');
      const { value, expiresAt } = entry.ready;
      const isExpired = () => now() >= expiresAt;
      if (isExpired()) {
        await cancelEntry(entry);
        throw refuse('expired');
      }
      entry.state = 'committing';
      clearTimeout(entry.timer);
      entry.committing = commitThenDrop(entry, () => work(value, entry.controller.signal, isExpired));
      return entry.committing;
    },

    async cancel(owner, which) {
      const entry = entryOf(owner);
      const isMeant =
        'token' in which ? entry?.ready?.token === which.token : entry?.requestId === which.requestId;
      return entry && isMeant ? cancelEntry(entry) : null;
    },

    cancelSession: (session) => cancelAll((owner) => owner.session === session),
    cancelUser: (userId) => cancelAll((owner) => owner.session.userId === userId),

    dispose() {
      isStopped = true;
      return cancelAll(() => true);
    },
  } satisfies PendingTokens<Value, Result>);
}

/** Waits for the check, then disposes of its value. Returns whether something may be left on the disk. */
async function disposeOfValue(checking: Promise<PendingValue> | undefined): Promise<boolean> {
  let value: PendingValue | undefined;
  try {
    value = await checking;
  } catch (error) {
    return saysIncomplete(error); // A failed check has cleaned up after itself, or says that it couldn't.
  }
  try {
    return saysIncomplete(await value?.dispose?.());
  } catch (error) {
    logFor('files').warn('A pending file check could not be cleaned up.', error);
    return true;
  }
}

function saysIncomplete(outcome: unknown): boolean {
  const { cleanupIncomplete, retained, workerDrainIncomplete } = readRecord(outcome);
  return [cleanupIncomplete, retained, workerDrainIncomplete].includes(true);
}
