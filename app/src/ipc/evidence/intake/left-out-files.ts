/** Names every selected file that an import hasn't taken in: for the page, and for the case's log. */
import type { AuditLogEntry } from '../../../db/workstream/audit-log.ts';
import type { LeftOutFile } from '../../../shared/evidence/import-result.ts';
import { countOf } from '../../../shared/text.ts';
import type { ImportTally } from './import-tally.ts';

/** Keeps a row readable, and its metadata below the audit log's limit even with the longest names. */
const NAMES_IN_A_ROW = 50;
const SKIPPED = 'Already in the case.';

export function leftOutOf({
  rules,
  blocked,
  unavailable,
  skipped,
  interruption,
}: ImportTally): LeftOutFile[] {
  const tooLarge = `Larger than the Max File Size of ${rules.maxFileSizeLabel}.`;
  const [interrupted, ...notAttempted] = interruption?.notImported ?? [];
  return [
    ...blocked.map(({ originalName }) => ({ originalName, reason: tooLarge })),
    ...unavailable.map(({ originalName, reason }) => ({ originalName, reason })),
    ...skipped.map((originalName) => ({ originalName, reason: SKIPPED })),
    ...(interrupted && interruption
      ? [{ originalName: interrupted.originalName, reason: interruption.reason }]
      : []),
    ...notAttempted.map(({ originalName }) => ({ originalName, reason: 'The import had ended.' })),
  ];
}

/** The log's rows about these files, by reason. */
export const leftOutRows = (
  leftOut: readonly LeftOutFile[],
): Required<Pick<AuditLogEntry, 'level' | 'category' | 'message'>>[] =>
  [...Map.groupBy(leftOut, ({ reason }) => reason)].flatMap(([reason, files]) =>
    Array.from({ length: Math.ceil(files.length / NAMES_IN_A_ROW) }, (_none, row) => {
      const names = files
        .slice(row * NAMES_IN_A_ROW, (row + 1) * NAMES_IN_A_ROW)
        .map(({ originalName }) => originalName);
      const message = `${countOf(names.length, 'file')} not imported: ${names.join(', ')}. ${reason}`;
      // The user has decided to skip a duplicate; nothing is wrong with that.
      return { level: reason === SKIPPED ? 'Info' : 'Warning', category: 'Intake', message };
    }),
  );
