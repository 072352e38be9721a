/*
 * Builds the month chart and the status donut as SVG elements and returns them without putting
 * them on the page. Both start from plain counts, turn these into coordinates or degrees, and pass
 * the finished shapes to `chart`, which adds the frame and a text label for screen readers.
 * Vertical positions in the month chart come from one `Axis`, so that grid lines, points and the
 * filled area agree. Nothing is kept between calls: another width needs a new drawing.
 */
import { statusChipClass } from '../cases/case-state.ts';
import { type Category, type MonthCount, reportCountTicks } from './report-cases.ts';

/**
 * Charts as vector graphics. Each element carries its looks as attributes, in the colours of the page's tokens, so that a
 * chart also prints where the page's style sheet doesn't reach.
 */

type Attributes = Readonly<Record<string, string | number>>;

/**
 * SVG elements need their namespace, since `createElement` would make unknown HTML elements that
 * draw nothing. `setAttribute` keeps the case of names such as `viewBox` here, and string children
 * become text nodes, not markup.
 */
function draw(tag: string, attributes: Attributes, ...children: readonly (Node | string)[]): SVGElement {
  const drawn = document.createElementNS('http://www.w3.org/2000/svg', tag);
  for (const [name, value] of Object.entries(attributes)) drawn.setAttribute(name, String(value));
  drawn.append(...children);
  return drawn;
}

/**
 * The view box has the same size as the element, so one unit in the drawing is one CSS pixel
 * unless a style resizes it.
 */
const chart = (width: number, height: number, label: string, ...children: readonly Node[]): SVGElement =>
  draw(
    'svg',
    {
      viewBox: `0 0 ${width} ${height}`,
      width,
      height,
      role: 'img',
      'aria-label': label,
      class: 'rpt-chart',
    },
    ...children,
  );

/**
 * `attributes` is spread last, so a caller can override the default colour and size.
 */
const text = (x: number, y: number, content: string, attributes: Attributes = {}): SVGElement =>
  draw('text', { x, y, fill: 'var(--text-3)', 'font-size': 11.5, ...attributes }, content);

/**
 * `baseline` is the y of a zero count, and `height` is how far above it `maximum` lies. As y grows
 * downwards in SVG, heights are subtracted from the baseline.
 */
interface Axis {
  readonly maximum: number;
  readonly left: number;
  readonly right: number;
  readonly baseline: number;
  readonly height: number;
}

/**
 * `maximum` must not be zero, which `maximumOf` ensures by starting at 1. A count of 5 with a
 * maximum of 10 and a height of 108 gives 54.
 */
const heightOf = (count: number, { maximum, height }: Axis): number => (count / maximum) * height;

/** Closer than this, the values of two lines would overlap. */
const ROOM_FOR_VALUE = 13;

/** A line across the plot for each tick, and its value where `valueAt` puts it. */
const gridLines = (axis: Axis, valueAt: (y: number, value: string) => SVGElement): readonly SVGElement[] =>
  reportCountTicks(axis.maximum).flatMap((tick) => {
    // The distance of this line from the top of the plot. With a maximum of 10 and a height of
    // 108, a tick at 9 is 10.8 away and is dropped, while one at 8 is 21.6 away and stays. The
    // tick at the maximum itself has distance 0 and is kept.
    const toTop = axis.height - heightOf(tick, axis);
    if (toTop > 0 && toTop < ROOM_FOR_VALUE) return [];
    const y = axis.baseline - heightOf(tick, axis);
    const { left: x1, right: x2 } = axis;
    return [draw('line', { x1, x2, y1: y, y2: y, stroke: 'var(--line)' }), valueAt(y, String(tick))];
  });

const maximumOf = (counts: readonly { readonly count: number }[]): number =>
  counts.reduce((maximum, { count }) => Math.max(maximum, count), 1);

const MONTH_CHART_HEIGHT = 160;
const MAX_MONTH_LABELS = 8;
/** Closer than this, the counts above two points would overlap. */
const ROOM_FOR_COUNT = 26;

export const monthLabel = (month: Date): string =>
  `${month.toLocaleDateString(undefined, { month: 'short' })} ’${String(month.getFullYear()).slice(-2)}`;

/** Cases by month. The width is that of the place it is shown in, so that its texts keep their size. */
export function drawMonthChart(months: readonly MonthCount[], width: number): SVGElement {
  // The plot's top is at 132 - 108 = 24, which leaves room for the count above the highest point.
  // The month names stand below the baseline, at 148 of the 160.
  const axis = { maximum: maximumOf(months), left: 46, right: width - 14, baseline: 132, height: 108 };
  // The divisor is at least 1, so a single month doesn't divide by zero. At a width of 600 the
  // plot is 540 wide, and 13 months lie 45 apart.
  const step = (axis.right - axis.left) / Math.max(1, months.length - 1);
  const points = months.map(({ start, count }, index) => ({
    x: months.length === 1 ? (axis.left + axis.right) / 2 : axis.left + index * step,
    y: axis.baseline - heightOf(count, axis),
    count,
    label: monthLabel(start),
  }));
  const line = points.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' ');
  // Every how many months a name is shown: 12 months give 2, so the names stand at indexes 0, 2, 4
  // up to 10. Without months this is 0, but then there is no point to use it on.
  const labelled = Math.ceil(months.length / MAX_MONTH_LABELS);
  // The first name starts at its point and the last one ends there, so that neither runs over the
  // edge of the chart. A single month is centred.
  const anchorOf = (index: number) => {
    if (months.length === 1 || (index > 0 && index < months.length - 1)) return 'middle';
    return index ? 'end' : 'start';
  };
  // The label for screen readers lists only months that have cases. A single month gets no line or
  // area, just its circle and count. Where points are too close for counts, the circles are left
  // out as well.
  return chart(
    width,
    MONTH_CHART_HEIGHT,
    points.flatMap(({ label, count }) => (count ? `${label}: ${count}` : [])).join(', ') || 'No cases',
    ...(points.length
      ? gridLines(axis, (y, value) => text(axis.left - 14, y + 4, value, { 'text-anchor': 'end' }))
      : []),
    ...(points.length > 1
      ? [
          draw('polygon', {
            points: `${axis.left},${axis.baseline} ${line} ${axis.right},${axis.baseline}`,
            fill: 'var(--tone-mark)',
            'fill-opacity': 0.14,
          }),
          draw('polyline', {
            points: line,
            fill: 'none',
            stroke: 'var(--tone-mark)',
            'stroke-width': 2,
            'stroke-linejoin': 'round',
            'stroke-linecap': 'round',
          }),
        ]
      : []),
    ...points.flatMap(({ x, y, count, label }, index) => [
      ...(count && step >= ROOM_FOR_COUNT
        ? [
            draw('circle', { cx: x, cy: y, r: 3.5, fill: 'var(--tone-mark)' }),
            text(x, y - 9, String(count), {
              fill: 'var(--text-1)',
              'font-weight': 600,
              'text-anchor': 'middle',
            }),
          ]
        : []),
      ...(index % labelled ? [] : [text(x, 148, label, { 'text-anchor': anchorOf(index) })]),
    ]),
  );
}

/**
 * The stroke is centred on the radius, so the ring reaches from 43 to 59 and stays inside the 120
 * by 120 drawing.
 */
const RING = { cx: 60, cy: 60, r: 51, fill: 'none', 'stroke-width': 16 };
/** Between two slices, in degrees: two statuses may have the same colour. */
const SLICE_GAP = 2;

/**
 * Each slice is a full circle of which one dash is visible. A `pathLength` of 360 lets dashes be
 * given in degrees, and the rotation moves the start from three o'clock to twelve. Counts of 3 and
 * 1 make 270 and 90 degrees: dashes of 268 and 88, the second beginning at 270.
 */
export function drawStatusDonut(statuses: readonly Category[]): SVGElement {
  // If the total is zero, the shares below can't be computed; the slices are then not used and a
  // plain ring is drawn.
  const total = statuses.reduce((sum, { count }) => sum + count, 0);
  const gap = statuses.length > 1 ? SLICE_GAP : 0;
  let start = 0;
  const slices = statuses.map(({ name, count }) => {
    const degrees = (count / total) * 360;
    const slice = draw('circle', {
      ...RING,
      class: statusChipClass(name),
      stroke: 'var(--tone-mark)',
      pathLength: 360,
      // Even a single case among thousands stays visible.
      'stroke-dasharray': `${Math.max(0.5, degrees - gap)} 360`,
      'stroke-dashoffset': -start,
      transform: 'rotate(-90 60 60)',
    });
    // Advances by the whole share, not by the dash, so the gaps don't add up and the slices still
    // close the circle. The slices have to be made in order because of this running sum.
    start += degrees;
    return slice;
  });
  const centred = { 'text-anchor': 'middle' };
  return chart(
    120,
    120,
    statuses.map(({ name, count }) => `${name}: ${count}`).join(', ') || 'No cases',
    ...(total ? slices : [draw('circle', { ...RING, stroke: 'var(--line)' })]),
    text(60, 65, String(total), { ...centred, 'font-size': 22, 'font-weight': 600, fill: 'var(--text-1)' }),
    text(60, 80, total === 1 ? 'CASE' : 'CASES', centred),
  );
}
