/*
 * Fills the cards of the reports page from one report: key figures, the status donut with its
 * legend, bars, a tag cloud, closure times and losses. `drawCards` finds each card by its element
 * id and replaces what was in it, so it can run again for a newer report. The helpers that build
 * the contents keep no state between calls. The bar cards all end in `bars`, which scales its rows
 * to the largest one in the same card. The chart over time has its own entry point, because its
 * caller has to supply a width.
 */
import { PRIORITIES } from '../../src/shared/cases/priorities.ts';
import type { LossImpactTotals } from '../../src/shared/reports/case-totals.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { formatCurrency } from '../../src/shared/reports/loss-impact-summary.ts';
import { countOf } from '../../src/shared/text.ts';
import { startOfLocalDate } from '../../src/shared/values/local-date.ts';
import { priorityChipClass, statusChipClass } from '../cases/case-state.ts';
import { el, icon, make } from '../page/elements.ts';
import { drawMonthChart, drawStatusDonut } from './charts.ts';
import {
  type Category,
  countCategories,
  countMonths,
  isClosed,
  measureClosures,
  type ReportCase,
  type ReportSnapshot,
} from './report-cases.ts';

/**
 * The loss totals can be lacking while the cases are there. The other cards are drawn all the
 * same, and those that show losses say that they could not be loaded.
 */
export interface Report extends ReportSnapshot {
  /** Null if the host couldn't add them up. */
  readonly loss: LossImpactTotals | null;
}

/** How many locations, types and investigators a chart shows. */
const REPORT_CATEGORY_LIMIT = 8;
const TAG_LIMIT = 12;

/** Draws the figures and all charts but that over time, which depends on the width of its card. */
export function drawCards(report: Report): void {
  const { cases } = report;
  el('rpt-kpis').replaceChildren(...figures(report));
  // The donut and the legend get the same list, so their order agrees, and both take their colours
  // from `statusChipClass`.
  const statuses = countCategories(cases.map(({ status }) => status));
  fill('rpt-status', drawStatusDonut(statuses), legend(statuses));
  // An empty location is counted as 'Unknown', together with cases that literally say so, and
  // doesn't become a row without a name.
  fill(
    'rpt-location-bars',
    ...categoryBars(cases, ({ location }) => location || 'Unknown', 'No location data.'),
  );
  fill('rpt-type-bars', ...categoryBars(cases, ({ type }) => type, 'No cases in selected period.'));
  fill('rpt-priority-bars', priorityBars(cases));
  fill('rpt-tag-cloud', ...tagCloud(cases));
  fill(
    'rpt-investigators',
    ...categoryBars(cases, ({ investigator }) => investigator, 'No cases in selected period.', [
      'investigator',
      'investigators',
    ]),
  );
  fill('rpt-gauge', ...closureTexts(cases));
  fill('rpt-loss', ...lossBars(report.loss));
}

const fill = (id: string, ...content: readonly Node[]): void => el(id).replaceChildren(...content);

/** The chart of the report over time, for a place of this width. */
export const drawTimeChart = (report: Report, width: number): SVGElement =>
  drawMonthChart(countMonths(report.cases, report), width);

/** "Jun 2026 to Dec 2026". */
export function periodText({ from, to }: ReportSnapshot): string {
  // An empty day gives '-'. `startOfLocalDate` is used because `new Date('2026-06-01')` means
  // midnight in UTC, which is still in May for a user west of Greenwich.
  const monthOf = (day: string) =>
    day ? startOfLocalDate(day).toLocaleDateString(undefined, { month: 'short', year: 'numeric' }) : '-';
  return `${monthOf(from)} to ${monthOf(to)}`;
}

const empty = (text: string): HTMLElement => make('p', { class: 'muted' }, text);
/**
 * The visible text has its hidden control characters shown, while the tooltip keeps the name as it
 * was given. `bdi` isolates the direction of the name, so that one in a right-to-left script
 * doesn't reorder the count beside it.
 */
const named = (name: string, className: string): HTMLElement =>
  make('bdi', { class: className, title: name }, showHiddenControls(name));

/**
 * Open cases are those left after the closed ones, so the two figures add up to the cases opened:
 * 10 cases with 4 closed leave 6 open. The critical figure includes closed cases, and takes the
 * danger tone only when it isn't zero.
 */
function figures({ cases, loss }: Report): readonly HTMLElement[] {
  const closed = cases.filter(isClosed).length;
  const critical = cases.filter(({ priority }) => priority === 'crit').length;
  return [
    figure('Cases Opened', String(cases.length), 'Cases opened in selected period'),
    figure('Open Cases', String(cases.length - closed)),
    figure('Closed', String(closed)),
    figure('Critical', String(critical), '', critical ? 'tone-danger tone-text' : ''),
    figure(
      'Current Recovered Value',
      loss ? formatCurrency(loss.totalRecovered) : 'Not available',
      loss ? casesWithLoss(loss) : 'Could not be loaded',
    ),
  ];
}

/**
 * The detail element is made even when it is empty, so every figure card has the same three
 * children.
 */
const figure = (label: string, value: string, detail = '', tone = ''): HTMLElement =>
  make(
    'div',
    { class: 'figure-card' },
    make('div', { class: 'figure-label' }, label),
    make('div', { class: `figure-value ${tone}`.trim() }, value),
    make('div', { class: 'figure-detail' }, detail),
  );

const casesWithLoss = ({ caseCount }: LossImpactTotals): string =>
  `${countOf(caseCount, 'case')} with recorded loss data`;

const legend = (statuses: readonly Category[]): HTMLElement =>
  make(
    'ul',
    { class: 'rpt-legend' },
    ...statuses.map(({ name, count }) =>
      make(
        'li',
        { class: statusChipClass(name) },
        make('span', { class: 'dot' }),
        named(name, 'rpt-name'),
        make('b', {}, String(count)),
      ),
    ),
  );

/**
 * `count` sets the length of the bar even where `display` replaces it as the text, so both have to
 * come from the same value.
 */
interface Bar extends Category {
  /** Names the tone. */
  readonly look?: string;
  /** Instead of the count. */
  readonly display?: string;
}

function bars(shown: readonly Bar[]): HTMLElement {
  // Starts at 1, so that a card whose counts are all zero draws empty bars instead of dividing
  // zero by zero.
  const largest = shown.reduce((most, { count }) => Math.max(most, count), 1);
  return make('ul', { class: 'rpt-bars' }, ...shown.map((bar) => barRow(bar, largest)));
}

function barRow({ name, count, look, display }: Bar, largest: number): HTMLElement {
  const filled = make('span', { class: 'rpt-bar-fill' });
  // With a largest count of 8, a count of 3 fills 37.5% of the track, and the largest itself fills
  // 100.0%.
  filled.style.width = `${((count / largest) * 100).toFixed(1)}%`;
  return make(
    'li',
    { class: `rpt-bar-row ${look ?? ''}`.trim() },
    named(name, 'rpt-name'),
    make('b', {}, display ?? String(count)),
    make('span', { class: 'rpt-bar-track' }, filled),
  );
}

type Nouns = readonly [one: string, several: string];

/** Says how many categories a chart leaves out. */
function additionalCategories(
  total: number,
  shown: number,
  [one, several]: Nouns = ['category', 'categories'],
): readonly HTMLElement[] {
  // Eleven categories of which 8 are shown give "3 additional categories not shown"; with nine,
  // the singular noun is taken. When nothing is left out the result is an empty array, which
  // callers can spread without a check.
  const left = total - shown;
  const noun = left === 1 ? one : several;
  return left > 0 ? [make('p', { class: 'muted' }, `${left} additional ${noun} not shown`)] : [];
}

/**
 * Counts the cases by the name that `categoryOf` returns and draws the first rows of the result.
 * `none` is the text for an empty chart, and `nouns` replaces the general words in the line about
 * what was left out.
 */
function categoryBars(
  cases: readonly ReportCase[],
  categoryOf: (one: ReportCase) => string,
  none: string,
  nouns?: Nouns,
): readonly HTMLElement[] {
  const categories = countCategories(cases.map(categoryOf));
  if (!categories.length) return [empty(none)];
  // Takes the categories in the order `countCategories` returns them, so that order decides which
  // ones are left out.
  const shown = categories.slice(0, REPORT_CATEGORY_LIMIT);
  return [bars(shown), ...additionalCategories(categories.length, shown.length, nouns)];
}

/**
 * Goes through the fixed list of priorities rather than those found in the cases. The rows
 * therefore keep their order, and a priority without cases still has a row with 0. Cases hold the
 * code in lower case, hence the conversion before comparing.
 */
const priorityBars = (cases: readonly ReportCase[]): HTMLElement =>
  bars(
    PRIORITIES.map(({ code, label }) => ({
      name: label,
      count: cases.filter(({ priority }) => priority === code.toLowerCase()).length,
      look: priorityChipClass(code),
    })),
  );

/**
 * A case counts once for each entry in its tags, so the counts of all chips together can exceed
 * the number of cases.
 */
function tagCloud(cases: readonly ReportCase[]): readonly HTMLElement[] {
  const tags = countCategories(cases.flatMap((one) => one.tags));
  if (!tags.length) return [empty('No tags recorded.')];
  const shown = tags.slice(0, TAG_LIMIT);
  // Relies on `countCategories` putting the largest count first. In another order, chips could
  // grow beyond the 15px that the formula below is meant to end at.
  const largest = shown[0]?.count ?? 1;
  const chips = shown.map(({ name, count }) => {
    const chip = make(
      'li',
      { class: 'tag-chip', title: countOf(count, 'case') },
      named(name, 'rpt-name'),
      make('b', {}, String(count)),
    );
    // The size runs from just above 11px to 15px. With a largest count of 8, a tag on 2 cases gets
    // 11 + 8 / 8 = 12.0px.
    chip.style.fontSize = `${(11 + (4 * count) / largest).toFixed(1)}px`;
    return chip;
  });
  return [make('ul', { class: 'rpt-tags' }, ...chips), ...additionalCategories(tags.length, shown.length)];
}

function closureTexts(cases: readonly ReportCase[]): readonly HTMLElement[] {
  const { averageDays, observations, closedCases } = measureClosures(cases);
  // Without an average there are two different reasons to tell: nothing has been closed, or cases
  // were closed but none has dates that can be measured.
  const withoutDays = closedCases ? 'No valid closure dates' : 'No closed cases';
  return [
    make('p', { class: 'figure-value' }, averageDays === null ? 'Not available' : String(averageDays)),
    make('p', {}, averageDays === null ? withoutDays : 'CALENDAR DAYS TO CLOSE'),
    make(
      'p',
      { class: 'muted' },
      observations ? countOf(observations, 'valid closure observation') : 'No closure observations',
    ),
  ];
}

/**
 * Has three outcomes: a banner with a retry button when the totals are null, a hint when there is
 * no gross loss, and otherwise the bars. The button only carries its action name; the handler
 * isn't attached here.
 */
function lossBars(loss: LossImpactTotals | null): readonly HTMLElement[] {
  if (!loss) {
    return [
      make(
        'div',
        { class: 'banner tone-danger', role: 'alert' },
        icon('circle-exclamation'),
        make('span', {}, 'The loss figures could not be loaded.'),
        make('button', { type: 'button', class: 'btn btn-sm', 'data-qel-action': 'reports-retry' }, 'Retry'),
      ),
    ];
  }
  // Written as a negated comparison so that NaN ends here too, along with zero; `totalGross <= 0`
  // would let NaN through to the bars.
  if (!(loss.totalGross > 0)) {
    return [empty('No loss data recorded'), empty('Add amounts in Case Workspace → Loss & Impact')];
  }
  // The raw amount goes in as `count` to set the length, and the formatted currency is what is
  // read. The three bars share one scale: with a gross loss of 1000, a recovered 250 fills 25.0%.
  const amount = (name: string, count: number, look: string) => ({
    name,
    count,
    look,
    display: formatCurrency(count),
  });
  return [
    bars([
      amount('GROSS LOSS', loss.totalGross, 'tone-danger'),
      amount('NET LOSS', loss.totalNet, 'tone-warning'),
      amount('RECOVERED', loss.totalRecovered, 'tone-success'),
    ]),
    make('p', { class: 'muted' }, casesWithLoss(loss)),
  ];
}
