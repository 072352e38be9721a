import { recon } from '../state.ts';
import { clockAt } from './clock.ts';

/** The part of the clock that a video covers. */
interface ClipSpan {
  readonly start: number;
  readonly end: number;
}

/** A picture this close to the clock is left alone, in milliseconds. */
const CLOSE_MS = 15;
const FAR_MS = 150;
/** How much faster or slower a video may run to come back to the clock. The ear hardly notices the first. */
const GENTLE = 0.06;
const STRONG = 0.25;
/** What is late by this much would run twice as fast. */
const FULL_BEND_MS = 500;
/** Each change of the rate costs a moment. */
const SMALLEST_CHANGE = 0.004;
/** After a seek, a video gets this long to come into step by its rate alone. */
const REST_MS = 600;
/** A video that falls behind again so soon after a seek, and so often in a row, can't be decoded at this speed. */
const SOON_MS = 3000;
const MOST_MISSES = 3;
/** After this many stills, it is tried once more. */
const MOST_STILLS = 12;

/** How far a picture may be from the clock before it is sought, in seconds of the video. */
const seekLimit = (speed: number): number => Math.max(0.5, 0.4 * speed);

/**
 * Keeps the picture of a video on the clock, mostly by its rate: a seek takes longer than the picture may be late. A
 * seek therefore aims at where the clock will be, and the video waits there for it. A video that can't keep up shows
 * stills, which leaves the others their time.
 *
 * Call the returned function whenever the clock or the clip has moved, and when the clock has started or stopped.
 * `isJump`: to another time.
 */
export function keepInStep(video: HTMLVideoElement): (span: ClipSpan, isJump: boolean) => void {
  let span: ClipSpan | undefined;
  let isRunning = false;
  let mustSeek = false;
  /** The second that was last sought for a paused picture. */
  let still = Number.NaN;
  let seekingSince: number | null = null;
  let restsUntil = 0;
  /** All in milliseconds of the user's time. */
  let seekTook = 250;
  let startTook = 50;
  let lateAtStart = 0;
  let late = Number.NaN;
  let isSettled = false;
  let misses = 0;
  let missedAtSpeed = 0;

  const secondsAt = (clock: number): number => (clock - (span?.start ?? 0)) / 1000;

  function update(isJump = false): void {
    if (!span || video.readyState < video.HAVE_METADATA) return;
    const { playheadMs, isPlaying } = recon;
    const isInside = playheadMs >= span.start && playheadMs <= span.end;
    const seconds = secondsAt(Math.min(Math.max(playheadMs, span.start), span.end));
    isRunning = isPlaying && isInside && seconds < video.duration;
    if (isRunning) run(seconds, isJump);
    else hold(Math.min(seconds, video.duration));
  }

  function hold(seconds: number): void {
    if (!video.paused) video.pause();
    misses = 0;
    if (seekingSince !== null || still === seconds) return; // A seek under way is followed by the newest one.
    still = seconds;
    seek(seconds);
  }

  function run(seconds: number, isJump: boolean): void {
    const { speed } = recon;
    still = Number.NaN;
    mustSeek ||= isJump;
    if (seekingSince !== null) return;
    if (speed !== missedAtSpeed) misses = 0;
    missedAtSpeed = speed;
    const ahead = video.currentTime - seconds;
    if (mustSeek || (Math.abs(ahead) > seekLimit(speed) && frameTime() > restsUntil)) {
      misses =
        mustSeek || frameTime() > restsUntil + SOON_MS ? 0 : (misses + 1) % (MOST_MISSES + MOST_STILLS);
      mustSeek = false;
      video.pause();
      seek(Math.min(seconds + ((seekTook + startTook) * speed) / 1000, video.duration));
    } else if (video.paused && ahead * 1000 <= startTook * speed && misses < MOST_MISSES) {
      lateAtStart = (-ahead * 1000) / speed;
      void start();
    }
  }

  function seek(seconds: number): void {
    seekingSince = frameTime();
    video.currentTime = seconds;
  }

  async function start(): Promise<void> {
    video.playbackRate = recon.speed;
    late = Number.NaN;
    isSettled = false;
    await video.play().catch(() => {}); // The next frame tries again.
    if (!isRunning) video.pause(); // Or a late start would play on after the clock has stopped.
  }

  function bendRate(_now: number, picture: VideoFrameCallbackMetadata): void {
    video.requestVideoFrameCallback(bendRate);
    if (video.paused || !isRunning) return;
    const { speed } = recon;
    const now = ((secondsAt(clockAt(picture.expectedDisplayTime)) - picture.mediaTime) * 1000) / speed;
    if (Number.isNaN(late)) startTook = Math.min(Math.max(0, now - lateAtStart), REST_MS);
    late = Number.isNaN(late) ? now : late + (now - late) * 0.3; // Single pictures come up to a frame early or late.
    const distance = Math.abs(late);
    isSettled ||= distance < CLOSE_MS;
    const most = isSettled && distance < FAR_MS ? GENTLE : STRONG;
    const bend = distance < CLOSE_MS ? 0 : Math.max(-most, Math.min(most, late / FULL_BEND_MS));
    const rate = speed * (1 + bend);
    if (Math.abs(rate - video.playbackRate) >= SMALLEST_CHANGE * speed) video.playbackRate = rate;
  }

  video.addEventListener('loadedmetadata', () => update());
  video.addEventListener('seeked', ({ timeStamp }) => {
    if (seekingSince === null) return;
    seekTook = timeStamp - seekingSince;
    restsUntil = timeStamp + REST_MS;
    seekingSince = null;
    update();
  });
  video.requestVideoFrameCallback(bendRate);

  return (next, isJump) => {
    span = next;
    update(isJump);
  };
}

/** When the frame began that is being drawn. */
const frameTime = (): number => Number(document.timeline.currentTime);
