/*
 * Draws the activity of a case as an SVG with one lane for each kind of record. Log rows, tasks
 * and findings become pairs of lane and time, and the earliest and latest of these times set the
 * scale. From there on a position is a share from 0 to 1 of that span, which `xAt` turns into a
 * coordinate. Ticks, lanes and the line for today use the same shares, so they stay aligned.
 */
import { type Content, type Html, html } from '../../shared/reports/html.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';

export type DatedRecords = readonly { readonly created_at?: string | null }[];

/**
 * The order of the keys is the order of the lanes from top to bottom, and each key is also the
 * label that is drawn.
 */
const LANES = {
  Evidence: '#5b8af0',
  Tasks: '#f59e0b',
  Findings: '#ef4444',
  Packages: '#22c55e',
  Comments: '#a78bfa',
  Notes: '#fbbf24',
  Status: '#22d3ee',
} as const;

type Lane = keyof typeof LANES;

const [WIDTH, HEIGHT] = [680, 192];
/**
 * The track runs from x = 62 to 670, which leaves 10 units free at the right edge.
 */
const [LEFT, TOP, TRACK_WIDTH] = [62, 18, 608];
/**
 * The seventh lane starts at 18 + 6 × 22 = 150 and ends at 168. Another lane would need a new
 * bottom and more height.
 */
const [LANE_HEIGHT, LANE_PITCH, LANES_BOTTOM] = [18, 22, 168];
/** Times within one of these parts of the track share a dot. */
const BUCKETS = 200;
const DAY_MS = 86_400_000;

const xAt = (share: number): string => (LEFT + share * TRACK_WIDTH).toFixed(1);

/** Seven lanes of dated dots. Empty when nothing has a readable time. */
export function buildTimelineSvg(
  logs: readonly AuditLogEntry[] = [],
  tasks: DatedRecords = [],
  findings: DatedRecords = [],
): Html {
  // A log row without a lane draws no dot, but its time still counts for the span.
  const dots = [
    ...logs.map((row) => ({ lane: laneOf(row), time: timeOf(row.ts, '00') })),
    ...tasks.map(({ created_at }) => ({ lane: 'Tasks', time: timeOf(created_at, '12') })),
    ...findings.map(({ created_at }) => ({ lane: 'Findings', time: timeOf(created_at, '12') })),
  ].filter(({ time }) => !Number.isNaN(time));
  if (!dots.length) return html``;
  // Reduced step by step, since spreading a very long log into Math.min could exceed the limit on
  // arguments.
  const start = dots.reduce((earliest, { time }) => Math.min(earliest, time), Number.POSITIVE_INFINITY);
  // At least 1, so that a single moment doesn't divide by zero. Its dots then sit at share 0.
  const range = dots.reduce((longest, { time }) => Math.max(longest, time - start), 1);
  const shareOf = (time: number) => (time - start) / range;
  const ticks = ticksOf(start, range);
  const lanes = Object.entries(LANES).map(([name, colour], index) => {
    const shares = dots.filter(({ lane }) => lane === name).map(({ time }) => shareOf(time));
    return drawLane(name, colour, TOP + LANE_PITCH * index, shares);
  });
  // The last label moves left a little, or the drawing's edge would cut it.
  const labels = ticks.map(
    ({ share, label }) =>
      html`<text x="${xAt(Math.min(share, 0.985))}" y="182" font-size="7" fill="#cbd5e1" text-anchor="middle">${label}</text>`,
  );
  return html`<svg width="${WIDTH}" viewBox="0 0 ${WIDTH} ${HEIGHT}" style="display:block;max-width:100%;margin-bottom:14px">
    <rect width="${WIDTH}" height="${HEIGHT}" rx="4" fill="#0f172a"/>
    ${ticks.map(({ share }) => html`<path d="M${xAt(share)} ${TOP}V${LANES_BOTTOM}" stroke="#334155" stroke-width="0.5"/>`)}
    ${drawToday(shareOf(Date.now()))}${lanes}${labels}
  </svg>`;
}

/** A date without a time counts as that local hour. NaN for an unreadable value. */
const timeOf = (value: string | null | undefined, hour: string): number =>
  Date.parse(value?.replace(/^\d{4}-\d\d-\d\d$/, `$&T${hour}:00`) ?? '');

/**
 * The first match wins, so the order of the tests matters: "Evidence status changed" goes to
 * Status although it also names evidence. Tasks and Findings never come from here, as their dots
 * are made from their own records.
 */
function laneOf(row: AuditLogEntry): Lane | null {
  const category = row.category?.toLowerCase() ?? '';
  const message = row.message?.toLowerCase() ?? '';
  if (category === 'manual' || category.includes('annotation')) return 'Notes';
  if (message.includes('status') || (category === 'case' && /closed|review|hold/.test(message)))
    return 'Status';
  if (category.includes('comment') || message.includes('comment')) return 'Comments';
  if (category.includes('export') || message.includes('package')) return 'Packages';
  return category.includes('file') || message.includes('evidence') ? 'Evidence' : null;
}

function ticksOf(start: number, range: number) {
  // Ticks include both ends of the span. Twelve days get seven ticks, two days apart, labelled
  // with month and day. Beyond 90 days there are five, with month and year, and below seven days
  // there are four.
  const isLong = range > 90 * DAY_MS;
  const count = isLong ? 5 : range < 7 * DAY_MS ? 4 : 7;
  return Array.from({ length: count }, (_, index) => {
    const share = index / (count - 1);
    const fields = { month: 'short', [isLong ? 'year' : 'day']: 'numeric' } as const;
    return { share, label: new Date(start + range * share).toLocaleDateString(undefined, fields) };
  });
}

function drawToday(share: number): Content {
  // The span ends at the latest record, so the line appears only if some record is dated now or
  // later.
  if (share < 0 || share > 1) return null;
  return html`<path d="M${xAt(share)} ${TOP}V${LANES_BOTTOM}" stroke="#60a5fa" stroke-width="1.2" stroke-dasharray="3 2"/>
    <text x="${xAt(share + 2 / TRACK_WIDTH)}" y="25" font-size="6" fill="#60a5fa">Today</text>`;
}

function drawLane(name: string, colour: string, top: number, shares: readonly number[]): Html {
  const counts = new Map<number, number>();
  for (const share of shares) {
    // Over a span of 30 days a bucket covers about 3.6 hours. The dot is drawn at the bucket's
    // place, not at the exact time of a record.
    const bucket = Math.round(share * BUCKETS);
    counts.set(bucket, (counts.get(bucket) ?? 0) + 1);
  }
  const dots = [...counts].map(([bucket, count]) => {
    const x = xAt(bucket / BUCKETS);
    // One record gives a radius of 3.8 and two give 4.6. From four on it stays at 6, which keeps
    // the dot inside its lane of 18.
    const radius = Math.min(6, 3 + 0.8 * count).toFixed(1);
    return html`<circle cx="${x}" cy="${(top + LANE_HEIGHT / 2).toFixed(1)}" r="${radius}" fill="${colour}" opacity="0.85"/>
      ${count > 1 && html`<text x="${x}" y="${top + 12}" font-size="5" fill="#fff" text-anchor="middle">${count}</text>`}`;
  });
  return html`<text x="${LEFT - 4}" y="${top + 12}" font-size="7" fill="#94a3b8" text-anchor="end">${name}</text>
    <rect x="${LEFT}" y="${top}" width="${TRACK_WIDTH}" height="${LANE_HEIGHT}" rx="3" fill="#ffffff08" stroke="#1e293b" stroke-width="0.5"/>
    ${dots}`;
}
