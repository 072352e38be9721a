/** The steps that end every export: the audit row, the answer for the page, and the disposal of the staging folder. */
import type { QelDb } from '../../db/qel-db.ts';
import { codeOf, QelError } from '../../shared/errors.ts';
import {
  type PublicationReceipt,
  type SavedOutput,
  savedOutputNotice,
  withCleanupWarning,
} from '../../shared/outputs/saved-output.ts';
import { isDiskFull } from '../../utils/disk-full.ts';
import { flagsOf, markFailure, toSafeFailure } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcAuthContext } from '../access/call.ts';
import { rememberRevealablePath } from '../files/revealable-paths.ts';
import type { ExportOriginalCapture } from './originals/capture-types.ts';
import type { AuditReceipt, OutputRecord } from './publication-request.ts';

/** An export's own sentences. */
export interface SavedOutputWording {
  readonly unverified: string;
  readonly notRecorded: string;
  /** Saved, verified and recorded, but a later step failed. */
  readonly incomplete: string;
  /** Saved, but temporary files remain. */
  readonly cleanup: string;
  /** Not saved, and temporary files remain. Without this sentence, the failure keeps its own. */
  readonly notSaved?: string;
}

export type ExportAudit = (fresh: IpcAuthContext, record: OutputRecord) => AuditReceipt;

interface ExportAuditRow {
  readonly caseId?: number | null;
  readonly message: string;
  readonly meta?: Readonly<Record<string, unknown>>;
}

/** The usual audit step: one row of category Export, with the output's record under `outputReceipt`. */
export const auditExport =
  (
    db: Pick<QelDb, 'addLog' | 'runDurableTransaction'>,
    describe: (record: OutputRecord) => ExportAuditRow,
  ): ExportAudit =>
  ({ actor }, record) => {
    const { caseId = null, message, meta } = describe(record);
    const row = { caseId, actor, message, meta: { ...meta, outputReceipt: record } };
    // Durable, because the journal that would report an unaudited output is removed next.
    const id = db.runDurableTransaction(() => db.addLog({ level: 'Audit', category: 'Export', ...row }));
    return { receiptId: `audit:${id}` };
  };

/** Words the receipt for the page, and lets the page reveal the saved path. */
export function answerFromReceipt<Receipt extends PublicationReceipt>(
  receipt: Receipt,
  wording: Pick<SavedOutputWording, 'unverified' | 'notRecorded' | 'incomplete'>,
): SavedOutput<Receipt> {
  rememberRevealablePath(receipt.path);
  const notice = savedOutputNotice(receipt, wording) ?? (receipt.partial && { warning: wording.incomplete });
  return { ...receipt, ok: !receipt.partial, ...notice };
}

const REFUSED = ['ENOENT', 'EACCES', 'EPERM', 'EROFS'];

/** Trying again can't help on a full drive, or where no file may be created: names such a cause. Returns '' for others. */
export function lastingCause(cause: unknown): string {
  if (isDiskFull(cause)) return 'There is insufficient free space for the file operation.';
  const isRefused = flagsOf(cause).side === 'destination' && REFUSED.includes(codeOf(cause));
  return isRefused ? toSafeFailure(cause as Error).message : '';
}

/** Runs the export, then disposes of its capture on every path and reports temporary files that remain. */
export async function saveThenDispose<Answer extends SavedOutput<PublicationReceipt>>(
  capture: Pick<ExportOriginalCapture, 'dispose'>,
  wording: Pick<SavedOutputWording, 'cleanup' | 'notSaved'>,
  save: () => Promise<Answer>,
): Promise<Answer> {
  let answer: Answer;
  try {
    answer = await save();
  } catch (cause) {
    if (!(await capture.dispose()).cleanupIncomplete) throw cause;
    logFor('outputs').warn('An export failed, and its staging folder was retained.', { code: codeOf(cause) });
    if (!wording.notSaved) throw markFailure(cause, { cleanupIncomplete: true });
    const message = `${lastingCause(cause)} ${wording.notSaved}`.trim();
    throw new QelError('QEL_EXPORT_NOT_SAVED', message, { cause, cleanupIncomplete: true });
  }
  return (await capture.dispose()).cleanupIncomplete ? withCleanupWarning(answer, wording.cleanup) : answer;
}
