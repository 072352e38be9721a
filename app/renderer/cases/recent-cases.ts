import { readId, readList } from '../../src/shared/values/read.ts';
import { onCaseOpened } from '../page/open-case.ts';
import { getCurrentUser } from '../page/session.ts';

const MAX_RECENT_CASES = 10;

/** Each user of the computer has a list of their own. */
const storageKey = (): string => `qel-recent-cases-${getCurrentUser()}`;

/** The ids of the cases that the user opened last, newest first. */
export function recentCaseIds(): readonly number[] {
  try {
    return readList(JSON.parse(localStorage.getItem(storageKey()) ?? '[]')).map(readId);
  } catch {
    return []; // An unreadable list counts as empty.
  }
}

export function trackRecentCases(): void {
  onCaseOpened((id) => {
    const others = recentCaseIds().filter((one) => one !== id);
    localStorage.setItem(storageKey(), JSON.stringify([id, ...others].slice(0, MAX_RECENT_CASES)));
  });
}
