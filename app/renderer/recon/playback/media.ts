import { KEPT_COPIES } from '../../../src/shared/recon/playback-copies.ts';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import type { PageContext } from '../../page/context.ts';
import { createEvent } from '../../page/event.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { fileNameOf } from '../clip-names.ts';
import { startOf } from '../clip-times.ts';
import { followReconSession } from '../records.ts';
import { onReconChanged, onReconSessionLeft, recon } from '../state.ts';

/** What the page knows of a clip's video. Some can only be played as a copy, which the host prepares. */
export type ClipMedia =
  | { readonly state: 'loading' }
  | { readonly state: 'queued' }
  /** `percent` is null until it is known. */
  | { readonly state: 'preparing'; readonly percent: number | null }
  | Playable
  | { readonly state: 'failed'; readonly reason: string };

interface Playable {
  readonly state: 'playable';
  readonly url: string;
  readonly isCopy: boolean;
}

/** What browsers play as it is, as long as picture and sound are encoded for them. */
const PLAYED_DIRECTLY = /\.(mp4|m4v|webm|og[gv])$/i;
const COPY_BROKEN = 'Playback error - prepared file could not be loaded';

let context: Pick<PageContext, 'api' | 'operations'>;

/** By the id of the clip. */
const media = new Map<number, ClipMedia>();
const changed = createEvent<[clipId: number]>();
/** The next one first. */
let queue: readonly number[] = [];
let isWorking = false;
/** The copy that the host is making, and its row in the operation centre. */
let current: { readonly clipId: number; readonly operation: string } | null = null;
/** The session whose copies have been asked for since it was loaded. */
let warmSession: number | undefined;
/** Clips whose video or copied stream the browser can't play: the host encodes them anew. */
const refused = new Set<number>();
/** When a clip could last not be played, though its file was there. In the time of the page. */
const failedAt = new Map<number, number>();
/** A second failure within this time isn't the network's, but the video's. */
const SAME_FAULT_MS = 60_000;
/** After this time, a network share is often there again. */
const SHORT_ABSENCE_MS = 3000;

/** Runs when more is known of a clip's video. */
export const onMediaChanged = changed.on;

export const qelReconMedia = Object.freeze({
  init(given: typeof context): void {
    context = given;
    context.api.onPreparePlaybackProgress(({ clipId, percent, strategy }) => {
      if (current?.clipId === clipId) showProgress(current.operation, clipId, percent, strategy);
    });
    onReconChanged(() => {
      forgetRemoved();
      if (warmSession === recon.session?.id) return;
      warmSession = recon.session?.id;
      void loadCopiesAhead(listSoonNeeded(recon.clips));
    });
    onReconSessionLeft(() => {
      if (current) context.operations.fail(current.operation, 'Recon playback preparation stopped');
      current = null;
      warmSession = undefined;
      queue = [];
      media.clear();
      refused.clear();
      failedAt.clear();
    });
  },
});

export const mediaOf = ({
  id,
  playbackUnavailable,
  playbackUnavailableReason,
}: ReconClip): ClipMedia | undefined =>
  playbackUnavailable
    ? {
        state: 'failed',
        reason: playbackUnavailableReason ?? 'Remove this clip and add a supported video file.',
      }
    : media.get(id);

export const isBeingPrepared = (clip: ReconClip): boolean =>
  ['queued', 'preparing'].includes(mediaOf(clip)?.state ?? '');

const needsCopy = ({ filePath }: ReconClip): boolean => !PLAYED_DIRECTLY.test(filePath);

/** Whether asking again could help. */
export function canRetry(clip: ReconClip): boolean {
  if (clip.playbackUnavailable) return false;
  const state = media.get(clip.id)?.state;
  return state === 'failed' || state === 'queued' || (!state && needsCopy(clip));
}

/** Gets a clip ready that is about to be shown. What has failed stays so until the user asks again. */
export async function loadMedia(clip: ReconClip): Promise<void> {
  if (!mediaOf(clip)) await requestMedia(clip);
}

/** `failed` is what the browser could not play. */
async function requestMedia(clip: ReconClip, failed?: Playable): Promise<void> {
  const { id } = clip;
  const isSame = followReconSession();
  const isWanted = () => isSame() && media.get(id)?.state === 'loading';
  const ask = () =>
    needsCopy(clip) || failed?.isCopy
      ? context.api.reconResolvePlaybackProxy(id)
      : context.api.reconClipPlaybackUrl(id);
  let wasAway = false;
  async function askLater() {
    wasAway = true;
    await new Promise((resolve) => setTimeout(resolve, SHORT_ABSENCE_MS));
    return ask();
  }
  setMedia(id, { state: 'loading' });
  try {
    const answer = await (failed ? ask().catch(askLater) : ask());
    if (!isWanted()) return;
    const isCopy = 'status' in answer;
    const url = 'needsPreparation' in answer && answer.needsPreparation ? null : answer.playbackUrl;
    if (!url) enqueue(id, !isCopy || failed !== undefined);
    else if (url === failed?.url && !wasAway && failsAgain(id)) encodeAnew(id);
    else setMedia(id, { state: 'playable', url, isCopy });
  } catch (error) {
    if (isWanted()) setMedia(id, { state: 'failed', reason: hostMessageOf(error) || 'Unknown error' });
  }
}

/** To be called when a video can't be played whose file is there. Returns whether that has just happened before. */
function failsAgain(clipId: number): boolean {
  const now = performance.now();
  const before = failedAt.get(clipId) ?? Number.NEGATIVE_INFINITY;
  failedAt.set(clipId, now);
  return now - before < SAME_FAULT_MS;
}

function encodeAnew(clipId: number): void {
  if (refused.has(clipId)) setMedia(clipId, { state: 'failed', reason: COPY_BROKEN });
  else {
    refused.add(clipId);
    enqueue(clipId, true);
  }
}

/** In the order in which playback comes to them. */
const listSoonNeeded = (clips: readonly ReconClip[]): readonly ReconClip[] => [
  ...clips
    .filter((clip) => startOf(clip) !== null)
    .sort((one, other) => Number(startOf(one)) - Number(startOf(other))),
  ...clips.filter((clip) => clip.isPinned && startOf(clip) === null),
];

/**
 * Gets the copies ready that playback will need: one after the other, since the host reads each video for it. More than
 * it keeps would push out the first ones.
 */
export async function loadCopiesAhead(clips: readonly ReconClip[]): Promise<void> {
  const isSame = followReconSession();
  for (const clip of clips.filter(needsCopy).slice(0, KEPT_COPIES)) {
    if (isSame()) await loadMedia(clip);
  }
}

/** Tries again at once, before all others. */
export function retryMedia(clip: ReconClip): void {
  if (needsCopy(clip) || refused.has(clip.id) || media.get(clip.id)?.state === 'queued') {
    enqueue(clip.id, true);
  } else {
    media.delete(clip.id);
    void loadMedia(clip);
  }
}

/**
 * The browser can't play what it was given. The file may have been away for a moment, or the copy may have made room for
 * others, so the host is asked for the same again. If that fails, too, the picture is encoded anew: a damaged video then
 * plays, but in fewer pixels.
 */
export function reportUnplayable(clip: ReconClip): void {
  const failed = media.get(clip.id);
  if (failed?.state === 'playable') void requestMedia(clip, failed);
}

function setMedia(clipId: number, known: ClipMedia): void {
  media.set(clipId, known);
  changed.emit(clipId);
}

function forgetRemoved(): void {
  const ids = new Set(recon.clips.map(({ id }) => id));
  queue = queue.filter((id) => ids.has(id));
  for (const id of media.keys()) if (!ids.has(id)) media.delete(id);
}

function enqueue(clipId: number, isFirst: boolean): void {
  const others = queue.filter((id) => id !== clipId);
  queue = isFirst ? [clipId, ...others] : [...others, clipId];
  setMedia(clipId, { state: 'queued' });
  void work();
}

async function work(): Promise<void> {
  if (isWorking) return;
  isWorking = true;
  for (let [clipId] = queue; clipId !== undefined; [clipId] = queue) {
    queue = queue.slice(1);
    await prepare(clipId);
  }
  isWorking = false;
}

async function prepare(clipId: number): Promise<void> {
  const clip = recon.clips.find(({ id }) => id === clipId);
  if (!clip) return;
  const { api, operations } = context;
  const name = fileNameOf(clip);
  const operation = operations.begin({
    kind: 'recon-playback-prep',
    title: 'Preparing Recon playback',
    currentStep: `Analyzing ${name}`,
    steps: [
      { label: `Analyzing ${name}`, state: 'active' },
      'Preparing playback proxy',
      'Refreshing playback view',
    ],
    quiet: true,
  });
  current = { clipId, operation };
  setMedia(clipId, { state: 'preparing', percent: null });
  const isSame = followReconSession();
  const answer = await api
    .reconPreparePlayback(clipId, refused.has(clipId))
    .catch((error) => ({ ok: false, reason: hostMessageOf(error) || 'Unknown error' }) as const);
  if (!isSame()) return;
  current = null;
  if (answer.ok) operations.complete(operation, 'Recon playback proxy ready');
  else operations.fail(operation, answer.reason);
  if (!media.has(clipId)) return; // The clip has been removed.
  if (answer.ok) setMedia(clipId, { state: 'playable', url: answer.playbackUrl, isCopy: true });
  else setMedia(clipId, { state: 'failed', reason: answer.reason });
}

const STRATEGIES = { remux: 'Remuxing playback proxy', transcode: 'Transcoding playback proxy' } as const;

function showProgress(
  operation: string,
  clipId: number,
  percent: number,
  strategy: keyof typeof STRATEGIES,
): void {
  const isMade = percent >= 100;
  context.operations.step(operation, {
    currentStep: STRATEGIES[strategy],
    percent: percent || null,
    steps: [
      { label: 'Analyzing source', state: 'done' },
      { label: STRATEGIES[strategy], state: isMade ? 'done' : 'active' },
      { label: 'Refreshing playback view', state: isMade ? 'active' : 'pending' },
    ],
  });
  setMedia(clipId, { state: 'preparing', percent: percent || null });
}
