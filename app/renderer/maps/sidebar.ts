/*
 * Keeps the Incident Map's sidebar in step with the shared `maps` state and the open bundle, and
 * passes on what the user does there. Input goes to the draft of the selected item or, without
 * one, to the values for the next item; `drawMap` then announces the change, which runs
 * `drawSidebar`. The fields are thus redrawn while the user types in them, so the drawing must not
 * disturb the caret or a choice. `init` has to run before anything else, since it sets `context`
 * and registers the handlers.
 */
import type { MapItem, ShownMapState } from '../../src/shared/cases/map-records.ts';
import { isAlignedOnMap, planAtZoom, shownPlanOf } from '../../src/shared/maps/building-plan.ts';
import { formatMapPoint, isAutomaticLabel } from '../../src/shared/maps/item-texts.ts';
import type { MapIconSize } from '../../src/shared/maps/map-items.ts';
import { getMarker, MARKERS } from '../../src/shared/maps/markers.ts';
import { isDrawnWithoutMap } from '../../src/shared/maps/provider-policy.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el, make } from '../page/elements.ts';
import { isBeingChosen } from '../page/keyboard-choices.ts';
import { onMarkup } from '../page/markup.ts';
import { replaceText } from '../page/replace-text.ts';
import { fitMapItems } from './canvas.ts';
import { automaticLabel, detailsOfStyle, removeSelectedMapItem, setMapsMode } from './changes.ts';
import {
  discardMapDraft,
  draftDetails,
  type FailedDraft,
  failedDraft,
  flushMapAutosave,
  type ItemDetails,
  retryMapDrafts,
} from './drafts.ts';
import { mapItems, selectedMapItem } from './items.ts';
import { drawMap, isLocked, type MapMode, maps, onMapChanged, openBundle } from './state.ts';

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

const labelField = () => el<HTMLInputElement>('maps-label-input');
const noteField = () => el<HTMLTextAreaElement>('maps-note-input');
const RECOVERY_BUTTONS = ['maps-draft-retry', 'maps-draft-discard'];
const styleSelect = () => el<HTMLSelectElement>('maps-icon-select');
const sizeSelect = () => el<HTMLSelectElement>('maps-icon-size-select');

let context: Pick<PageContext, 'state' | 'showToast'>;
/** What the fields were filled for last. */
let subject = '';

/** The tools, and the details of the selected or the next item. */
export const qelMapsSidebar = Object.freeze({
  init(given: typeof context): void {
    context = given;
    // The options must exist before the first drawing, as a select cannot show a value for which
    // it has none.
    styleSelect().replaceChildren(...MARKERS.map(({ value, label }) => make('option', { value }, label)));
    onMapChanged(drawSidebar);
    onMarkup('data-qel-action', {
      'maps-mode': ({ dataset }) => setMapsMode(dataset.mode as MapMode),
      'maps-fit-items': showAllItems,
      'maps-fit-items-topbar': showAllItems,
      'maps-delete-selected': removeSelectedMapItem,
      'maps-draft-retry': retryMapDrafts,
      'maps-draft-discard': discardFailedDraft,
    });
    onMarkup('data-qel-input', {
      'maps-label': ({ value }: HTMLInputElement) => change({ label: value }),
      'maps-note': ({ value }: HTMLTextAreaElement) => change({ note: value }),
    });
    // With the whole label selected, the first key replaces it. A label that somebody typed is
    // left alone.
    labelField().addEventListener('focus', () => isLabelAutomatic() && labelField().select());
    labelField().addEventListener('mousedown', (event) => {
      if (labelField() === document.activeElement || !isLabelAutomatic()) return;
      event.preventDefault(); // It would put the caret into the selected label.
      // Cancelling the press also keeps the browser from moving the focus, so this does it, and
      // the listener above selects the text.
      labelField().focus();
    });
    onMarkup('data-qel-blur', { 'maps-details': flushMapAutosave });
    for (const id of RECOVERY_BUTTONS) {
      // Leaving a field saves it, and while that is tried again, the buttons do nothing.
      el(id).addEventListener('mousedown', (event) => event.preventDefault());
    }
    onMarkup('data-qel-change', {
      'maps-icon'({ value }: HTMLSelectElement) {
        // Set even while an item is selected, so that the next pin takes over the style used last.
        // `change` would not do this, as it hands on only label and note.
        maps.nextItem.iconKey = value;
        change(detailsOfStyle(value));
      },
      'maps-icon-size'({ value }: HTMLSelectElement) {
        maps.nextItem.iconSize = value as MapIconSize;
        change({ iconSize: maps.nextItem.iconSize });
      },
    });
  },
});

/** Whether the label's field shows one that nobody has typed, which the user will replace. */
const isLabelAutomatic = (): boolean =>
  isAutomaticLabel(selectedMapItem()?.type ?? maps.justDrawn?.type ?? maps.mode, labelField().value);

/** Changes the selected item, or what the next one will be. */
function change(details: ItemDetails): void {
  const item = selectedMapItem();
  if (item) draftDetails(item, details);
  // With an item selected this takes nothing, so its texts do not leak into the next item.
  // `undefined` means that a field is not part of the change; an empty text is a value and is
  // kept.
  const { label, note } = item ? {} : details;
  if (label !== undefined) maps.nextItem.label = label;
  if (note !== undefined) maps.nextItem.note = note;
  drawMap();
}

function showAllItems(): void {
  const items = mapItems();
  if (items.length) fitMapItems(items);
  else context.showToast('No map items to fit yet', 'info');
}

function drawSidebar(): void {
  const [item, locked] = [selectedMapItem(), isLocked()];
  drawModes(locked);
  drawDetails(item, locked);
  drawFailedDraft(failedDraft(maps.selectedItemId));
  el<HTMLButtonElement>('maps-delete-selected').disabled = !item || locked;
  drawLockStatus();
}

function drawModes(locked: boolean): void {
  // The cast holds only as long as the grid contains nothing but buttons, each with its
  // `data-mode`.
  for (const button of el('maps-mode-grid').children as HTMLCollectionOf<HTMLButtonElement>) {
    const { mode } = button.dataset;
    button.classList.toggle('active', mode === maps.mode);
    button.ariaPressed = String(mode === maps.mode);
    button.disabled = locked && mode !== 'select' && mode !== 'pan';
    button.title = button.disabled ? 'Unlock the Incident Map before editing' : '';
  }
}

function drawDetails(item: MapItem | undefined, locked: boolean): void {
  const { mode, nextItem } = maps;
  const drawingMode = mode === 'select' || mode === 'pan' ? null : mode;
  // The subject is the selected item's id or else the mode, such as `12` or `pin`, so a change of
  // tool counts as well. It must be compared before the next line overwrites it.
  const isSameSubject = subject === `${item?.id ?? mode}`;
  subject = `${item?.id ?? mode}`;
  const fill = (field: Field, value: string) => {
    // An equal value is not written again, since that could move the caret. A choice in progress
    // is spared only while the subject stays the same.
    if (field.value === value || (isSameSubject && isBeingChosen(field))) return;
    // A new subject replaces even the focused field, whose content belongs to the old one.
    // Otherwise a focused select is left as it is, and a focused text keeps its blanks: `Door `
    // stays when `Door` comes back.
    if (!isSameSubject || field !== document.activeElement) field.value = value;
    // The host stores a text without the blanks around it. Any other difference is a colleague's.
    else if (!(field instanceof HTMLSelectElement) && field.value.trim() !== value) replaceText(field, value);
  };
  const ownLabel = maps.justDrawn?.label ?? (drawingMode ? automaticLabel(drawingMode) : '');
  // The selected item goes first, then what was typed for the next one, then the label of the item
  // just drawn or the automatic one. An emptied label stays empty, since `??` passes over null and
  // undefined only.
  fill(labelField(), item?.label ?? nextItem.label ?? ownLabel);
  fill(noteField(), item?.note ?? nextItem.note);
  // A selected item decides by its own type, whatever the tool: with a circle selected, style and
  // size are disabled even in pin mode.
  const isPin = item ? item.type === 'pin' : mode === 'pin';
  // Anything but a pin shows the style and size meant for the next one.
  fill(styleSelect(), getMarker((isPin && item?.iconKey) || nextItem.iconKey).value);
  fill(sizeSelect(), (isPin && item?.iconSize) || nextItem.iconSize);
  for (const field of [labelField(), noteField()]) field.disabled = locked;
  for (const field of [styleSelect(), sizeSelect()]) field.disabled = locked || !isPin;
}

function drawLockStatus(): void {
  const mapState = openBundle()?.mapState;
  // Without an open case there is no state, which counts as not locked.
  const locked = mapState?.locked === true;
  const status = el('maps-lock-status');
  status.classList.toggle('tone-warning', locked);
  status.textContent = locked
    ? `Locked for export${describeLockedView(mapState)}. Unlock to edit pins, paths, links, or markup.`
    : 'Map is not locked - it will not be included in export.';
}

function describeLockedView(mapState: ShownMapState): string {
  const { lat, lng, zoom } = mapState;
  // Compared with null, because 0 is a valid coordinate.
  if (lat === null || lng === null || zoom === null) return '';
  const plan = planAtZoom(shownPlanOf(mapState), zoom);
  // An interior plan has to be aligned to count as on the map. In all other cases, also without a
  // plan at this zoom, the map state decides.
  const isOnMap =
    plan?.viewMode === 'interior' ? isAlignedOnMap(plan, mapState) : !isDrawnWithoutMap(mapState);
  // Continues `Locked for export` and is followed by a full stop, so each variant brings its own
  // leading blank or full stop.
  return isOnMap ? ` at ${formatMapPoint({ lat, lng })} @ zoom ${zoom}` : '. Drawn without a map';
}

function drawFailedDraft(draft: FailedDraft | undefined): void {
  el('maps-draft-recovery').hidden = !draft;
  if (!draft) return;
  const { reason, isSaving } = draft;
  // This only marks the buttons and does not block a press, so discarding has to cope with a save
  // in progress.
  for (const id of RECOVERY_BUTTONS) el(id).ariaDisabled = isSaving ? 'true' : null;
  // The pattern adds a full stop only where the reason lacks one: `Timed out` and `Timed out.`
  // both end up as `Timed out.`
  el('maps-draft-recovery-message').textContent = isSaving
    ? `${describe(draft)}: Retrying this save. Your edits remain protected while it finishes.`
    : `${describe(draft)}: Save failed: ${reason.replace(/\.?$/, '.')} Your edits are still here.`;
}

function describe({ itemId, caseId, workspaceId, details, label }: FailedDraft): string {
  const bundle = openBundle();
  const caseNo = context.state.cases.find(({ id }) => id === caseId)?.caseNo ?? caseId;
  // Workspace names are at hand for the open case only. For a draft of another case this is
  // `false`, and the id is shown instead.
  const workspace =
    bundle?.case.id === caseId && bundle.mapWorkspaces.find(({ id }) => id === workspaceId)?.name;
  // An edited label goes before the earlier one; if it is blank, the text is for example `map item
  // 12`.
  const item = (details.label ?? label).trim() || `map item ${itemId}`;
  return `Case ${caseNo}, ${workspace || `workspace ${workspaceId}`}, ${item}`;
}

async function discardFailedDraft(): Promise<void> {
  // Taken before the question, so the answer applies to this draft even if the selection changes
  // meanwhile.
  const draft = failedDraft(maps.selectedItemId);
  if (!draft) return;
  const question = `Discard unsaved changes for ${describe(draft)}?`;
  const consequence = "Only this item's retained edits will be removed. This cannot be undone.";
  if (!(await confirmAsync(question, consequence))) return;
  // Can be refused even after the user has agreed, and the toast then says that the edits are
  // still there.
  const isDiscarded = discardMapDraft(draft.itemId);
  const answer = isDiscarded
    ? 'Unsaved map changes discarded.'
    : 'This map save is still in progress. Wait for it to finish before discarding changes.';
  context.showToast(answer, 'info');
}
