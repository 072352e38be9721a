import { toLocalParts } from '../../../src/shared/values/local-date.ts';
import type { ClipSpan } from '../clip-times.ts';
import { fmtTs } from '../time-text.ts';

/** "20:02:30", or with the date if that isn't the playhead's. */
function clockText(ms: number, playheadMs: number): string {
  const { date, time } = toLocalParts(ms);
  return date === toLocalParts(playheadMs).date ? time : fmtTs(ms);
}

/** Hours, minutes and seconds; a long recording has more than 24 hours. */
function elapsedText(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60]
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':');
}

/** The picture may be so far from the playhead before the pane says so: some cameras take one a second. */
const CLOSE_MS = 2000;

/**
 * What a pane says of its clip's time: how long it has run at the playhead, or a `notice` that the picture is one of
 * another time. A pinned clip stays before its start and after its end (`isOff`), and a recording of motion has pauses.
 * `pictureMs` is the time of the picture, NaN if that isn't known. Of a clip whose time nobody has given, it says only
 * how far into the recording its picture is.
 */
export function describePaneTime({ start, end, isAssumed }: ClipSpan, playheadMs: number, pictureMs: number) {
  if (isAssumed) {
    const isOff = playheadMs < start || playheadMs > end;
    const shownMs = Number.isNaN(pictureMs) ? playheadMs : pictureMs;
    return { notice: isOff ? 'Not placed' : `Not placed · ${elapsedText(shownMs - start)}`, isOff };
  }
  const nameTime = (ms: number) => clockText(ms, playheadMs);
  if (playheadMs > end) return { notice: `Ended ${nameTime(end)}`, isOff: true };
  if (playheadMs < start) return { notice: `Starts ${nameTime(start)}`, isOff: true };
  const isFar = Math.abs(pictureMs - playheadMs) > CLOSE_MS;
  return isFar
    ? { notice: `Picture of ${nameTime(pictureMs)}` }
    : { elapsed: elapsedText(playheadMs - start) };
}

export function showPaneTime(
  time: HTMLElement,
  span: ClipSpan,
  playheadMs: number,
  pictureMs = Number.NaN,
): void {
  const { elapsed, notice, isOff = false } = describePaneTime(span, playheadMs, pictureMs);
  const text = elapsed ?? notice;
  if (time.textContent === text) return;
  time.textContent = text;
  time.classList.toggle('is-notice', notice !== undefined);
  time.parentElement?.classList.toggle('is-off', isOff);
}
