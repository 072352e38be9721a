/*
 * Shows one record of the case in a dialog and stores the user's edits on Save. Opening builds the
 * dialog from the record, or brings back a draft, and keeps it in `details`, which the close and
 * save actions read. An edit is a difference between the fields now and `values`, their state when
 * built or last saved. Saving goes in a fixed order, fields, then photo, then close, and a failure
 * leaves the dialog open. When a session ends, an edited dialog moves to `drafts` as a live
 * element, with its input still in the fields.
 */
import { numberOfParty } from '../../src/shared/cases/namesakes.ts';
import { readText } from '../../src/shared/values/read.ts';
import { changedMembers } from '../page/changed-members.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { holdDialog } from '../page/modal-accessibility.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { onFindKept } from '../page/pending-edits.ts';
import { onOtherUser } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { findAfresh, seenAfterRefusal } from './case-changes.ts';
import { findParty, nameInList, PARTY_GATE, placeOf, updateParty } from './party-changes.ts';
import { fieldOf, readFields, reportInvalidField, showRoleDescription } from './party-fields.ts';
import { PARTY_KINDS, type Party, type PartyKind } from './party-kinds.ts';
import { createPhotoField, type PhotoField } from './party-photo.ts';

interface Details {
  readonly kind: PartyKind;
  readonly key: string;
  readonly dialog: HTMLElement;
  readonly body: HTMLElement;
  /** Undefined for kinds without a photo. */
  readonly photo: PhotoField | undefined;
  /** The record and its field values when the dialog was opened or last saved. */
  party: Party;
  /**
   * Read from the form, not copied from the record, so that both sides of the comparison in
   * `editsIn` have gone through `readFields`.
   */
  values: Party;
  /**
   * Set when an update wasn't stored. The next attempt then works out anew which state of the
   * record the user has seen.
   */
  isRefused: boolean;
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'modals' | 'operations'>;
/**
 * The dialog on screen, or null. Work that waits for an answer must hold its own reference, as
 * closing the dialog empties this.
 */
let details: Details | null = null;
/** Edited dialogs that were closed by the end of a session. Each is shown again when its record is opened. */
const drafts = new Map<string, Details>();

/** The detail dialog of a person, vehicle, asset and so on. It writes only on Save. */
export const qelPartyDetailsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLeft(closeDetails);
    onOtherUser(() => drafts.clear());
    // Asks each draft again instead of counting them: a save that was still running when the
    // dialog closed may have stored its edits since.
    onFindKept(() => [...drafts.values()].some(isEdited));
    onMarkup('data-qel-action', { 'pa-close-modal': closeDetails, 'pa-save-detail': saveDetails });
    onMarkup('data-qel-input', { 'pa-role-select': showRoleDescription });
  },
});

export function openPartyDetails(kind: PartyKind, key: string): void {
  const party = findParty(kind, key);
  if (!party) return;
  // Case, kind and key together, such as `7 people 3`, because the same key may occur in another
  // case or kind.
  const draftKey = `${context.state.activeCaseId} ${kind} ${key}`;
  const draft = takeDraft(draftKey);
  // A draft keeps the `party` it was opened with, not the one just found, so its save still states
  // what the user saw when editing.
  const opened = draft ?? addDialog(kind, key, party);
  details = opened;
  el('pa-detail-draft').hidden = !draft;
  context.modals.open(opened.dialog, {
    labelledBy: 'pa-detail-title',
    initialFocus: '.field > input',
    isEdited: () => isEdited(opened),
    onClose(reason) {
      if (reason === 'session-end' && isEdited(opened)) drafts.set(draftKey, opened);
      // The ids in the dialog are fixed, so a closed one must leave the page before the next is
      // added. A draft lives on through its reference in `drafts`.
      opened.dialog.remove();
      details = null;
    },
  });
}

/** A save that outlasted the workstation lock has left nothing to finish. */
function takeDraft(draftKey: string): Details | undefined {
  const draft = drafts.get(draftKey);
  // Taken out at once, whether or not it is used. If the session ends again during editing,
  // `onClose` puts it back.
  drafts.delete(draftKey);
  if (!draft) return undefined;
  document.body.append(draft.dialog);
  if (isEdited(draft)) return draft;
  draft.dialog.remove();
  return undefined;
}

function addDialog(kind: PartyKind, key: string, party: Party): Details {
  const { fields } = PARTY_KINDS[kind];
  const photo = photoOf(kind, key, party);
  const body = make(
    'div',
    { class: 'modal-body pa-fields' },
    ...(photo ? [photo.element] : []),
    ...fields.map((field) => fieldOf(field, party)),
  );
  const dialog = make(
    'div',
    { class: 'modal', id: 'pa-detail', 'data-qel-mousedown': 'dismiss-on-backdrop' },
    make('div', { class: 'modal-box' }, headerOf(kind, key, party), body, footer()),
  );
  document.body.append(dialog);
  // The fields have to be in `body` by now, since their first values are read from it.
  return { kind, key, dialog, body, photo, party, values: readFields(fields, body), isRefused: false };
}

function photoOf(kind: PartyKind, key: string, party: Party): PhotoField | undefined {
  const { photoType: entityType } = PARTY_KINDS[kind];
  const { bundle } = context.state;
  if (!entityType || !bundle) return undefined;
  // Vehicles are identified by their text key, the other kinds by a numeric row id, so `'12'`
  // becomes 12 for a person.
  const entityKey = entityType === 'vehicle' ? key : Number(key);
  return createPhotoField(
    { caseId: bundle.case.id, entityType, entityKey },
    party.hasPhoto === true,
    context,
  );
}

function headerOf(kind: PartyKind, key: string, party: Party): HTMLElement {
  const { name, iconOf, titleOf } = PARTY_KINDS[kind];
  const title = nameInList(kind, key);
  // Papers may know the record by its number from a time when it had a namesake.
  const number = title === titleOf(party) ? ` · no. ${numberOfParty(party, placeOf(kind, key))}` : '';
  return make(
    'header',
    { class: 'modal-header' },
    icon(iconOf(party)),
    make(
      'div',
      { class: 'list-row-body' },
      make('h2', { class: 'modal-title', id: 'pa-detail-title' }, title),
      make('span', { class: 'field-hint' }, `${name} details${number}`),
    ),
    make(
      'button',
      { type: 'button', class: 'icon-btn', title: 'Close', 'data-qel-action': 'pa-close-modal' },
      icon('xmark'),
    ),
  );
}

const footer = (): HTMLElement =>
  make(
    'footer',
    { class: 'modal-footer' },
    make('span', { class: 'field-error', id: 'pa-detail-draft' }, 'Your changes are not saved yet.'),
    make('button', { type: 'button', class: 'btn btn-ghost', 'data-qel-action': 'pa-close-modal' }, 'Cancel'),
    make(
      'button',
      {
        ...PARTY_GATE,
        type: 'button',
        class: 'btn btn-primary shows-busy',
        'data-qel-action': 'pa-save-detail',
      },
      'Save',
    ),
  );

function closeDetails(): void {
  // Goes through the modal handling, so that `onClose` does the clearing up. Does nothing when no
  // dialog is open, as may be the case when the user leaves a case.
  if (details) context.modals.close(details.dialog);
}

const isEdited = (shown: Details): boolean =>
  shown.photo?.isChanged() === true || Object.keys(editsIn(shown)).length > 0;

/**
 * Only these members are sent, so a colleague's change to another field isn't overwritten by the
 * old value in this form.
 */
const editsIn = ({ kind, body, values }: Details): Party =>
  changedMembers(readFields(PARTY_KINDS[kind].fields, body), values);

/** The dialog closes once fields and photo are stored; after a failure it keeps the user's input. */
async function saveDetails(button: HTMLElement): Promise<void> {
  if (!details) return;
  const { dialog, body, photo } = details;
  if (photo?.isReading()) {
    context.showToast('Wait for the photo preview to finish before saving.');
    return;
  }
  if (reportInvalidField(body)) return;
  // `details` may be null or another dialog by the time the requests are answered.
  const saved = details;
  await runOnce(button, () => holdDialog(dialog, () => store(saved)));
}

async function store(saved: Details): Promise<void> {
  const { dialog, photo } = saved;
  // The order matters. Once the fields are stored they no longer count as edits, so if the photo
  // fails, the next Save sends the photo alone. A dialog that was closed meanwhile is no longer
  // connected, and its photo is not sent.
  const isStored =
    (await saveFields(saved)) &&
    dialog.isConnected &&
    (!photo?.isChanged() || ((await isPhotoAsShown(saved)) && (await photo.save())));
  if (isStored) context.modals.close(dialog);
}

async function saveFields(saved: Details): Promise<boolean> {
  const { kind, key } = saved;
  const edits = editsIn(saved);
  // True, not false: a save that concerns just the photo must go on to its next step.
  if (!Object.keys(edits).length) return true;
  const party = findParty(kind, key);
  if (!party) {
    context.showToast('Another user has removed this record. Copy what you want to keep.', 'error');
    return false;
  }
  const { titleOf } = PARTY_KINDS[kind];
  // This goes along as the expected state of the record. After a refusal it is derived from the
  // earlier state and the present one, as the earlier one alone may no longer match.
  const seen = saved.isRefused ? seenAfterRefusal(saved.party, party, titleOf) : saved.party;
  if (!(await updateParty(kind, key, edits, seen))) {
    saved.isRefused = true;
    return false;
  }
  // Changes the same object that `drafts` may hold by now, which is how `takeDraft` can tell that
  // nothing is left to save.
  saved.values = { ...saved.values, ...edits };
  saved.party = { ...seen, ...edits }; // What the dialog shows: a colleague's changes are still unseen.
  saved.isRefused = false;
  return true;
}

/** A new photo replaces the former one for good, so the case is read again first. */
async function isPhotoAsShown({ kind, key, party: shown }: Details): Promise<boolean> {
  const party = await findAfresh(() => findParty(kind, key));
  if (!party) return false;
  const { titleOf } = PARTY_KINDS[kind];
  // `shown` already includes the fields stored a moment ago, so renaming the record in this same
  // save doesn't make it look like another one.
  const isSameRecord = titleOf(party) === titleOf(shown);
  // The fresh record's hash comes first, then that of the record as shown. Both go through
  // `readText`, so they are compared in the same form.
  const hashes = [party, shown].map(({ photoOriginalHash }) => readText(photoOriginalHash));
  if (isSameRecord && hashes[0] === hashes[1]) return true;
  const changed = isSameRecord ? 'photo' : 'record';
  context.showToast(`The selected ${changed} changed. Reopen its details before saving.`, 'error');
  return false;
}
