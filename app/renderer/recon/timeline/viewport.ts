import { el } from '../../page/elements.ts';
import { showToast } from '../../page/toasts.ts';
import { givenStartOf, lengthOf, startOf } from '../clip-times.ts';
import { firstTimedEventIndex } from '../event-search.ts';
import { moveTime, recon, timeOf } from '../state.ts';

interface Period {
  readonly start: number;
  readonly end: number;
}

const [MINUTE, HOUR, DAY] = [60_000, 3_600_000, 86_400_000];
const SHORTEST_SPAN = 5000;
const WIDEST_SPAN = 2 * DAY;
const ZOOM_STEP = 1.25;
/** A clip that is narrower in pixels is brought closer when playback is first opened. */
const VISIBLE_CLIP = 12;

const allClips = () => [...recon.clips, ...recon.mapClips];

function periodOf(times: Iterable<number>): Period | null {
  let start = Number.POSITIVE_INFINITY;
  let end = Number.NEGATIVE_INFINITY;
  for (const time of times) {
    if (time < start) start = time;
    if (time > end) end = time;
  }
  return start <= end ? { start, end } : null;
}

const timesOf = (clips: ReturnType<typeof allClips>): number[] =>
  clips.flatMap((clip) => {
    const start = startOf(clip);
    return start === null ? [] : [start, start + lengthOf(clip)];
  });

/** The period of these times and the clips. One whose time nobody has given counts only where there is nothing else. */
function periodWithClips(times: readonly number[] = []): Period | null {
  const clips = allClips();
  const given = clips.filter((clip) => givenStartOf(clip) !== null);
  return periodOf([...times, ...timesOf(given)]) ?? periodOf(timesOf(clips));
}

/** Shows a period with some room on both sides. `least`: the room around a single moment. */
function showPeriod({ start, end }: Period, share: number, least: number): void {
  const room = (end - start) * share || least;
  moveTime('show', { playheadMs: (start + end) / 2, spanMs: end - start + 2 * room });
}

/** What the timeline was last made to show, by the incident window or the events. */
let covered: Period | null = null;

/**
 * Shows the whole of a session that was opened, and again when its incident window has changed, or when its logs reach
 * from another time or to another one, unless the user looks at another time just now.
 */
export function updateViewport(mayMove: boolean): void {
  const before = covered;
  covered = incidentWindow() ?? periodOf(recon.events.time);
  if (!mayMove) return;
  if (covered?.start === before?.start && covered?.end === before?.end && recon.playheadMs) return;
  const clips = periodWithClips();
  if (covered) showPeriod(covered, incidentWindow() ? 0.04 : 0.05, MINUTE);
  else if (clips) showPeriod(clips, 0.05, HOUR);
  else moveTime('show', { playheadMs: Date.now() - HOUR / 2, spanMs: HOUR });
}

function incidentWindow(): Period | null {
  const start = timeOf(recon.session?.incidentStart);
  const end = timeOf(recon.session?.incidentEnd);
  return start !== null && end !== null && end > start ? { start, end } : null;
}

const SCOPES = {
  all: 'included logs or placed visual clips',
  logs: 'included logs',
  clips: 'placed visual clips',
};
type FitScope = keyof typeof SCOPES;

function includedTimeBounds(scope: FitScope): Period | null {
  const { times } = recon.shown;
  const timed = times.subarray(firstTimedEventIndex(times));
  const logs = scope === 'clips' ? [] : [...timed.subarray(0, 1), ...timed.subarray(-1)];
  return scope === 'logs' ? periodOf(logs) : periodWithClips(logs);
}

export function fitTimeline(scope = el<HTMLSelectElement>('recon-fit-scope').value as FitScope): void {
  const period = includedTimeBounds(scope);
  if (period) showPeriod(period, 0.05, MINUTE);
  else showToast(`No ${SCOPES[scope]} to fit.`);
}

/** Zooms around the playhead, by fractions of a step too. Steps in are positive. */
export function zoomTimeline(steps: number): void {
  const { start, end } = includedTimeBounds('all') ?? { start: 0, end: 0 };
  const widest = Math.max(WIDEST_SPAN, 1.1 * (end - start), recon.spanMs);
  const spanMs = Math.max(SHORTEST_SPAN, Math.min(widest, recon.spanMs * ZOOM_STEP ** -steps));
  moveTime('zoom', { spanMs });
}

/**
 * Brings a clip into view when playback is opened: the one at the playhead, else a pinned one, else the first. Returns
 * whether there is one.
 */
export function prepareInitialPlaybackView(): boolean {
  const placed = allClips()
    .map((clip) => ({ isPinned: clip.isPinned, start: startOf(clip) ?? 0, length: lengthOf(clip) }))
    .filter(({ start, length }) => start && length)
    .sort((one, other) => one.start - other.start);
  const { playheadMs, spanMs } = recon;
  const active = placed.find(({ start, length }) => start <= playheadMs && playheadMs <= start + length);
  const target = active ?? placed.find(({ isPinned }) => isPinned) ?? placed[0];
  if (!target) return false;
  const width = el('recon-clip-track').clientWidth || 600;
  if (active && spanMs <= WIDEST_SPAN && (active.length / spanMs) * width >= VISIBLE_CLIP) return true;
  const wanted = Math.min(WIDEST_SPAN, Math.max(5 * MINUTE, 10 * target.length));
  moveTime('show', { playheadMs: target.start, spanMs: wanted });
  return true;
}
