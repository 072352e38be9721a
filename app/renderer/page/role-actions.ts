import type { Role } from '../../src/shared/channels/define.ts';
import { ROLE_RANK, readRole } from '../../src/shared/session.ts';
import { isDisplay, isField, isTextField, offerControl } from './role-gates.ts';
import { currentRole, currentSession, onSessionEnd, onSessionStart } from './session.ts';
import { showToast } from './toasts.ts';

export const ROLE_LABELS: Readonly<Record<Role, string>> = {
  viewer: 'Viewer',
  officer: 'Officer',
  investigator: 'Lead Investigator',
  admin: 'Admin',
};

/**
 * Hides or disables controls that the user's role may not use. Markup names the minimum role in `data-qel-min-role`;
 * the host checks every request regardless.
 */
export const qelRoleActions = Object.freeze({
  init(): void {
    onSessionStart(() => refresh());
    onSessionEnd(() => refresh());
    refresh();
    gateWhatAppears();
  },
  can,
  /** Returns whether the role suffices, and tells the user if it doesn't. `action`: "add files". */
  require(minimum: Role, action?: string): boolean {
    if (can(minimum)) return true;
    showToast(message(action), 'warning');
    return false;
  },
  refresh,
});

function can(minimum: Role): boolean {
  const role = currentRole();
  return role !== undefined && ROLE_RANK[role] >= ROLE_RANK[minimum];
}

function message(action = 'perform this action'): string {
  if (!currentSession()) return 'Sign in to continue.';
  const role = currentRole();
  return `Your role (${role ? ROLE_LABELS[role] : 'Unknown'}) cannot ${action}.`;
}

const GATED = '[data-qel-min-role]';

/** An unknown minimum role denies everyone. */
function mayUse({ dataset }: HTMLElement): boolean {
  const minimum = readRole(dataset.qelMinRole ?? '');
  return minimum !== undefined && can(minimum);
}

/** Gates the controls in an element, and the element itself. */
function refresh(root: Element = document.documentElement): void {
  const controls = root.querySelectorAll<HTMLElement>(GATED);
  for (const control of root.matches(GATED) ? [root as HTMLElement, ...controls] : controls) {
    offerControl(control, mayUse(control));
  }
}

/** Gates newly added elements before they are painted. */
function gateWhatAppears(): void {
  const observer = new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) {
      for (const node of type === 'attributes' ? [target] : addedNodes) {
        if (node instanceof Element) refresh(node);
      }
    }
  });
  observer.observe(document.documentElement, {
    subtree: true,
    childList: true,
    attributeFilter: ['data-qel-min-role', 'data-qel-editable'],
  });
}

export const GUARDED_EVENTS = [
  'click',
  'mousedown',
  'pointerdown',
  'keydown',
  'beforeinput',
  'change',
  'submit',
  'drop',
  'dragstart',
] as const;

/** Blocks input on a control that is read-only for the user's role. */
export function guardControl(event: Event): void {
  const control = event.target instanceof Element && event.target.closest<HTMLElement>(GATED);
  if (!control || mayUse(control) || isReading(control, event)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  if (!isField(control)) showToast(message(), 'warning');
  else if (isPress(event)) control.focus();
}

const isPress = ({ type }: Event): boolean => type === 'mousedown' || type === 'pointerdown';

/** Navigating, selecting and copying need no role. */
function isReading(control: HTMLElement, event: Event): boolean {
  if (event instanceof KeyboardEvent) {
    const isCopying = (event.ctrlKey || event.metaKey) && /^[ac]$/i.test(event.key) && isField(control);
    if (isCopying || event.key === 'Tab' || event.key === 'Escape') return true;
  }
  if (isTextField(control)) return isPress(event) || event.type === 'click' || event.type === 'keydown';
  return isDisplay(control) && isPress(event);
}
