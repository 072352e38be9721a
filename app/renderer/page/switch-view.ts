import { el, icon, make } from './elements.ts';
import { createEvent } from './event.ts';
import { isAnswered } from './markup.ts';
import { qelRoleActions } from './role-actions.ts';
import { followSession } from './session.ts';
import { showToast } from './toasts.ts';
import { type TopbarButton, VIEW_NAMES, VIEWS, type ViewName } from './view-table.ts';
import { enterView, isLate, leaveView, returnsOnFailure } from './view-work.ts';

let currentView: ViewName | null = null;
/** Incremented at each switch, so that late work can tell that it was superseded. */
let newestSwitch = 0;

const switching = createEvent<[next: ViewName, previous: ViewName | null]>();
const switched = createEvent<[view: ViewName]>();

export const getCurrentView = (): ViewName | null => currentView;
/** Runs before the current view is left, also when the same view is entered again. */
export const beforeSwitchView = switching.on;
export const afterSwitchView = switched.on;

/** Shows the view and returns true, or returns false and leaves everything as it is. */
export function switchView(wanted: string): boolean {
  const name = VIEW_NAMES.find((one) => one === wanted);
  if (!name) return false;
  const { gate } = VIEWS[name];
  if (gate && !qelRoleActions.require(gate.minimum, gate.action)) return false;

  const previous = currentView;
  switching.emit(name, previous);
  if (previous && previous !== name) leaveView(previous);
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && !el(`view-${name}`).contains(focused)) focused.blur();

  currentView = name;
  newestSwitch += 1;
  show(name);
  showButtons(name);
  switched.emit(name);
  void fillView(name, previous).then((isCurrent) => {
    if (isCurrent) focusView(name);
  });
  return true;
}

/** Loads and draws the shown view again, because what it shows has changed. */
export async function redrawView(): Promise<void> {
  if (currentView) await fillView(currentView, currentView);
}

/** Loads and draws the view. Returns whether it is still the current one. A failure affects no other view. */
async function fillView(name: ViewName, previous: ViewName | null): Promise<boolean> {
  const thisSwitch = newestSwitch;
  const isSameSession = followSession();
  const isCurrent = () => newestSwitch === thisSwitch && isSameSession();
  await null; // Yield one microtask: the caller finishes first, and the view is still filled before the next frame.
  try {
    await enterView(name, { previous, isCurrent }, () => showButtons(name));
  } catch (error) {
    console.error('View initialization failed.', error);
    if (isCurrent() && returnsOnFailure(name)) goBack(name, previous);
  }
  return isCurrent();
}

function goBack(name: ViewName, previous: ViewName | null): void {
  showToast(`${VIEWS[name].title} could not load. Please refresh QEL and try again.`, 'error', 7000);
  leaveView(name);
  currentView = null; // If the previous view fails as well, the dashboard is shown, not this one again.
  switchView(previous === name ? 'dashboard' : (previous ?? 'dashboard'));
}

function focusView(name: ViewName): void {
  const view = el(`view-${name}`);
  if (!view.contains(document.activeElement)) view.focus({ preventScroll: true });
}

function show(name: ViewName): void {
  for (const one of VIEW_NAMES) {
    const view = el(`view-${one}`);
    const isShown = one === name;
    view.classList.toggle('active', isShown);
    view.hidden = !isShown;
    view.inert = !isShown;
    view.ariaHidden = String(!isShown);
    view.role = isShown ? 'main' : null;
  }
  markNavItem(VIEWS[name].navItem);
  nameView(name);
}

/** Updates the view's title wherever the page shows it. */
export function nameView(name: ViewName, title = VIEWS[name].title, label = VIEWS[name].label): void {
  el('topbar-title').textContent = title;
  el('page-label').textContent = `View: ${label ?? title}`;
  el(`view-${name}`).ariaLabel = title;
  document.title = `${title} | ${qelMeta.shortName}`;
}

/** Marks the active item of the sidebar. */
export function markNavItem(id: string): void {
  for (const item of document.querySelectorAll<HTMLElement>('.nav-item')) {
    const isShown = item.id === id;
    item.classList.toggle('active', isShown);
    item.ariaCurrent = isShown ? 'page' : null;
  }
  requestAnimationFrame(moveHighlight);
}

/** The highlight slides between the items of the main list; the footer's items have their own background. */
export function moveHighlight(): void {
  const list = document.querySelector<HTMLElement>('.sidebar-nav');
  const item = list?.querySelector<HTMLElement>('.nav-item.active');
  list?.style.setProperty('--active-op', item?.offsetParent ? '1' : '0');
  if (!item?.offsetParent) return;
  list?.style.setProperty('--active-top', `${item.offsetTop}px`);
  list?.style.setProperty('--active-h', `${item.offsetHeight}px`);
  item.scrollIntoView({ block: 'nearest' }); // In a low window, the list scrolls.
}

/** Shows the buttons that a module answers. The bar is busy until the view's area, which may answer more, has loaded. */
function showButtons(name: ViewName): void {
  const bar = el('topbar-actions');
  bar.replaceChildren(...VIEWS[name].buttons.filter(doesSomething).map(topbarButton));
  bar.ariaBusy = String(isLate(name));
}

const actionOf = ({ action, id }: TopbarButton): string => action ?? id ?? '';
const doesSomething = (button: TopbarButton): boolean => isAnswered('data-qel-action', actionOf(button));

function topbarButton(button: TopbarButton): HTMLElement {
  const { label, id, look, channel, view, title } = button;
  const attributes = {
    type: 'button',
    class: `btn btn-sm shows-busy ${look ? `btn-${look}` : ''}`.trim(),
    id,
    title,
    'data-qel-action': actionOf(button),
    'data-view': view,
    'data-qel-min-role': channel?.access,
    'data-qel-channel': channel?.name,
  };
  return make('button', attributes, icon(button.icon), label);
}
