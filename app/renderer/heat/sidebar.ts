/*
 * Carries the user's settings from the sidebar into `globalHeat.filters` and `display`, and writes
 * there what the filtered points add up to. A changed filter runs through `filterBy`, and its
 * event redraws all findings. Radius and intensity only have the heat redrawn, since totals and
 * top cases don't depend on them. Hotspots are counted along with the painting, so their figure is
 * also written by itself when a painting ends.
 */
import type { GlobalHeatMapItem } from '../../src/shared/cases/map-records.ts';
import {
  describeLeftOut,
  formatGlobalHeatWeight,
  getGlobalHeatWeight,
} from '../../src/shared/maps/heat-filter.ts';
import { countOf } from '../../src/shared/text.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onSessionEnd } from '../page/session.ts';
import { countedHotspots, describeBasemapFault, onPaintingEnded, redrawHeat } from './canvas.ts';
import { changeHeatFilters, countLeftOut, getGlobalHeatFilteredItems, globalHeat } from './heat-data.ts';
import { GLOBAL_HEAT_MARKER_LIMIT } from './points.ts';
import { display, drawHeat, onHeatChanged } from './state.ts';

const field = (id: string) => el<HTMLInputElement>(id);
const write = (id: string, text: string | number) => {
  el(id).textContent = String(text);
};

let context: Pick<PageContext, 'showToast'>;

/** The filters of the Global Heat Map, and what its points add up to. */
export const qelHeatSidebar = Object.freeze({
  init(given: typeof context): void {
    context = given;
    fillControls();
    onSessionEnd(fillControls);
    onHeatChanged(drawFindings);
    onPaintingEnded(drawHotspots);
    onMarkup('data-qel-change', {
      'ghm-dates': () => filterBy({ dateFrom: typedDate('ghm-date-from'), dateTo: typedDate('ghm-date-to') }),
      'ghm-time': commitGlobalHeatTimeControl,
      'ghm-time-enabled': ({ checked }: HTMLInputElement) => filterBy({ timeEnabled: checked }),
      'ghm-markers'() {
        display.showPins = field('ghm-show-pins').checked;
        display.showLabels = field('ghm-show-labels').checked;
        drawHeat();
      },
    });
    onMarkup('data-qel-input', {
      'ghm-strength'() {
        display.radius = field('ghm-radius').valueAsNumber;
        display.intensity = field('ghm-intensity').valueAsNumber;
        drawStrength();
        redrawHeat();
      },
    });
  },
});

/**
 * The filters must change before the event, because its listeners read them at once. The replaced
 * `filters` object is also what makes `getGlobalHeatFilteredItems` filter anew.
 */
export function filterBy(change: Parameters<typeof changeHeatFilters>[0]): void {
  changeHeatFilters(change);
  drawHeat();
}

/** Only the user changes these controls, until the next one signs in. */
function fillControls(): void {
  const { dateFrom, dateTo, timeFrom, timeTo, timeEnabled } = globalHeat.filters;
  const { radius, intensity, showPins, showLabels } = display;
  const fill = (id: string, value: string | number) => {
    field(id).value = String(value);
  };
  fill('ghm-date-from', dateFrom);
  fill('ghm-date-to', dateTo);
  fill('ghm-time-from', timeFrom);
  fill('ghm-time-to', timeTo);
  fill('ghm-radius', radius);
  fill('ghm-intensity', intensity);
  field('ghm-time-enabled').checked = timeEnabled;
  field('ghm-show-pins').checked = showPins;
  field('ghm-show-labels').checked = showLabels;
  drawStrength();
}

function drawStrength(): void {
  write('ghm-radius-value', `${display.radius}px`);
  write('ghm-intensity-value', `${display.intensity}%`);
}

/** While a year is being typed, the field has it as 0002, 0020 and 0202. */
function typedDate(id: string): string {
  const { value } = field(id);
  // Compares as text, which works because a date field gives its year first, in at least four
  // digits: '0202-05-01' sorts before '1000' and becomes '', while '2024-05-01' stays. An empty
  // field gives '' as well.
  return value < '1000' ? '' : value;
}

/**
 * Takes a time only if it can be read. Otherwise the field returns to the time in the filter, a
 * toast tells why, and nothing is filtered. A valid time is written back in its normalized form.
 */
function commitGlobalHeatTimeControl(input: HTMLInputElement): void {
  const name = input.id === 'ghm-time-from' ? 'timeFrom' : 'timeTo';
  const time = QelTimeFormat.normalizeTimeOfDay(input.value);
  input.ariaInvalid = String(time === null);
  input.value = time ?? globalHeat.filters[name];
  if (time === null) context.showToast('Enter a valid 24-hour time such as 18:30.', 'warning');
  else filterBy({ [name]: time });
}

/**
 * Running sums over a case's filtered points. If those of one case weigh 1 and 3, it ends with 2
 * points and weight 4.
 */
interface CaseShare {
  /** The case's first point, which has its facts. */
  readonly first: GlobalHeatMapItem;
  points: number;
  weight: number;
}

const TOP_CASES = 10;

/**
 * Adds up the filtered points by case in a single pass, then writes the totals, the summary and
 * the list of top cases. The same count goes to the status line and the empty notice, so that they
 * agree.
 */
function drawFindings(): void {
  const items = getGlobalHeatFilteredItems();
  const shares = new Map<number, CaseShare>();
  for (const item of items) {
    const share = shares.get(item.caseId) ?? { first: item, points: 0, weight: 0 };
    share.points += 1;
    share.weight += getGlobalHeatWeight(item);
    shares.set(item.caseId, share);
  }
  const cases = [...shares.values()];
  write('ghm-cases', cases.length);
  write('ghm-points', items.length);
  write('ghm-weight', formatGlobalHeatWeight(cases.reduce((total, { weight }) => total + weight, 0)));
  // Not left to the end of the painting: without points the figure must become 0 right away.
  drawHotspots();
  const summary = `${countOf(items.length, 'plotted point')} from ${countOf(cases.length, 'case')}.`;
  const leftOut = describeLeftOut(countLeftOut());
  write(
    'ghm-summary',
    [summary, leftOut, getGlobalHeatMarkerDisclosure(items.length)].filter(Boolean).join(' '),
  );

  // The heaviest case comes first. Of two cases with weight 6, one with 3 points goes before one
  // with 2; if these are equal too, the case whose point came first in the list stays ahead.
  const top = cases.sort((one, other) => other.weight - one.weight || other.points - one.points);
  el('ghm-top-cases').replaceChildren(
    ...(top.length
      ? top.slice(0, TOP_CASES).map(caseRow)
      : [make('li', { class: 'muted' }, 'No cases match the current filters.')]),
  );
  drawStatus(items.length);
  drawEmpty(items.length);
}

function drawHotspots(): void {
  const hotspots = countedHotspots();
  // Until there is a count, or if painting has failed, `countedHotspots` gives no object, and a
  // dash stands for the figure. The label names the zoom because the count holds for that zoom
  // only.
  const isCounted = typeof hotspots === 'object';
  const count = isCounted ? hotspots.count : '—';
  write('ghm-hotspots', getGlobalHeatFilteredItems().length ? count : 0);
  write('ghm-hotspots-label', isCounted ? `Hotspots at Zoom ${hotspots.zoom}` : 'Hotspots Detected');
}

/**
 * Empty texts get a substitute as well as missing ones, because `||` is used.
 */
function caseRow({ first, points, weight }: CaseShare): HTMLElement {
  const { caseNo, caseTitle, caseType, casePriority } = first;
  const facts = [
    caseType || 'No type',
    casePriority || 'No priority',
    countOf(points, 'point'),
    `weight ${formatGlobalHeatWeight(weight)}`,
  ];
  return make(
    'li',
    {},
    make('span', { class: 'list-row-title' }, `${caseNo || 'Case'} · ${caseTitle || 'Untitled'}`),
    make('span', { class: 'list-row-meta' }, facts.join(' · ')),
  );
}

/** Tells that pins and labels may be missing; '' if all of them can be shown. */
function getGlobalHeatMarkerDisclosure(points: number): string {
  // Exactly 2,000 points need no notice; from 2,001 on, it names both figures.
  if (points <= GLOBAL_HEAT_MARKER_LIMIT) return '';
  const [all, limit] = [points, GLOBAL_HEAT_MARKER_LIMIT].map((count) => count.toLocaleString());
  return `Heat and totals include all ${all} filtered points; pins and labels show up to ${limit} viewport-prioritized points.`;
}

const INCOMPLETE_BASEMAP =
  'Some map tiles could not be loaded. Heat points still render, but the basemap may be incomplete.';

function drawStatus(count: number): void {
  const { timeEnabled, dateFrom, dateTo } = globalHeat.filters;
  // One of the two dates is enough to speak of a range.
  const inRange = dateFrom || dateTo ? ' within the selected date range' : '';
  const points = countOf(count, 'point');
  const status = timeEnabled
    ? `Showing ${points} within the selected date range and time window from all cases.`
    : `Showing ${points} from all cases${inRange}. Drag to pan and scroll to zoom.`;
  // Trimmed because the basemap's part is '' when nothing is wrong.
  write('ghm-status-strip', `${status} ${describeBasemapFault(INCOMPLETE_BASEMAP)}`.trim());
}

/**
 * The order matters. Pins without a map have passed the filters, so advice to change these would
 * mislead. `presentTypes` ignores the filters, so if it has entries, there are pins and the
 * filters hide them; only then is that advice given.
 */
function emptyTexts(): readonly [title: string, text: string] {
  const leftOut = describeLeftOut(countLeftOut());
  if (leftOut) return ['No pins with a place', leftOut];
  if (globalHeat.presentTypes.size) {
    return ['No points match the current filters', 'Choose more pin types, or a longer time.'];
  }
  return [
    'No mapped case data yet',
    'Once cases have saved map items with coordinates, the global heat map will plot them here.',
  ];
}

function drawEmpty(points: number): void {
  // Stays hidden until a load has succeeded, so that nobody is told there is no data while it is
  // still on its way.
  el('ghm-empty').hidden = points > 0 || !globalHeat.isLoaded;
  const [title, text] = emptyTexts();
  write('ghm-empty-title', title);
  write('ghm-empty-text', text);
}
