/*
 * Keeps up to four hits side by side for comparison and draws them as panes. The array of panes is
 * never changed in place: each action builds a new one and passes it to show, which stores it,
 * draws it and tells the listeners, such as the list that marks the active hit. Panes are found
 * again by their entity key, which is also written into their markup. Photos arrive later and
 * cause another draw without storing or telling anyone. init must have run before a hit is opened,
 * as it sets the context for the warning.
 */
import type { SearchSection } from '../../src/shared/search/search-result.ts';
import { countOf } from '../../src/shared/text.ts';
import { isRecord, readRecord } from '../../src/shared/values/read.ts';
import { qelEntityPhotos } from '../evidence/entity-photos.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { createEvent } from '../page/event.ts';
import { showRows } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseGone } from '../page/open-case.ts';
import { onSessionEnd } from '../page/session.ts';
import { type AnyHit, entityKeyOf, kindOf, SECTIONS } from './hit-kinds.ts';
import { markedText } from './hit-texts.ts';
import { openHit } from './open-hit.ts';
import { caseOf, withDots } from './result-list.ts';
import { readStoredPanes, storePanes } from './stored-panes.ts';

/** A hit as it was when it was opened. */
export interface SearchPreviewPane {
  /**
   * Belongs to data: the functions of this section's kind are applied to it without a further
   * check.
   */
  readonly sectionKey: SearchSection;
  readonly data: AnyHit;
  /** A pinned pane keeps its hit; the others are reused. */
  readonly pinned: boolean;
  /** The next hit replaces the one in the active pane, unless that is pinned. */
  readonly active: boolean;
}

/**
 * The warning in openPreview spells this number out, so the two must change together.
 */
const GS_WORKSPACE_MAX = 4;

const changed = createEvent();
export const onPanesChanged = changed.on;

let context: Pick<PageContext, 'state' | 'showToast'>;
let panes: readonly SearchPreviewPane[] = [];
/** The photos of the shown hits; '' for one that has none, or whose photo is on its way. */
const photos = new Map<string, string>();

const keyOf = ({ sectionKey, data }: SearchPreviewPane): string => entityKeyOf(sectionKey, data);

/** The hits that the user compares, beside the list of results. */
export const qelSearchPanes = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // An empty list goes through show, so the stored panes are forgotten as well.
    onSessionEnd(() => show([]));
    // Pinned panes of the case go too. If the active one was among them, no pane is active
    // afterwards, and the next hit takes the first unpinned pane or a new one.
    onCaseGone((caseId) => show(panes.filter(({ data }) => data.caseId !== caseId)));
    onMarkup('data-qel-action', {
      'gs-pane-activate'(pane) {
        // Drawn again, the pane would lose the text that the user has just selected in it.
        if (getSelection()?.isCollapsed) show(activate(paneAt(pane)));
      },
      'gs-pane-pin': togglePin,
      'gs-pane-clear': clear,
      'gs-pane-clear-all'() {
        // Pinned panes are cleared as well. The focus moves to the query because draw hides
        // gs-clear-all once no pane is left.
        show([]);
        el('gs-query').focus();
      },
      'gs-open-case'(button) {
        const { sectionKey, data } = paneAt(button);
        return openHit(sectionKey, data);
      },
    });
  },
});

/** Takes up what the page held before it was reloaded. */
export function restorePanes(): void {
  // Panes that are already in memory win, so entering the view again doesn't bring back an older
  // state. Stored entries that don't look like a pane are skipped before the limit is applied.
  if (!panes.length) panes = readStoredPanes().filter(isPane).slice(0, GS_WORKSPACE_MAX);
  draw();
}

/**
 * Checks only that the section is known and that data is a record; the fields of the hit are not
 * looked at.
 */
const isPane = (stored: unknown): stored is SearchPreviewPane => {
  const { sectionKey, data } = readRecord(stored);
  return SECTIONS.some((section) => section === sectionKey) && isRecord(data);
};

export function activeEntityKey(): string | undefined {
  const active = panes.find((pane) => pane.active);
  return active && keyOf(active);
}

/** Shows the hit in its own pane if it has one, else in the active pane, the first free one or a new one. */
export function openPreview(sectionKey: SearchSection, data: AnyHit): void {
  const opened = { sectionKey, data, pinned: false, active: true };
  // Compared by key and not as objects, since each search delivers new objects for the same hits.
  // This also keeps the keys of the open panes unique, which paneAt relies on.
  const own = panes.find((pane) => keyOf(pane) === keyOf(opened));
  const isFree = (pane: SearchPreviewPane) => !pane.pinned;
  const target = own ?? panes.find((pane) => pane.active && isFree(pane)) ?? panes.find(isFree);
  // A pinned pane becomes active but keeps the hit it was pinned with. In any other pane the newly
  // opened hit takes over. With A pinned and B unpinned, opening C replaces B, while opening A
  // again only activates A.
  if (target) show(activate(target, own?.pinned ? own : opened));
  else if (panes.length < GS_WORKSPACE_MAX) show([...activate(), opened]);
  else {
    const advice = 'All 4 panes are pinned. Clear or unpin one to preview another result.';
    context.showToast(advice, 'warning');
  }
}

/** The panes with this one as the active one, and changed on the way. */
const activate = (target?: SearchPreviewPane, changed = target): SearchPreviewPane[] =>
  panes.map((pane) => ({ ...((pane === target && changed) || pane), active: pane === target }));

function paneAt(element: HTMLElement): SearchPreviewPane {
  // The key in the markup is the one that elementOf wrote from keyOf, so both sides must use the
  // same function.
  const key = element.closest<HTMLElement>('.gs-pane')?.dataset.entity;
  return panes.find((pane) => keyOf(pane) === key) as SearchPreviewPane;
}

function togglePin(button: HTMLElement): void {
  const pane = paneAt(button);
  // The changed copy replaces the pane at its place, and pinning also makes it the active one.
  show(activate(pane, { ...pane, pinned: !pane.pinned }));
}

function clear(button: HTMLElement): void {
  const pane = paneAt(button);
  const place = panes.indexOf(pane);
  // The pane to the right takes over, or the one to the left if the last is cleared. A sole pane
  // has neither.
  const next = panes[place + 1] ?? panes[place - 1];
  // An active pane hands its state on; if another is active, that one stays so.
  const left = pane.active ? activate(next) : panes;
  // Removed by its place: activate returns copies, so a comparison with the pane itself would find
  // nothing.
  show(left.filter((_, index) => index !== place));
  // Looked up after show has drawn the panes, so that the focus lands on an element that is still
  // on the page.
  const nextButton =
    next && paneElement(next)?.querySelector<HTMLElement>('[data-qel-action="gs-pane-clear"]');
  (nextButton ?? el('gs-query')).focus();
}

/**
 * A key made of JSON holds quotes, which would end the attribute's value in the selector if they
 * weren't escaped.
 */
const paneElement = (pane: SearchPreviewPane): Element | undefined =>
  el('gs-panes').querySelector(`[data-entity="${CSS.escape(keyOf(pane))}"]`) ?? undefined;

/**
 * The new panes must be set first, since draw and the listeners read them from the module.
 */
function show(wanted: readonly SearchPreviewPane[]): void {
  panes = wanted;
  storePanes(panes);
  draw();
  changed.emit();
}

function draw(): void {
  const shown = new Set(panes.map(keyOf));
  // This keeps the map as small as the set of panes, and tells a late answer that its pane is
  // gone.
  for (const key of photos.keys()) if (!shown.has(key)) photos.delete(key);
  el('gs-clear-all').hidden = !panes.length;
  el('gs-no-panes').hidden = panes.length > 0;
  el('gs-panes').hidden = !panes.length;
  el('gs-panes').classList.toggle('single', panes.length === 1);
  el('gs-compare-state').textContent = panes.length
    ? `${countOf(panes.length, 'pane')} open · pinned panes stay until cleared or logout.`
    : 'Pin panes to keep them between searches.';
  showRows(
    el('gs-panes'),
    panes.map((pane) => ({ key: keyOf(pane), draw: () => elementOf(pane) })),
  );
}

function elementOf(pane: SearchPreviewPane): HTMLElement {
  const { sectionKey, data, pinned, active } = pane;
  const { label, icon: iconName, titleOf, fieldsOf, textOf } = kindOf(sectionKey);
  // markedText gets an empty query below: it marks nothing, but still isolates the text's
  // direction and shows hidden controls.
  const title = titleOf(data);
  const [textLabel, text] = textOf?.(data) ?? [];
  const photo = photoOf(pane);
  const button = (action: string, name: string, iconOf: string, look = '') =>
    make(
      'button',
      { type: 'button', class: `icon-btn ${look}`, title: name, 'data-qel-action': action },
      icon(iconOf),
    );
  return make(
    'article',
    {
      class: `card gs-pane${active ? ' active' : ''}`,
      'aria-label': `${label}: ${title}`,
      'data-entity': keyOf(pane),
      'data-qel-action': 'gs-pane-activate',
    },
    make(
      'header',
      { class: 'card-header' },
      icon(iconName),
      make('span', { class: 'muted' }, label),
      make('span', { class: 'spacer' }),
      button('gs-pane-pin', pinned ? 'Unpin' : 'Pin', 'thumbtack', pinned ? 'pinned' : ''),
      button('gs-pane-clear', 'Clear', 'xmark'),
    ),
    make(
      'div',
      { class: 'card-body' },
      make('h3', { class: 'gs-pane-title' }, markedText(title, '')),
      ...(sectionKey === 'cases'
        ? []
        : [make('p', { class: 'list-row-meta' }, ...withDots(caseOf(data, sectionKey !== 'notes')))]),
      make(
        'div',
        { class: 'gs-pane-facts' },
        ...(photo ? [make('img', { src: photo, alt: `${title} photo` })] : []),
        make('dl', { class: 'facts' }, ...(fieldsOf?.(data) ?? []).flatMap(fieldOf)),
      ),
      ...(text
        ? [
            make('h4', { class: 'field-label' }, textLabel ?? ''),
            make('p', { class: 'gs-pane-text', dir: 'auto' }, text),
          ]
        : []),
      make(
        'button',
        { type: 'button', class: 'btn btn-sm', 'data-qel-action': 'gs-open-case' },
        icon('arrow-right'),
        'Open in Case',
      ),
    ),
  );
}

/**
 * A pair of elements or none, so that flatMap leaves no gap for an empty field.
 */
const fieldOf = ([label, value]: readonly [string, string | number]): HTMLElement[] =>
  value === '' ? [] : [make('dt', {}, label), make('dd', {}, markedText(String(value), ''))];

/** Returns the photo if it is there; else asks for it, and draws the panes again when it comes. */
function photoOf({ sectionKey, data }: SearchPreviewPane): string {
  const photo = kindOf(sectionKey).photoOf?.(data);
  const key = entityKeyOf(sectionKey, data);
  const known = photos.get(key);
  // '' counts as known, so a photo that is on its way, missing or failed isn't asked for again
  // while its pane is open.
  if (!photo || known !== undefined) return known ?? '';
  // Set before the request, because a draw in the meantime comes through here again.
  photos.set(key, '');
  qelEntityPhotos.get(photo).then(
    (dataUri) => {
      // The pane may have been closed or reused while the photo was loading; draw has then removed
      // its key.
      if (!dataUri || !photos.has(key)) return;
      photos.set(key, dataUri);
      draw();
    },
    (error) => console.warn('A photo could not be loaded.', error), // The pane shows the rest.
  );
  return '';
}
