import { readList, readRecord } from '../../src/shared/values/read.ts';
import type { PageContext } from '../page/context.ts';
import { currentSession, onSessionEnd } from '../page/session.ts';
import { afterSwitchView } from '../page/switch-view.ts';

const PREFIX = 'qel-search-workspace::';

let state: PageContext['state'];

/** The search's panes come back after the page had to reload, but never outlast the session. */
export const qelStoredPanes = Object.freeze({
  init(context: Pick<PageContext, 'state'>): void {
    state = context.state;
    onSessionEnd(forget);
    // The database may have been encrypted meanwhile.
    afterSwitchView(() => {
      if (state.dbEncryption?.enabled) forget();
    });
  },
});

const storageKey = (): string => `${PREFIX}${currentSession()?.username.trim().toLowerCase() || 'session'}`;

function forget(): void {
  for (const key of Object.keys(sessionStorage)) if (key.startsWith(PREFIX)) sessionStorage.removeItem(key);
}

/** The browser keeps the storage as plain text on disk, so nothing of an encrypted database may go there. */
export function storePanes(panes: readonly object[]): void {
  forget();
  if (!panes.length || state.dbEncryption?.enabled) return;
  try {
    sessionStorage.setItem(storageKey(), JSON.stringify({ panes }));
  } catch (error) {
    console.warn('The compared results could not be kept for a reload of the page.', error);
  }
}

export function readStoredPanes(): readonly unknown[] {
  try {
    return readList(readRecord(JSON.parse(sessionStorage.getItem(storageKey()) ?? 'null')).panes);
  } catch {
    return []; // An unreadable entry counts as empty.
  }
}
