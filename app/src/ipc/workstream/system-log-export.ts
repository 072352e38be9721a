/*
 * Exports system log rows to a CSV file and records the outcome in the same log. Under the export
 * guard it first fixes the last row id, then asks for a destination, has the reader write the rows
 * to a private path, and publishes that file with its audit row. The id is found before the dialog
 * opens, so rows logged while the user chooses stay out. Failures from publishing become an answer
 * with an error, not a rejection.
 */
import { systemLogReader } from '../../db/workstream/system-log-jobs.ts';
import { messageOf } from '../../shared/errors.ts';
import { toLocalParts } from '../../shared/values/local-date.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import type { SystemLogExport } from '../../shared/workstream/system-log.ts';
import { isFileJobAuthorityRefusal } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';
import { showApprovedExportSaveDialogForEvent } from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishWrittenExport, throwUnwritten } from '../outputs/generated-export-publication.ts';
import { auditExport } from '../outputs/saved-output-answer.ts';
import { caseDatabaseFile } from '../workspace/encryption/runtime-passphrase.ts';

const log = logFor('case-ipc');

const VIEW_EXPORT = {
  title: 'Export System Logs',
  fileName: 'QEL_System_Logs',
  kind: 'system_logs_csv',
  exported: 'System log CSV exported',
  failed: 'System log CSV export failed',
};
const FULL_EXPORT: typeof VIEW_EXPORT = {
  title: 'Export Full System Logs',
  fileName: 'QEL_System_Logs_Full',
  kind: 'system_logs_full_csv',
  exported: 'System log full CSV exported',
  failed: 'System log full CSV export failed',
};

/** Saves the selected rows as CSV, as they are when the dialog opens; `snapshotAt` records that moment. */
export function exportSystemLogs(
  context: ExportContext,
  call: Call,
  { opts, allHistory }: { readonly opts: unknown; readonly allHistory: boolean },
): Promise<SystemLogExport> {
  return guardExport<SystemLogExport>(context, call, async (guard) => {
    const variant = allHistory ? FULL_EXPORT : VIEW_EXPORT;
    const options = readRecord(opts);
    const now = Date.now();
    const sentEnd = Date.parse(readText(options.endIso));
    // A missing or unreadable end parses to NaN, which compares false like a future one:
    // `snapshotAt` is then now, and no end is passed on. Only an end in the past narrows the
    // selection.
    const hasEnd = sentEnd < now;
    const snapshotAt = new Date(hasEnd ? sentEnd : now).toISOString();
    const endIso = hasEnd ? snapshotAt : undefined;
    // The last two fields come after the spread, so an `allHistory` or `endIso` sent by the caller
    // can't override them.
    const selection = { ...caseDatabaseFile(guard.db), options: { ...options, allHistory, endIso } };
    const lastId = await systemLogReader.run('findLastId', selection);
    // The workspace may have changed during the await. This stands outside the `try`, so a refusal
    // here writes no failure row.
    guard.assertCurrent();
    if (!lastId) return { ok: false, error: 'No rows to export' };

    // The name carries the time of the request, even when the rows end earlier, in the form
    // `QEL_System_Logs_20200102_030405.csv`.
    const { date, time } = toLocalParts(now);
    const destination = await showApprovedExportSaveDialogForEvent(context, call, {
      title: variant.title,
      buttonLabel: 'Export',
      defaultPath: `${variant.fileName}_${date.replaceAll('-', '')}_${time.replaceAll(':', '')}.csv`,
      filters: [{ name: 'CSV', extensions: ['csv'] }],
    });
    if (!destination) return { ok: false, canceled: true };

    // The count is unknown, and left out of a failure's row, until the rows have been written.
    const facts = { recordCount: undefined as number | undefined, allHistory, snapshotAt };
    // `facts` is spread when the callback runs, not here, so a count set by `write` before then
    // reaches the audit row.
    const audit = auditExport(guard.db, ({ sha256 }) => ({
      message: variant.exported,
      meta: { filePath: destination.filePath, sha256, filters: readRecord(options.filters), ...facts },
    }));
    try {
      const saved = await publishWrittenExport({
        ...destination,
        guard,
        kind: variant.kind,
        audit,
        estimatedOutputBytes: 0, // Unknown. The worker keeps an eye on the free space.
        async write({ assertCurrent }, path) {
          const csv = { ...selection, lastId, path };
          const { count, ...written } = await systemLogReader.run('writeCsv', csv).catch(throwUnwritten);
          // Set before the check below, so that a refusal there is still logged with the number of
          // rows written.
          facts.recordCount = count;
          assertCurrent();
          return { ...written, privatePath: path };
        },
      });
      return { ...saved, count: facts.recordCount ?? 0, snapshotAt };
    } catch (failure) {
      const meta = { error: messageOf(failure), ...facts };
      log.error('System log CSV export failed.', meta);
      // The log file gets every failure caught here, the database only those that aren't a refusal
      // over lost authority.
      if (!isFileJobAuthorityRefusal(failure)) recordFailure(guard, variant.failed, meta);
      return { ok: false, error: meta.error };
    }
  });
}

/** Writes no row once the session or the workspace has changed. The user is told the export's own failure either way. */
function recordFailure({ db, assertCurrent }: ExportGuard, message: string, meta: object): void {
  try {
    // `assertCurrent` runs while the arguments are built: if it throws, `addLog` is never reached.
    db.addLog({ level: 'Error', category: 'Export', actor: assertCurrent().actor, message, meta });
  } catch (error) {
    log.warn('The failed system log export was not recorded.', { error: messageOf(error) });
  }
}
