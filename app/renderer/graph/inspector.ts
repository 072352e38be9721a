/*
 * Fills the inspector beside the graph with the detail of one node. Showing and redrawing both
 * lead to drawDetail, which gathers fields, statements, linked cases and manual links, replaces
 * the whole content in one step and then starts to load a photo. What is open is kept in the
 * hidden property of the page's elements, not in a variable. Network, mode and focus are read from
 * the shared graph state while drawing, so a change of them shows only after another redraw.
 * Buttons name their action and ids in data attributes; no listener is attached here.
 */
import type { EntityPhotoType } from '../../src/shared/cases/entity-photo.ts';
import { graphChannels } from '../../src/shared/channels/graph.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { countOf } from '../../src/shared/text.ts';
import { readId, readText } from '../../src/shared/values/read.ts';
import { normalizeCaseStatusLabel, statusBadge } from '../cases/case-state.ts';
import { fact } from '../custody/custody-display.ts';
import { qelEntityPhotos } from '../evidence/entity-photos.ts';
import { el, icon, make } from '../page/elements.ts';
import { gateOf } from '../page/role-gates.ts';
import { missingCases, statementsOf } from './case-queries.ts';
import { fieldsOf } from './inspector-fields.ts';
import { linksOf } from './manual-links.ts';
import { caseIdOf, type NetworkNode } from './network.ts';
import { LOOKS } from './node-looks.ts';
import { graph } from './state.ts';

/**
 * Keyed by node type. A type without an entry has no photo, and showPhoto stops before it asks for
 * one; an alarm is looked up as a device.
 */
const PHOTO_TYPES: Readonly<Record<string, EntityPhotoType>> = {
  person: 'person',
  vehicle: 'vehicle',
  asset: 'asset',
  alarm: 'device',
};

/** The panel pushes the canvas aside. Until then, a double click must have reached its node. */
const DOUBLE_CLICK_MS = 300;

const panel = () => el('graph-inspector');
const detail = () => el('graph-detail-panel');

/**
 * Tells about the detail, not about the panel: a detail can be filled while the panel around it is
 * closed.
 */
export const isDetailShown = (): boolean => !detail().hidden;

/**
 * Panel and tab change together, so that aria-expanded on the tab matches what is visible.
 */
function setOpen(isOpen: boolean): void {
  panel().hidden = !isOpen;
  el('graph-inspector-tab').ariaExpanded = String(isOpen);
}

export const toggleInspector = (): void => setOpen(panel().hidden === true);

/** Leaves the panel open, with nothing in it. */
export function clearDetail(): void {
  detail().hidden = true;
  detail().replaceChildren();
  el('graph-inspector-hint').hidden = false;
}

/** Shows what is known of the node, and opens the panel. */
export function showDetail(node: NetworkNode): void {
  drawDetail(node);
  // By the time the timer fires, the detail may have been cleared again; the second check keeps an
  // empty panel from opening.
  if (panel().hidden) setTimeout(() => isDetailShown() && setOpen(true), DOUBLE_CLICK_MS);
}

/** After a change of the network. What the user has closed stays closed. */
export function redrawDetail(node: NetworkNode | undefined): void {
  if (!node) clearDetail();
  if (!node || !isDetailShown()) return;
  // Drawing replaces the pane that scrolls, so its position has to be read before and set on the
  // new pane after. Without a pane it counts as 0, and the instant behavior avoids a visible ride
  // down from the top.
  const top = detail().querySelector('.drawer-pane')?.scrollTop ?? 0;
  drawDetail(node);
  detail().querySelector('.drawer-pane')?.scrollTo({ top, behavior: 'instant' });
}

function drawDetail(node: NetworkNode): void {
  const photo = make('span', { class: 'graph-sign' }, icon(LOOKS[node.type].icon));
  photo.style.setProperty('--sign', node.color);
  const facts = fieldsOf(node).flatMap(([label, value]) => fact(label, value));
  const sections = [
    ...section('Statements', statementsOf(graph.network, node).map(statementRow)),
    ...linkedCaseSection(node),
    ...section(
      'Manual Links',
      linksOf(graph.network, node).map((link) => linkRow(link, node.label)),
    ),
  ];
  detail().replaceChildren(
    make(
      'header',
      { class: 'line' },
      photo,
      make(
        'div',
        { class: 'list-row-body' },
        make('div', { class: 'section-label' }, LOOKS[node.type].label),
        make('h2', { title: node.label }, node.label),
      ),
      button(
        'graph-close-detail',
        { class: 'icon-btn', title: 'Clear', 'aria-label': 'Clear' },
        icon('xmark'),
      ),
    ),
    make(
      'div',
      { class: 'drawer-pane' },
      make('div', { class: 'toolbar' }, ...badges(node)),
      ...(facts.length ? [make('dl', { class: 'facts' }, ...facts)] : []),
      ...sections,
      ...(facts.length || sections.length ? [] : [make('p', {}, 'No additional data available.')]),
    ),
    make('div', { class: 'toolbar graph-detail-actions' }, ...actions(node)),
  );
  el('graph-inspector-hint').hidden = true;
  detail().hidden = false;
  // Not awaited: the detail stands at once with the icon, and the photo replaces it later.
  void showPhoto(node, photo);
}

/**
 * The attributes come last in the spread, so a caller's attribute overrides a default of the same
 * name.
 */
const button = (
  action: string,
  attributes: Parameters<typeof make>[1],
  ...content: readonly (Node | string)[]
) => make('button', { type: 'button', 'data-qel-action': action, ...attributes }, ...content);

/** The sign stays when there is no photo, or when another node is shown by the time that it arrives. */
async function showPhoto(node: NetworkNode, sign: HTMLElement): Promise<void> {
  const type = PHOTO_TYPES[node.type];
  if (!type) return;
  const record = { id: readId(node.data.id), _qelEntityId: readText(node.data._qelEntityId) };
  // Takes the third part of the id as the index: person_4_2 would give 2, while an id of two
  // parts, such as person_1, gives NaN.
  const index = Number(node.id.split('_')[2]);
  try {
    // The sign belongs to one drawing. If the detail was redrawn during the wait, this element is
    // no longer in the page, and a late photo changes nothing that the user sees.
    const src = await qelEntityPhotos.get(qelEntityPhotos.reference(caseIdOf(node), type, record, index));
    if (src) sign.replaceChildren(make('img', { src, alt: '' }));
  } catch (error) {
    // Nobody waits for this promise, so the error ends here and the icon stays.
    console.warn('The photo of a node could not be loaded.', error);
  }
}

function badges(node: NetworkNode): readonly HTMLElement[] {
  const { type, caseCount, data, color } = node;
  // Counts the edges of the whole network at this node; a node without an entry has 0 connections,
  // and that chip is shown too.
  const connections = graph.network.edgesAt.get(node)?.length ?? 0;
  const role = type === 'person' ? showHiddenControls(readText(data.role)) : '';
  const dot = make('span', { class: 'dot' });
  dot.style.background = color;
  return [
    ...(caseCount > 1
      ? [make('span', { class: 'chip tone-warning' }, icon('triangle-exclamation'), `${caseCount} cases`)]
      : []),
    ...(role ? [make('span', { class: 'chip' }, dot, role)] : []),
    make('span', { class: 'chip' }, countOf(connections, 'connection')),
  ];
}

function section(title: string, rows: readonly HTMLElement[]): readonly HTMLElement[] {
  // An empty list adds nothing when it is spread into the detail, and it lets drawDetail tell by
  // the length of its sections whether to say that there is no data.
  if (!rows.length) return [];
  const heading = make('h3', { class: 'section-label' }, `${title} (${rows.length})`);
  return [make('section', { class: 'graph-section' }, heading, ...rows)];
}

const statementRow = ({ label, isLinked }: ReturnType<typeof statementsOf>[number]): HTMLElement =>
  make(
    'div',
    {},
    make('div', {}, label),
    make(
      'div',
      { class: 'list-row-meta' },
      isLinked ? 'Linked as the provider' : 'Name match only, not linked',
    ),
  );

/**
 * In the network of case 3, a record linked to cases 3 and 5 lists just case 5; in the mode for
 * all cases it lists both.
 */
function linkedCaseSection(node: NetworkNode): readonly HTMLElement[] {
  if (node.type === 'case') return [];
  // In the network of one case, it goes without saying that its records are known in that case.
  const known = node.linkedCases.filter(({ id }) => graph.mode === 'all' || id !== graph.shownCaseId);
  // The hint counts as a section, so it also keeps the message about missing data away. In the
  // other mode, no linked cases means no section at all.
  if (!known.length && graph.mode === 'case') {
    const hint = 'Switch to Multi-Case mode to see cross-case links.';
    return [make('p', { class: 'field-hint' }, hint)];
  }
  // Decides which rows get a button to add their case to the graph; opening the case is offered in
  // each row.
  const missing = missingCases(node, graph);
  return section(
    'Linked Cases',
    known.map(({ id, caseNo, title, status }) =>
      make(
        'div',
        {},
        make(
          'div',
          { class: 'line' },
          make('span', { class: 'mono list-row-body' }, caseNo || '—'),
          statusBadge(normalizeCaseStatusLabel(status)),
        ),
        make('div', { class: 'truncate', title }, title || 'Untitled'),
        make(
          'div',
          { class: 'line' },
          ...(missing.some((one) => one.id === id)
            ? [button('graph-add-case', { class: 'btn btn-sm', 'data-case-id': id }, 'Add to graph')]
            : []),
          button('graph-open-case', { class: 'btn btn-sm', 'data-case-id': id }, 'Open Case'),
        ),
      ),
    ),
  );
}

/**
 * The row reads as a sentence in the direction of the link: a link that leads here starts with the
 * other record and ends with this one, and otherwise the relationship comes first and the other
 * record after it.
 */
const linkRow = (link: ReturnType<typeof linksOf>[number], label: string): HTMLElement =>
  make(
    'div',
    {},
    link.leadsHere
      ? make('div', {}, make('b', {}, link.otherLabel), ` ${link.relationship} ${label}`)
      : make('div', {}, `${link.relationship} `, make('b', {}, link.otherLabel)),
    make('div', { class: 'field-hint' }, link.meta),
    ...(link.notes ? [make('p', {}, link.notes)] : []),
    button(
      'graph-remove-link',
      {
        class: 'btn btn-sm',
        'data-link-id': link.linkId,
        ...gateOf(graphChannels.graphDeleteLink),
      },
      'Remove',
    ),
  );

function actions(node: NetworkNode): readonly HTMLElement[] {
  // Compared while drawing, so after a change of focus the button is right only once the detail is
  // drawn again.
  const isFocused = node.id === graph.focusedId;
  const focus = isFocused
    ? button('graph-clear-focus', { class: 'btn btn-sm' }, icon('xmark'), 'Clear Focus')
    : button('graph-focus', { class: 'btn btn-sm' }, icon('crosshairs'), 'Focus');
  const isCase = node.type === 'case';
  // A case can be opened but not expanded; another record can be expanded only while cases that it
  // belongs to are missing from the graph.
  return [
    focus,
    ...(!isCase && missingCases(node, graph).length
      ? [button('graph-expand', { class: 'btn btn-sm btn-primary' }, 'Expand')]
      : []),
    ...(isCase
      ? [
          button(
            'graph-open-case',
            { class: 'btn btn-sm btn-primary', 'data-case-id': caseIdOf(node) },
            'Open Case',
          ),
        ]
      : []),
  ];
}
