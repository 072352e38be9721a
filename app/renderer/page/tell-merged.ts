import { BOTH_KEPT } from '../../src/shared/cases/note-merge.ts';
import { onOtherUser } from './session.ts';
import { showToast } from './toasts.ts';

const QUIET_MS = 10 * 60_000;

/** When each note last got another user's words. */
const mergedAt = new Map<string, number>();
onOtherUser(() => mergedAt.clear());

/**
 * Tells that a note now holds another user's words, too. While both go on typing, each save merges them again; that is told
 * only once. `hasConflict` is the host's answer: lines that now stand in the note twice are told each time.
 */
export function tellMerged(
  note: string,
  hasConflict: boolean,
  message = 'Another user has changed this note, too. It now holds both texts.',
): void {
  const now = performance.now();
  const isTold = now - (mergedAt.get(note) ?? -Infinity) < QUIET_MS;
  mergedAt.set(note, now);
  if (hasConflict) tellBothKept();
  else if (!isTold) showToast(message, 'info', 7000);
}

export const tellBothKept = (): void => showToast(BOTH_KEPT, 'warning', 7000);
