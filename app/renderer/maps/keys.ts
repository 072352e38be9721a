import type { PageContext } from '../page/context.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { cancelMapPath, finishMapPath, removeSelectedMapItem } from './changes.ts';
import { selectedMapItem } from './items.ts';
import { removeActivePlan } from './plan/plan-changes.ts';
import { openEditorOf } from './popovers/open-editor.ts';
import { maps } from './state.ts';

let context: Pick<PageContext, 'modals'>;

/** The keys of the Incident Map, which act while it is shown and no dialog is open. */
export const qelMapKeys = Object.freeze({
  init(given: typeof context): void {
    context = given;
    document.addEventListener('keydown', (event) => {
      if (getCurrentView() !== 'maps' || context.modals.getActiveModal()) return;
      const answer = event.shiftKey && event.key === 'F10' ? KEYS.ContextMenu : KEYS[event.key];
      if (answer?.(event.target as HTMLElement)) event.preventDefault();
    });
  },
});

/** The open list of a select has the focus on an option. */
const isField = (element: HTMLElement): boolean =>
  element.isContentEditable || element.matches('input, textarea, select, option');

/** Each returns whether it has used the key. */
const KEYS: Readonly<Record<string, (target: HTMLElement) => boolean>> = {
  ContextMenu(target) {
    const item = selectedMapItem();
    if (isField(target) || item?.type !== 'pin') return false;
    openEditorOf(item);
    return true;
  },
  Delete(target) {
    if (isField(target)) return false;
    if (!selectedMapItem()) return maps.isPlanOpen && removeActivePlan();
    void removeSelectedMapItem();
    return true;
  },
  Enter(target) {
    // On a button, Enter presses it.
    if (maps.mode !== 'path' || isField(target) || target.matches('button')) return false;
    void finishMapPath();
    return true;
  },
  Escape(target) {
    if (maps.mode !== 'path' || isField(target)) return false;
    cancelMapPath();
    return true;
  },
};
