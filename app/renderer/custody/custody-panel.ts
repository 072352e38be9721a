/*
 * Draws the custody items of the open case with a pill for each state, and turns clicks on either
 * into a selection or a filter. Handlers write to the shared `custody` object, and `drawItems`
 * reads it back, called directly or through `onCustodyListChanged`. Opening the tab or loading a
 * case runs `renderCocPanel`, which draws with whatever states are known, loads them afresh and
 * then brings the open record up to date.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { custodyStateLabel } from '../../src/shared/custody/custody-record-format.ts';
import { getEvidenceCode } from '../../src/shared/evidence/item-types.ts';
import { countOf } from '../../src/shared/text.ts';
import { exceptionMark, failedCheckChip } from '../evidence/badges.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLeft, onCaseLoaded, setActiveCase } from '../page/open-case.ts';
import { after, perform, provide } from '../page/operations.ts';
import { createWindowedList, type WindowedList } from '../page/windowed-list.ts';
import { stateClass } from './custody-display.ts';
import {
  clearCocDetail,
  clearCocDetailIfFiltered,
  selectCocItem,
  updateOpenRecord,
} from './custody-record.ts';
import {
  cocItemName,
  custody,
  filterCocItems,
  findCocItem,
  getCocItems,
  loadCustodyStates,
  onCustodyListChanged,
  stateKeyOf,
  UNTRACKED,
} from './custody-state.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Shows a custody item of the open case in the Evidence tab, whatever filter was set. */
    showCustodyItem(evidenceId: number): Promise<void>;
  }
}

/** Made anew for each case, as the workspace's markup is. */
let list: WindowedList<EvidenceItem> | undefined;

/** The Evidence tab: the custody items of the open case, counted and filtered by state. */
export const qelCustodyPanelUi = Object.freeze({
  init({ showToast, switchView }: Pick<PageContext, 'showToast' | 'switchView'>): void {
    provide({ showCustodyItem });
    after('centerTab', () => void renderCocPanel());
    onCaseLoaded(() => void renderCocPanel());
    // Redraws after `setCocSelection` and after loaded states, so `selectCocItem` needs no call
    // back into this module to mark the active row.
    onCustodyListChanged(drawItems);
    onCaseLeft(() => {
      list = undefined;
    });
    onMarkup('data-qel-action', {
      'coc-filter-state': ({ dataset }) => cocFilterByState(dataset.cocState ?? ''),
      'coc-select-item': ({ dataset }) => selectCocItem(Number(dataset.evidenceId)),
      'coc-retry-states': renderCocPanel,
      'add-coc-digital-file': () =>
        addDigitalFile().catch((error) =>
          showToast(formatActionError('Importing digital evidence', error), 'error', 7000),
        ),
    });
    onMarkup('data-bridge-action', {
      async 'lib-open-custody'({ dataset }) {
        // The case has to be open first, because the item is looked up among the open case's
        // evidence. A falsy answer from either step ends the jump.
        if (!(await setActiveCase(Number(dataset.caseId))) || !switchView('case')) return;
        await showCustodyItem(Number(dataset.evidenceId));
      },
    });
  },
});

/** A hidden tab is drawn when it is opened. */
async function renderCocPanel(): Promise<void> {
  if (el('center-coc').hidden) return;
  // A selected item that the reloaded case no longer has must be closed here: `updateOpenRecord`
  // returns early for it and would leave the old record on screen.
  if (custody.selectedEvidenceId !== null && !findCocItem(custody.selectedEvidenceId)) clearCocDetail();
  drawItems();
  // This has to finish before the next step, which compares the item's loaded state with the
  // latest event shown.
  await loadCustodyStates();
  await updateOpenRecord();
}

/**
 * Opens the new item, which the user's next event is for. Whoever has pressed something since is at work on another one,
 * and it must not slide away under their click.
 */
async function addDigitalFile(): Promise<void> {
  // Both watches start before the import is awaited; started later, they would miss a case change
  // or a press that came during it.
  const [isSameCase, hasPressed] = [followCase(), followPresses()];
  const result = await perform('addEvidenceFromCaseWorkspace', { asEvidence: true });
  // If several files were added, the last is opened: ids 4, 5 and 6 open 6. An empty list gives
  // undefined and opens nothing.
  const latest = result && 'added' in result && result.added.at(-1);
  if (latest && isSameCase() && !hasPressed()) await showCustodyItem(latest.id);
}

/** Returns whether the user has pressed a key or a button since. */
function followPresses(): () => boolean {
  let hasPressed = false;
  const notePress = () => {
    hasPressed = true;
  };
  // Capturing on the document notes the press before an element's own handler can stop it. Each
  // listener goes after its first event, and the flag never returns to false.
  for (const press of ['pointerdown', 'keydown']) {
    document.addEventListener(press, notePress, { capture: true, once: true });
  }
  return () => hasPressed;
}

async function showCustodyItem(evidenceId: number): Promise<void> {
  // Cleared before the drawing, since a row that the filter leaves out isn't in the list to be
  // revealed.
  custody.filterState = '';
  perform('centerTab', 'coc');
  await selectCocItem(evidenceId);
  // An unknown id leaves the selection as it was, and the user may have chosen another item during
  // the wait. Neither may scroll the list.
  if (custody.selectedEvidenceId === evidenceId) list?.reveal(evidenceId);
}

function cocFilterByState(state: string): void {
  // Pressing the active pill again clears the filter: with 'untracked' set, 'untracked' gives ''
  // and shows all items, while another key replaces it.
  custody.filterState = state === custody.filterState ? '' : state;
  // Tests the open item against the new filter, so it must follow the assignment. It redraws only
  // if it closes the record, hence the draw below.
  clearCocDetailIfFiltered();
  drawItems();
}

function drawItems(): void {
  el('coc-states-failed').hidden = !custody.haveStatesFailed;
  // The pills count all items, not the filtered ones, so the other states stay available while a
  // filter is set.
  renderCocSummaryBar(getCocItems());
  renderCocItemList(filterCocItems());
}

const labelOf = (stateKey: string): string =>
  stateKey === UNTRACKED ? 'Not tracked' : custodyStateLabel(stateKey);

function renderCocSummaryBar(items: readonly EvidenceItem[]): void {
  const counts = new Map<string, number>();
  // The key is null while the states are unknown, which leaves the bar without pills although the
  // total is shown.
  for (const key of items.map(stateKeyOf)) if (key) counts.set(key, (counts.get(key) ?? 0) + 1);
  // The comparison yields 1 or -1 only when one side is untracked, which puts that pill last. The
  // sort is stable, so the others keep the order in which the items brought them up.
  const pills = [...counts]
    .sort(([one], [other]) => Number(one === UNTRACKED) - Number(other === UNTRACKED))
    .map(([key, count]) => filterPill(key, count));
  const bar = el('coc-summary-pills');
  // Read before the pills are replaced, as removing the focused one loses the focus. If it is
  // undefined, no pill matches below.
  const focusedState = bar.querySelector<HTMLElement>(':focus')?.dataset.cocState;
  el('coc-summary-total').textContent = countOf(items.length, 'item');
  // Replacing unchanged pills would lose a click that has begun on one.
  if (
    pills.length === bar.children.length &&
    pills.every((pill, at) => pill.isEqualNode(bar.children.item(at)))
  )
    return;
  bar.replaceChildren(...pills);
  pills.find(({ dataset }) => dataset.cocState === focusedState)?.focus();
}

const filterPill = (key: string, count: number): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: `filter ${stateClass(key)}`,
      'aria-pressed': String(key === custody.filterState),
      'data-qel-action': 'coc-filter-state',
      'data-coc-state': key,
    },
    make('span', { class: 'dot' }),
    make('b', {}, String(count)),
    ` ${labelOf(key)}`,
  );

function renderCocItemList(items: readonly EvidenceItem[]): void {
  // Exactly one of the three elements is visible: the list, the notice for a case without items,
  // or the notice for a filter that matches none.
  el('coc-item-list').hidden = !items.length;
  el('coc-no-items').hidden = Boolean(items.length || custody.filterState);
  el('coc-no-match').hidden = Boolean(items.length || !custody.filterState);
  list ??= createWindowedList(el('coc-item-list'), { keyOf: ({ id }) => id, drawRow: itemRow });
  list.show(items);
}

function itemRow(item: EvidenceItem): HTMLElement {
  const [tag, name, key] = [getEvidenceCode(item), cocItemName(item), stateKeyOf(item)];
  // A null key reads as 'Unknown' after a failed load and as '…' while the answer is awaited; 'Not
  // tracked' needs an answer from the host.
  const label = key === null ? (custody.haveStatesFailed ? 'Unknown' : '…') : labelOf(key);
  const isSelected = item.id === custody.selectedEvidenceId;
  const badge = (iconName: string, title: string) =>
    make('i', { class: `fa-solid fa-${iconName} on-wide`, role: 'img', title });
  return make(
    'button',
    {
      type: 'button',
      class: `list-row ${stateClass(key)}${isSelected ? ' active' : ''}`,
      title: `${tag} ${name} (${label})`,
      'aria-current': isSelected && 'true',
      'data-qel-action': 'coc-select-item',
      'data-evidence-id': item.id,
    },
    make(
      'span',
      { class: 'list-row-body' },
      make(
        'span',
        { class: 'list-row-meta line' },
        make('span', { class: 'dot' }),
        make('span', { class: 'mono' }, tag),
        exceptionMark(custody.states?.[item.id]?.exceptionReason),
        item.imagePath ? badge('camera', 'Photo attached') : '',
        item.attachmentName ? badge('paperclip', 'File attached') : '',
        make('span', { class: 'spacer' }),
        make('span', { class: 'chip chip-plain on-wide' }, label),
      ),
      make(
        'span',
        { class: 'line' },
        make('span', { class: 'list-row-title truncate on-wide', dir: 'auto' }, name),
        make('span', { class: 'spacer on-wide' }),
        ...failedCheckChip(item),
      ),
    ),
  );
}
