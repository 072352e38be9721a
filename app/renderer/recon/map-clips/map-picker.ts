/*
 * Lets the user add a locked incident map to the open session. `openPicker` shows a drawer with a
 * loading note, asks the host for the candidates and replaces the note with a card for each. A
 * click on a card adds the clip and opens its own drawer. As the user may go elsewhere during each
 * wait, the drawer and session are checked again before results or errors are shown.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import type { ReconMapArtifactCandidate } from '../../../src/shared/recon/recon-answers.ts';
import { countOf } from '../../../src/shared/text.ts';
import type { PageContext } from '../../page/context.ts';
import { icon, make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { closeDrawer, type DrawerContent, isInDrawer, openDrawer } from '../drawer.ts';
import { followReconSession } from '../records.ts';
import { recon, timeOf } from '../state.ts';
import { fmtTs } from '../time-text.ts';
import { addMapClip } from './changes.ts';
import { openMapClip } from './clip-drawer.ts';
import { mapClipLength } from './clip-list.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** The drawer in which the user chooses one of the case's locked maps. */
export const qelReconMapPicker = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-pick-map': openPicker,
      'recon-add-map': (card) =>
        runOnce(card, async () => {
          // Null means that there is no new clip to open, so the picker stays as it is.
          const id = await addMapClip(card.dataset.mapArtifactId ?? '');
          if (id !== null) openMapClip(id);
        }),
    });
  },
});

async function openPicker(): Promise<void> {
  if (!recon.session) return;
  // Taken before the first wait, so that `isSame` compares with the session in which the picker
  // was opened.
  const isSame = followReconSession();
  const body = make('div', { class: 'recon-map-cards' }, make('p', {}, 'Loading locked workspaces...'));
  const content: DrawerContent = {
    title: 'Add Incident Map',
    // The same `body` is appended only if the drawer lacks it. Cards filled in later therefore
    // survive another drawing.
    draw: (drawer) => drawer.contains(body) || drawer.append(body),
  };
  // If the drawer wasn't opened, the host isn't asked at all.
  if (!(await openDrawer(content))) return;
  try {
    const candidates = await context.api.reconMapArtifactList(recon.session.id);
    // An answer that comes after the drawer has gone on to other content is dropped.
    if (isInDrawer(content)) body.replaceChildren(...cardsOf(candidates));
  } catch (error) {
    // A failure that belongs to a session already left is of no use to the user, so it isn't
    // reported.
    if (!isSame()) return;
    context.showToast(`Incident Maps could not be loaded: ${hostMessageOf(error)}`, 'error', 7000);
    if (isInDrawer(content)) closeDrawer();
  }
}

function cardsOf(candidates: readonly ReconMapArtifactCandidate[]): readonly HTMLElement[] {
  const hint =
    'Choose a locked workspace with playable marker movement. Draft workspaces must be locked in Incident Map first.';
  return [
    make('p', { class: 'field-hint' }, hint),
    ...(candidates.length
      ? candidates.map(cardOf)
      : [make('p', { class: 'muted' }, 'No Incident Map workspaces are available for this case.')]),
  ];
}

function cardOf(candidate: ReconMapArtifactCandidate): HTMLElement {
  const { mapArtifactId, enabled, thumbnailDataUri, workspaceName, reason } = candidate;
  // A duration of 0 gives `false` here, which `filter(Boolean)` removes below, so no empty entry
  // stands between the dots.
  const facts = [
    candidate.sceneType,
    countOf(candidate.movingMarkerCount, 'moving marker'),
    candidate.durationMs > 0 && mapClipLength(candidate),
  ];
  return make(
    'button',
    {
      type: 'button',
      class: 'list-row shows-busy',
      disabled: !enabled,
      'data-qel-action': 'recon-add-map',
      'data-map-artifact-id': mapArtifactId,
      ...gateOf(reconChannels.reconMapClipAdd),
    },
    make(
      'span',
      { class: 'recon-map-thumbnail' },
      thumbnailDataUri ? make('img', { src: thumbnailDataUri, alt: '' }) : icon('map'),
    ),
    make(
      'span',
      { class: 'list-row-body' },
      make('b', { class: 'list-row-title block', dir: 'auto' }, workspaceName),
      make('span', { class: 'list-row-meta block' }, facts.filter(Boolean).join(' · ')),
      make(
        'span',
        { class: 'list-row-meta block' },
        enabled ? `Locked ${fmtTs(timeOf(candidate.lockedAt))}` : reason,
      ),
    ),
  );
}
