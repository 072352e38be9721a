/*
 * Lets an investigator join two nodes of the graph by a link, or remove one, and then shows the
 * network with the change. Drawing takes two clicks: the first leaves the source's id in the
 * shared graph state, the second turns it back into a node and opens a dialog, whose confirmation
 * sends both ends to the API. Removal starts at the inspector or at an edge, and both ways meet in
 * one function that checks the role, asks and deletes. After either change the network is loaded
 * again, unless the view has moved on meanwhile. The page context has to be handed to init before
 * anything else here runs.
 */
import { isolateDirection } from '../../src/shared/reports/html.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { dropDraft } from '../page/dialog-drafts.ts';
import { confirmIrreversible } from '../page/dialogs.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { holdDialog } from '../page/modal-accessibility.ts';
import { hideDbModal, showDbModal } from '../page/shared-dialog.ts';
import { redraw } from './canvas.ts';
import { ownerOfLink } from './case-queries.ts';
import { showDetail } from './inspector.ts';
import { followLoad, loadNetwork } from './loading.ts';
import { linksOf, sentenceOf } from './manual-links.ts';
import type { NetworkEdge, NetworkNode } from './network.ts';
import { DEFAULT_RELATIONSHIP, RELATIONSHIPS } from './relationships.ts';
import { graph, nodeById, selectedNode } from './state.ts';
import { drawStatus } from './toolbar.ts';

/**
 * Stands for the free-text field in the select; on confirming, the typed text is sent in its
 * place.
 */
const CUSTOM = 'custom';

let context: Pick<PageContext, 'api' | 'roles' | 'showToast'>;

/** The links that investigators draw themselves. */
export const qelGraphLinks = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'graph-remove-link': ({ dataset }) => removeFromInspector(dataset.linkId ?? ''),
    });
    onMarkup('data-qel-input', {
      'graph-relationship': (select: HTMLSelectElement) => showCustomField(select.value === CUSTOM),
    });
  },
});

const mayCreate = (): boolean => context.roles.require('investigator', 'create graph links');
const mayRemove = (): boolean => context.roles.require('investigator', 'remove graph links');

/** The next node that the user clicks is the link's other end. */
export function startLink(source: NetworkNode): void {
  if (mayCreate()) setLinkSource(source.id);
}

export const cancelLink = (): void => setLinkSource('');

/**
 * Starting and cancelling both go through here, so the status and the canvas keep up with the
 * stored id.
 */
function setLinkSource(id: string): void {
  graph.linkSourceId = id;
  drawStatus();
  redraw();
}

/** Asks how the two nodes are related, and stores the link. The dialog stays open until that has succeeded. */
export function finishLink(target: NetworkNode): void {
  // Only the id was kept since the first click, so a source that has left the network ends the
  // attempt here. The role is checked again as well, since it may have changed between the clicks.
  const source = nodeById(graph.linkSourceId);
  if (!source || !mayCreate()) return;
  // The source is held in a local variable by now, so a dialog that is closed unconfirmed leaves
  // no half-drawn link behind.
  cancelLink();
  // Taken before the dialog opens and asked once the link is stored. If the answer is no by then,
  // the link stays stored but the view isn't loaded again.
  const isSame = followLoad();
  const select = relationshipSelect();
  const custom = make('input', {
    type: 'text',
    id: 'graph-link-custom',
    maxlength: 100,
    placeholder: 'Type custom relationship…',
    'aria-label': 'Custom relationship',
    hidden: true,
  });
  const notes = make('textarea', {
    id: 'graph-link-notes',
    rows: 2,
    maxlength: 500,
    placeholder: 'Add context or notes…',
  });
  const labelled = (id: string, label: string, ...fields: readonly HTMLElement[]) =>
    make('div', { class: 'field' }, make('label', { for: id }, label), ...fields);
  // A phone or a vehicle has the same id in every case.
  const about = `link from ${source.id} to ${target.id} in case ${ownerOfLink([source, target], graph)}`;
  showDbModal({
    title: 'Create Link',
    about,
    body: [
      make('p', {}, [source, target].map(({ label }) => isolateDirection(label)).join('  →  ')),
      labelled(select.id, 'Relationship Type', select, custom),
      labelled(notes.id, 'Notes (optional)', notes),
    ],
    confirmLabel: 'Create Link',
    async onConfirm() {
      // A custom "  cousin " becomes "cousin"; one of spaces only trims to nothing and falls back
      // to the default.
      const chosen = select.value === CUSTOM ? custom.value.trim() : select.value;
      const relationship = chosen || DEFAULT_RELATIONSHIP;
      try {
        const details = { relationship, notes: notes.value.trim() };
        await holdDialog(el('db-modal'), () => store(source, target, details));
      } catch (error) {
        context.showToast(formatActionError('Creating the link', error), 'error', 6000);
        return;
      }
      // Reached only after a successful store: an error returns above, with the dialog and its
      // draft untouched.
      dropDraft(about);
      if (notes.isConnected) hideDbModal('confirmed'); // A workstation lock may have closed it.
      if (isSame()) await showAgain(source.id, target.id);
    },
  });
}

function showCustomField(isShown: boolean): void {
  const field = el('graph-link-custom');
  field.hidden = !isShown;
  // A hidden field can't take the focus, so it is shown first.
  if (isShown) field.focus();
}

function relationshipSelect(): HTMLSelectElement {
  const option = (value: string, label = value.charAt(0).toUpperCase() + value.slice(1)) =>
    make('option', { value }, label);
  const groups = Object.entries(RELATIONSHIPS).map(([label, values]) =>
    make('optgroup', { label }, ...values.map((value) => option(value))),
  );
  return make(
    'select',
    { id: 'graph-link-relationship', 'data-qel-input': 'graph-relationship' },
    ...groups,
    option(CUSTOM, 'Custom…'),
  );
}

/** A node's id names its kind and, behind the first underscore, its record. */
function recordOf({ id }: NetworkNode): readonly [type: string, key: string] {
  // "phone_12_3" gives "phone" and "12_3", so a key may contain underscores itself. The id needs
  // at least one, or the cut falls in the wrong place.
  const end = id.indexOf('_');
  return [id.slice(0, end), id.slice(end + 1)];
}

async function store(
  source: NetworkNode,
  target: NetworkNode,
  words: { readonly relationship: string; readonly notes: string },
): Promise<void> {
  const [sourceType, sourceId] = recordOf(source);
  const [targetType, targetId] = recordOf(target);
  const caseId = ownerOfLink([source, target], graph);
  const answer = await context.api.graphCreateLink({
    caseId,
    sourceType,
    sourceId,
    targetType,
    targetId,
    ...words,
  });
  // Throwing makes a refusal end in the same catch as a failed call.
  if (!answer.ok) throw new Error(answer.error || 'The link could not be created.');
}

/** Loads the network with the change, and shows the first of these nodes that is still there. */
async function showAgain(...ids: readonly string[]): Promise<void> {
  // If the load doesn't succeed, the selection stays as it was.
  if (!(await loadNetwork({ keepsPlaces: true }))) return;
  // Looked up by id after the load, in the order given: for a new link the source, or else the
  // target.
  const node = ids.map(nodeById).find(Boolean);
  if (!node) return;
  graph.selectedId = node.id;
  showDetail(node);
  redraw();
}

async function removeFromInspector(linkId: string): Promise<void> {
  const node = selectedNode();
  // An id that isn't among the selected node's links removes nothing.
  const link = node && linksOf(graph.network, node).find((one) => one.linkId === linkId);
  if (link) await removeLink(linkId, `Remove "${link.sentence}"?`);
}

/** Removes the link that the user has right-clicked. */
export async function removeEdge(edge: NetworkEdge): Promise<void> {
  // Edges without a link id weren't drawn by hand and can't be removed here.
  if (edge.linkId) await removeLink(edge.linkId, `Delete link: "${sentenceOf(edge)}"?`);
}

async function removeLink(linkId: string, question: string): Promise<void> {
  if (!mayRemove()) return;
  const isSame = followLoad();
  if (!(await confirmIrreversible(question, '', 'Remove Link'))) return;
  try {
    const answer = await context.api.graphDeleteLink({ linkId });
    if (!answer.ok) throw new Error(answer.error || 'The link could not be removed.');
  } catch (error) {
    context.showToast(formatActionError('Removing the link', error), 'error', 6000);
    return;
  }
  if (isSame()) await showAgain(graph.selectedId);
  // Shown even when the view has changed, since the link is gone either way.
  context.showToast('Link removed.', 'success', 2800);
}
