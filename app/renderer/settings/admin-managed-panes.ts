import { icon, make } from '../page/elements.ts';
import { setAttributes } from '../page/role-gates.ts';
import { currentRole, onSessionStart } from '../page/session.ts';
import { ADMIN_REQUIRED_MESSAGE } from '../page/settings-writes.ts';
import { showToast } from '../page/toasts.ts';

const FORM_CONTROLS = 'input, select, textarea, button';
const CONTROLS = `${FORM_CONTROLS}, [data-qel-action], [data-bridge-action], [role="button"], [draggable]`;
/** Fields and switches with a minimum role are already read-only through the role gates. */
const ROLE_GATED = ':is(input, select, textarea)[data-qel-min-role], [data-qel-role-value]';
/** Marks a section that every user may use, such as the one for their own password. */
const SELF_SERVICE = '[data-admin-self-service="1"]';

/** For each locked control, the function that puts its own state back. */
const unlockers = new WeakMap<HTMLElement, () => void>();

const isReadOnly = (): boolean => currentRole() !== 'admin';

/**
 * Makes a pane read-only for every role below administrator, including the controls that are drawn into it later.
 * The pane's module needs no role check of its own; the host still judges every request.
 */
export function manageAsAdminPane(pane: HTMLElement): void {
  const notice = make(
    'div',
    { class: 'banner tone-warning', 'data-admin-readonly-banner': '1', hidden: true },
    icon('lock'),
    `${ADMIN_REQUIRED_MESSAGE} You can review these settings, but only administrators can save changes.`,
  );
  pane.querySelector('.stt-pane-header')?.after(notice);

  function sync(): void {
    pane.dataset.adminReadonly = isReadOnly() ? '1' : '0';
    notice.hidden = !isReadOnly();
    for (const control of pane.querySelectorAll<HTMLElement>(CONTROLS)) {
      if (control.closest(SELF_SERVICE) || control.matches(ROLE_GATED)) continue;
      if (isReadOnly()) lock(control);
      else unlock(control);
    }
  }

  /** Catches the controls that can't be disabled, and those that their module has enabled again. */
  function guard(event: Event): void {
    const control = event.target instanceof Element && event.target.closest(CONTROLS);
    if (!isReadOnly() || !control || control.closest(SELF_SERVICE) || control.matches(ROLE_GATED)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    showToast(ADMIN_REQUIRED_MESSAGE, 'warning');
    sync();
  }

  onSessionStart(sync);
  new MutationObserver(sync).observe(pane, { childList: true, subtree: true });
  for (const type of ['click', 'change', 'dragstart']) {
    // On the window, because the page's routing listens on the document while the event is still captured.
    addEventListener(type, (event) => pane.contains(event.target as Node) && guard(event), true);
  }
}

function lock(control: HTMLElement): void {
  const changes = control.matches(FORM_CONTROLS)
    ? { disabled: '' }
    : { 'aria-disabled': 'true', ...(control.draggable && { draggable: 'false' }) };
  if (!unlockers.has(control)) {
    const own = Object.keys(changes).map((name) => [name, control.getAttribute(name)] as const);
    unlockers.set(control, () => setAttributes(control, own));
  }
  setAttributes(control, Object.entries(changes));
}

function unlock(control: HTMLElement): void {
  unlockers.get(control)?.();
  unlockers.delete(control);
}
