import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import type { BootstrapResult } from '../../src/shared/channels/workspace.ts';
import type { PageContext } from './context.ts';
import { associateInitialSetupInvestigator, rememberFirstAdministrator } from './first-administrator.ts';
import { createMoment } from './moment.ts';
import { onSessionStart } from './session.ts';
import { redrawView } from './switch-view.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
const stateLoaded = createMoment();

/** Runs whenever the host has filled the page's state anew. Who shows some of it outside the views redraws it here. */
export const onStateLoaded = stateLoaded.on;

/** Opens the workspace for the signed-in user. What a newer start or a session's end overtakes changes nothing. */
export async function bootstrap({
  isCurrent,
}: {
  readonly isCurrent: () => boolean;
}): Promise<BootstrapResult | { readonly canceled: true }> {
  const { api, state } = context;
  const [paths, opened] = await Promise.all([api.getPaths().catch(() => null), api.bootstrap()]);
  if (!isCurrent()) return { canceled: true };

  state.paths = paths;
  state.dbEncryption = opened.dbEncryption;
  if (!('settings' in opened)) return opened;

  state.settings = opened.settings;
  state.cases = opened.cases as readonly CaseSummary[];
  state.overdue = opened.overdue;
  state.overdueCount = opened.overdueCount;
  state.activeCaseId = opened.activeCaseId;
  stateLoaded.happen();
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
  const { api, state } = context;
  const [cases, archivedCount, overdue, overdueCount] = await Promise.allSettled([
    api.casesList(),
    api.caseCountArchived(),
    api.tasksOverdue(25),
    api.tasksOverdueCount(),
  ]);
  if (cases.status === 'fulfilled') state.cases = cases.value as readonly CaseSummary[];
  if (archivedCount.status === 'fulfilled') state.archivedCount = archivedCount.value as number;
  if (overdue.status === 'fulfilled') state.overdue = overdue.value as readonly object[];
  if (overdueCount.status === 'fulfilled') state.overdueCount = overdueCount.value as number;
  stateLoaded.happen();
  await redrawView();
}

export const qelWorkspaceState = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSessionStart(rememberFirstAdministrator);
  },
});
