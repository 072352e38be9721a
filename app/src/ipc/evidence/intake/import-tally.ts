/** What an import has done so far, and the result that says so. */
import type {
  BlockedImport,
  EvidenceImportResult,
  ImportedFile,
} from '../../../shared/evidence/import-result.ts';
import {
  entityRef,
  type MutationWarning,
  mutationResult,
  mutationWarning,
} from '../../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../../shared/refresh-hints.ts';
import { type Interruption, MAX_NAMED_FILES, OUTCOME_UNKNOWN } from './import-failure.ts';
import { leftOutOf } from './left-out-files.ts';
import type { ImportRules, SelectedFile, UnavailableFile } from './selected-files.ts';

/**
 * The properties are fixed, but the four lists are ordinary arrays that can grow while the import
 * runs, and the optional fields stay unset until something calls for them. The functions below
 * read the tally and change nothing in it.
 */
export interface ImportTally {
  readonly rules: ImportRules;
  readonly added: ImportedFile[];
  /** The original names of duplicates. */
  readonly skipped: string[];
  readonly blocked: BlockedImport[];
  readonly unavailable: UnavailableFile[];
  /** Set once the user has answered for all further files whose content the case has already. */
  skipsSameContent?: boolean;
  /**
   * Set when an import ended early. `resultOf` then reports a failure even if files came in, and
   * `warningsOf` adds the warning that is kept here.
   */
  interruption?: Interruption;
  cleanupIncomplete?: boolean;
  /**
   * Makes `resultOf` list the case's `status` as updated, besides the fields of the items.
   */
  isCaseActivated?: boolean;
}

/** The result of an import that ended before its first copy. */
export function earlyResultOf(tally: ImportTally): EvidenceImportResult {
  const { added, skipped, blocked, unavailable } = tally;
  // Blocked or skipped files alone are no failure: three files over the size limit still give `ok:
  // true`. One unavailable file gives `ok: false` if nothing was added, but `ok: true` as soon as
  // one other file came in.
  const isUnavailable = !added.length && unavailable.length > 0;
  return mutationResult({
    ok: !isUnavailable,
    reason: isUnavailable ? 'source_unavailable' : undefined,
    skipped,
    blocked,
    warnings: warningsOf(tally),
    refreshHints: REFRESH_HINTS.evidence,
    added,
    leftOut: leftOutOf(tally),
  });
}

/** The result when the user closes the picker or cancels the question about duplicate names. */
export const cancelledResultOf = (tally?: ImportTally): EvidenceImportResult => ({
  ...(tally ? earlyResultOf(tally) : mutationResult({ refreshHints: REFRESH_HINTS.evidence, added: [] })),
  ok: false,
  canceled: true,
  reason: 'cancelled',
});

export function resultOf(tally: ImportTally, caseId: number, isLocking: boolean): EvidenceImportResult {
  const { added, interruption, cleanupIncomplete, isCaseActivated } = tally;
  // One entry is made per item and field, so two files that are locked on import give four entries
  // in `updated`, and two unlocked ones give two.
  const fields = isLocking ? ['sha256_hash', 'locked_at'] : ['sha256_hash'];
  // The order of the spreads matters. `interruptedFields` comes last so that its `ok: false` and
  // `reason` replace those of `earlyResultOf`, which knows nothing of a failure once a file has
  // been added.
  return {
    ...earlyResultOf(tally),
    created: added.map(({ id }) => entityRef('evidence', id, { caseId })),
    updated: [
      ...added.flatMap(({ id }) =>
        fields.map((field) => entityRef('evidence', id, { caseId, fields: [field] })),
      ),
      ...(isCaseActivated ? [entityRef('case', caseId, { fields: ['status'] })] : []),
    ],
    committed: added.length > 0,
    autoLockRequested: isLocking,
    autoLockedCount: isLocking ? added.length : 0,
    caseId,
    ...(cleanupIncomplete && { cleanupIncomplete }),
    ...(interruption && interruptedFields(interruption)),
  };
}

/**
 * `partial` is set even if no file was added; `committed` in `resultOf` tells whether any was.
 */
const interruptedFields = ({ cause, warning, notImported }: Interruption): Partial<EvidenceImportResult> => ({
  ok: false,
  reason: warning.code,
  partial: true,
  message: warning.message,
  notImported,
  ...(warning.code === 'canceled' && { canceled: true }),
  ...(cause === OUTCOME_UNKNOWN && { registrationOutcomeUnknown: true }),
});

function warningsOf(tally: ImportTally): MutationWarning[] {
  const { rules, blocked, unavailable, skipped, interruption, cleanupIncomplete } = tally;
  // An entry is `false` or `undefined` where its condition doesn't hold. The order here is the
  // order in the result.
  const warnings = [
    blocked.length > 0 &&
      mutationWarning('max_file_size_exceeded', `${counted(blocked)} skipped for exceeding Max File Size.`, {
        blockedCount: blocked.length,
        maxFileSizeLabel: rules.maxFileSizeLabel,
      }),
    unavailable.length > 0 && unavailableWarning(unavailable),
    skipped.length > 0 &&
      mutationWarning(
        'duplicate_or_existing_evidence',
        `${counted(skipped)} skipped because they already existed or duplicated evidence.`,
        { skippedCount: skipped.length },
      ),
    interruption?.warning,
    cleanupIncomplete &&
      mutationWarning(
        'file_registration_cleanup_incomplete',
        'Imported files were retained. Temporary file cleanup could not be completed.',
      ),
  ];
  // `flatMap` adds nothing for an empty array, which drops the entries without a warning and
  // leaves the type without `false`.
  return warnings.flatMap((warning) => warning || []);
}

function unavailableWarning(files: readonly SelectedFile[]): MutationWarning {
  // Limits both the number of names and the length of each, so that a large selection can't swell
  // the message. `unavailableCount` still holds the full number.
  const unavailableNames = files
    .slice(0, MAX_NAMED_FILES)
    .map(({ originalName }) => originalName.slice(0, 120));
  // The base name of a bare root such as `/` is empty. If no name remains, the message leaves out
  // the whole list, `more` included.
  const names = unavailableNames.filter(Boolean).join(', ');
  const more = files.length > MAX_NAMED_FILES ? `, and ${files.length - MAX_NAMED_FILES} more` : '';
  return mutationWarning(
    'source_unavailable',
    `${counted(files, 'selected file')} unavailable and could not be imported${names && `: ${names}${more}`}.`,
    { unavailableCount: files.length, unavailableNames },
  );
}

/**
 * Brings the verb along so that it agrees with the number: "1 file was", "3 files were".
 */
const counted = ({ length }: readonly unknown[], noun = 'file'): string =>
  length === 1 ? `1 ${noun} was` : `${length} ${noun}s were`;
