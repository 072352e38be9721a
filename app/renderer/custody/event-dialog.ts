import {
  CUSTODY_EVENT_STATES,
  type CustodyEventType,
  type CustodyFacts,
} from '../../src/shared/custody/custody-event.ts';
import { codeOf } from '../../src/shared/errors.ts';
import { getEvidenceCode } from '../../src/shared/evidence/item-types.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { dropDraft } from '../page/dialog-drafts.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseLeft } from '../page/open-case.ts';
import { followSession } from '../page/session.ts';
import { getCurrentView, redrawView } from '../page/switch-view.ts';
import { cocStatePill, setBusy } from './custody-display.ts';
import { clearCocDetailIfFiltered, selectCocItem, shownEventId } from './custody-record.ts';
import { cocItemName, custody, findCocItem, loadCustodyStates } from './custody-state.ts';
import { buildCustodyFacts, EVENT_FIELDS } from './event-facts.ts';
import { qelCustodyIntegrity } from './integrity-review.ts';
import { createSaveFlow, type RecordedEvent, type SaveFlow, type SavePhase } from './save-flow.ts';

interface Target {
  readonly caseId: number;
  readonly evidenceId: number;
  /** The latest event that the user has seen, which the new one continues. Undefined while that isn't known. */
  latestEventId: number | null | undefined;
}

const PHASE_TEXTS: Readonly<Record<SavePhase, string>> = {
  prepare: 'Checking associated files…',
  review: 'Review the file checks to continue.',
  commit: 'Recording custody event…',
};

let context: Pick<PageContext, 'api' | 'state' | 'showToast' | 'modals'>;
let custodySaveFlow: SaveFlow;
/** The item that the open dialog records for. A new object for each opening, so that a late step knows its dialog. */
let target: Target | null = null;
/** The user's last event, which the open record may not show yet. */
let lastRecorded: (Omit<Target, 'caseId'> & { readonly id: number }) | undefined;
/** What has been typed since the dialog opened, by field name. */
let typed: Record<string, string> = {};

/** The latest event of the selected item that the user knows of. */
function seenEventId(): number | null | undefined {
  const shown = shownEventId();
  const { id, evidenceId, latestEventId } = lastRecorded ?? {};
  const isBehind = evidenceId === custody.selectedEvidenceId && latestEventId === shown;
  return isBehind && shown !== undefined ? id : shown;
}

const eventAbout = ({ evidenceId }: Target): string => `custody event ${evidenceId}`;
const reasonAbout = (event: Target | null): string => `reason of custody event ${event?.evidenceId}`;

const dialog = () => el('coc-event-modal');
const typeList = () => el<HTMLSelectElement>('coc-evt-type');
const chosenType = () => typeList().value as CustodyEventType;

/** The dialog that records one custody event for the open record. */
export const qelCustodyEventUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    custodySaveFlow = createSaveFlow({
      api: given.api,
      reviewException: (prepared, options) =>
        qelCustodyIntegrity.review(prepared, { ...options, about: reasonAbout(target) }),
      onPhase: (phase) => showProgress(PHASE_TEXTS[phase]),
    });
    onCaseLeft(closeCocEventModal);
    onMarkup('data-qel-input', { 'coc-event-fields': renderCocEventFields });
    onMarkup('data-qel-action', {
      'open-coc-event-modal': openCocEventModal,
      'coc-event-close': closeCocEventModal,
      'coc-event-save': saveCocEvent,
    });
  },
});

function openCocEventModal(): void {
  const { state, modals, showToast } = context;
  const item = findCocItem(custody.selectedEvidenceId);
  if (!item || !state.bundle) return;
  if (custodySaveFlow.isBusy()) {
    showToast('Wait for the current custody check to finish before starting another event.', 'info');
    return;
  }
  const opened = { caseId: state.bundle.case.id, evidenceId: item.id, latestEventId: seenEventId() };
  target = opened;
  typed = {};
  qelCustodyIntegrity.forgetReason();
  el('coc-evt-item').replaceChildren(
    make('span', { class: 'mono muted' }, getEvidenceCode(item)),
    ` ${cocItemName(item)}`,
  );
  typeList().value = 'received';
  el<HTMLTextAreaElement>('coc-evt-notes').value = '';
  renderCocEventFields();
  setCocEventBusy(false);
  modals.open(dialog(), {
    labelledBy: 'coc-event-title',
    initialFocus: '#coc-evt-type',
    about: eventAbout(opened),
    onClose(reason) {
      if (reason !== 'session-end') dropDraft(reasonAbout(opened));
      onCocEventClosed(reason);
    },
  });
}

function closeCocEventModal(): void {
  context.modals.close(dialog());
}

function onCocEventClosed(reason: string): void {
  target = null;
  custodySaveFlow.cancel().catch((error) => {
    // The host drops the checks of an ended session itself, and refuses its requests.
    if (reason === 'session-end') return;
    context.showToast(formatActionError('Cancelling custody checks', error), 'warning', 7000);
  });
}

function renderCocEventFields(): void {
  const fields = EVENT_FIELDS[chosenType()].map(([name, label, placeholder]) => {
    const input = make('input', { type: 'text', id: `cef-${name}`, name, placeholder, autocomplete: 'off' });
    input.value = typed[name] ?? '';
    input.addEventListener('input', () => {
      typed[name] = input.value;
    });
    return make('div', { class: 'field' }, make('label', { for: `cef-${name}` }, label), input);
  });
  el('coc-evt-fields').replaceChildren(
    make('p', { class: 'line' }, 'Resulting state: ', cocStatePill(CUSTODY_EVENT_STATES[chosenType()])),
    ...fields,
  );
}

/** "Cancel" and the close button stay usable, so that a long check can be abandoned. */
function setCocEventBusy(isBusy: boolean): void {
  // A control that is disabled while it has the focus would leave the keyboard outside the dialog.
  if (isBusy) dialog().focus();
  for (const control of dialog().querySelectorAll<HTMLInputElement>('input, select, textarea')) {
    control.disabled = isBusy;
  }
  setBusy(el('coc-evt-save-btn'), isBusy);
  if (!isBusy) showProgress('');
}

function showProgress(text: string): void {
  Object.assign(el('coc-evt-progress'), { textContent: text, hidden: !text });
}

async function saveCocEvent(): Promise<void> {
  const attempt = target;
  if (!attempt || custodySaveFlow.isBusy()) return;
  const isCurrent = () => target === attempt;
  const isSameSession = followSession();
  setCocEventBusy(true);
  try {
    const { caseId, evidenceId, latestEventId = seenEventId() } = attempt;
    const expected = latestEventId === undefined ? {} : { expected: { latestEventId } };
    const request = { caseId, evidenceId, facts: readFacts(), ...expected, isCurrent };
    const recorded = await custodySaveFlow.start(request);
    if (!recorded) return;
    lastRecorded = { id: recorded.custodyEventId, evidenceId, latestEventId };
    refreshCaseList(isSameSession).catch((error) =>
      console.warn('The case list could not be loaded again.', error),
    );
    await showRecorded(attempt, recorded);
  } catch (error) {
    context.showToast(formatActionError('Recording the custody event', error), 'error', 7000);
    if (codeOf(error) === 'QEL_CHANGED_MEANWHILE') await showNewerEvents(attempt);
  } finally {
    if (isCurrent()) {
      setCocEventBusy(false);
      el('coc-evt-save-btn').focus();
    }
  }
}

function readFacts(): CustodyFacts {
  const inputs = [...dialog().querySelectorAll<HTMLInputElement>('input, textarea')];
  return buildCustodyFacts(chosenType(), Object.fromEntries(inputs.map(({ name, value }) => [name, value])));
}

/** The refusal has named a colleague's event. The dialog stays open, and the next attempt continues that event. */
async function showNewerEvents(attempt: Target): Promise<void> {
  if (custody.selectedEvidenceId !== attempt.evidenceId) return;
  await selectCocItem(attempt.evidenceId);
  attempt.latestEventId = shownEventId();
}

/** The dashboard counts the items in custody of every case. */
async function refreshCaseList(isSameSession: () => boolean): Promise<void> {
  if (!isSameSession()) return;
  const cases = await context.api.casesList();
  if (!isSameSession()) return;
  context.state.cases = cases;
  if (getCurrentView() === 'dashboard') await redrawView();
}

/** An event that was recorded while its dialog was being closed is shown as well. */
async function showRecorded(attempt: Target, { warning }: RecordedEvent): Promise<void> {
  const { state, showToast } = context;
  const isSameCase = followCase();
  for (const about of [eventAbout(attempt), reasonAbout(attempt)]) dropDraft(about);
  if (warning) showToast(warning, 'warning', 12_000);
  if (target === attempt) closeCocEventModal();
  if (state.activeCaseId === attempt.caseId) {
    const isSelected = () => custody.selectedEvidenceId === attempt.evidenceId;
    await (isSelected() ? selectCocItem(attempt.evidenceId) : loadCustodyStates());
    if (isSelected()) clearCocDetailIfFiltered();
    if (isSameCase() && custody.haveStatesFailed) {
      return showToast(
        'Custody event recorded, but the view could not refresh. Reload the item.',
        'warning',
        7000,
      );
    }
  }
  if (!warning) showToast('Custody event recorded', 'success');
}
