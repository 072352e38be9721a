import type { BootstrapResult } from '../../src/shared/channels/workspace.ts';
import type { PageContext } from './context.ts';
import { createEvent } from './event.ts';
import { associateInitialSetupInvestigator } from './first-administrator.ts';
import { followSession, onSessionEnd } from './session.ts';
import type { PageState } from './state.ts';
import { redrawView } from './switch-view.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
const stateLoaded = createEvent();

/** Runs whenever the page's state has been reloaded from the host. Redraw anything outside the views here. */
export const onStateLoaded = stateLoaded.on;

/**
 * Opens the workspace for the signed-in user. A run superseded by a newer one, or by the session's end, changes
 * nothing.
 */
export async function bootstrap({
  isCurrent,
}: {
  readonly isCurrent: () => boolean;
}): Promise<BootstrapResult | { readonly canceled: true }> {
  const { api, state } = context;
  const opened = await api.bootstrap();
  const paths = await api.getPaths().catch(() => null); // A damaged database is set aside when it is opened.
  if (!isCurrent()) return { canceled: true };

  state.paths = paths;
  state.dbEncryption = opened.dbEncryption;
  if (!('settings' in opened)) return opened;

  state.settings = opened.settings;
  state.cases = opened.cases;
  state.overdue = opened.overdue;
  state.overdueCount = opened.overdueCount;
  state.activeCaseId = opened.activeCaseId;
  state.archivedCount = await api.caseCountArchived().catch(() => 0);
  if (!isCurrent()) return { canceled: true };
  stateLoaded.emit();
  void makeFirstAdministratorAssignable(isCurrent);
  return opened;
}

/** The dashboard doesn't wait for it. */
async function makeFirstAdministratorAssignable(isCurrent: () => boolean): Promise<void> {
  try {
    await associateInitialSetupInvestigator(context.state.settings, isCurrent);
  } catch (error) {
    if (!isCurrent()) return;
    console.error('Initial administrator case assignment setup failed', error);
    context.showToast(
      'Case assignment setup could not be completed. QEL will retry at your next sign-in.',
      'warning',
      8000,
    );
  }
}

/** After a change that may have touched everything: asks for all lists again and redraws what the user sees. */
export async function refreshAppStateAfterOpen(): Promise<void> {
  Object.assign(context.state, await readLists());
  stateLoaded.emit();
  await redrawView();
}

/** Reads the settings again. When that fails, the page's copy stays. */
export async function refreshSettings(): Promise<void> {
  const isSameSession = followSession();
  try {
    const settings = await context.api.settingsGet();
    if (isSameSession()) adoptSettings(settings);
  } catch (error) {
    console.error('The settings could not be read again.', error);
  }
}

/** Replaces the page's copy of the settings and emits `stateLoaded`, unless nothing differs. */
export function adoptSettings(stored: PageState['settings']): void {
  const { state } = context;
  // The user may have changed these while the read was under way.
  const { theme, compact_cases } = state.settings;
  const settings = { ...stored, theme, compact_cases };
  if (JSON.stringify({ ...state.settings, ...settings }) === JSON.stringify(state.settings)) return;
  state.settings = settings;
  stateLoaded.emit();
}

/** The newest list of the cases, and the host's change stamp from before it was read. */
let newestCases: { readonly stamp: string; readonly cases: PageState['cases'] } | undefined;

/**
 * The cases that aren't archived. The host lists them again only if its database has changed. Then an administrator may
 * have renamed what their codes stand for, so the settings are read with them.
 */
export async function readCases(): Promise<PageState['cases']> {
  const isSameSession = followSession();
  const stamp = await context.api.caseGetChangeStamp();
  if (newestCases?.stamp === stamp) return newestCases.cases;
  const [cases] = await Promise.all([context.api.casesList(), refreshSettings()]);
  if (isSameSession()) newestCases = { stamp, cases };
  return cases;
}

type Lists = Pick<PageState, 'cases' | 'archivedCount' | 'overdue' | 'overdueCount'>;

/** Reads the case lists. A list that fails to load keeps its current value. */
export async function readLists(): Promise<Partial<Lists>> {
  const { api } = context;
  const requests: { readonly [List in keyof Lists]: Promise<Lists[List]> } = {
    cases: readCases(),
    archivedCount: api.caseCountArchived(),
    overdue: api.tasksOverdue(25),
    overdueCount: api.tasksOverdueCount(),
  };
  const answers = await Promise.allSettled(
    Object.entries(requests).map(async ([list, request]) => [list, await request]),
  );
  return Object.fromEntries(answers.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : [])));
}

export const qelWorkspaceState = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSessionEnd(() => {
      newestCases = undefined;
    });
  },
});
