import type { MapItem, MapItemPatch } from '../../src/shared/cases/map-records.ts';
import { mergeTexts } from '../../src/shared/cases/note-merge.ts';
import { codeOf } from '../../src/shared/errors.ts';
import type { MapIconSize } from '../../src/shared/maps/map-items.ts';
import { createAutosave, GIVEN_UP, onRefusalsChanged } from '../page/autosave.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { giveBack } from '../page/give-back.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { refreshCase } from '../page/open-case.ts';
import { onSettleEdits } from '../page/pending-edits.ts';
import { replaceText } from '../page/replace-text.ts';
import { tellMerged } from '../page/tell-merged.ts';
import { drawMap, maps } from './state.ts';
import { changeItem, type MapPlace, shownMap, storeInMap } from './store.ts';

/** What the editor beside the map changes of an item. */
export type ItemDetails = Partial<Pick<MapItem, 'label' | 'note' | 'iconKey' | 'category' | 'weight'>> & {
  readonly iconSize?: MapIconSize;
};

interface Draft extends MapPlace {
  /** Only what the user has changed, so that nobody else's change is undone. */
  readonly details: ItemDetails;
  /** The item's label when the user began. */
  readonly label: string;
}

/** A draft that the host has refused. */
export interface FailedDraft extends Draft {
  readonly itemId: number;
  readonly reason: string;
  readonly isSaving: boolean;
}

let context: Pick<PageContext, 'api' | 'showToast'>;

const autosave = createAutosave<Draft>({
  what: 'map items',
  pauseMs: 350,
  save: saveDetails,
  onFailed(error) {
    const message =
      codeOf(error) === 'QEL_CASE_NOT_FOUND'
        ? 'The case no longer exists, so your last map changes could not be saved.'
        : 'Map item save failed. Your unsaved edits have been retained; retry or discard them before leaving.';
    context.showToast(message, 'error', 7000);
    refreshCase(); // Another user may have locked the map, or removed the item.
  },
});

/** The stored texts that each item's texts on the page began with. */
const textsBefore = new Map<number, Pick<MapItemPatch, 'expectedNote' | 'expectedLabel'>>();
/** The items whose next save may replace a colleague's label. */
const replacing = new Set<number>();

async function saveDetails(itemId: number, draft: Draft): Promise<unknown> {
  const { caseId, workspaceId, details } = draft;
  const { note, label } = details;
  const before = textsBefore.get(itemId) ?? {};
  // What is typed from now on, and sent by a closing window perhaps, follows these texts.
  const sent = {
    ...before,
    ...(note !== undefined && { expectedNote: note.trim() }),
    ...(label !== undefined && { expectedLabel: label.trim() }),
  };
  textsBefore.set(itemId, sent);
  const { expectedLabel, ...withoutLabel } = before;
  const expected = replacing.delete(itemId) ? withoutLabel : before;
  const patch = { ...details, workspaceId, ...expected };
  try {
    const stored = await storeInMap(
      { caseId, workspaceId },
      context.api.caseMapItemUpdate(caseId, itemId, patch),
      (items, answer) => changeItem(itemId, { ...asStored(details), note: answer.note })(items),
    );
    if (note === undefined) return stored;
    textsBefore.set(itemId, { ...sent, expectedNote: stored.note });
    if (stored.note !== note.trim()) showMerged(itemId, note, stored.note);
    return stored;
  } catch (error) {
    textsBefore.set(itemId, before);
    if (codeOf(error) !== 'QEL_MAP_ITEM_NOT_FOUND') throw error;
    // The host would refuse these details for ever. What has been typed since comes with the next save.
    if (autosave.draftOf(itemId) === draft) giveBackDetails(draft);
    return GIVEN_UP;
  }
}

function giveBackDetails({ label, details }: Draft): void {
  refreshCase();
  const typed = [details.label, details.note].filter(Boolean).join('\n\n');
  void giveBack(`Another user has deleted “${label}” from the map.`, typed);
}

/** Brings another user's words into the note, and keeps what was typed during the save. */
function showMerged(itemId: number, sent: string, stored: string): void {
  const draft = autosave.draftOf(itemId);
  const typed = draft?.details.note ?? sent;
  const note = mergeTexts(sent, stored, typed);
  if (draft && typed !== sent) autosave.queue(itemId, { ...draft, details: { ...draft.details, note } });
  if (maps.selectedItemId === itemId) replaceText(el<HTMLTextAreaElement>('maps-note-input'), note);
  tellMerged(`map item ${itemId}`);
}

const asStored = ({ label, note, ...others }: ItemDetails): ItemDetails => ({
  ...others,
  ...(label !== undefined && { label: label.trim() }),
  ...(note !== undefined && { note: note.trim() }),
});

/** The changes that the user types beside the map. They save themselves at each pause. */
export const qelMapDrafts = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSettleEdits(autosave.flush);
    onRefusalsChanged(drawMap);
  },
});

/** Begins or continues the item's draft. The caller draws it. */
export function draftDetails({ id, label, note }: MapItem, details: ItemDetails): void {
  const place = shownMap();
  if (!place) return;
  const draft = autosave.draftOf(id);
  if (!draft) textsBefore.set(id, { expectedNote: note, expectedLabel: label });
  autosave.queue(id, { ...place, label, ...draft, details: { ...draft?.details, ...details } });
}

/** Saves all drafts now. Returns whether all are stored; the user has been told if not. */
export const flushMapAutosave = autosave.flush;

/** For a user who has read why drafts were refused: a label then replaces the one that a colleague has given. */
export function retryMapDrafts(): Promise<boolean> {
  for (const [itemId] of autosave.waiting()) if (autosave.isRefused(itemId)) replacing.add(itemId);
  return autosave.flush();
}

/** What is typed and not yet stored, by the items' ids. */
export const draftedDetails = (): readonly [itemId: number, details: ItemDetails][] =>
  autosave.waiting().map(([itemId, { details }]) => [itemId, details]);

/** A refused draft: that of this item, or else the oldest. It may belong to another map, or to another case. */
export function failedDraft(itemId: number | null): FailedDraft | undefined {
  const failed = autosave.waiting().filter(([key]) => autosave.isRefused(key));
  const [key, draft] = failed.find(([one]) => one === itemId) ?? failed[0] ?? [];
  if (key === undefined || !draft) return undefined;
  const reason = hostMessageOf(autosave.refusalOf(key)) || 'Map item save failed.';
  return { ...draft, itemId: key, reason, isSaving: autosave.isSaving(key) };
}

/** Returns false while the draft is being saved. */
export const discardMapDraft = autosave.discardDraft;

/** To be called when a map has been removed with its items. */
export function dropDraftsOf(workspaceId: string): void {
  for (const [itemId, draft] of autosave.waiting()) {
    if (draft.workspaceId === workspaceId) autosave.discardDraft(itemId);
  }
}
