/*
 * Lets the user pick or remove a party's reference photo, and stores the result only when save is
 * called. Until then the outcome lives in `choice`, while `reading` marks the file read that
 * counts at the moment. A chosen file is checked, read as a data URL and decoded before it becomes
 * the choice, so an unreadable image never replaces an earlier one. Saving during a read would
 * send the previous choice or nothing, so callers need to check isReading first. The save itself
 * runs through saveToCase and is tracked as an operation.
 */
import type { PhotoChange, PhotoChangeResult, PhotoOwner } from '../../src/shared/cases/entity-photo.ts';
import { caseChannels } from '../../src/shared/channels/cases.ts';
import { messageOf } from '../../src/shared/errors.ts';
import { qelEntityPhotos } from '../evidence/entity-photos.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { icon, make } from '../page/elements.ts';
import { saveToCase } from './case-changes.ts';

/**
 * Used for the file dialog's filter and again in readChosen, because a user can get round the
 * dialog's filter.
 */
const TYPES = ['image/jpeg', 'image/png', 'image/webp'];
/**
 * 26,214,400 bytes; a file of exactly this size is still accepted. The warning in readChosen
 * spells out the limit and the types, so it has to change along with them.
 */
const MAX_BYTES = 25 * 1024 * 1024;
/** A multiple of three, so that the chunks' base64 texts can be concatenated. */
const PART_BYTES = 3 * 1024 * 1024;
const ACTION = 'Saving the reference photo';

/**
 * Taken from the channel that sendPhoto calls, so the controls' attributes follow when its access
 * or name changes.
 */
const GATE = {
  'data-qel-min-role': caseChannels.caseEntityPhotoSet.access,
  'data-qel-channel': caseChannels.caseEntityPhotoSet.name,
};
const BUTTON = { ...GATE, type: 'button', class: 'btn btn-sm' };

type Context = Pick<PageContext, 'api' | 'showToast' | 'operations'>;
/**
 * Either a removal or a file's data and name. The owner is added on saving.
 */
type Choice = Pick<PhotoChange, 'originalDataUrl' | 'originalName' | 'remove'>;

export interface PhotoField {
  readonly element: HTMLElement;
  /** Whether the chosen file is still being read. */
  readonly isReading: () => boolean;
  /**
   * A file that was refused or is still being read doesn't count as a change.
   */
  readonly isChanged: () => boolean;
  /** Stores the chosen photo or removal. Returns whether it was stored; a failure has been shown to the user. */
  readonly save: () => Promise<boolean>;
}

/** Shows the reference photo of a party, and lets the user choose another one or remove it. */
export function createPhotoField(owner: PhotoOwner, hasPhoto: boolean, context: Context): PhotoField {
  const { showToast } = context;
  let choice: Choice | undefined;
  // Also identifies the latest read: a read whose promise is no longer held here is outdated, and
  // its result is dropped.
  let reading: Promise<unknown> | undefined;

  const preview = make('div', { class: 'pa-photo' });
  const file = make('input', { type: 'file', accept: TYPES.join(), hidden: true });
  const choose = make('button', BUTTON);
  const remove = make('button', BUTTON, icon('trash-can'), 'Remove');
  choose.addEventListener('click', () => file.click());
  remove.addEventListener('click', () => {
    // Makes a read that is still running outdated. Otherwise it would finish later and undo the
    // removal.
    reading = undefined;
    choice = { remove: true };
    show(false);
    // show has just hidden the button that had the focus, so keyboard users would lose their
    // place.
    choose.focus();
  });
  file.addEventListener('change', () => {
    // Has to be taken before the input is cleared, which empties its file list.
    const [chosen] = file.files ?? [];
    file.value = ''; // Lets the same file be chosen again.
    if (chosen) void readChosen(chosen);
  });

  function show(isPresent: boolean, image?: HTMLImageElement): void {
    preview.replaceChildren(image ?? icon('image'));
    choose.textContent = isPresent ? 'Change photo' : 'Upload photo';
    remove.hidden = !isPresent;
  }

  async function readChosen(chosen: File): Promise<void> {
    // A refused file leaves an earlier choice, and a read still running, as they were.
    if (!TYPES.includes(chosen.type) || chosen.size > MAX_BYTES) {
      showToast('Choose a JPEG, PNG, or WebP image no larger than 25 MB.', 'warning');
      return;
    }
    const photo = readPhoto(chosen);
    reading = photo;
    // If the user picks A and then B, `reading` holds B's promise by the time A is done, so A is
    // ignored. Results and errors are also dropped once the preview has left the page.
    const isCurrent = () => reading === photo && preview.isConnected;
    try {
      const { originalDataUrl, image } = await photo;
      if (!isCurrent()) return;
      choice = { originalDataUrl, originalName: chosen.name };
      show(true, image);
    } catch (error) {
      if (isCurrent()) showToast(messageOf(error), 'error');
    } finally {
      // An outdated read mustn't clear the mark of the one that replaced it, or isReading would
      // turn false too early.
      if (reading === photo) reading = undefined;
    }
  }

  async function showStored(): Promise<void> {
    // The stored photo may arrive after the user has chosen, removed or started reading one, and
    // mustn't cover that.
    const isCurrent = () => preview.isConnected && !choice && !reading;
    try {
      const dataUri = await qelEntityPhotos.get(owner);
      if (dataUri && isCurrent()) show(true, make('img', { src: dataUri, alt: 'Photo' }));
    } catch (error) {
      console.error('The photo could not be loaded.', error);
      if (isCurrent()) showToast('Photo preview is unavailable.', 'warning');
    }
  }

  // Sets the buttons right away; the icon stands in until the stored image has arrived.
  show(hasPhoto);
  if (hasPhoto) void showStored();
  return {
    element: make(
      'div',
      { class: 'pa-photo-field' },
      preview,
      make('div', { class: 'line' }, choose, remove, file),
      make(
        'p',
        { ...GATE, class: 'field-hint' },
        'Saving keeps the full image with the case and a thumbnail for reports.',
      ),
    ),
    isReading: () => reading !== undefined,
    isChanged: () => choice !== undefined,
    async save() {
      // Nothing to store counts as success, so a caller can save without checking isChanged.
      if (!choice) return true;
      const change = { ...owner, ...choice };
      return (await saveToCase({ action: ACTION, send: () => sendPhoto(change, context) })) !== undefined;
    },
  };
}

/** Sends the change and tracks it in the operation centre: a large photo takes a few seconds. */
async function sendPhoto(
  change: PhotoChange,
  { api, showToast, operations }: Context,
): Promise<PhotoChangeResult> {
  const [title, currentStep, summary] = change.remove
    ? ['Removing reference photo', 'Updating the record', 'Reference photo removed.']
    : ['Saving reference photo', 'Verifying the original', 'Reference photo saved.'];
  const operationId = operations.begin({
    kind: 'entity-photo-intake',
    title,
    currentStep,
    waitForResult: true,
    quiet: true,
  });
  try {
    const answer = await api.caseEntityPhotoSet({ ...change, operationId });
    // The photo change itself has succeeded here. The operation is marked as failed to draw
    // attention to the leftover files, but the answer is still returned, so save reports true.
    if (answer.cleanupIncomplete) {
      operations.fail(operationId, `${summary} Temporary cleanup remains pending.`);
      showToast(`${summary} Some managed files could not be removed.`, 'warning');
    } else operations.complete(operationId, summary);
    return answer;
  } catch (error) {
    operations.fail(operationId, formatActionError(ACTION, error));
    // Passed on so that saveToCase learns of the failure too; the operation centre has only
    // recorded it.
    throw error;
  }
}

async function readPhoto(file: File) {
  const originalDataUrl = await readDataUrl(file);
  const url = URL.createObjectURL(file);
  const image = make('img', { src: url, alt: 'Photo' });
  try {
    // Also rejects a file whose content isn't an image, whatever its type claims.
    await image.decode(); // Decodes off the main thread.
    return { originalDataUrl, image };
  } catch (cause) {
    throw new Error('Photo could not be decoded.', { cause });
  } finally {
    // Runs on success and failure alike. The image has been loaded by then and no longer needs the
    // URL, which would otherwise keep the file's data alive.
    URL.revokeObjectURL(url);
  }
}

/** Reads in chunks: encoding a large file at once would freeze the page. */
async function readDataUrl(file: File): Promise<string> {
  let url = `data:${file.type};base64,`;
  // A file of 7 MB is read in parts of 3, 3 and 1 MB. An empty file gives no parts, and the
  // decoding in readPhoto then fails.
  for (let start = 0; start < file.size; start += PART_BYTES) {
    const part = await readPart(file.slice(start, start + PART_BYTES));
    // Each part comes as a data URL of its own, so its header up to the comma is cut off and only
    // the one written above remains.
    url += part.slice(part.indexOf(',') + 1);
  }
  return url;
}

function readPart(part: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('Photo could not be read.', { cause: reader.error }));
    reader.readAsDataURL(part);
  });
}
