/*
 * Runs the popup in which a user ticks the flags of one file. Opening it records the case, the
 * file and its flags in `editing`, and saving compares the ticked boxes with that record to send
 * the differences. The answer is stored in the case, and the case is then loaded again. The user
 * may change the case or open the popup for another file while a save is under way, so the save
 * works from its own copy of the record.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { evidenceChannels } from '../../src/shared/channels/evidence.ts';
import { EVIDENCE_FLAGS } from '../../src/shared/evidence/flags.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle, refreshCase, storeInCase } from '../page/open-case.ts';
import { provide } from '../page/operations.ts';
import { gateOf } from '../page/role-gates.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { selectEverywhere, withEvidence } from './case-files.ts';
import { evidenceFlagTone } from './evidence-marks.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Opens the flag editor for an item of the open case. The focus returns to `trigger` afterwards. */
    openFlagPopup(evidenceId: number, trigger?: HTMLElement): void;
  }
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'roles' | 'modals'>;
/**
 * Replaced as a whole and not changed in place, which lets `saveFlags` tell by identity whether
 * the popup was opened again. The zeros stand for no file yet.
 */
let editing: { readonly caseId: number; readonly evidenceId: number; readonly flags: readonly string[] } = {
  caseId: 0,
  evidenceId: 0,
  flags: [],
};

export const qelFlagEditorUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ openFlagPopup });
    onMarkup('data-bridge-action', {
      'intake-open-flag-popup': (button) => openFlagPopup(Number(button.dataset.evidenceId), button),
    });
    onMarkup('data-qel-action', {
      'flag-popup-save': (button) => runOnce(button, saveFlags),
    });
  },
});

const close = () => context.modals.close(el('flag-popup-overlay'));

/**
 * Finds the file afresh in the current bundle. The result is undefined once another case is open
 * or the file has left the case.
 */
function editedItem(): EvidenceItem | undefined {
  const { bundle } = context.state;
  if (bundle?.case.id !== editing.caseId) return undefined;
  return bundle.evidence.find(({ id }) => id === editing.evidenceId);
}

/**
 * The order matters: an open popup is closed first, then `editing` is set, because `editedItem`
 * looks the file up through it. The flags are filled in once the file is found; for an unknown
 * file the popup stays closed.
 */
function openFlagPopup(evidenceId: number, trigger?: HTMLElement): void {
  close();
  editing = { caseId: context.state.activeCaseId ?? 0, evidenceId, flags: [] };
  const item = editedItem();
  if (!item) return;
  editing = { ...editing, flags: item.flags.map(String) };
  el('flag-popup-file').textContent = item.storedName || item.originalName;
  el('flag-popup-list').replaceChildren(...EVIDENCE_FLAGS.map((flag) => flagRow(flag, item)));
  context.modals.open(el('flag-popup-overlay'), {
    labelledBy: 'flag-popup-title',
    initialFocus: '#flag-popup-list input',
    ...(trigger && { returnFocus: trigger }),
  });
}

/**
 * The box keeps its flag in `data-flag`, from which `saveFlags` reads the ticked ones back.
 */
function flagRow(flag: string, { flags }: EvidenceItem): HTMLElement {
  const box = make('input', {
    type: 'checkbox',
    checked: flags.includes(flag),
    'data-flag': flag,
    ...gateOf(evidenceChannels.evidenceSetFlags),
  });
  return make('label', { class: `check-line ${evidenceFlagTone(flag)}` }, box, flag, icon('flag'));
}

async function saveFlags(): Promise<void> {
  const { api, state, roles, showToast } = context;
  if (!roles.require('investigator', 'edit file flags')) return;
  // Held across the wait below, during which `editing` may come to stand for another file.
  const saved = editing;
  const { caseId, evidenceId } = saved;
  if (!editedItem()) {
    close();
    showToast('This file is not in the open case. Open it again before changing its flags.', 'warning');
    return;
  }
  const ticked = [...el('flag-popup-list').querySelectorAll<HTMLElement>(':checked')].map(
    ({ dataset }) => dataset.flag ?? '',
  );
  // With A and B set at opening and B and C ticked now, this adds C and removes A. A stored flag
  // that is not in `EVIDENCE_FLAGS` has no box and can't be ticked, so it is kept out of `remove`;
  // otherwise any save would drop it.
  const change = {
    add: ticked.filter((flag) => !saved.flags.includes(flag)),
    remove: saved.flags.filter((flag) => EVIDENCE_FLAGS.includes(flag) && !ticked.includes(flag)),
  };
  let flags: readonly string[];
  try {
    const request = api.evidenceSetFlags(caseId, evidenceId, change);
    // The bundle takes the flags from the host's answer, not the ticks, and so does the toast
    // below.
    const answer = await storeInCase(caseId, request, (bundle, { flags }) =>
      withEvidence([evidenceId], { flags })(bundle),
    );
    flags = answer.flags;
  } catch (error) {
    showToast(formatActionError('Saving file flags', error), 'error');
    refreshCase(); // Another user may have removed the file.
    return;
  }
  // The user may have moved to another case during the request, and the selection there must stay
  // as it is.
  if (state.activeCaseId === caseId) selectEverywhere(state, evidenceId);
  // A popup opened again in the meantime, even for the same file, has a new `editing` object and
  // stays open.
  if (editing === saved) close();
  showToast(`Flags updated: ${flags.join(', ') || 'none'}`, 'success');
  await loadActiveCaseBundle();
}
