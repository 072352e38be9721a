import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import type { EvidenceVerification } from '../../src/shared/evidence/evidence-results.ts';
import type { PageContext } from '../page/context.ts';
import { make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { loadActiveCaseBundle, redrawCase } from '../page/open-case.ts';
import { provide } from '../page/operations.ts';
import { followUser } from '../page/session.ts';
import { hideDbModal, showDbModal, whenDbModalIsFree } from '../page/shared-dialog.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Checks an item's file against its baseline and shows the verdict. Ignored while another check runs. */
    verifyEvidenceHash(evidenceId: number): Promise<void>;
  }
}

const VERDICTS = {
  baseline_created: {
    title: 'Baseline created - not verified',
    text: 'A SHA-256 baseline was stored for this file. No earlier baseline was available for comparison. Use the shield again to compare the file against this baseline.',
    tone: 'warning',
  },
  match: {
    title: 'File integrity match',
    text: 'The current file matches its stored SHA-256 baseline.',
    tone: 'success',
  },
  mismatch: {
    title: 'File integrity mismatch',
    text: 'The current file does not match its stored SHA-256 baseline. Review the file and its history before relying on it. The stored baseline was not changed.',
    tone: 'danger',
  },
  missing: {
    title: 'Original not found',
    text: 'The stored file is no longer in the evidence folder. Find out who moved or deleted it, and restore it from a backup. The missing file is noted in the case log.',
    tone: 'danger',
  },
  failed: {
    title: 'Unable to verify file',
    text: 'QEL could not complete the integrity check. Check that the file is available and readable, then try the shield again. No match or mismatch was established.',
    tone: 'warning',
  },
} as const;

interface Outcome {
  readonly verdict: EvidenceVerification['verifyStatus'] | 'failed';
  readonly refreshFailed: boolean;
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** True from the press on a shield until its verdict is shown or dropped. */
let hashVerificationPending = false;

export const qelIntegrityCheckUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ verifyEvidenceHash });
    onMarkup('data-bridge-action', {
      'evidence-verify-hash': ({ dataset }) => verifyEvidenceHash(Number(dataset.evidenceId)),
    });
  },
});

async function verifyEvidenceHash(evidenceId: number): Promise<void> {
  const { bundle } = context.state;
  const item = bundle?.evidence.find(({ id }) => id === evidenceId);
  if (!bundle || !item || hashVerificationPending) return;
  const isSameUser = followUser();
  hashVerificationPending = true;
  try {
    const outcome = await check(bundle.case.id, evidenceId);
    await whenDbModalIsFree(); // It may hold another flow's unsaved editor.
    // A large file takes minutes, in which the case may have been left and opened again.
    if (isSameUser() && context.state.activeCaseId === bundle.case.id) showEvidenceHashResult(item, outcome);
  } finally {
    hashVerificationPending = false;
  }
}

async function check(caseId: number, evidenceId: number): Promise<Outcome> {
  const { api, state } = context;
  state.evidenceHashPending = { caseId, evidenceId };
  redrawCase();
  let verdict: Outcome['verdict'] = 'failed';
  try {
    verdict = (await api.evidenceHash(caseId, evidenceId)).verifyStatus;
    await loadActiveCaseBundle();
    return { verdict, refreshFailed: false };
  } catch (error) {
    console.warn('The integrity check or its refresh failed.', error); // Never shown: it may name storage paths.
    return { verdict, refreshFailed: verdict !== 'failed' };
  } finally {
    state.evidenceHashPending = null;
    redrawCase();
  }
}

/** A large file takes minutes, and a dialog would take the letters that are typed when it ends. */
const isTyping = (): boolean =>
  document.activeElement instanceof HTMLElement &&
  (document.activeElement.isContentEditable || document.activeElement.matches('input, textarea'));

function showEvidenceHashResult(item: EvidenceItem, { verdict, refreshFailed }: Outcome): void {
  const { title, text, tone } = VERDICTS[verdict];
  const label = (item.storedName || item.originalName).split(/[\\/]/).at(-1) || 'Selected file';
  if (isTyping()) {
    context.showToast(`${title}: ${label}`, tone === 'danger' ? 'error' : tone, 12_000);
    return;
  }
  const body = [make('p', { class: 'mono whole-name' }, make('b', {}, label)), make('p', {}, text)];
  if (refreshFailed) {
    body.push(make('p', {}, 'The file list could not refresh. Reopen the case to see the latest status.'));
  }
  // The shield lost the focus when it was disabled; the dialog gives it back to whatever has it now.
  for (const prefix of ['hash-btn', 'intake-hash-btn']) {
    document.getElementById(`${prefix}-${item.id}`)?.focus({ preventScroll: true });
  }
  const onConfirm = () => hideDbModal('confirmed');
  showDbModal({ title, body, tone, confirmLabel: 'Close', showCancel: false, onConfirm });
}
