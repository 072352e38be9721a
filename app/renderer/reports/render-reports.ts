import { formatLocalDateInput } from '../../src/shared/values/local-date.ts';
import type { PageContext } from '../page/context.ts';
import { debounce } from '../page/debounce.ts';
import { el } from '../page/elements.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { followSession, onSessionEnd } from '../page/session.ts';
import type { PageState } from '../page/state.ts';
import { getCurrentView } from '../page/switch-view.ts';
import { readCases } from '../page/workspace.ts';
import { asChoice, setSelectWithBlank } from '../settings/settings-options.ts';
import { drawCards, drawTimeChart, periodText, type Report } from './cards.ts';
import { closeMiniHeatMap, showMiniHeatMap } from './mini-heat-map.ts';
import {
  filterCases,
  getCasesForReports,
  periodOf,
  type ReportCase,
  type ReportFilter,
  type ReportPreset,
  type ReportSnapshot,
} from './report-cases.ts';

let context: Pick<PageContext, 'api' | 'state'>;
const newestReport = createNewestAnswer(followSession);
let newestCases: Promise<PageState['cases']>;
let shown: Report | undefined;
let mapShown: Promise<void> | undefined;
let rows: { readonly from: readonly unknown[]; readonly cases: readonly ReportCase[] } | undefined;
/** Of the place for the chart over time. */
let chartWidth = 0;

/** Loads and draws what the filters select. */
export const qelReportsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    new ResizeObserver(([entry]) => {
      const width = Math.floor(entry?.contentRect.width ?? 0);
      if (width === chartWidth) return;
      chartWidth = width;
      showTimeChart();
    }).observe(el('rpt-area-chart'));
    onSessionEnd(() => {
      forgetReport();
      rows = undefined;
      for (const field of dateFields()) field.value = '';
      setSelectWithBlank(investigatorField(), [], '', 'All');
      markPreset('6m');
      const places = document.querySelectorAll('#rpt-kpis, #rpt-charts .card:not(.rpt-map) > .card-body');
      for (const place of places) place.replaceChildren();
    });
  },
});

/** The report on screen; undefined once the view has been left. */
export const shownReport = (): Report | undefined => shown;

export function forgetReport(): void {
  newestReport.drop();
  shown = undefined;
  fadeOutdated();
  closeMiniHeatMap();
}

const dateFields = () =>
  [el<HTMLInputElement>('rpt-date-from'), el<HTMLInputElement>('rpt-date-to')] as const;
const investigatorField = () => el<HTMLSelectElement>('rpt-investigator-select');
const presetButtons = () => [...el('rpt-presets').children] as HTMLElement[];

/** Null for a period that the user has typed. */
export function markPreset(preset: ReportPreset | null): void {
  for (const button of presetButtons()) button.ariaPressed = String(button.dataset.reportPreset === preset);
}

export function choosePeriod(preset: ReportPreset): void {
  const [from, to] = dateFields();
  const period = periodOf(preset, allCases());
  [from.value, to.value] = [period.from, period.to];
  markPreset(preset);
}

/** Reads the case list again. If another reload begins meanwhile, its answer counts for both. */
export async function refreshReportCases(): Promise<void> {
  const isSameSession = followSession();
  let awaited: typeof newestCases;
  newestCases = readCases();
  do {
    awaited = newestCases;
    const cases = await awaited;
    if (isSameSession()) context.state.cases = cases;
  } while (awaited !== newestCases);
}

/** All current cases. They are prepared once for each list of the host: ten thousand take a while. */
function allCases(): readonly ReportCase[] {
  const { cases, settings } = context.state;
  if (rows?.from[0] !== cases || rows.from[1] !== settings) {
    rows = { from: [cases, settings], cases: getCasesForReports(cases, settings) };
  }
  return rows.cases;
}

/** What the filters select now. An empty date field gets its default first, and an investigator without cases is dropped. */
export function takeSnapshot(): ReportSnapshot {
  const cases = allCases();
  const [from, to] = dateFields();
  to.value ||= formatLocalDateInput();
  from.value ||= periodOf('6m', cases, new Date(`${to.value}T00:00`)).from;
  const names = [...new Set(cases.map(({ investigator }) => investigator))].sort();
  const field = investigatorField();
  setSelectWithBlank(field, names.map(asChoice), names.includes(field.value) ? field.value : '', 'All');

  const filter = readFilter();
  return {
    ...filter,
    cases: filterCases(cases, filter),
    takenAt: new Date(),
    preset: presetButtons().find((button) => button.ariaPressed === 'true')?.textContent ?? '',
  };
}

function readFilter(): ReportFilter {
  // A date outside of what the field accepts, such as the year 202, is no bound.
  const [from = '', to = ''] = dateFields().map(({ value, validity }) => (validity.valid ? value : ''));
  return { from, to, investigator: investigatorField().value };
}

/** Fades the figures as long as they belong to other filters than those above them. */
export function fadeOutdated(): void {
  const { from, to, investigator } = readFilter();
  const isCurrent = shown?.from === from && shown.to === to && shown.investigator === investigator;
  for (const id of ['rpt-kpis', 'rpt-charts']) el(id).ariaBusy = String(!isCurrent);
}

/** Draws the period that has just been typed: figures that fade and stay so would seem to load for ever. */
export const renderTypedPeriod = debounce(() => {
  const isComplete = dateFields().every(({ value, validity }) => value && validity.valid);
  if (!isComplete || el('rpt-kpis').ariaBusy !== 'true') return;
  markPreset(null);
  void renderReports();
}, 1000);

/** Draws everything from one snapshot, unless a newer one overtakes it or the view has been left. */
export async function renderReports(): Promise<void> {
  if (getCurrentView() !== 'reports') return;
  const snapshot = takeSnapshot();
  fadeOutdated();
  const caseIds = snapshot.cases.map(({ id }) => id);
  const loss = context.api.reportsLossImpactSummary(caseIds).catch((error: unknown) => {
    console.error('The loss figures could not be loaded.', error);
    return null;
  });
  await newestReport.draw(loss, (totals) => show({ ...snapshot, loss: totals }), reportError);
}

function show(report: Report): void {
  shown = report;
  fadeOutdated();
  drawCards(report);
  el('rpt-time-sub').textContent = periodText(report);
  showTimeChart();
  mapShown = showMiniHeatMap(new Set(report.cases.map(({ id }) => id)), () => shown === report);
}

/** Resolves when the heat map shows the report's cases, too. */
export const whenMapShown = (): Promise<void> | undefined => mapShown;

function showTimeChart(): void {
  if (shown && chartWidth) el('rpt-area-chart').replaceChildren(drawTimeChart(shown, chartWidth));
}
