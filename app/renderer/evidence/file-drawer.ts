/*
 * Fills the file drawer from one evidence item, or empties it when none is given, and starts the
 * two file operations its buttons offer. A draw first passes the item to the note, then compares
 * it with the last drawn state and, if something differs, rewrites the header, buttons, details
 * and hash pane in turn. The module remembers the last item and whether it was removed. init has
 * to run before the first draw, which reads the page state from the context.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { perform } from '../page/operations.ts';
import { activeCaseFilesItem } from './case-files.ts';
import { showEvidenceNote } from './evidence-notes.ts';
import {
  drawerIconOf,
  formatEvidenceDateTime,
  formatExactSize,
  resolveEvidenceDisplayType,
} from './file-display.ts';
import { drawHashPane } from './file-hash-pane.ts';

let context: Pick<PageContext, 'state'>;
/** Undefined until the drawer is first drawn; null while it is cleared. */
let drawnItem: EvidenceItem | null | undefined;
/**
 * Kept apart from drawnItem because a file can vanish from the case while the drawer still holds
 * the same item object.
 */
let wasRemoved = false;

/** The drawer of the Files tab: the note, the details and the hashes of one file. */
export const qelFileDrawerUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'drawer-open-intake': () => performOnFile('evidenceOpenInIntake'),
      'drawer-toggle-lock': () => performOnFile('evidenceToggleFilenameLock'),
    });
  },
});

/**
 * Reads the selection at the moment of the press, so the handlers need no redraw to follow it.
 * Without a selection nothing is performed.
 */
function performOnFile(operation: 'evidenceOpenInIntake' | 'evidenceToggleFilenameLock') {
  const id = context.state.caseWorkspace.selectedEvidenceId;
  return id === null ? undefined : perform(operation, id);
}

/** Shows a file of the open case, or clears the drawer. */
export function openEvidenceDrawer(item: EvidenceItem | undefined): void {
  const drawer = el('file-drawer');
  showEvidenceNote(el('drawer-note'), item);
  // Rewriting equal texts would drop what the user has selected in them.
  const isRemoved = item !== undefined && !activeCaseFilesItem(context.state, item.id);
  // Items are compared by identity, so a fresh object for the same file is drawn again even if its
  // contents are equal. The note above is handed the item before this return, on unchanged calls
  // too.
  if ('evidenceId' in drawer.dataset && drawnItem === (item ?? null) && wasRemoved === isRemoved) return;
  drawnItem = item ?? null;
  wasRemoved = isRemoved;
  // An empty drawer stores '' here, so the key exists after any draw and the check above can rely
  // on it.
  drawer.dataset.evidenceId = String(item?.id ?? '');
  drawHeader(item, isRemoved);
  drawButtons(item, isRemoved);
  drawDetails(item);
  drawHashPane(item);
}

const REMOVED = ['tone-danger', 'trash-can', 'Removed by another user'] as const;
const LOCKED = ['tone-warning', 'lock', 'Locked for naming'] as const;
const EDITABLE = ['tone-success', 'lock-open', 'Naming editable'] as const;

function drawHeader(item: EvidenceItem | undefined, isRemoved: boolean): void {
  el('drawer-icon').replaceChildren(icon(item ? drawerIconOf(item) : 'file'));
  el('drawer-filename').textContent = item ? item.storedName || item.originalName : 'No file selected';
  const lock = el('drawer-lock-state');
  // Removal outranks the lock: a locked file that has been removed shows the removal chip.
  const [tone, glyph, text] = isRemoved ? REMOVED : item?.lockedAt ? LOCKED : EDITABLE;
  lock.className = item ? `chip chip-plain ${tone}` : 'muted';
  lock.replaceChildren(...(item ? [icon(glyph), text] : ['—']));
}

function drawButtons(item: EvidenceItem | undefined, isRemoved: boolean): void {
  const toggleLock = el<HTMLButtonElement>('drawer-toggle-lock-btn');
  // The button names what a press will do, so its icon is the opposite of the one in the lock
  // chip.
  if (item?.lockedAt) toggleLock.replaceChildren(icon('lock-open'), 'Unlock Filename');
  else toggleLock.replaceChildren(icon('lock'), 'Lock Filename');
  for (const button of [toggleLock, el<HTMLButtonElement>('drawer-open-intake-btn')]) {
    button.disabled = !item || isRemoved;
    button.title = isRemoved ? 'Another user has removed this file' : item ? '' : 'No file selected';
  }
}

function drawDetails(item: EvidenceItem | undefined): void {
  // The keys are the endings of the element ids written below. Missing and empty texts both become
  // a dash, while a size of 0 stays visible as "0 B (0 bytes)".
  const texts = {
    original: item && showHiddenControls(item.originalName),
    stored: item?.storedName || item?.originalName,
    size: item && formatExactSize(item.sizeBytes),
    eventdate: item && formatEvidenceDateTime(item.eventAt),
    type: item && resolveEvidenceDisplayType(item),
    imported: item && formatEvidenceDateTime(item.createdAt || item.updatedAt),
    doctype: item?.docType,
  };
  for (const [field, text] of Object.entries(texts)) el(`drawer-det-${field}`).textContent = text || '—';
  // Monospace marks a real stored name; the original name standing in for it is shown in the
  // normal font.
  el('drawer-det-stored').className = item?.storedName ? 'mono' : '';
  const chips = (item?.flags ?? []).map((flag) => make('span', { class: 'chip tone-neutral' }, String(flag)));
  el('drawer-det-flags').className = chips.length ? 'toolbar' : 'muted';
  el('drawer-det-flags').replaceChildren(...(chips.length ? chips : ['None']));
}
