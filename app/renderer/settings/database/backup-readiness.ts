/*
 * Checks on request which originals would stop a backup, lists them, and offers a first-observed
 * baseline for those that qualify. The outcome of a check goes into `result` or `failure`, and
 * draw() builds the status line and the rows from these and the two running flags. Whatever
 * changes one of them has to call draw() afterwards. Recording happens in a dialog that reports
 * back through callbacks, and a recorded baseline starts a new check.
 */
import type {
  BackupReadinessItem,
  BackupReadinessResult,
  StoppingFile,
} from '../../../src/shared/backup/readiness.ts';
import { backupChannels } from '../../../src/shared/channels/backup.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import type { PageContext } from '../../page/context.ts';
import { el, make } from '../../page/elements.ts';
import { showRows } from '../../page/growing-list.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { gateOf } from '../../page/role-gates.ts';
import { followSession, onSessionEnd } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { initFirstObservedDialog, openFirstObservedDialog } from './first-observed-dialog.ts';
import { itemText, placeText, reasonText, summaryText } from './readiness-texts.ts';

const NOT_CHECKED_TEXT =
  'Not checked yet. Check readiness to list originals that would stop a complete backup.';
const RECORDING_TEXT = 'Recording a first-observed baseline...';

let api: PageContext['api'];
/** What the last check found; null before the first and after a failed one. */
let result: BackupReadinessResult | null = null;
/**
 * Empty unless the last check failed; statusText relies on that.
 */
let failure = '';
let isChecking = false;
/**
 * Set by the dialog through onRecording. Meanwhile the record buttons are drawn disabled.
 */
let isRecording = false;

const checkButton = () => el<HTMLButtonElement>('db-backup-readiness-btn');

/** Lists the originals that would stop a backup, and records a first baseline for those that never had one. */
export const qelBackupReadinessUi = Object.freeze({
  init(context: Pick<PageContext, 'api' | 'showToast'>): void {
    api = context.api;
    // The dialog gets these callbacks once, for all items. Checking again after a recording
    // replaces the row that the new baseline has made out of date.
    initFirstObservedDialog(context, {
      onRecording(isRunning) {
        isRecording = isRunning;
        draw();
      },
      onRecorded: checkReadiness,
      fallbackFocus: checkButton,
    });
    onMarkup('data-qel-action', {
      'db-backup-readiness': checkReadiness,
      'first-observed-open': openRecord,
    });
    onSessionEnd(() => {
      // Has to come first: resetReadiness does nothing during a check, and a check that outlives
      // its session returns without clearing the flag.
      isChecking = false;
      resetReadiness();
    });
  },
});

/** What an earlier visit to the pane found may no longer hold. */
export function resetReadiness(): void {
  // Reopening the pane during a check leaves that check to finish and draw its own result.
  if (isChecking) return;
  result = null;
  failure = '';
  draw();
}

const checkReadiness = (): Promise<void> =>
  runOnce(checkButton(), async () => {
    const isSameSession = followSession();
    isChecking = true;
    draw();
    // Settling turns a rejection into a value, so success and failure go through the same
    // assignments below.
    const [answer] = await Promise.allSettled([api.dbBackupReadiness()]);
    // The end of the session has already reset the state, and this answer must not fill it again.
    if (!isSameSession()) return;
    isChecking = false;
    // A failed check also discards the earlier list, which would otherwise stand below the error.
    result = answer.status === 'fulfilled' ? answer.value : null;
    // The last fallback keeps `failure` from being empty, which would read as "not checked yet".
    failure = answer.status === 'rejected' ? hostMessageOf(answer.reason) || 'Unknown error' : '';
    draw();
  });

function openRecord(button: HTMLElement): void {
  // Looked up in the current result, as the button carries only the id. An item that the last
  // check no longer lists opens nothing.
  const item = result?.blockers.find(({ itemId }) => itemId === button.dataset.readinessItem);
  if (item?.blocker?.firstObservedEligible && !isRecording) openFirstObservedDialog(item, button);
}

function draw(): void {
  el('db-backup-readiness-status').textContent = statusText();
  const list = el('db-backup-readiness-list');
  const { blockers = [], otherFiles = [] } = result ?? {};
  // Other files are keyed by their place in the list. The prefix keeps such a key, for example
  // "other:0", apart from the item ids.
  const rows = [
    ...blockers.map((item) => ({ key: item.itemId, draw: () => drawBlocker(item) })),
    ...otherFiles.map((file, place) => ({ key: `other:${place}`, draw: () => drawOtherFile(file) })),
  ];
  list.hidden = !rows.length;
  showRows(list, rows);
}

/**
 * The order decides: a recording hides a check, and both hide an older failure or result. The rows
 * of the last result stay listed meanwhile.
 */
function statusText(): string {
  if (isRecording) return RECORDING_TEXT;
  if (isChecking) return 'Checking readiness...';
  if (failure) return `Readiness could not be checked: ${failure}`;
  return result ? summaryText(result.summary, result.otherFiles.length) : NOT_CHECKED_TEXT;
}

function drawBlocker(item: BackupReadinessItem): HTMLElement {
  const { itemId, blocker, place } = item;
  const isEligible = blocker?.firstObservedEligible === true;
  // A known place gives the more useful advice, so it goes before the blocker's own message. Both
  // give way to the baseline hint when the item is eligible.
  const remedy = place ? belongsText(place) : `${blocker?.message} Keep the original unchanged.`;
  const detail = isEligible
    ? 'You can record the current SHA-256 as its first-observed baseline. Integrity before that date stays unknown.'
    : remedy;
  // Built for every blocker but added to the row only for an eligible one. gateOf adds the role
  // gate of the channel that records the baseline.
  const button = make(
    'button',
    {
      type: 'button',
      class: 'btn btn-sm',
      'data-qel-action': 'first-observed-open',
      'data-readiness-item': itemId,
      disabled: isRecording,
      ...gateOf(backupChannels.integrityRecordFirstObservedBaseline),
    },
    'Record first-observed baseline',
  );
  return make(
    'div',
    { role: 'listitem', 'data-readiness-row': itemId },
    make('p', {}, make('b', {}, showHiddenControls(itemText(item)))),
    make('p', {}, `${placeText(item)} ${reasonText(blocker?.reason)}`),
    make('p', { class: 'field-hint' }, detail),
    ...(isEligible ? [button] : []),
  );
}

const drawOtherFile = ({ caseNo, label, problem, place }: StoppingFile): HTMLElement =>
  make(
    'div',
    { role: 'listitem' },
    make('p', {}, make('b', {}, showHiddenControls(label))),
    make('p', {}, caseNo ? `${placeText({ caseNo })} ${problem}` : problem),
    ...(place ? [make('p', { class: 'field-hint' }, belongsText(place))] : []),
  );

/**
 * The one wording for both kinds of row, blockers and other files.
 */
const belongsText = (place: string): string =>
  `Put the original back: it belongs at ${showHiddenControls(place)}`;
