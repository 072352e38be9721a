/** The panel below the intake list: evidence type, flags, lock and note of the selected file. */
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import type { PageContext } from '../../page/context.ts';
import { el, make } from '../../page/elements.ts';
import { isBeingChosen } from '../../page/keyboard-choices.ts';
import { onMarkup } from '../../page/markup.ts';
import { followCase, loadActiveCaseBundle, redrawCase, storeInCase } from '../../page/open-case.ts';
import { perform } from '../../page/operations.ts';
import { asChoice, codeChoices } from '../../settings/settings-options.ts';
import { activeCaseFilesItem, withEvidence } from '../case-files.ts';
import { showEvidenceNote } from '../evidence-notes.ts';
import { flagButtons } from './intake-row.ts';
import { changeDraft } from './naming-drafts.ts';

/**
 * Offered in addition to the types from the settings. The inferred types and the fallback
 * 'Document' are spelled as they are here.
 */
const GENERAL_TYPES = ['Document', 'Video', 'Image', 'Spreadsheet', 'Audio', 'PDF'];

/** Tested against the MIME type, a space and the original name; the first match counts. */
const INFERRED_TYPES: readonly (readonly [RegExp, string])[] = [
  [/^video|\.(mp4|mov|avi|mkv)$/i, 'Video'],
  [/^image|\.(jpe?g|png|gif|webp)$/i, 'Image'],
  [/\.(xlsx?|csv)$/i, 'Spreadsheet'],
  [/\.(mp3|wav|m4a|ogg)$/i, 'Audio'],
  [/\.pdf$/i, 'PDF'],
];

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles'>;

export const qelIntakeDetailUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-change', { 'intake-evidence-type': changeEvidenceType });
    onMarkup('data-qel-action', {
      'intake-add-flag'(button) {
        // Without a selected file the click does nothing, and the role is not asked for. The
        // button goes along so that the focus can return to it when the editor closes.
        const item = selectedFile();
        if (item && context.roles.require('investigator', 'edit file flags')) {
          perform('openFlagPopup', item.id, button);
        }
      },
    });
  },
});

const selectedFile = () => activeCaseFilesItem(context.state, context.state.intake.selectedEvidenceId);

/**
 * `name` is the name proposed for the file. It is shown only while it differs from the stored one.
 * Without an item the panel switches to its empty message and the rest is left as it was.
 */
export function renderIntakeDetail(item: EvidenceItem | undefined, name: string): void {
  el('intake-detail-empty').hidden = item !== undefined;
  el('intake-detail-body').hidden = !item;
  el('intake-detail-filename').textContent = item ? item.storedName || item.originalName : '';
  el('intake-detail-newname').textContent = item ? `→ ${name}` : '';
  el('intake-detail-newname').hidden = !item || name === item.storedName;
  showEvidenceNote(el('intake-detail-note'), item);
  if (!item) return;

  const flags = flagButtons(item, 'chip');
  replaceIfChanged(
    el('intake-detail-flags'),
    flags.length ? flags : [make('span', { class: 'muted' }, 'None')],
  );
  showEvidenceType(item);

  // One button for both, so that it keeps the focus when the lock changes.
  const lock = el('intake-detail-lock');
  // The action picks the handler that filename-lock.ts registers under that name. Action, channel
  // and label must change together, or the button would say one thing and do another.
  lock.dataset.qelAction = item.lockedAt ? 'intake-unlock-selected' : 'intake-lock-selected';
  lock.dataset.qelChannel = item.lockedAt ? 'evidence:unlock' : 'evidence:lock';
  lock.textContent = item.lockedAt ? 'Unlock File' : 'Lock Filename';
}

function showEvidenceType({ docType, mimeType, originalName }: EvidenceItem): void {
  // The patterns starting with `^` look at the MIME type, the others at the end of the name.
  // "image/png scan.pdf" is thus an Image, since that row comes before PDF.
  const inferred = INFERRED_TYPES.find(([pattern]) => pattern.test(`${mimeType} ${originalName}`));
  // A stored type wins over an inferred one, and a file that matches no pattern counts as a
  // Document.
  const current = docType.trim() || (inferred?.[1] ?? 'Document');
  // The order decides which spelling and label survive below: the settings first, then the file's
  // own type, then the general ones.
  const all = [
    ...codeChoices(context.state.settings.doc_types),
    ...[current, ...GENERAL_TYPES].map(asChoice),
  ];
  const choiceFor = (wanted: string) => all.find(({ value }) => value.toLowerCase() === wanted.toLowerCase());
  // Keeps a choice only if it is the first with its value, whatever the case of the letters. If
  // the file's type is "video" and the settings have no such type, "video" stays and the general
  // "Video" is dropped.
  const choices = all.filter((choice) => choiceFor(choice.value) === choice);
  const select = el<HTMLSelectElement>('intake-detail-evtype');
  replaceIfChanged(
    select,
    choices.map(({ value, label }) => make('option', { value }, label)),
  );
  // Set after the options, because a select can't take a value that it has no option for. While
  // the user is choosing, the value is left alone.
  if (!isBeingChosen(select)) select.value = choiceFor(current)?.value ?? '';
}

/** Equal children stay, so that a redraw neither closes an open list nor takes the focus. */
function replaceIfChanged(parent: HTMLElement, children: readonly HTMLElement[]): void {
  // `isEqualNode` compares attributes and content, not live properties, so the option that the
  // user has picked does not make the lists differ.
  const isSame =
    parent.children.length === children.length &&
    children.every((child, index) => child.isEqualNode(parent.children.item(index)));
  if (!isSame) parent.replaceChildren(...children);
}

async function changeEvidenceType({ value: docType }: HTMLSelectElement): Promise<void> {
  const { api, state, showToast } = context;
  const item = selectedFile();
  if (!item || !state.bundle) return;
  // The case's id and the `followCase` check are both taken before the request, as another case
  // may be open by the time it ends.
  const caseId = state.bundle.case.id;
  const isCurrent = followCase();
  try {
    const request = api.evidenceUpdate(caseId, item.id, { doc_type: docType });
    await storeInCase(caseId, request, withEvidence([item.id], { docType }));
    // The naming draft belongs to the form on screen, so it changes only if the case is still the
    // same. The stored record is updated under its own case id either way.
    if (isCurrent()) changeDraft(item, { docType });
    showToast('Evidence type updated.', 'success');
  } catch (error) {
    console.error('The evidence type could not be saved.', error);
    showToast('Could not update evidence type.', 'error');
  }
  // Reached after a failure too: the select already shows the picked type, saved or not, and has
  // to be drawn from the record again.
  redrawCase();
  await loadActiveCaseBundle();
}
