import { onOtherUser } from './session.ts';
import { showToast } from './toasts.ts';

const QUIET_MS = 10 * 60_000;

/** When each note last got another user's words. */
const mergedAt = new Map<string, number>();
onOtherUser(() => mergedAt.clear());

/**
 * Tells that a note now holds another user's words, too. While both go on typing, each save merges them again; that is told
 * only once.
 */
export function tellMerged(
  note: string,
  message = 'Another user has changed this note, too. It now holds both texts.',
): void {
  const now = performance.now();
  const isTold = now - (mergedAt.get(note) ?? -Infinity) < QUIET_MS;
  mergedAt.set(note, now);
  if (!isTold) showToast(message, 'info', 7000);
}
