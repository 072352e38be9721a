import { el } from './elements.ts';
import { onMarkup } from './markup.ts';
import { perform, provide } from './operations.ts';

declare module './operations.ts' {
  /** Other modules react to a switch with `before` or `after` hooks. */
  interface PageOperations {
    /** Shows a pane of the case workspace: notes, coc, evidence or loss. */
    centerTab(tab: string): void;
    /** Shows a sheet of the case's notes: intake, investigation, conclusion or statements. */
    notesTab(tab: string): void;
    /** Shows a pane of the evidence drawer: notes, details or verify. */
    drawerTab(tab: string): void;
  }
}

const CENTER_TABS = ['notes', 'coc', 'evidence', 'loss'];
const NOTES_TABS = ['intake', 'investigation', 'conclusion', 'statements'];

/** The tabs of the case workspace. */
export const qelPanesUi = Object.freeze({
  init(): void {
    provide({ centerTab, notesTab, drawerTab });
    document.addEventListener('keydown', moveToTab);
    onMarkup('data-qel-action', {
      'center-tab': ({ dataset }) => perform('centerTab', dataset.centerTab ?? 'notes'),
      'notes-tab': ({ dataset }) => perform('notesTab', dataset.notesTab ?? 'intake'),
      'drawer-tab': ({ dataset }) => perform('drawerTab', dataset.drawerTab ?? 'notes'),
    });
  },
});

/** A hidden pane is also inert. */
export function setPaneState(pane: HTMLElement, isActive: boolean, display = 'flex'): void {
  const focused = document.activeElement;
  if (!isActive && focused instanceof HTMLElement && pane.contains(focused)) focused.blur();
  pane.hidden = !isActive;
  pane.inert = !isActive;
  pane.style.display = isActive ? display : 'none';
  pane.classList.toggle('active', isActive);
  pane.ariaHidden = String(!isActive);
}

export function setTabState(control: HTMLElement, isActive: boolean): void {
  control.classList.toggle('active', isActive);
  if (control.role !== 'tab') return;
  control.ariaSelected = String(isActive);
  control.tabIndex = isActive ? 0 : -1;
}

/** The tabs of a list are one stop for the Tab key. Arrow keys, Home and End show the others. */
function moveToTab(event: KeyboardEvent): void {
  const tab = event.target as HTMLElement;
  const list = tab.role === 'tab' && tab.closest('[role="tablist"]');
  if (!list || event.defaultPrevented) return;
  const tabs = [...list.querySelectorAll<HTMLElement>('[role="tab"]:enabled')].filter((one) =>
    one.checkVisibility(),
  );
  const at = tabs.indexOf(tab);
  const [previous, next] = [at - 1, (at + 1) % tabs.length];
  const places = {
    ArrowLeft: previous,
    ArrowUp: previous,
    ArrowRight: next,
    ArrowDown: next,
    Home: 0,
    End: -1,
  };
  const target = tabs.at(places[event.key as keyof typeof places] ?? at);
  if (!target || target === tab) return;
  event.preventDefault();
  target.click();
  target.focus();
}

function centerTab(tab: string): void {
  for (const one of CENTER_TABS) {
    setPaneState(el(`center-${one}`), one === tab);
    setTabState(el(`ctab-${one}`), one === tab);
  }
  const workspace = caseWorkspace();
  if (tab === 'coc') {
    if (workspace.classList.contains('right-collapsed')) return;
    workspace.classList.add('right-collapsed');
    workspace.dataset.autoCollapsed = 'coc';
  } else if (workspace.dataset.autoCollapsed === 'coc') {
    // A panel that the user collapsed stays collapsed.
    delete workspace.dataset.autoCollapsed;
    workspace.classList.remove('right-collapsed');
  }
}

function notesTab(tab: string): void {
  for (const one of NOTES_TABS) {
    setPaneState(el(`npane-${one}`), one === tab, 'grid');
    setTabState(el(`ntab-${one}`), one === tab);
  }
  if (tab === 'statements') caseWorkspace().classList.add('right-collapsed');
}

function drawerTab(tab: string): void {
  for (const pane of document.querySelectorAll<HTMLElement>('.drawer-pane')) {
    setPaneState(pane, pane.id === `drawer-${tab}`);
  }
  for (const control of document.querySelectorAll<HTMLElement>('.drawer-tab')) {
    setTabState(control, control.dataset.drawerTab === tab);
  }
}

function caseWorkspace(): HTMLElement {
  const workspace = document.querySelector<HTMLElement>('.case-workspace');
  if (!workspace) throw new Error('The page has no case workspace.');
  return workspace;
}
