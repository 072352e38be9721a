/*
 * Draws the open case's parties of one kind at a time and passes on the user's wish to open, add
 * or remove one. The markup handlers and the two provided operations work on `shownKind`: `paTab`
 * sets it, `draw` shows its list, and adding, opening and removing take the kind from it instead
 * of from the row. Text in the quick-add fields goes to `drafts` under the id of its case, so it
 * is tied to that case and not to the fields. `init` has to run first, because `context` is unset
 * until then.
 */
import { inBrackets, numberParties, withNumber } from '../../src/shared/cases/namesakes.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { fillTable, revealTableRow } from '../page/long-table.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded, onCaseSections } from '../page/open-case.ts';
import { provide } from '../page/operations.ts';
import { setTabState } from '../page/panes.ts';
import { onListUnsaved } from '../page/pending-edits.ts';
import { focusInstead } from '../page/windowed-list.ts';
import { createFieldDrafts } from './field-drafts.ts';
import { addParty, PARTY_GATE, partiesOf, removeParty } from './party-changes.ts';
import { openPartyDetails } from './party-details.ts';
import { keyOf, PARTY_KINDS, type Party, type PartyKind } from './party-kinds.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Shows one kind of the case's people and assets. */
    paTab(kind: PartyKind): void;
    /** Shows one of them in its list, beside the case. */
    showParty(kind: PartyKind, key: string): void;
  }
}

let context: Pick<PageContext, 'state'>;
const drafts = createFieldDrafts();
/** The selected tab, kept when another case is opened. */
let shownKind: PartyKind = 'people';
/** What the list element shows, so that an unchanged list isn't drawn again. */
const drawn = new WeakMap<HTMLElement, { readonly kind: PartyKind; readonly parties: readonly Party[] }>();

/** The People & Assets lists in the case's side panel. */
export const qelPeopleAssetsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ paTab, showParty });
    onCaseLoaded(draw);
    onCaseSections(
      (bundle) => [bundle.case.id],
      (bundle) => {
        // Covers the fields of the hidden kinds too, so that switching tabs later needs no further
        // work on the drafts.
        for (const field of quickFields()) drafts.show(bundle.case.id, field, '');
      },
    );
    onListUnsaved(() => hasUnsentEntry() && 'people or assets that were not added');
    onMarkup('data-qel-input', {
      'pa-keep-draft'(field: HTMLInputElement) {
        const { bundle } = context.state;
        if (bundle) drafts.keep(bundle.case.id, field);
      },
    });
    onMarkup('data-qel-action', {
      'pa-tab': ({ dataset }) => paTab(dataset.paTab as PartyKind),
      'pa-open-detail': ({ dataset }) => openPartyDetails(shownKind, dataset.paKey as string),
      'pa-quick-add': quickAdd,
    });
    onMarkup('data-bridge-action', { 'pa-remove-item': removeItem });
    onMarkup('data-qel-keydown', {
      'pa-quick-add': (_field, event) => {
        // Enter also confirms a word in an input method editor. `isComposing` is true then, and
        // the unfinished text must not be added.
        if (event.key !== 'Enter' || event.isComposing) return;
        event.preventDefault();
        return quickAdd();
      },
    });
  },
});

function paTab(kind: PartyKind): void {
  shownKind = kind;
  draw();
}

function showParty(kind: PartyKind, key: string): void {
  el('case-workspace').classList.remove('right-collapsed');
  paTab(kind);
  const list = el('pa-content');
  // Done by hand because `draw` leaves an unchanged list alone. Without this, a second call for
  // the same kind would leave two rows marked.
  list.querySelector('.active')?.classList.remove('active');
  // `keyOf` takes the place as well as the party, so the search must run over the whole list in
  // the order in which `draw` numbers it. The index found is then also the row's index. A key that
  // is gone gives -1: the list is shown with no row marked.
  const index = partiesOf(kind).findIndex((party, place) => keyOf(party, place) === key);
  if (index >= 0) revealTableRow(list, index)?.classList.add('active');
}

function draw(): void {
  for (const tab of document.querySelectorAll<HTMLElement>('.pa-tab')) {
    setTabState(tab, tab.dataset.paTab === shownKind);
  }
  for (const fields of document.querySelectorAll<HTMLElement>('[data-pa-kind]')) {
    fields.hidden = fields.dataset.paKind !== shownKind;
  }
  const list = el('pa-content');
  const parties = partiesOf(shownKind);
  const last = drawn.get(list);
  // The parties are compared by identity, not by content. An array that was changed in place would
  // therefore count as unchanged and not be drawn; a change has to arrive as a new array.
  if (last?.kind === shownKind && last.parties === parties) return;
  drawn.set(list, { kind: shownKind, parties });

  // Must be read before the rows are replaced, since an element taken out of the document loses
  // the focus. A focused button inside a row counts as that row; -1 means that the focus is
  // elsewhere and must not be moved.
  const focused = [...list.children].findIndex((row) => row.contains(document.activeElement));
  const numbers = numberParties(shownKind, parties);
  const rows = parties.map((party, index) => ({ party, key: keyOf(party, index), number: numbers[index] }));
  if (rows.length) fillTable(list, rows, rowOf);
  else list.replaceChildren(emptyMessage());
  if (focused < 0) return;
  // After a removal the row that moved up gets the focus, or the new last one: with the focus on
  // row 4 and four parties left, min(4, 3) gives 3. With none left the index is -1, which finds no
  // row, so just the list itself is offered.
  focusInstead([list.children[Math.min(focused, parties.length - 1)] as HTMLElement | undefined], list);
}

const emptyMessage = (): HTMLElement =>
  make(
    'p',
    { class: 'pa-empty muted' },
    `No ${shownKind} added yet. `,
    make('span', PARTY_GATE, 'Use the quick-add bar below.'),
  );

interface Row {
  readonly party: Party;
  readonly key: string;
  /** Only of one that has namesakes. */
  readonly number: string | undefined;
}

/**
 * The key is written on both the row and its Remove button, because each handler reads it from the
 * element that carries its action.
 */
function rowOf({ party, key, number }: Row): HTMLElement {
  const { iconOf, titleOf, detailOf } = PARTY_KINDS[shownKind];
  const title = titleOf(party);
  return make(
    'div',
    {
      class: 'list-row',
      id: `pa-${key}`,
      tabindex: 0,
      'data-qel-activatable': 'true',
      'data-qel-action': 'pa-open-detail',
      'data-pa-key': key,
    },
    icon(iconOf(party)),
    make(
      'span',
      { class: 'list-row-body' },
      make(
        'span',
        { class: 'list-row-title line' },
        make('span', { class: 'truncate' }, title),
        ...(number ? [' ', make('span', {}, inBrackets(number))] : []),
      ),
      make('span', { class: 'list-row-meta' }, detailOf(party)),
    ),
    make(
      'span',
      { class: 'row-actions' },
      make(
        'button',
        {
          ...PARTY_GATE,
          type: 'button',
          class: 'icon-btn danger on-hover',
          title: 'Remove',
          'aria-label': `Remove ${withNumber(title, number)}`,
          'data-bridge-action': 'pa-remove-item',
          'data-pa-key': key,
        },
        icon('xmark'),
      ),
    ),
  );
}

const removeItem = ({ dataset }: HTMLElement): Promise<void> =>
  removeParty(shownKind, dataset.paKey as string);

/**
 * Looks through the drafts of other cases as well as the open one. Text made of spaces alone
 * doesn't count as unsent.
 */
const hasUnsentEntry = (): boolean =>
  drafts.all().some((draft) => Object.values(draft).some((text) => text.trim()));

/**
 * The default selector takes in the inputs of all kinds. `quickAdd` passes one that skips the
 * groups hidden by `draw`, which leaves those of the selected tab.
 */
const quickFields = (kind = '[data-pa-kind]'): HTMLInputElement[] => [
  ...el('pa-quick-add-zone').querySelectorAll<HTMLInputElement>(`${kind} input`),
];

/** The next one can be typed at once, while this one is stored. */
async function quickAdd(): Promise<void> {
  const { bundle } = context.state;
  const fields = quickFields('[data-pa-kind]:not([hidden])');
  const typed = fields.filter(({ value }) => value.trim());
  // Comes before the check and the wait, so the focus returns to the first field even if nothing
  // was typed.
  fields[0]?.focus();
  if (!bundle || !typed.length) return;
  // The values are copied before anything is awaited, so later typing doesn't change what is sent.
  // A field marked `name` that holds " Ann " becomes ['name', 'Ann']; blank fields are left out
  // altogether.
  const details = typed.map(({ dataset, value }) => [dataset.paField, value.trim()]);
  await drafts.send(bundle.case.id, typed, () => addParty(shownKind, Object.fromEntries(details)));
}
