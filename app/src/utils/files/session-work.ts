/**
 * What the requests of a signed-in user are doing. When the workstation locks, its user leaves the session: requests
 * under way may finish, but nothing new can be asked for, and nobody is there to answer questions. The session goes on
 * if the same user returns, and ends otherwise.
 */
import { accessByChannel } from '../../shared/channels/index.ts';
import { QelError } from '../../shared/errors.ts';
import { FILE_JOB_WORDS } from '../../shared/file-job-words.ts';
import type { SessionRecord } from '../../shared/session.ts';
import { withTimeout } from '../flow.ts';
import { type FileJobAuthority, getFileJobAuthority, runWithFileJobAuthority } from './file-job-authority.ts';
import { cancelFileJobsOf, markFileWork } from './jobs/active-jobs.ts';

/** How long a sign-out waits for cancelled work to record its end. */
const STOP_LIMIT_MS = 10_000;

const underWay = new Map<FileJobAuthority, Promise<unknown>>();
/** Called when the user returns. */
const left = new WeakMap<SessionRecord, () => void>();

export const hasLeft = (session: SessionRecord): boolean => left.has(session);

/** Runs a request's handler under its authority. Refuses it if the user has left the session. */
export async function runRequest<Result>(
  authority: FileJobAuthority,
  handler: () => Promise<Result>,
): Promise<Result> {
  if (authority.session && hasLeft(authority.session)) {
    throw new QelError('UNAUTHENTICATED', 'Not authenticated');
  }
  const answer = runWithFileJobAuthority(authority, handler);
  underWay.set(authority, answer);
  try {
    return await answer;
  } finally {
    underWay.delete(authority);
  }
}

const requestsOf = (session: SessionRecord) =>
  [...underWay].filter(([authority]) => authority.session === session);

/** Nothing is lost when such a request ends, such as one that prepares a video to be played. */
const onlyReads = ({ channel }: FileJobAuthority): boolean => accessByChannel.get(channel) === 'viewer';

/**
 * Resolves once the requests under way have ended, except those that only read, or once the user has returned. Open
 * questions count as cancelled.
 */
export async function leaveSession(session: SessionRecord): Promise<void> {
  const returned = new Promise<void>((resolve) => left.set(session, resolve));
  const requests = requestsOf(session);
  for (const [{ questions }] of requests) for (const question of questions) question.abort();
  const work = requests.flatMap(([authority, answer]) => (onlyReads(authority) ? [] : answer));
  await Promise.race([returned, Promise.allSettled(work)]);
}

export function returnToSession(session: SessionRecord): void {
  left.get(session)?.();
  left.delete(session);
}

/**
 * Cancels the session's file jobs, and gives their requests the time to record how far they have come. Returns what each
 * of these requests was doing, in words.
 */
export async function stopFileWork(session: SessionRecord): Promise<string[]> {
  const stopped = new Map<object, string>();
  for (const { authority, type } of cancelFileJobsOf(session)) {
    // The first job of a request is the whole; its later ones are steps of that.
    if (!stopped.has(authority.questions)) stopped.set(authority.questions, FILE_JOB_WORDS[type]);
  }
  const answers = requestsOf(session).flatMap(([{ questions }, answer]) =>
    stopped.has(questions) ? answer : [],
  );
  await withTimeout(Promise.allSettled(answers), STOP_LIMIT_MS).catch(() => {});
  return [...stopped.values()];
}

/**
 * Waits for a user's answer to a dialog that `gone` closes. A question of a request whose user has left counts as
 * cancelled, and waiting for a person is no work that keeps a session alive.
 */
export async function awaitUser<Answer>(
  gone: AbortController,
  ask: () => Promise<Answer | undefined>,
): Promise<Answer | undefined> {
  const authority = getFileJobAuthority();
  if (!authority?.session) return ask();
  if (hasLeft(authority.session)) return undefined;
  markFileWork(authority.session);
  authority.questions.add(gone);
  try {
    return await ask();
  } finally {
    authority.questions.delete(gone);
  }
}
