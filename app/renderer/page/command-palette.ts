/*
 * Lists what matches the typed text and carries out the entry that is chosen. Each input runs
 * `search`, and `listFound` then filters the sections, replaces `items` and redraws the options.
 * An option is tied to its entry only by its place, so `items` and the drawn options have to
 * change together. `init` must have run before `toggle`, since the rest reads `context`.
 */
import { type PaletteAction, type PaletteItem, searchPalette } from './command-palette-search.ts';
import type { PageContext } from './context.ts';
import { el, icon, make } from './elements.ts';
import { onMarkup } from './markup.ts';
import { isProvided, perform } from './operations.ts';
import { followSession } from './session.ts';
import { readCases } from './workspace.ts';

/**
 * Adds types only. At run time another module has to provide these operations, which `isOffered`
 * checks before their entries are listed.
 */
declare module './operations.ts' {
  interface PageOperations {
    openNewCaseWizard(): void;
    /** Opens the case; the shown view stays. */
    setActiveCase(caseId: number): unknown;
  }
}

let context: Pick<PageContext, 'state' | 'switchView' | 'modals' | 'roles'>;
/** What is listed now, in its order. */
let items: readonly PaletteItem[] = [];

/** Finds cases, evidence, tasks and a few actions from the keyboard. */
export const qelCommandPalette = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'cmd-palette-close': closeCmdPalette,
      'cmd-palette-overlay-close': (overlay, { target }) => {
        // Clicks inside the dialog can arrive here too; only one on the overlay itself closes.
        if (target === overlay) closeCmdPalette();
      },
      'cmd-palette-choose': (option) => choose(options().indexOf(option)),
    });
    onMarkup('data-qel-input', { 'cmd-palette-search': search });
    onMarkup('data-qel-keydown', { 'cmd-palette-move': moveSelection });
  },
  // While another modal is active neither branch applies, so the palette never opens on top of it.
  toggle(): void {
    if (context.modals.getActiveModal() === overlay()) closeCmdPalette();
    else if (!context.modals.getActiveModal()) openCmdPalette();
  },
});

const overlay = (): HTMLElement => el('cmd-palette-overlay');
const input = (): HTMLInputElement => el<HTMLInputElement>('cmd-palette-input');
const options = (): readonly HTMLElement[] => [
  ...el('cmd-palette-results').querySelectorAll<HTMLElement>('[role="option"]'),
];

function openCmdPalette(): void {
  input().value = '';
  // Setting `value` from code fires no input event, so the list for the empty text is drawn here.
  search();
  context.modals.open(overlay(), {
    initialFocus: '#cmd-palette-input',
    onClose: () => el('cmd-palette-results').replaceChildren(), // Leave no case data in the DOM.
  });
}

function closeCmdPalette(): void {
  context.modals.close(overlay());
}

function search(): void {
  listFound();
  if (!items.length) void searchNewCases();
}

function listFound(): void {
  const typed = input().value;
  const sections = searchPalette(typed, context.state)
    .map((section) => ({ ...section, items: section.items.filter(({ action }) => isOffered(action)) }))
    .filter((section) => section.items.length);
  // Has to be set before the options are made, because `optionOf` takes each id from the item's
  // place in it. After a section of two items, the next section starts with `cmd-palette-item-2`,
  // which `choose(2)` resolves.
  items = sections.flatMap((section) => section.items);
  const lists = sections.map((section) =>
    make(
      'div',
      { role: 'group', 'aria-label': section.label },
      make('div', { class: 'section-label' }, section.label),
      ...section.items.map(optionOf),
    ),
  );
  el('cmd-palette-results').replaceChildren(...(lists.length ? lists : [nothingFound(typed)]));
  // Otherwise the input would go on naming an option of the previous list.
  mark(undefined);
}

/** A colleague may have created the case since the page has read the list. */
async function searchNewCases(): Promise<void> {
  const { state, modals } = context;
  const isSameSession = followSession();
  const cases = await readCases().catch((error: unknown) => {
    console.error('The cases could not be listed again.', error);
    return state.cases;
  });
  // A failed read returns the same array and ends here. So does an answer that comes after the
  // session has changed, whose cases must not reach the new state.
  if (!isSameSession() || cases === state.cases) return;
  state.cases = cases;
  // Calls `listFound`, not `search`, which would read the cases again and again while nothing
  // matches. A palette closed meanwhile stays empty.
  if (modals.getActiveModal() === overlay()) listFound();
}

const optionOf = (item: PaletteItem): HTMLElement =>
  make(
    'div',
    {
      class: 'cmd-palette-item',
      id: `cmd-palette-item-${items.indexOf(item)}`,
      role: 'option',
      'aria-selected': 'false',
      'data-qel-action': 'cmd-palette-choose',
      'data-opens': JSON.stringify(item.action),
    },
    icon(item.icon),
    make(
      'span',
      { class: 'list-row-body' },
      make('span', { class: 'block truncate' }, item.title),
      ...(item.detail ? [make('span', { class: 'list-row-meta' }, item.detail)] : []),
    ),
  );

const nothingFound = (typed: string): HTMLElement =>
  make(
    'p',
    { class: 'cmd-palette-nothing', role: 'status' },
    icon('magnifying-glass'),
    make('span', {}, 'No results for "', make('b', {}, typed), '"'),
  );

function moveSelection(_input: HTMLElement, event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1, Enter: 0 }[event.key];
  // Enter has step 0, so only `undefined` means another key.
  if (step === undefined) return;
  event.preventDefault();
  const all = options();
  const marked = all.findIndex((option) => option.classList.contains('active'));
  // With nothing marked, `marked` is -1: ArrowDown, ArrowUp and Enter all come to 0, the first
  // option. With five options, ArrowDown on the last stays at 4. An empty list gives -1, for which
  // `mark` and `choose` find nothing.
  const next = Math.min(Math.max(marked + step, 0), all.length - 1);
  if (event.key === 'Enter') choose(next);
  else mark(all[next]);
}

function mark(option: HTMLElement | undefined): void {
  for (const one of options()) {
    one.classList.toggle('active', one === option);
    one.ariaSelected = String(one === option);
  }
  // The focus stays in the input, so this attribute is what tells a screen reader which option is
  // marked.
  if (option) input().setAttribute('aria-activedescendant', option.id);
  else input().removeAttribute('aria-activedescendant');
  option?.scrollIntoView({ block: 'nearest' });
}

function choose(place: number): void {
  const action = items[place]?.action;
  if (!action) return;
  // Closes first, so that the palette is out of the way of whatever the action opens. This empties
  // the drawn options, but `action` has been read already.
  closeCmdPalette();
  if (action.kind === 'open-case') perform('setActiveCase', action.caseId);
  else if (action.kind === 'open-evidence') {
    perform('viewImportedEvidenceItem', action.caseId, action.evidenceId);
  } else if (action.kind === 'new-case') perform('openNewCaseWizard');
  else if (action.kind === 'show-tasks') perform('switchWorkstreamTab', 'tasks');
  else context.switchView(action.view);
}

function isOffered({ kind }: PaletteAction): boolean {
  if (kind === 'open-case') return isProvided('setActiveCase');
  if (kind === 'new-case') {
    return isProvided('openNewCaseWizard') && context.roles.can('officer');
  }
  return true;
}
