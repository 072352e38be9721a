import { codeOf, messageOf } from '../../shared/errors.ts';
import { excerptAt } from '../../shared/text.ts';
import { toSafeFailure } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';

const log = logFor('outputs');
/** The reason may name each of thousands of files, and a row that is too long would lose its metadata. */
const MAX_REASON_LENGTH = 500;

/**
 * Ends an export whose start is in the audit log. A row that can't be written, after a sign-out for instance, is only
 * logged: what the user must hear is the export's own error.
 */
export function auditFailedExport(
  error: unknown,
  addRow: (outcome: 'failed' | 'canceled', meta: { readonly reason: string }) => void,
): void {
  const reason = messageOf(error instanceof Error ? toSafeFailure(error) : error);
  const outcome = codeOf(error) === 'FILE_JOB_CANCELED' ? 'canceled' : 'failed';
  try {
    addRow(outcome, { reason: excerptAt(reason, 0, MAX_REASON_LENGTH) });
  } catch (failure) {
    log.warn('The end of an export could not be audited.', { outcome, error: messageOf(failure) });
  }
}
