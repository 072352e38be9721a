/*
 * Answers a page's requests about reports over many cases. Two channels read figures from the case
 * database; the other two turn content that the page sends into a CSV or PDF file. An export runs
 * inside `guardExport`: it checks the payload, asks the user for a destination and passes the
 * finished buffer to `publishGeneratedExport` along with its audit entry. A throw on the way is
 * logged and becomes an `ok: false` answer.
 */
import { win32 } from 'node:path';
import { evidenceReader } from '../../../db/evidence/evidence-jobs.ts';
import { reportChannels } from '../../../shared/channels/reports.ts';
import { encodeCsvRows } from '../../../shared/csv.ts';
import { messageOf } from '../../../shared/errors.ts';
import { REPORT_CLASSIFICATION_SLOT } from '../../../shared/reports/page-report.ts';
import { readText } from '../../../shared/values/read.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { Call } from '../../access/call.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { showApprovedExportSaveDialogForEvent } from '../../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../../outputs/export-guard.ts';
import { publishGeneratedExport } from '../../outputs/generated-export-publication.ts';
import { auditExport } from '../../outputs/saved-output-answer.ts';
import { caseDatabaseFile } from '../../workspace/encryption/runtime-passphrase.ts';
import { buildStandardPdfFooterTemplate } from '../export-style.ts';
import { getClassificationDisplay } from '../report-export-primitives.ts';
import {
  injectReportClassification,
  resolveCaseScopeClassification,
} from '../report-scope-classification.ts';
import {
  normalizeReportPdfType,
  rewriteTrustedReportPdfAssets,
  validateReportPdfHtml,
} from './admit-report-html.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer'>;
type Payload = Readonly<Record<string, unknown>>;

/**
 * The row, column and field limits are checked before encoding. They alone would admit far more
 * than 10 MB, which 160 full fields of plain ASCII already reach, so the encoded bytes are
 * measured too.
 */
const MAX_REPORT_CSV_ROWS = 100_000;
const MAX_REPORT_CSV_COLUMNS = 32;
const MAX_REPORT_CSV_FIELD_LENGTH = 65_536;
const MAX_REPORT_CSV_BYTES = 10 * 1024 * 1024;

/**
 * Keyed by the normalized report type. A type without an entry is audited as "Report PDF
 * exported".
 */
const REPORT_EXPORT_AUDIT_MESSAGES: Readonly<Record<string, string>> = {
  'global-heat-map': 'Global heat map PDF exported',
  'link-analysis': 'Link analysis PDF exported',
  'global-charts': 'Reports PDF exported',
};
/** In inches. The pages are laid out to fill the paper between them. */
const MARGINS = { top: 0.22, bottom: 0.22, sides: 0.24 };
/**
 * Replaces the bottom margin of 0.22, so that the footer has room below the content.
 */
const BOTTOM_WITH_FOOTER = 0.4;

/** Reports over many cases, whose content the page has put together. */
export function registerPageReportHandlers(context: Context): void {
  const { attach, caseDb } = context;
  // Wraps an export so that a failure in the guard or in the work reaches the page as a value and
  // not as a rejected call. A cancelled dialog doesn't come through here: the work returns that
  // answer itself.
  const exporting =
    (
      failure: string,
      work: (
        context: Context,
        call: Call,
        guard: ExportGuard,
        payload: Payload,
      ) => ReturnType<typeof exportCsv>,
    ) =>
    (payload: Payload, call: Call) =>
      guardExport(context, call, (guard) => work(context, call, guard, payload)).catch((error: unknown) => {
        logFor('ipc').error(failure, { error: messageOf(error) });
        return { ok: false, error: messageOf(error) } as const;
      });

  attach(reportChannels, {
    'reports:evidenceBreakdown': ({ caseIds }) => {
      // A large library is counted by `evidenceReader`, which is given the database file instead
      // of the open `db`.
      const db = caseDb.ensureDb();
      return db.hasLargeLibrary()
        ? evidenceReader.run('countKinds', { ...caseDatabaseFile(db), caseIds })
        : db.getEvidenceTypeBreakdown(caseIds);
    },
    'reports:lossImpactSummary': ({ caseIds }) => caseDb.ensureDb().getLossImpactSummary(caseIds),
    'reports:exportCsv': exporting('Reports CSV export failed.', exportCsv),
    'reports:exportPdf': exporting('Reports PDF export failed.', exportPdf),
  });
}

function validateReportCsvRows(rows: unknown): asserts rows is readonly (readonly unknown[])[] {
  if (!Array.isArray(rows) || !rows.length) throw new Error('Report CSV is empty.');
  if (rows.length > MAX_REPORT_CSV_ROWS) throw new Error('Report CSV contains too many rows.');
  for (const row of rows) {
    // Only the upper limit counts: rows may differ in length, and an empty row passes.
    if (!Array.isArray(row) || row.length > MAX_REPORT_CSV_COLUMNS) {
      throw new Error('Report CSV contains an invalid row.');
    }
    // Measured on the text of the value, with null and undefined as empty. The length is in UTF-16
    // units, not bytes.
    if (row.some((value) => String(value ?? '').length > MAX_REPORT_CSV_FIELD_LENGTH)) {
      throw new Error('Report CSV contains an oversized field.');
    }
  }
}

/** The name alone: a page can't choose the folder. */
function suggestedName(given: unknown, standard: string): string {
  // The `win32` variant splits at both kinds of slash on any platform: `C:\x\a.csv` and `/x/a.csv`
  // both give `a.csv`. If nothing is left, the standard name is used.
  const name = win32.basename(readText(given)) || standard;
  const ending = win32.extname(standard);
  // "Q1.CSV" stays as it is, while "Q1.txt" becomes "Q1.txt.csv".
  return name.toLowerCase().endsWith(ending) ? name : name + ending;
}

async function exportCsv(context: Context, call: Call, guard: ExportGuard, { rows, defaultName }: Payload) {
  validateReportCsvRows(rows);
  // Encoded ahead of the dialog, so that nobody picks a destination for a report that is then
  // refused as too large.
  const buffer = Buffer.from(encodeCsvRows(rows));
  if (buffer.length > MAX_REPORT_CSV_BYTES) {
    return { ok: false, error: 'Report CSV exceeds the 10 MB export limit.' } as const;
  }
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Reports as CSV',
    buttonLabel: 'Export CSV',
    defaultPath: suggestedName(defaultName, 'QEL_Reports.csv'),
    filters: [{ name: 'CSV Files', extensions: ['csv'] }],
  });
  if (!destination) return { ok: false, reason: 'cancelled' } as const;
  // A function, because the hash that it records is handed in later and isn't known here.
  const audit = auditExport(guard.db, ({ sha256 }) => ({
    message: 'Reports CSV exported',
    meta: { filePath: destination.filePath, sha256 },
  }));
  return publishGeneratedExport({ ...destination, guard, buffer, kind: 'reports_csv', audit });
}

async function exportPdf(context: Context, call: Call, guard: ExportGuard, payload: Payload) {
  const { db } = guard;
  // The assets are rewritten first, so that the type and the validation are based on the same text
  // that is printed below.
  const html = rewriteTrustedReportPdfAssets(readText(payload.html));
  const reportType = normalizeReportPdfType(payload, html);
  validateReportPdfHtml(html);
  // Only a link analysis is tied to a case, the one that is active for the caller. The other types
  // are audited with a null case.
  const caseId = reportType === 'link-analysis' ? db.getActiveCaseId(call.actor) : null;
  const isOverview = reportType === 'global-charts';
  // The overview prints the marking in its footer, the other types only where their HTML has the
  // slot. Without either, no marking is looked up.
  const label = isOverview || html.includes(REPORT_CLASSIFICATION_SLOT) ? markingOf(db, payload) : '';

  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Reports as PDF',
    buttonLabel: 'Export PDF',
    defaultPath: suggestedName(payload.defaultName, 'QEL_KPI_Reports.pdf'),
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, reason: 'cancelled' } as const;

  // Printed after the dialog, so a cancel costs no print.
  const buffer = await context.printer.printHtml(injectReportClassification(html, label), {
    landscape: true,
    margins: isOverview ? { ...MARGINS, bottom: BOTTOM_WITH_FOOTER } : MARGINS,
    ...(isOverview && {
      footerTemplate: buildStandardPdfFooterTemplate({ left: 'Reports & Analytics', right: label }),
    }),
  });
  const audit = auditExport(db, ({ sha256 }) => ({
    caseId,
    message: REPORT_EXPORT_AUDIT_MESSAGES[reportType] ?? 'Report PDF exported',
    meta: { filePath: destination.filePath, reportType, sha256 },
  }));
  return publishGeneratedExport({ ...destination, guard, buffer, kind: 'reports_pdf', caseId, audit });
}

function markingOf(db: ExportGuard['db'], { scopeCaseIds }: Payload): string {
  // Read once, so that each code the callback gets is displayed under the same settings.
  const settings = db.getSettings();
  return resolveCaseScopeClassification({
    db,
    caseIds: scopeCaseIds,
    getClassificationDisplay: (code) => getClassificationDisplay(code, { settings }),
  });
}
