/*
 * Starts the page's program by importing it, then exposes a choice of its modules as one global
 * object. Both share the same module instances, so what a test does through `pageModules` acts on
 * the running page and not on a copy.
 */
import '../../app/renderer/main.ts';
import { confirmAsync, showPrompt } from '../../app/renderer/page/dialogs.ts';
import { giveBack } from '../../app/renderer/page/give-back.ts';
import { isAnswered, onMarkup } from '../../app/renderer/page/markup.ts';
import { qelModalAccessibility } from '../../app/renderer/page/modal-accessibility.ts';
import { isProvided, perform } from '../../app/renderer/page/operations.ts';
import { qelRevealPathUi } from '../../app/renderer/page/reveal-path.ts';
import { qelRoleActions } from '../../app/renderer/page/role-actions.ts';
import { forgetSession } from '../../app/renderer/page/session.ts';
import { hideDbModal, showDbModal } from '../../app/renderer/page/shared-dialog.ts';
import { switchView } from '../../app/renderer/page/switch-view.ts';
import { showToast } from '../../app/renderer/page/toasts.ts';
import { VIEW_NAMES } from '../../app/renderer/page/view-table.ts';
import { loadView } from '../../app/renderer/page/view-work.ts';
import { signInAs } from './sign-in-as.ts';

const pageModules = {
  // Loads the views in parallel and settles when the last one has, or rejects with the first
  // failure.
  loadAllViews: () => Promise.all(VIEW_NAMES.map(loadView)),
  confirmAsync,
  showPrompt,
  giveBack,
  isAnswered,
  isProvided,
  onMarkup,
  perform,
  qelModalAccessibility,
  qelRevealPathUi,
  qelRoleActions,
  forgetSession,
  signInAs,
  switchView,
  hideDbModal,
  showDbModal,
  showToast,
};
/**
 * Derived from the object, so a test that calls something not exposed here fails the type check.
 */
export type PageModules = typeof pageModules;
Object.assign(globalThis, { pageModules });
