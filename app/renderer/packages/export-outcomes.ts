/** Words the host's answers to a package export and to a selected-files export. */
import { describePhotoCount } from '../../src/shared/cases/entity-photo.ts';
import { countOf } from '../../src/shared/text.ts';
import { type SavedState, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';

/** The members of both answers that decide the outcome. */
export interface ExportAnswer extends SavedState {
  /**
   * Decides first in `shortfallOf`: with a file saved, a cancellation or an error becomes a
   * warning about that file instead of the whole outcome.
   */
  readonly artifactCreated?: boolean | undefined;
  readonly canceled?: boolean | undefined;
  readonly error?: string;
  readonly path?: string;
  /**
   * For a package this includes the photos, so it can exceed `evidenceFileCount`.
   */
  readonly fileCount?: number;
  readonly evidenceFileCount?: number;
  readonly physicalFileCount?: number;
  readonly zipHash?: string | null;
  readonly encrypted?: boolean;
  readonly incidentMapWorkspaces?: { readonly excluded: readonly unknown[] };
  readonly exportResult?: { readonly requestedSections: { readonly incidentMap: boolean } };
}

/**
 * The order matches the arguments of `showToast`, into which it is spread. The duration is in
 * milliseconds.
 */
type Toast = readonly [message: string, tone: 'success' | 'warning' | 'error', duration: number];

/**
 * A cancellation has no toast, since the user caused it. `omission` comes only with a completed
 * package.
 */
export interface ExportOutcome {
  /** How the entry in the operation centre ends, and with what text. */
  readonly end: 'complete' | 'fail' | 'cancel';
  readonly summary: string;
  readonly toast?: Toast;
  /** What a success left out. */
  readonly omission?: Toast | undefined;
}

interface Wording {
  readonly unverified: string;
  readonly incomplete: string;
  readonly cancelled: string;
  /**
   * Has no full stop because it also begins the toast, as in "Export failed: Unknown error". The
   * summary adds the stop when there is no error text.
   */
  readonly failed: string;
}

export const PACKAGE_WORDING: Wording = {
  unverified:
    'The package was saved, but it could not be verified after saving. Do not rely on it. Export the package again.',
  incomplete: 'The package was saved. Verification, case-history recording or cleanup is incomplete.',
  cancelled: 'Export package cancelled.',
  failed: 'Export failed',
};

export const SELECTION_WORDING: Wording = {
  unverified:
    'The ZIP was saved, but it could not be verified after saving. Do not rely on it. Export the files again.',
  incomplete: 'The selected-file ZIP was saved. Verification, audit or cleanup is incomplete.',
  cancelled: 'Selected-file export cancelled.',
  failed: 'Selected-file export failed',
};

/**
 * Prepares the words for a success, but uses them only if `shortfallOf` finds nothing to report.
 */
export function packageOutcome(answer: ExportAnswer): ExportOutcome {
  // Missing counts are taken as 0. With `fileCount` 4 and `evidenceFileCount` 1 there are 3
  // photos; without `fileCount` the difference is 0 and no photos are mentioned.
  const { evidenceFileCount = 0, physicalFileCount = 0, zipHash, encrypted } = answer;
  // The other files are photos of the case's people and things.
  const photoCount = (answer.fileCount ?? evidenceFileCount) - evidenceFileCount;
  // A count of zero gives false and is filtered out. If none is left, the brackets disappear too
  // and the text is just "Export package created".
  const counts = [
    evidenceFileCount > 0 && countOf(evidenceFileCount, 'evidence file'),
    photoCount > 0 && describePhotoCount(photoCount),
    physicalFileCount > 0 && countOf(physicalFileCount, 'custody media file'),
  ].filter(Boolean);
  // This shorter text is the summary in the operation centre. The toast adds the start of the hash
  // and the note on encryption.
  const created = `Export package created${counts.length ? ` (${counts.join(' · ')})` : ''}`;
  const message = [
    created,
    zipHash ? ` · SHA-256: ${zipHash.slice(0, 12)}…` : '',
    encrypted ? ' · AES-256 encrypted (extract with 7-Zip)' : '',
  ].join('');
  // With another reason this is false, and spreading false adds nothing. Otherwise `ok: false`
  // turns the success into a warning, and this text replaces any warning of the host's.
  const notRecorded = answer.reason === 'completion_registration_failed' && {
    ok: false,
    warning: 'The package was saved, but it was not recorded in case history.',
  };
  return (
    shortfallOf({ ...answer, ...notRecorded }, PACKAGE_WORDING) ?? {
      end: 'complete',
      summary: created,
      toast: [message, 'success', 7000],
      omission: describeOmittedMaps(answer),
    }
  );
}

/** Only for a user who wanted the maps. */
function describeOmittedMaps({ exportResult, incidentMapWorkspaces }: ExportAnswer): Toast | undefined {
  // Undefined and 0 both mean that there is nothing to tell.
  const count = incidentMapWorkspaces?.excluded.length;
  if (!count || !exportResult?.requestedSections.incidentMap) return undefined;
  const subject = `${countOf(count, 'unlocked or empty Incident Map workspace')} ${count === 1 ? 'was' : 'were'}`;
  return [`${subject} excluded from the package.`, 'warning', 8000];
}

export function selectionOutcome(answer: ExportAnswer, sentCount: number): ExportOutcome {
  // If the answer has no count, the number of files asked for is used.
  const summary = `Exported ${countOf(answer.fileCount ?? sentCount, 'selected file')}.`;
  return (
    shortfallOf(answer, SELECTION_WORDING) ?? {
      end: 'complete',
      summary,
      toast: [summary, 'success', 5000],
    }
  );
}

/** What the host throws after Cancel in the operation centre. Error codes don't reach the page. */
const CANCELLED_BY_USER = /^The \w+Export job was canceled\.$/;

export function failureOutcome(error: string | undefined, { failed, cancelled }: Wording): ExportOutcome {
  // Tested first, so that a cancelled job isn't told as a failure: "The fullCaseExport job was
  // canceled." matches and brings no toast.
  if (CANCELLED_BY_USER.test(error ?? '')) return { end: 'cancel', summary: cancelled };
  return {
    end: 'fail',
    summary: error || `${failed}.`,
    toast: [`${failed}: ${error || 'Unknown error'}`, 'error', 4000],
  };
}

/** Returns null for a full success. A saved file outranks a cancellation and an error: the user must hear of it. */
function shortfallOf(answer: ExportAnswer, wording: Wording): ExportOutcome | null {
  // A cancellation may arrive as a flag or as a reason, and both count alike.
  const isCancelled = answer.canceled || answer.reason === 'cancelled';
  if (!answer.artifactCreated) {
    if (isCancelled) return { end: 'cancel', summary: wording.cancelled };
    return answer.ok ? null : failureOutcome(answer.error, wording);
  }
  // A cancelled run that still saved a file loses its `ok` and so becomes a warning. For an
  // incomplete file the host's warning is used first, then its error, then the standard wording.
  // `saved` can be empty because a success returns null below without using its message.
  const { tone, message } = savedOutputFeedback(
    { ...answer, ok: answer.ok && !isCancelled },
    { ...wording, saved: '', incomplete: answer.error || wording.incomplete },
  );
  if (tone === 'success') return null;
  // An unverified file is the one case with the tone `error` here, and its toast stays longest, 12
  // seconds instead of 10.
  return { end: 'fail', summary: message, toast: [message, tone, tone === 'error' ? 12_000 : 10_000] };
}
