/*
 * Shows a file's recorded baseline hash beside the hash of its last check, and runs a new check on
 * request. Drawing derives the verdict from the item's stored fields. A check asks the host,
 * writes the answer into the case data and then updates the pane if the same file of the same case
 * is still shown. The set of running checks is shared between checking and drawing, so the button
 * shows the right state when the user moves between files.
 */
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import type { EvidenceHashResult } from '../../src/shared/evidence/evidence-results.ts';
import { isoNow } from '../../src/shared/values/time.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el, icon, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, storeInCase } from '../page/open-case.ts';
import { activeCaseFilesItem, withEvidence } from './case-files.ts';
import { formatEvidenceDateTime } from './file-display.ts';

type Verdict = readonly [tone: string, icon: string, text: string];

/**
 * These verdicts are compared by identity in drawHashPane, so verdictOf has to return these very
 * arrays and not copies.
 */
const MATCH: Verdict = ['tone-success', 'circle-check', 'Last check matched the recorded baseline'];
const MISMATCH: Verdict = [
  'tone-danger',
  'triangle-exclamation',
  'Last check differed from the recorded baseline',
];
const MISSING: Verdict = ['tone-danger', 'triangle-exclamation', 'The last check did not find the original'];
const undecided = (text: string): Verdict => ['tone-neutral', 'circle-question', text];

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** The files whose check the host hasn't answered yet. */
const checking = new Set<number>();

/** The "File Hash" pane of the drawer, and its check of the file against the baseline. */
export const qelFileHashPaneUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', { 'drawer-reverify': reverify, 'copy-hash': copyHash });
  },
});

/**
 * Looks the selection up anew on each call, which lets code after an await notice that the user
 * has moved on.
 */
const shownFile = () => activeCaseFilesItem(context.state, context.state.caseWorkspace.selectedEvidenceId);

export function drawHashPane(item: EvidenceItem | undefined): void {
  const verdict = verdictOf(item);
  showVerdict(verdict);
  showHash('intake', item?.sha256Hash, 'Not yet computed');
  // Only a match or a mismatch colours the current hash, with the tone of the banner; after any
  // other verdict it is muted.
  const tone = verdict === MATCH || verdict === MISMATCH ? `${verdict[0]} tone-text` : 'muted';
  const unchecked = item?.sha256Hash ? 'No verification run yet' : '—';
  // The last two arguments matter in different cases: the placeholder when there is no hash, the
  // tone when there is one.
  showHash('current', item?.lastVerifiedHash, verdict === MISSING ? 'File not found' : unchecked, tone);
  el('drawer-ver-lastverified').textContent = formatEvidenceDateTime(item?.verifiedAt ?? null);
  drawButton(item);
}

/**
 * The order decides: a missing original is reported even without a baseline, while a stored match
 * or mismatch counts for nothing once the baseline is absent.
 */
function verdictOf(item: EvidenceItem | undefined): Verdict {
  if (!item) return undecided('Select a file to verify');
  const result = item.lastVerifyResult?.toLowerCase();
  if (result === 'missing') return MISSING;
  if (!item.sha256Hash) return undecided('No recorded baseline. A check cannot establish intake provenance');
  if (result === 'match') return MATCH;
  return result === 'mismatch' ? MISMATCH : undecided('Baseline stored — not yet verified');
}

function showVerdict([tone, glyph, text]: Verdict): void {
  const banner = el('drawer-ver-integrity');
  banner.className = `banner ${tone}`;
  banner.replaceChildren(icon(glyph), text);
}

function showHash(which: 'intake' | 'current', hash: string | null | undefined, missing: string, tone = '') {
  const field = el(`drawer-ver-${which}-hash`);
  field.textContent = hash || missing;
  // The trim removes the trailing space left by an empty tone, as for the intake hash.
  field.className = hash ? `hash ${tone}`.trim() : 'muted';
}

/** While busy the button stays enabled and ignores presses, so that it keeps the focus. */
function drawButton(item: EvidenceItem | undefined): void {
  const button = el<HTMLButtonElement>('drawer-reverify-btn');
  const isBusy = item !== undefined && checking.has(item.id);
  button.disabled = !item;
  button.title = item ? '' : 'No file selected';
  button.ariaBusy = isBusy ? 'true' : null;
  button.ariaDisabled = isBusy ? 'true' : null;
  if (isBusy) button.replaceChildren(make('span', { class: 'spinner' }), 'Verifying…');
  else button.replaceChildren(icon('rotate'), 'Re-verify now');
}

async function reverify(): Promise<void> {
  const { api, state } = context;
  const item = shownFile();
  // A file already being checked is skipped here, since its button stays enabled. Checks of
  // different files may overlap.
  if (!item || !state.bundle || checking.has(item.id)) return;
  const caseId = state.bundle.case.id;
  // Taken before the first await, so that it refers to the case in which the check began.
  const isSameCase = followCase();
  const isStillShown = () => isSameCase() && shownFile()?.id === item.id;
  checking.add(item.id);
  drawButton(item);
  try {
    // The answer is stored under the case id noted at the start, whichever file is shown when it
    // arrives.
    const result = await storeInCase(caseId, api.evidenceHash(caseId, item.id), (bundle, answer) =>
      withEvidence([item.id], storedByCheck(answer))(bundle),
    );
    // The user may have selected another file meanwhile, and this result would then appear under
    // the wrong name.
    if (isStillShown()) showResult(result);
  } catch (error) {
    if (isStillShown()) showFailure(error);
  } finally {
    // The id has to leave the set before the button is drawn, or the button would stay busy. The
    // button is drawn for the file shown now, which need not be the one checked.
    checking.delete(item.id);
    drawButton(shownFile());
  }
}

/**
 * Creating a baseline compares nothing, so that branch leaves the fields of the last verification
 * as they were. A comparison replaces all of them together.
 */
const storedByCheck = (result: EvidenceHashResult): Partial<EvidenceItem> =>
  result.baselineCreated
    ? { sha256Hash: result.storedHash }
    : {
        sha256Hash: result.storedHash,
        verifiedAt: result.verifiedAt,
        lastVerifiedHash: result.hash,
        lastVerifyResult: result.verifyStatus,
      };

/**
 * A new baseline gets a neutral banner and a muted hash, because there was nothing to compare it
 * with. The other outcomes are only announced by a toast here.
 */
function showResult({ baselineCreated, verifyStatus, hash }: EvidenceHashResult): void {
  const { showToast } = context;
  if (baselineCreated) {
    showVerdict(undecided('Baseline hash stored — re-verify later to compare'));
    showHash('current', hash, '—', 'muted');
    showToast('Baseline hash stored. Re-verify later to compare.', 'success');
  } else if (verifyStatus === 'match') showToast('Last check matched the recorded baseline', 'success');
  else showToast(verifyStatus === 'missing' ? 'Original not found' : '⚠ Hash mismatch flagged', 'error');
}

function showFailure(error: unknown): void {
  // The hashes on display come from earlier checks, so the text gives the time of the failed
  // attempt to keep the two apart.
  const text = `Latest check could not be completed at ${formatEvidenceDateTime(isoNow())}. Earlier hashes describe historical checks.`;
  showVerdict(['tone-warning', 'triangle-exclamation', text]);
  // Mutes the old hash but leaves its text. If the class is absent, replace changes nothing.
  el('drawer-ver-current-hash').classList.replace('tone-text', 'muted');
  context.showToast(formatActionError('Verifying file integrity', error), 'error', 6500);
}

async function copyHash(button: HTMLElement): Promise<void> {
  try {
    // The text comes from the element directly before the button, so the markup has to keep the
    // two side by side.
    await navigator.clipboard.writeText(button.previousElementSibling?.textContent ?? '');
    context.showToast('Hash copied.', 'success');
  } catch (error) {
    context.showToast(formatActionError('Copying the hash', error), 'error');
  }
}
