import { formatActionError } from './action-error.ts';
import type { PageContext } from './context.ts';
import { followSession } from './session.ts';
import type { PageState } from './state.ts';
import { adoptSettings, refreshSettings } from './workspace.ts';

/** Gets the key's value and all settings as stored now. Returns the new value, or undefined to write nothing. */
export type ApplyChange = (stored: unknown, settings: PageState['settings']) => unknown;

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** The newest change of each key; the next one waits for it. */
const queues = new Map<string, Promise<unknown>>();

export const qelSettingChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

/**
 * Changes a shared setting and returns whether it was stored; `state.settings` is up to date by then. The change is
 * applied to the stored value, not to the page's copy, so that another administrator's changes survive. A failure
 * shows an error toast with `action` as its subject: "Saving the locations".
 */
export async function changeSetting(key: string, action: string, apply: ApplyChange): Promise<boolean> {
  const isSameSession = followSession();
  try {
    return await changeSettingOrThrow(key, apply);
  } catch (error) {
    console.error(`${action} failed.`, error);
    if (isSameSession()) context.showToast(formatActionError(action, error), 'error', 7000);
    return false;
  }
}

/** The same for a caller that reports the failure itself. */
export function changeSettingOrThrow(key: string, apply: ApplyChange): Promise<boolean> {
  const isSameSession = followSession();
  const run = () => readApplyWrite(key, apply, () => isSameSession());
  const change = (queues.get(key) ?? Promise.resolve()).then(run, run);
  queues.set(key, change);
  return change;
}

async function readApplyWrite(
  key: string,
  apply: ApplyChange,
  isSameSession: () => boolean,
): Promise<boolean> {
  const { api, state } = context;
  const settings = await api.settingsGet();
  if (!isSameSession()) return false;
  adoptSettings(settings);
  const value = apply(settings[key], settings);
  if (value === undefined) return false;

  const answer = await api.settingsSet(key, value);
  if (!answer.ok) throw new Error(answer.error);
  if (isSameSession()) {
    adoptSettings({ ...state.settings, [key]: answer.value });
    await refreshSettings(); // The host may have changed dependent keys, too.
  }
  return true;
}
