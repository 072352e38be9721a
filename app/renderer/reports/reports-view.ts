/*
 * Connects the filters of the Reports view to its drawing functions and tells the page what to run
 * when the view is opened or left. Opening reads the case list again before drawing; leaving drops
 * the report and any answer still under way.
 */
import { ensureGlobalHeatData, qelHeatData } from '../heat/heat-data.ts';
import type { PageModule } from '../page/context.ts';
import { onMarkup } from '../page/markup.ts';
import type { ViewEntry } from '../page/view-work.ts';
import { qelReportExportButtonsUi } from './exports.ts';
import { qelMiniHeatMap } from './mini-heat-map.ts';
import {
  choosePeriod,
  fadeOutdated,
  forgetReport,
  markPreset,
  qelReportsUi,
  refreshReportCases,
  renderReports,
  renderTypedPeriod,
} from './render-reports.ts';
import type { ReportPreset } from './report-cases.ts';

/** The filters of the Reports view. */
const qelReportFilters = Object.freeze({
  init(): void {
    onMarkup('data-qel-input', {
      'reports-render': renderReports,
      'reports-typed'() {
        // Fading comes first: the delayed drawing does nothing unless the figures are marked as
        // busy.
        fadeOutdated();
        renderTypedPeriod();
      },
    });
    onMarkup('data-qel-change', {
      'reports-render'() {
        // The snapshot takes its preset label from the pressed button, so that is released before
        // drawing.
        markPreset(null);
        return renderReports();
      },
    });
    onMarkup('data-qel-action', {
      'reports-retry': renderReports,
      'reports-preset'({ dataset }) {
        // Fills the date fields that renderReports then reads.
        choosePeriod(dataset.reportPreset as ReportPreset);
        return renderReports();
      },
    });
  },
});

export const modules: readonly PageModule[] = [
  qelHeatData,
  qelMiniHeatMap,
  qelReportsUi,
  qelReportFilters,
  qelReportExportButtonsUi,
];

export const returnsOnFailure = true;

export async function enter({ isCurrent }: ViewEntry): Promise<void> {
  void ensureGlobalHeatData(true); // Colleagues may have added pins. The charts don't wait for them.
  await refreshReportCases();
  // The view may have been left while the cases were loading.
  if (isCurrent()) await renderReports();
}

export const leave = forgetReport;
