/** Runs bcrypt on a thread of its own: one password takes a quarter of a second, in which nothing else would run. */
import { parentPort } from 'node:worker_threads';
import bcrypt from 'bcrypt';
import { fitsPasswordHash } from '../../shared/password-rules.ts';

export interface HashedValue {
  readonly value: string;
  readonly hash: string;
}

/** What the thread is asked; it answers one result per entry, in their order. */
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

/** A failure says no more than that, since the hasher's own words may hold what it was given. */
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
  // The hasher would quietly take another cost than an impossible one.
  if (!Number.isInteger(rounds) || rounds < 4 || rounds > 15)
    throw new RangeError('Invalid bcrypt work factor.');
  return entries.map((value) => {
    if (!fitsPasswordHash(value)) throw new RangeError('Too long for bcrypt.');
    return bcrypt.hashSync(value, rounds);
  });
}

/** A longer text only begins like the stored one, but takes the same time to refuse. */
const matches = ({ value, hash }: HashedValue): boolean =>
  bcrypt.compareSync(value, hash) && fitsPasswordHash(value);
