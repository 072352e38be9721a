import '../../app/renderer/main.ts';
import { confirmAsync, showPrompt } from '../../app/renderer/page/dialogs.ts';
import { isAnswered, onMarkup } from '../../app/renderer/page/markup.ts';
import { qelModalAccessibility } from '../../app/renderer/page/modal-accessibility.ts';
import { isProvided, perform } from '../../app/renderer/page/operations.ts';
import { qelRevealPathUi } from '../../app/renderer/page/reveal-path.ts';
import { qelRoleActions } from '../../app/renderer/page/role-actions.ts';
import { forgetSession } from '../../app/renderer/page/session.ts';
import { hideDbModal, showDbModal } from '../../app/renderer/page/shared-dialog.ts';
import { showToast } from '../../app/renderer/page/toasts.ts';
import { VIEW_NAMES } from '../../app/renderer/page/view-table.ts';
import { loadView } from '../../app/renderer/page/view-work.ts';
import { signInAs } from './sign-in-as.ts';

const pageModules = {
  loadAllViews: () => Promise.all(VIEW_NAMES.map(loadView)),
  confirmAsync,
  showPrompt,
  isAnswered,
  isProvided,
  onMarkup,
  perform,
  qelModalAccessibility,
  qelRevealPathUi,
  qelRoleActions,
  forgetSession,
  signInAs,
  hideDbModal,
  showDbModal,
  showToast,
};
export type PageModules = typeof pageModules;
Object.assign(globalThis, { pageModules });
