/*
 * Handles the PDF and CSV buttons of the reports page. A click runs through `runOnce` and
 * `tellFailure` to one of the two export functions, which refreshes the cases, builds the content
 * and hands it to the host for saving. `tellSaved` then reports the answer, and throws if it holds
 * an error, so failures from every step end in the same message. `init` has to run first, as it
 * sets the `context` that the others use.
 */
import { countOf } from '../../src/shared/text.ts';
import { formatLocalDateStamp } from '../../src/shared/values/local-date.ts';
import { isSavedOutput, savedOutputFeedback } from '../outputs/saved-output-feedback.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import { followUser } from '../page/session.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { captureMiniHeatMap } from './mini-heat-map.ts';
import {
  refreshReportCases,
  renderReports,
  shownReport,
  takeSnapshot,
  whenMapShown,
} from './render-reports.ts';
import { buildReportsCsvRows } from './report-cases.ts';
import { buildReportDocument } from './report-document.ts';

let context: Pick<PageContext, 'api' | 'showToast' | 'reveal'>;

/** The two exports of the Reports view. */
export const qelReportExportButtonsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'rpt-export-pdf': (button) => runOnce(button, () => tellFailure('PDF', exportPdf)),
      'rpt-export-csv': (button) => runOnce(button, () => tellFailure('CSV', exportCsv)),
    });
  },
});

/**
 * Taken from the CSV call but used for the PDF answer too, so the two answers have to stay
 * compatible in type.
 */
type Saved = Awaited<ReturnType<PageContext['api']['reportsExportCsv']>>;

async function tellFailure(format: 'PDF' | 'CSV', save: () => Promise<void>): Promise<void> {
  // Remembers the user before the export starts. If somebody else is signed in when it fails, the
  // error isn't shown to them.
  const isSameUser = followUser();
  try {
    await save();
  } catch (error) {
    if (!isSameUser()) return;
    context.showToast(formatActionError(`Exporting the reports ${format}`, error), 'error', 7000);
  }
}

/**
 * An answer that is neither a saved output nor an error shows nothing.
 */
function tellSaved(answer: Saved, format: 'PDF' | 'CSV', saved: string): void {
  if (isSavedOutput(answer)) {
    const { tone, message } = savedOutputFeedback(answer, {
      saved,
      unverified: `Reports ${format} saved, but it could not be verified.`,
      incomplete: `Reports ${format} saved; completion is incomplete.`,
    });
    const action = context.reveal.folderButtonFor(answer.savedTo);
    context.showToast(message, tone, tone === 'success' ? 7000 : 9000, action);
  } else if ('error' in answer) throw new Error(answer.error);
}

async function exportCsv(): Promise<void> {
  await refreshReportCases();
  // The rows and the count in the message come from this one snapshot, so they agree even if the
  // filters change while the file is being saved.
  const snapshot = takeSnapshot();
  const count = snapshot.cases.length;
  if (!count) return context.showToast('No cases to export for the current filters.', 'warning');
  const answer = await context.api.reportsExportCsv({
    rows: buildReportsCsvRows(snapshot),
    defaultName: `QEL_Reports_${formatLocalDateStamp()}.csv`,
  });
  tellSaved(answer, 'CSV', `CSV exported (${countOf(count, 'case')}).`);
}

/** Prints what the view shows, after drawing it from the newest cases. */
async function exportPdf(): Promise<void> {
  await refreshReportCases();
  await renderReports();
  // Taken before the waits below, so that it can be compared after them.
  const report = shownReport();
  await whenMapShown();
  const map = await captureMiniHeatMap();
  // Compares the object itself, not its contents. If another report was shown during the waits,
  // the captured map could belong to that one, and the PDF would mix two reports.
  if (!report || shownReport() !== report) {
    throw new Error('The report view changed while preparing the PDF. Export again.');
  }
  // The ids are those of the cases in the printed report. In the file name the stamp loses its
  // first two characters and gets underscores: 2026-06-05 would become 26_06_05.
  const answer = await context.api.reportsExportPdf({
    html: buildReportDocument(report, map),
    defaultName: `QEL_KPI_Reports_${formatLocalDateStamp().slice(2).replaceAll('-', '_')}.pdf`,
    scopeCaseIds: report.cases.map(({ id }) => id),
    reportType: 'global-charts',
  });
  tellSaved(answer, 'PDF', 'PDF exported.');
}
