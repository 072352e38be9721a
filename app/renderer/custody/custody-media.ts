/*
 * Shows the photo and the supplemental file of the selected evidence item and attaches new ones.
 * `attachCustodyMedia` leads an attachment from the click to the toast: `takeMediaIn` makes the
 * host call and keeps the operation entry up to date, then `showAttached` reloads the case. The
 * user may select another item meanwhile, so each attachment is tracked by item and kind in
 * `custodyMediaIntakes`, and the buttons show the state of the selected item alone.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { getEvidenceCode } from '../../src/shared/evidence/item-types.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make, outlineIcon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle, refreshCase } from '../page/open-case.ts';
import { followUser } from '../page/session.ts';
import { setBusy } from './custody-display.ts';
import { custody, findCocItem } from './custody-state.ts';

/**
 * The keys also form the ids of the buttons, such as `coc-photo-btn`, and `request` is the name of
 * the API method that is called. Renaming either breaks that link.
 */
const MEDIA = {
  photo: {
    label: 'Photo',
    title: 'Attaching photo',
    action: 'Attaching the photo',
    request: 'evidenceAttachImage',
  },
  file: {
    label: 'Supplemental file',
    title: 'Attaching supplemental file',
    action: 'Attaching the file',
    request: 'evidenceAttachFile',
  },
} as const;

type MediaKind = keyof typeof MEDIA;

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'operations'>;
/** The attachments under way, as `<evidence id>:<kind>`. */
const custodyMediaIntakes = new Set<string>();
/** Incremented whenever the photo area is drawn, so that a late preview can be dropped. */
let photoDrawings = 0;

/** The photo and the supplemental file of the open record. */
export const qelCustodyMediaUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'coc-attach-image': () => attachCustodyMedia('photo'),
      'coc-attach-file': () => attachCustodyMedia('file'),
    });
  },
});

export function renderCocMedia(item: EvidenceItem): void {
  // Not awaited: the preview may take a while, and the file and the buttons are drawn without it.
  void renderCocPhoto(item);
  renderCocAttachment(item);
  markBusyButtons();
}

async function renderCocPhoto(item: EvidenceItem): Promise<void> {
  photoDrawings += 1;
  // If drawing 5 starts while drawing 4 waits for its preview, 4 no longer equals the counter when
  // the answer comes, and the old photo isn't put over the new one.
  const thisDrawing = photoDrawings;
  const area = el('coc-photo-area');
  el('coc-photo-card').classList.toggle('coc-media-empty', !item.imagePath);
  el('coc-photo-label').textContent = item.imagePath ? 'Replace Photo' : 'Attach Photo';
  // The same photo stays in place while its preview is made again.
  if (area.dataset.path !== item.imagePath) area.replaceChildren(make('span', { class: 'skeleton' }));
  // Kept on the element so that the next drawing can tell whether the photo has changed.
  area.dataset.path = item.imagePath ?? '';
  if (!item.imagePath) return;

  // A failed request is logged and leaves `preview` undefined. That leads to the same text as a
  // refusal by the host, just without a reason.
  const preview = await context.api
    .evidenceGetImageDataUri(item.id)
    .catch((error) => console.error('The photo preview could not be loaded.', error));
  if (thisDrawing !== photoDrawings) return;
  area.replaceChildren(
    preview?.ok
      ? make('img', { class: 'coc-photo', src: preview.dataUri, alt: `Photo of ${getEvidenceCode(item)}` })
      : make('p', { class: 'muted' }, `Photo on record. Preview unavailable. ${preview?.reason ?? ''}`),
  );
}

function renderCocAttachment({ attachmentName: name, attachmentHash: hash }: EvidenceItem): void {
  el('coc-file-card').classList.toggle('coc-media-empty', !name);
  el('coc-file-label').textContent = name ? 'Replace Supplemental File' : 'Attach Supplemental File';
  const area = el('coc-attach-area');
  // `bdi` isolates the writing direction of the name, so a right-to-left file name can't reorder
  // the text around it.
  area.replaceChildren(
    make('p', { class: 'coc-check' }, outlineIcon('file'), make('bdi', {}, showHiddenControls(name ?? ''))),
  );
  if (!hash) return;
  area.append(
    make('p', { class: 'muted', title: 'SHA-256' }, 'SHA-256: ', make('span', { class: 'hash' }, hash)),
    make('p', { class: 'coc-check muted' }, icon('check'), 'Hash recorded — file integrity tracked'),
  );
}

function markBusyButtons(): void {
  for (const kind of Object.keys(MEDIA)) {
    // With `12:photo` under way, the photo button is busy while item 12 is selected and free for
    // item 13.
    setBusy(el(`coc-${kind}-btn`), custodyMediaIntakes.has(`${custody.selectedEvidenceId}:${kind}`));
  }
}

async function attachCustodyMedia(kind: MediaKind): Promise<void> {
  const { state, showToast } = context;
  // Read once, because the selection may change during the waits below and the attachment must
  // stay with this item.
  const evidenceId = custody.selectedEvidenceId;
  const key = `${evidenceId}:${kind}`;
  if (evidenceId === null || custodyMediaIntakes.has(key)) return;
  const item = findCocItem(evidenceId);
  if (!state.bundle || !item) {
    return showToast(
      'This evidence item is not in the open case. Select it again before attaching a file.',
      'warning',
    );
  }
  const isSameUser = followUser();
  // Takes the same arguments as `showToast`, but stays silent once another user has taken over.
  const tell: typeof showToast = (...toast) => {
    if (isSameUser()) showToast(...toast);
  };
  // Nothing is awaited between the check of this set and this line, so a quick second click finds
  // the key and stops.
  custodyMediaIntakes.add(key);
  markBusyButtons();
  try {
    const attached = await takeMediaIn(kind, state.bundle.case.id, item);
    // Null means that the user cancelled, which calls for neither a reload nor a toast.
    if (attached) await showAttached(MEDIA[kind].label, evidenceId, attached.warning, tell);
  } catch (error) {
    tell(formatActionError(MEDIA[kind].action, error), 'error', 7000);
    refreshCase(); // Another user's photo or file may be the reason for the refusal.
  } finally {
    // Runs after success, cancellation and failure alike; a key left behind would keep the button
    // disabled for this item.
    custodyMediaIntakes.delete(key);
    markBusyButtons();
  }
}

/** Follows the host's intake in the operation centre. Returns null if the user cancels. */
async function takeMediaIn(
  kind: MediaKind,
  caseId: number,
  item: EvidenceItem,
): Promise<{ warning: string } | null> {
  const { api, operations } = context;
  const { label, title, action, request } = MEDIA[kind];
  const operationId = operations.beginDeferred({
    kind: 'custody-media-intake',
    title,
    currentStep: 'Selecting a file',
    waitForResult: true,
  });
  try {
    // Tells the host what this window takes to be attached now: the path for a photo, the hash for
    // a file, or an empty string for none.
    const expected = (kind === 'photo' ? item.imagePath : item.attachmentHash) ?? '';
    const answer = await api[request](caseId, item.id, { operationId, expected });
    if (answer.ok) {
      const warning = answer.cleanupIncomplete ? `${label} attached. Temporary cleanup remains pending.` : '';
      // The media is attached even here. The operation ends as failed to make the pending cleanup
      // visible, while the returned warning lets the caller go on as after a success.
      if (warning) operations.fail(operationId, warning);
      else operations.complete(operationId, `${label} attached. SHA-256 recorded.`);
      return { warning };
    }
    if (answer.cleanupIncomplete) {
      operations.fail(operationId, 'Attachment cancelled. Temporary cleanup remains pending.');
    } else operations.cancel(operationId, 'Attachment cancelled.');
    return null;
  } catch (error) {
    operations.fail(operationId, formatActionError(action, error));
    // Thrown again after the operation is closed, so that `attachCustodyMedia` can show the toast
    // and refresh the case.
    throw error;
  }
}

/** The case is reloaded even if another item is selected by now, or this item would go on showing its old media. */
async function showAttached(
  label: string,
  evidenceId: number,
  warning: string,
  tell: PageContext['showToast'],
): Promise<void> {
  try {
    // The item is looked up again because another case may be open by now, and then there is
    // nothing to reload.
    if (findCocItem(evidenceId)) await loadActiveCaseBundle();
  } catch (error) {
    console.error('The case could not be loaded again.', error);
    // Caught here so that a failed reload isn't reported as a failed attachment, which has already
    // been stored.
    return tell(`${label} attached. Reopen the evidence item to refresh the view.`, 'warning', 7000);
  }
  if (warning) tell(warning, 'warning');
  else if (custody.selectedEvidenceId === evidenceId) tell(`${label} attached.`, 'success');
  else tell(`${label} attached to the original evidence item.`, 'success');
}
