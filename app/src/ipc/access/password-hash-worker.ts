/** Runs bcrypt in a worker: one hash takes a quarter of a second and would block the host. */
import { parentPort } from 'node:worker_threads';
import bcrypt from 'bcrypt';
import { fitsPasswordHash } from '../../shared/password-rules.ts';

export interface HashedValue {
  readonly value: string;
  readonly hash: string;
}

/** A request to the worker, which returns one result per entry, in order. */
export type HashRequest =
  | { readonly action: 'compare'; readonly entries: readonly HashedValue[] }
  | { readonly action: 'hash'; readonly entries: readonly string[]; readonly rounds: number };

export type HashReply =
  | { readonly id: number; readonly ok: true; readonly results: readonly unknown[] }
  | { readonly id: number; readonly ok: false };

const MAX_BATCH_SIZE = 32;

parentPort?.on('message', ({ id, request }: { id: number; request: HashRequest }) => {
  parentPort?.postMessage(reply(id, request));
});

/** Failures carry no details, because bcrypt's messages may contain the password. */
function reply(id: number, request: HashRequest): HashReply {
  try {
    return { id, ok: true, results: perform(request) };
  } catch {
    return { id, ok: false };
  }
}

function perform(request: HashRequest): readonly unknown[] {
  if (request.entries.length > MAX_BATCH_SIZE) throw new RangeError('Invalid bcrypt batch.');
  if (request.action === 'compare') return request.entries.map(matches);
  const { entries, rounds } = request;
  // bcrypt would silently substitute another cost for an invalid one.
  if (!Number.isInteger(rounds) || rounds < 4 || rounds > 15)
    throw new RangeError('Invalid bcrypt work factor.');
  return entries.map((value) => {
    if (!fitsPasswordHash(value)) throw new RangeError('Too long for bcrypt.');
    return bcrypt.hashSync(value, rounds);
  });
}

/** bcrypt ignores bytes past the 72nd, so a longer value is refused, after the same amount of work. */
const matches = ({ value, hash }: HashedValue): boolean =>
  bcrypt.compareSync(value, hash) && fitsPasswordHash(value);
