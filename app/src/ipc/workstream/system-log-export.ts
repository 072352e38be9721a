import { setImmediate as nextTurn } from 'node:timers/promises';
import { encodeCsvRows } from '../../shared/csv.ts';
import { messageOf } from '../../shared/errors.ts';
import { toLocalParts } from '../../shared/values/local-date.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import type { SystemLogExport, SystemLogRow } from '../../shared/workstream/system-log.ts';
import { isFileJobAuthorityRefusal } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';
import { showApprovedExportSaveDialogForEvent } from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { auditExport } from '../outputs/saved-output-answer.ts';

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

const HEADER = ['Timestamp', 'Level', 'Category', 'Case Number', 'User', 'Message', 'Metadata'];
const ROWS_AT_ONCE = 1000;

/** In pieces, so that the host answers meanwhile: the full history of a busy office takes a second. */
async function buildSystemLogCsv(rows: readonly SystemLogRow[]): Promise<Buffer> {
  const pieces = [Buffer.from(encodeCsvRows([HEADER]))];
  for (let first = 0; first < rows.length; first += ROWS_AT_ONCE) {
    pieces.push(Buffer.from(encodeCsvRows(rows.slice(first, first + ROWS_AT_ONCE).map(cellsOf))));
    await nextTurn();
  }
  return Buffer.concat(pieces);
}

const cellsOf = (row: SystemLogRow) => [
  row.ts,
  row.level,
  row.category,
  row.case_no,
  row.actor,
  row.message,
  row.meta_json,
];

/** Saves the selected rows as CSV. They are read before the dialog opens; `snapshotAt` records that moment. */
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
    const hasEnd = sentEnd < now;
    const snapshotAt = new Date(hasEnd ? sentEnd : now).toISOString();
    const endIso = hasEnd ? snapshotAt : undefined;
    const rows = guard.db.listLogsSystemFiltered({ ...options, allHistory, endIso });
    if (!rows.length) return { ok: false, error: 'No rows to export' };

    const { date, time } = toLocalParts(now);
    const destination = await showApprovedExportSaveDialogForEvent(context, call, {
      title: variant.title,
      buttonLabel: 'Export',
      defaultPath: `${variant.fileName}_${date.replaceAll('-', '')}_${time.replaceAll(':', '')}.csv`,
      filters: [{ name: 'CSV', extensions: ['csv'] }],
    });
    if (!destination) return { ok: false, canceled: true };

    const facts = { recordCount: rows.length, allHistory, snapshotAt };
    const audit = auditExport(guard.db, ({ sha256 }) => ({
      message: variant.exported,
      meta: { filePath: destination.filePath, sha256, filters: readRecord(options.filters), ...facts },
    }));
    try {
      const buffer = await buildSystemLogCsv(rows);
      const saved = await publishGeneratedExport({
        ...destination,
        guard,
        buffer,
        kind: variant.kind,
        audit,
      });
      return { ...saved, count: rows.length, snapshotAt };
    } catch (failure) {
      const meta = { error: messageOf(failure), ...facts };
      log.error('System log CSV export failed.', meta);
      if (!isFileJobAuthorityRefusal(failure)) recordFailure(guard, variant.failed, meta);
      return { ok: false, error: meta.error };
    }
  });
}

/** Writes no row once the session or the workspace has changed. The user is told the export's own failure either way. */
function recordFailure({ db, assertCurrent }: ExportGuard, message: string, meta: object): void {
  try {
    db.addLog({ level: 'Error', category: 'Export', actor: assertCurrent().actor, message, meta });
  } catch (error) {
    log.warn('The failed system log export was not recorded.', { error: messageOf(error) });
  }
}
