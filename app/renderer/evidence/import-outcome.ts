/** What the user is told about an import. */
import type { EvidenceImportResult } from '../../src/shared/evidence/import-result.ts';
import { readRecord } from '../../src/shared/values/read.ts';

export interface ImportOutcome {
  readonly status: 'cancelled' | 'error' | 'success';
  readonly text: string;
}

type Notice = readonly [message: string, type: 'warning' | 'info', durationMs: number];

/**
 * Finds the first warning of this code, or undefined. The outcome takes its count, and the notices
 * take its message.
 */
const unavailableWarningOf = ({ warnings }: EvidenceImportResult) =>
  warnings.find(({ code }) => code === 'source_unavailable');

/** How the import's operation ends. An import that was cancelled after its first file has failed. */
export function importOutcomeOf(result: EvidenceImportResult, cancelledText: string): ImportOutcome {
  const { ok, canceled, partial, message, added, cleanupIncomplete, registrationOutcomeUnknown } = result;
  // Cancelling before any file was added is a plain cancellation, unless files may have been left
  // behind or it is unknown whether they were registered. Then it is an error, so that the user
  // looks before trying again.
  if (canceled && !added.length) {
    return cleanupIncomplete || registrationOutcomeUnknown
      ? { status: 'error', text: message || 'Import stopped. Some files require review before retrying.' }
      : { status: 'cancelled', text: cancelledText };
  }
  // A missing count becomes NaN, which fails the `> 0` test below and leaves that part out. Two
  // added and three unavailable give "Imported 2 files; 3 unavailable."
  const unavailable = Number(readRecord(unavailableWarningOf(result)?.meta).unavailableCount);
  const imported = added.length
    ? `Imported ${added.length} file${added.length === 1 ? '' : 's'}`
    : 'No files imported';
  const summary = `${imported}${unavailable > 0 ? `; ${unavailable} unavailable` : ''}.`;
  // A cancelled import that gets this far has added at least one file.
  if (canceled || cleanupIncomplete) {
    return { status: 'error', text: message || `${summary} Some work remains incomplete.` };
  }
  // The result's own message replaces the summary for a failure; a success shows the summary
  // alone.
  return !ok || partial
    ? { status: 'error', text: message || summary }
    : { status: 'success', text: summary };
}

const MAX_LINES = 500;

/** Names the files that were left out, one line each; none for an import that took in all. */
export function leftOutLines({ leftOut = [] }: EvidenceImportResult): string[] {
  // With 620 files left out, this keeps 500 lines and the last line says "… and 120 more". At
  // exactly 500, `more` is 0 and that line is dropped.
  const lines = leftOut.slice(0, MAX_LINES).map(({ originalName, reason }) => `${originalName}: ${reason}`);
  if (!lines.length) return [];
  const more = leftOut.length - lines.length;
  return ['Not imported:', ...lines, ...(more ? [`… and ${more} more. The case log names them all.`] : [])];
}

/** The toasts about files that were not taken in. */
export function importNoticesOf(result: EvidenceImportResult, maxFileSizeLabel: string): Notice[] {
  // The notices are independent of each other, so one import can bring up to four, in the order of
  // the checks below.
  const { blocked, skipped, partial, message } = result;
  // Joins count, noun and verb, so that one file gives "1 file was" and two give "2 files were".
  const filesWere = ({ length }: readonly unknown[]) =>
    `${length} ${length === 1 ? 'file was' : 'files were'}`;
  const unavailable = unavailableWarningOf(result)?.message;
  const notices: Notice[] = [];
  if (blocked.length) {
    const text = `${filesWere(blocked)} skipped for exceeding Max File Size (${maxFileSizeLabel}).`;
    notices.push([text, 'warning', 7000]);
  }
  if (skipped.length) {
    const reason =
      skipped.length === 1
        ? 'skipped because it already exists or duplicates existing evidence.'
        : 'skipped because they already exist or duplicate existing evidence.';
    const text = `${filesWere(skipped)} ${reason}`;
    notices.push([text, 'info', 5500]);
  }
  if (unavailable) notices.push([unavailable, 'warning', 7000]);
  if (partial)
    notices.push([message || 'File import incomplete. Imported files were retained.', 'warning', 7000]);
  return notices;
}
