/*
 * Sets up the application's frame in a page for tests and puts a handful of its functions within
 * their reach. Everything runs once, on loading: a fresh state goes into one context, the modules
 * are initialised with it, and the sign-in screen is shown. Then `tools` becomes a global, through
 * which a test can start a session without a host, switch views, or feed in progress events as if
 * a host had sent them.
 */
import { showScreen } from '../../app/renderer/access/auth-view.ts';
import { qelAllCasesUi } from '../../app/renderer/cases/all-cases.ts';
import { qelCaseChanges } from '../../app/renderer/cases/case-changes.ts';
import { qelCommandPalette } from '../../app/renderer/page/command-palette.ts';
import { confirmDiscard } from '../../app/renderer/page/dialogs.ts';
import { giveBack } from '../../app/renderer/page/give-back.ts';
import { listenToMarkup } from '../../app/renderer/page/markup-listeners.ts';
import { qelModalAccessibility } from '../../app/renderer/page/modal-accessibility.ts';
import { qelNavigationUi } from '../../app/renderer/page/navigation.ts';
import { qelOpenCase } from '../../app/renderer/page/open-case.ts';
import { qelOperations } from '../../app/renderer/page/operation-center/operation-center.ts';
import { before } from '../../app/renderer/page/operations.ts';
import { qelPanesUi } from '../../app/renderer/page/panes.ts';
import { listUnsaved } from '../../app/renderer/page/pending-edits.ts';
import { qelRoleActions } from '../../app/renderer/page/role-actions.ts';
import { forgetSession } from '../../app/renderer/page/session.ts';
import { withSettingsWrites } from '../../app/renderer/page/settings-writes.ts';
import { qelShortcutsUi } from '../../app/renderer/page/shortcuts.ts';
import { createPageState } from '../../app/renderer/page/state.ts';
import { switchView } from '../../app/renderer/page/switch-view.ts';
import { qelTagChipsUi } from '../../app/renderer/page/tag-chips.ts';
import { qelThemeUi } from '../../app/renderer/page/theme.ts';
import { showToast } from '../../app/renderer/page/toasts.ts';
import { qelWorkspaceState } from '../../app/renderer/page/workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import type { FileJobProgressEvent } from '../../app/src/shared/channels/events.ts';
import { signInAs } from './sign-in-as.ts';

declare const qelApi: QelApi;
/**
 * Takes a message as JSON text in parts. The event sent below fits into one part, which is
 * therefore also the last.
 */
declare const hostPort: { receive(part: string, isLast: boolean): void };

// The frame with its tools, and without the views' own modules: a test brings what it needs of them.
const state = createPageState();
const context = {
  api: withSettingsWrites(qelApi, showToast),
  state,
  showToast,
  switchView,
  roles: qelRoleActions,
  modals: qelModalAccessibility,
};
listenToMarkup();
// Has its own arguments, which is why it is not in the list of modules; they reach it as `modals`
// in the context.
qelModalAccessibility.init({ confirmDiscard, giveBack });
const modules = [
  qelRoleActions,
  qelNavigationUi,
  qelWorkspaceState,
  qelOpenCase,
  qelCaseChanges,
  qelAllCasesUi,
  qelOperations,
  qelThemeUi,
  qelPanesUi,
  qelTagChipsUi,
  qelCommandPalette,
  qelShortcutsUi,
];
// The modules get the same object one after the other, so `tools.state` is the very state they
// work on.
for (const module of modules) module.init(context);
showScreen('login');

/** Simulates a file job event from the host. */
const tellOfFileJob = (data: FileJobProgressEvent): void =>
  hostPort.receive(JSON.stringify({ kind: 'notice', event: 'file-job:progress', data }), true);

const tools = {
  state,
  signInAs,
  forgetSession,
  showToast,
  tellOfFileJob,
  switchView,
  before,
  qelOperations,
  listUnsaved,
  qelTagChipsUi,
};
/**
 * Derived from the object, so that a test's declaration of the global cannot drift from what is
 * really there.
 */
export type PageTools = typeof tools;
Object.assign(globalThis, { tools });
