import type { QelApi } from '../../src/shared/channels/bridge.ts';
import type { qelModalAccessibility } from './modal-accessibility.ts';
import type { qelOperations } from './operation-center/operation-center.ts';
import type { qelRevealPathUi } from './reveal-path.ts';
import type { qelRoleActions } from './role-actions.ts';
import type { PageState } from './state.ts';
import type { switchView } from './switch-view.ts';
import type { showToast } from './toasts.ts';

/**
 * What the composition root hands to every module's `init`. A module takes the members that it needs
 * (`Pick<PageContext, 'api' | 'state'>`); one that nobody provides doesn't compile.
 */
export interface PageContext {
  readonly api: QelApi;
  readonly state: PageState;
  readonly showToast: typeof showToast;
  readonly switchView: typeof switchView;
  readonly roles: typeof qelRoleActions;
  readonly modals: typeof qelModalAccessibility;
  readonly reveal: typeof qelRevealPathUi;
  readonly operations: typeof qelOperations;
}

/** A part of the page. The composition root calls `init` once, before the first sign-in. */
export interface PageModule {
  init(context: PageContext): void;
}
