/*
 * Wires the sign-in screens together and starts them. `startSignIn` creates the start-up and the
 * session's life cycle, merges their functions with the page context into one object for the
 * screens, and connects the lock event and the markup actions. The host's account status then
 * decides which screen comes first. When a workspace has opened, `openDashboard` hides the overlay
 * and loads the active case.
 */
import type { OpenedWorkspace } from '../../src/shared/channels/workspace.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { perform } from '../page/operations.ts';
import { bootstrap } from '../page/workspace.ts';
import { createAuthStartup } from './auth-startup.ts';
import { hideOverlay, setStartupPhase, showScreen } from './auth-view.ts';
import { initCodesScreen } from './codes-screen.ts';
import { showRecoveryAcknowledgement } from './damaged-database-notice.ts';
import { initLoginScreen } from './login-screen.ts';
import { initNewPasswordScreens } from './new-password-screens.ts';
import { askForRestart } from './restart-notice.ts';
import { createSessionLife } from './session-life.ts';
import { initUnlockScreen, showUnlockScreen } from './unlock-screen.ts';

type Context = Pick<PageContext, 'api' | 'state' | 'showToast' | 'switchView' | 'operations'>;

const ADVICE =
  'Cases and evidence are stored separately. Restart QEL. If that does not help, contact support with the application diagnostic log (app.log).';

/** Initialises the sign-in screens and shows the first one. */
export function startSignIn(context: Context): void {
  const { api, state } = context;
  const startup = createAuthStartup({
    api,
    state,
    async bootstrap(options) {
      const opened = await bootstrap(options);
      // Awaited, so the start-up receives the opened workspace only after this call has settled.
      if ('restoreNotes' in opened) await perform('showRestoreNotes', opened.restoreNotes ?? []);
      return opened;
    },
    setStartupPhase,
    showUnlockScreen: (locked) => showUnlockScreen(state.dbEncryption, locked),
    // `needs` is declared further down. That works because this function reads it only when
    // called, which must not happen before `needs` is assigned.
    showRecoveryAcknowledgement: (recovery) => showRecoveryAcknowledgement(needs, recovery),
    openDashboard: (opened, isCurrent) => openDashboard(context, opened, isCurrent),
  });
  const life = createSessionLife(context, startup);
  const needs = { ...context, ...life, ...startup };
  const codes = initCodesScreen(needs);
  // The order matters: these screens use what the codes screen returns, and the login screen uses
  // both.
  const passwords = initNewPasswordScreens({ ...needs, ...codes });
  initLoginScreen({ ...needs, ...codes, ...passwords });
  initUnlockScreen(needs);

  api.onWorkstationLocked(life.lock);
  onMarkup('data-qel-action', { logout: life.qelLogout });
  onMarkup('data-qel-keydown', { 'auth-enter': goOnWithEnter });
  void showFirstScreen(api);
}

/** Shows the login screen at once, and switches to set-up if the host reports that no user exists. */
async function showFirstScreen(api: PageContext['api']): Promise<void> {
  showScreen('login');
  // Only the first screen takes the focus: later, it would capture what the user types in other programs.
  if (!document.hasFocus()) api.appFocusWindow().catch(() => {});
  try {
    const status = await api.authStatus();
    if (status.state === 'first_run') showScreen('setup');
    if (status.state === 'error') {
      const what = `QEL could not read the user accounts: ${status.error}`;
      // This dialog can't be dismissed, so restarting is the only way on.
      askForRestart(api, 'Nobody can sign in', `${what}\n\n${ADVICE}`);
    }
  } catch (error) {
    // The login screen is already showing and stays, so a failed request is only logged.
    console.error('authStatus failed', error);
  }
}

/** Enter moves to the next field, and submits from the last one. */
function goOnWithEnter(field: HTMLElement, event: KeyboardEvent): void {
  if (event.key !== 'Enter') return;
  event.preventDefault();
  // The field's `data-enter` names the element that follows it. A button there is clicked instead
  // of focused, which makes it the submit step.
  const next = el(field.dataset.enter ?? '');
  if (next instanceof HTMLButtonElement) next.click();
  else next.focus();
}

function openDashboard(
  { state, operations, showToast, switchView }: Context,
  opened: OpenedWorkspace,
  isCurrent: () => boolean,
): void {
  hideOverlay();
  // A missing report and a count of 0 both pass without a message.
  if (opened.custodyRelocation?.failureCount) {
    showToast(
      'Custody media relocation needs attention. Existing references were retained; affected backups or exports may fail. Contact support with the application diagnostic log (app.log).',
      'warning',
      15_000,
    );
  }
  operations.showEndedWork(opened.endedWork ?? []);
  switchView('dashboard');
  // Deferred, so that the dashboard is painted before the open case loads.
  setTimeout(() => {
    // Asked when the timer fires, not before: the session may have ended in between, and its case
    // must not load then.
    if (isCurrent() && state.activeCaseId !== null) perform('loadActiveCaseBundle')?.catch(() => {});
  });
}
