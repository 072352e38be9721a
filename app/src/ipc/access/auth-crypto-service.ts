import { Worker } from 'node:worker_threads';
import { codeOf } from '../../shared/errors.ts';
import { builtFile } from '../../utils/build-folder.ts';
import { BLOCKED_MODULE } from '../../utils/fatal-process-handler.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { HashedValue, HashReply, HashRequest } from './password-hash-worker.ts';

const log = logFor('auth');

export interface AuthCryptoService {
  compare(value: string, hash: string): Promise<boolean>;
  /** One answer per entry, in their order. */
  compareMany(entries: readonly HashedValue[]): Promise<readonly boolean[]>;
  hash(value: string, rounds: number): Promise<string>;
  hashMany(values: readonly string[], rounds: number): Promise<readonly string[]>;
  /** Rejects pending requests. The next request starts a new worker. */
  close(): Promise<void>;
}

interface Pending {
  readonly resolve: (results: readonly unknown[]) => void;
  readonly reject: (error: Error) => void;
  readonly timer: NodeJS.Timeout;
}

/** Sends requests to the hashing worker, which starts on first use and handles them in order. */
export function createAuthCryptoService({ timeoutMs = 30_000 } = {}): AuthCryptoService {
  const pending = new Map<number, Pending>();
  let worker: Worker | undefined;
  let lastId = 0;

  function startWorker(): Worker {
    const started = new Worker(builtFile('password-hash-worker.js'), { argv: process.argv.slice(2) });
    started.on('message', settle);
    started.on('error', (error) => {
      log.error('The password hashing thread failed.', error);
      const isBlocked = codeOf(error) === 'ERR_DLOPEN_FAILED';
      void discard(started, isBlocked ? BLOCKED_MODULE : 'Authentication crypto worker failed.');
    });
    started.on('exit', () => discard(started, 'Authentication crypto worker stopped.'));
    started.unref(); // Must come last: adding a listener would keep the process alive again.
    return started;
  }

  function ask(request: HashRequest): Promise<readonly unknown[]> {
    return new Promise((resolve, reject) => {
      worker ??= startWorker();
      const asked = worker;
      const id = ++lastId;
      const timer = setTimeout(() => discard(asked, 'Authentication crypto operation timed out.'), timeoutMs);
      pending.set(id, { resolve, reject, timer });
      asked.postMessage({ id, request });
    });
  }

  function settle(reply: HashReply): void {
    const waiting = pending.get(reply.id);
    if (!waiting) return; // A late answer from a discarded worker.
    pending.delete(reply.id);
    clearTimeout(waiting.timer);
    if (reply.ok) waiting.resolve(reply.results);
    else waiting.reject(new Error('Authentication crypto operation failed.'));
  }

  /** When the worker hangs or fails, all its pending requests are rejected; the next request starts another. */
  async function discard(discarded: Worker | undefined, reason: string): Promise<void> {
    if (!discarded || discarded !== worker) return;
    worker = undefined;
    for (const { reject, timer } of pending.values()) {
      clearTimeout(timer);
      reject(new Error(reason));
    }
    pending.clear();
    await discarded.terminate();
  }

  const compareMany = (entries: readonly HashedValue[]) =>
    ask({ action: 'compare', entries }) as Promise<readonly boolean[]>;
  const hashMany = (entries: readonly string[], rounds: number) =>
    ask({ action: 'hash', entries, rounds }) as Promise<readonly string[]>;

  return Object.freeze({
    compareMany,
    hashMany,
    compare: async (value, hash) => (await compareMany([{ value, hash }]))[0] === true,
    hash: async (value, rounds) => (await hashMany([value], rounds))[0] as string,
    close: () => discard(worker, 'Authentication crypto service stopped.'),
  } satisfies AuthCryptoService);
}
