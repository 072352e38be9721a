import type { MapItem, MapItemPatch } from '../../src/shared/cases/map-records.ts';
import { reconcileTexts } from '../../src/shared/cases/note-merge.ts';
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
import { createSharedText } from '../page/shared-text.ts';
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

const notes = createSharedText<number>({
  typed: (itemId) => autosave.draftOf(itemId)?.details.note,
  merging: {
    merge: reconcileTexts,
    adopt(itemId, note, isUnsaved) {
      const draft = autosave.draftOf(itemId);
      if (draft && isUnsaved) autosave.queue(itemId, { ...draft, details: { ...draft.details, note } });
      if (maps.selectedItemId === itemId) replaceText(el<HTMLTextAreaElement>('maps-note-input'), note);
    },
    tell: (itemId, hasConflict) => tellMerged(`map item ${itemId}`, hasConflict),
  },
});
const labels = createSharedText<number>({ typed: (itemId) => autosave.draftOf(itemId)?.details.label });

async function saveDetails(itemId: number, draft: Draft): Promise<unknown> {
  const { caseId, workspaceId, details } = draft;
  // The host stores both without the blanks around them.
  const [note, label] = [details.note?.trim(), details.label?.trim()];
  const store = async (expected: Pick<MapItemPatch, 'expectedNote' | 'expectedLabel'>) => {
    const stored = await storeInMap(
      { caseId, workspaceId },
      context.api.caseMapItemUpdate(caseId, itemId, { ...details, workspaceId, ...expected }),
      (items, answer) =>
        changeItem(itemId, { ...details, ...(label !== undefined && { label }), note: answer.note })(items),
    );
    return { text: stored.note, hasConflict: stored.hasConflict };
  };
  const storeNote = (expected = {}) =>
    note === undefined
      ? store(expected)
      : notes.save(itemId, note, (expectedNote) => store({ ...expected, expectedNote }));
  try {
    if (label === undefined) return await storeNote();
    return await labels.save(itemId, label, async (expectedLabel) => {
      await storeNote({ expectedLabel });
      return { text: label, hasConflict: false };
    });
  } catch (error) {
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

/** The changes that the user types beside the map. They save themselves at each pause. */
export const qelMapDrafts = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onSettleEdits(autosave.flush);
    onRefusalsChanged(drawMap);
  },
});

/** Begins or continues the draft of an item, which is given as it is shown. The caller draws it. */
export function draftDetails({ id, label, note }: MapItem, details: ItemDetails): void {
  const place = shownMap();
  if (!place) return;
  const draft = autosave.draftOf(id);
  notes.show(id, note);
  labels.show(id, label);
  autosave.queue(id, { ...place, label, ...draft, details: { ...draft?.details, ...details } });
}

/** Saves all drafts now. Returns whether all are stored; the user has been told if not. */
export const flushMapAutosave = autosave.flush;

/** For a user who has read why drafts were refused: a label then replaces the one that a colleague has given. */
export function retryMapDrafts(): Promise<boolean> {
  for (const [itemId] of autosave.waiting()) if (autosave.isRefused(itemId)) labels.forget(itemId);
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
