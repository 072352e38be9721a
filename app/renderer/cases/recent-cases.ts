import { readId, readList } from '../../src/shared/values/read.ts';
import { onCaseOpened } from '../page/open-case.ts';
import { getCurrentUser } from '../page/session.ts';

const MOST = 10;

/** Each user of the computer has a list of their own. */
const storageKey = (): string => `qel-recent-cases-${getCurrentUser()}`;

/** The cases that the user has opened last, the newest first. */
export function recentCaseIds(): readonly number[] {
  try {
    return readList(JSON.parse(localStorage.getItem(storageKey()) ?? '[]')).map(readId);
  } catch {
    return []; // A list that can't be read begins anew.
  }
}

export function trackRecentCases(): void {
  onCaseOpened((id) => {
    const others = recentCaseIds().filter((one) => one !== id);
    localStorage.setItem(storageKey(), JSON.stringify([id, ...others].slice(0, MOST)));
  });
}
