/*
 * Shows the retained map of the clip at the playhead as one pane of the playback grid. The grid
 * asks `findMapPane` for a pane and calls its `open` and `close`; `open` returns the element at
 * once while `load` fetches the scene, and the plan image and basemap follow on their own. Nearly
 * all changes only set module state and call `redraw`; `draw` then works out marker positions and
 * view, moves the basemap and paints. Each opening has its own abort signal, which asynchronous
 * work checks after waiting, since the state is shared by all openings.
 */
import { markerViewOn, planAtZoom } from '../../../src/shared/maps/building-plan.ts';
import type { IncidentMapScene } from '../../../src/shared/maps/incident-map-scene.ts';
import { createMapFrame } from '../../../src/shared/maps/map-frame.ts';
import {
  buildMotionTracks,
  evaluateMotionTracks,
  getMotionDurationMs,
  type MotionTrack,
} from '../../../src/shared/maps/motion.ts';
import { type MapView, metersBetweenLatLng } from '../../../src/shared/maps/projection.ts';
import type { ReconMapClipScene } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconMapClip } from '../../../src/shared/recon/recon-records.ts';
import { type BasemapHandle, QelBasemapAdapter } from '../../maps/basemap.ts';
import { loadBasemapRuntime } from '../../maps/basemap-runtime.ts';
import { onIconLoaded } from '../../maps/drawing/icons.ts';
import { createScenePainter } from '../../maps/drawing/scene-painter.ts';
import { drawPlanImage } from '../../maps/plan/draw-plan.ts';
import { decodePlanImage } from '../../maps/plan/plan-image.ts';
import { type CanvasSurface, createCanvasSurface } from '../../page/canvas-surface.ts';
import type { PageContext } from '../../page/context.ts';
import { icon, make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { canStartWorkers } from '../../page/worker-address.ts';
import { startOf } from '../clip-times.ts';
import { type GridPane, provideMapPane } from '../playback/grid.ts';
import { showPaneTime } from '../playback/pane-time.ts';
import { onReconChanged, onReconSessionLeft, onTimeMoved, recon } from '../state.ts';
import { isInteriorScene, wholeSceneView, zoomLimits } from './camera.ts';
import { makePaneParts } from './pane-parts.ts';
import { findMapClip } from './playing-clip.ts';

interface ShownMap {
  readonly scene: IncidentMapScene;
  readonly tracks: readonly MotionTrack[];
  readonly motionMs: number;
}

/** How many maps are kept after their pane has closed, so that the playhead can go back and forth between two clips. */
const MOST_KEPT = 2;

let api: PageContext['api'];
/** By the id of the locked map, the one shown last at the end. The host has verified each. */
const kept = new Map<string, ReconMapClipScene>();

/**
 * Zero while the pane is closed, which stops `followPlayhead` from doing any work.
 */
let clipId = 0;
/** Null until the host has answered. */
let map: ShownMap | null = null;
/**
 * These bitmaps belong to this module, which must close them when they are replaced or the pane
 * closes.
 */
let planImage: readonly ImageBitmap[] = [];
let basemap: BasemapHandle | undefined;
/** Null shows the whole scene. */
let chosenView: MapView | null = null;
/**
 * While true, the first moving marker gives the centre and `chosenView` only the zoom.
 */
let isFollowing = false;
/** The view of the whole scene in the pane's present size. */
let wholeScene: MapView | null = null;
/** What was drawn last: a map that stands where it stood isn't moved again. */
let drawnView: MapView | null = null;
/**
 * Elapsed times are never negative, so -1 stands for "nothing drawn yet" and can't match one.
 */
let drawnMs = -1;
/** Ends when the pane closes. */
let showing = new AbortController();

/** The locked map among the pictures of playback. Its markers stand where they were at the playhead. */
export const qelReconMapPane = Object.freeze({
  init(context: Pick<PageContext, 'api'>): void {
    ({ api } = context);
    provideMapPane(findMapPane);
    onTimeMoved(followPlayhead);
    onReconChanged(drawBadges);
    onReconSessionLeft(() => kept.clear());
    onMarkup('data-qel-action', {
      'recon-map-zoom-out': () => zoomBy(-1),
      'recon-map-zoom-in': () => zoomBy(1),
      'recon-map-fit': () => moveCamera(null),
      'recon-map-saved-view': () => map && moveCamera(map.scene.lockedView),
      'recon-map-follow'() {
        // Following starts from the view last drawn and so keeps its zoom. Switching it off goes
        // back to the whole scene.
        isFollowing = !isFollowing;
        chosenView = isFollowing ? drawnView : null;
        redraw();
      },
    });
  },
});

function findMapPane(): GridPane | null {
  const clip = findMapClip(recon.mapClips, recon.playheadMs);
  // The key has the clip's id, so the grid keeps the element while the same clip is found and
  // reopens the pane when another takes over.
  return clip ? { key: `map:${clip.id}`, open: () => open(clip), close } : null;
}

/** Only one map is shown at a time, so its elements are made once. */
let parts: ReturnType<typeof makeParts> | undefined;

function makeParts() {
  const made = makePaneParts();
  const surface: CanvasSurface = createCanvasSurface(made.canvas, {
    draw,
    // The whole scene needs another zoom in another size. `draw` works it out again when it finds
    // null.
    resized() {
      wholeScene = null;
    },
  });
  // Icons and fonts may arrive after the first drawing, and a map that stands still would
  // otherwise go on without them.
  onIconLoaded(surface.redraw);
  document.fonts.addEventListener('loadingdone', surface.redraw);
  return { ...made, surface, drawScene: createScenePainter() };
}

/**
 * Looked up each time, so that a changed label, pin or start is seen. It is undefined once the
 * clip has been removed.
 */
const shownClip = (): ReconMapClip | undefined => recon.mapClips.find(({ id }) => id === clipId);
const redraw = (): void => parts?.surface.redraw();

function open(clip: ReconMapClip): HTMLElement {
  // The order matters: `tell` does nothing without the parts, and `drawBadges` finds its clip by
  // `clipId`. The controller must be new, since closing aborted the former one.
  parts ??= makeParts();
  clipId = clip.id;
  showing = new AbortController();
  tell('Loading verified Incident Map...');
  drawBadges();
  drawControls();
  void load(clip, showing.signal);
  return parts.pane;
}

function close(): void {
  clipId = 0;
  release();
}

/** Ends all that is under way, and frees the memory of the map and its plan. */
function release(): void {
  // The abort comes first, so that work still waiting finds its signal ended and leaves the
  // cleared state alone.
  showing.abort();
  basemap?.destroy();
  basemap = undefined;
  holdPlanImage([]);
  map = chosenView = wholeScene = drawnView = null;
  isFollowing = false;
}

async function load({ id, mapArtifactId }: ReconMapClip, signal: AbortSignal): Promise<void> {
  try {
    // Kept by the locked map and not by the clip, so two clips of the same map share one answer.
    const answer = kept.get(mapArtifactId) ?? (await api.reconMapClipScene(id));
    // The pane may have closed during the wait, or opened for another clip, whose state must not
    // be overwritten.
    if (signal.aborted) return;
    keep(answer);
    const scene = answer.scene as IncidentMapScene;
    const tracks = buildMotionTracks(scene.items);
    map = { scene, tracks, motionMs: getMotionDurationMs(tracks) };
    // Makes the next move of the playhead draw, even if it stands at the same elapsed time as in
    // the map before.
    drawnMs = -1;
    tell('');
    redraw();
    // Not awaited, so that the plan needn't wait for the map tiles. A scene inside a building has
    // no basemap.
    if (!isInteriorScene(scene)) void openBasemap(signal);
    if (answer.planDataUri) {
      await decodePlanImage(
        bytesOf(answer.planDataUri),
        (copies) => {
          // Copies that arrive after the pane has closed are no longer taken over by anyone, so
          // they are closed here.
          if (!signal.aborted) return holdPlanImage(copies);
          for (const copy of copies) copy.close();
        },
        signal,
      );
    }
  } catch (error) {
    // This check must precede `release`, which aborts the same signal. That abort also keeps a
    // late basemap warning from replacing the error message.
    if (signal.aborted) return;
    release();
    tell(hostMessageOf(error) || 'The retained Incident Map could not be verified.', 'danger');
  }
}

function keep(answer: ReconMapClipScene): void {
  // Setting a key that a Map already has leaves it in its old place. Deleting it first moves it to
  // the end, as the newest.
  kept.delete(answer.mapArtifactId);
  kept.set(answer.mapArtifactId, answer);
  // With three keys, `slice(0, -2)` yields the first, which is dropped. With two or fewer it
  // yields none.
  for (const oldest of [...kept.keys()].slice(0, -MOST_KEPT)) kept.delete(oldest);
}

function bytesOf(dataUri: string): Uint8Array<ArrayBuffer> {
  // `atob` gives one character for each byte, with a code from 0 to 255, so the loop can copy the
  // codes as they are.
  const text = atob(dataUri.slice(dataUri.indexOf(',') + 1));
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) bytes[at] = text.charCodeAt(at);
  return bytes;
}

function holdPlanImage(copies: readonly ImageBitmap[]): void {
  // The former bitmaps are closed here, so the caller must not pass any of them in again.
  for (const copy of planImage) copy.close();
  planImage = copies;
  redraw();
}

async function openBasemap(signal: AbortSignal): Promise<void> {
  const warn = () => {
    if (signal.aborted) return;
    tell('Online map tiles are unavailable. The retained Incident Map data is still shown.', 'warning');
  };
  await loadBasemapRuntime();
  if (signal.aborted || !map || !parts) return;
  void canStartWorkers().then((canStart) => canStart || warn());
  try {
    // The basemap starts at the view that the canvas shows. From then on `draw` moves it, so that
    // both stay in line.
    basemap = QelBasemapAdapter.create({
      container: parts.ground,
      view: drawnView ?? wholeSceneView(map.scene, parts.surface),
      theme: 'light',
      onReady: () => tell(''),
      onError: warn,
    });
    redraw();
  } catch {
    warn(); // The map renderer could not be loaded or started.
  }
}

function tell(text: string, tone: 'neutral' | 'warning' | 'danger' = 'neutral'): void {
  if (!parts) return;
  parts.notice.textContent = text;
  parts.notice.className = `recon-map-notice tone-${tone}`;
  parts.notice.hidden = !text;
}

/**
 * Never below 0: before the clip's start, as for one without a start, the markers stand where
 * their motion begins.
 */
const elapsedMs = (): number => {
  const start = startOf(shownClip() ?? { clipStartAt: null });
  return start === null ? 0 : Math.max(0, recon.playheadMs - start);
};

function followPlayhead(): void {
  if (!clipId) return;
  drawTime();
  // Once the motion has ended, nothing is drawn anew. With a motion of 8000 ms, the playhead at
  // 9000 and at 10,000 both give 8000, which equals `drawnMs`.
  if (map && Math.min(elapsedMs(), map.motionMs) !== drawnMs) redraw();
}

function drawTime(): void {
  const clip = shownClip();
  const start = clip && startOf(clip);
  if (parts && start) showPaneTime(parts.time, { start, end: start + clip.durationMs }, recon.playheadMs);
}

function drawBadges(): void {
  const clip = shownClip();
  if (!clip || !parts) return;
  const pin = icon('thumbtack');
  pin.title = 'Pinned';
  parts.label.replaceChildren(
    icon('map-location-dot'),
    ' ',
    make('bdi', {}, clip.label || 'Incident Map'),
    ' ',
    ...(clip.isPinned ? [pin] : []),
  );
  drawTime();
  redraw();
}

function draw(painter: CanvasRenderingContext2D): boolean {
  if (!map || !parts) {
    drawControls();
    return false;
  }
  const { scene, tracks, motionMs } = map;
  const { surface, drawScene } = parts;
  drawnMs = Math.min(elapsedMs(), motionMs);
  const positions = evaluateMotionTracks(tracks, drawnMs, metersBetweenLatLng);
  // Worked out only after opening or a change of size, not in each frame.
  wholeScene ??= wholeSceneView(scene, surface);
  const chosen = chosenView ?? wholeScene;
  // Without a track or a position for its marker, this is falsy and the chosen view is used.
  const followed = isFollowing && positions.get(tracks[0]?.pinId ?? 0);
  const view = followed ? { lat: followed.lat, lng: followed.lng, zoom: chosen.zoom } : chosen;
  if (!isSameView(view, drawnView)) basemap?.setView(view);
  drawnView = view;

  const isInterior = isInteriorScene(scene);
  // A scene inside a building has its plan at any zoom, fully opaque. Elsewhere the zoom decides
  // whether the plan is drawn, with its own opacity.
  const plan = isInterior ? scene.buildingPlan : planAtZoom(scene.buildingPlan, view.zoom);
  const frame = createMapFrame(view, surface);
  if (plan) drawPlanImage(painter, planImage, { plan, frame, opacity: isInterior ? 1 : plan.opacity });
  const markerView = markerViewOn(plan);
  drawScene(painter, { frame, items: scene.items, markerView, positions, selectedId: null });
  // Comes after `drawnView` is set, because the zoom buttons are enabled by its zoom.
  drawControls();
  return false;
}

const isSameView = (one: MapView, other: MapView | null): boolean =>
  one.lat === other?.lat && one.lng === other.lng && one.zoom === other.zoom;

function drawControls(): void {
  if (!parts) return;
  const { pane, surface, controls } = parts;
  // Without a map, both limits and the zoom are 0, which disables both zoom buttons.
  const { min, max } = map ? zoomLimits(map.scene, surface) : { min: 0, max: 0 };
  const zoom = drawnView?.zoom ?? 0;
  controls.zoomOut.disabled = zoom <= min;
  controls.zoomIn.disabled = zoom >= max;
  controls.fit.disabled = controls.savedView.disabled = !map;
  controls.follow.disabled = !map?.tracks.length;
  controls.follow.ariaPressed = String(isFollowing);
  const isInterior = map !== null && isInteriorScene(map.scene);
  controls.follow.hidden = isInterior;
  pane.classList.toggle('is-interior', isInterior);
}

function zoomBy(steps: number): void {
  if (!map || !parts || !drawnView) return;
  const { min, max } = zoomLimits(map.scene, parts.surface);
  // Steps count from what is on the screen, also while a marker is followed. With a maximum of 18,
  // a step in from 17.5 ends at 18.
  moveCamera({ ...drawnView, zoom: Math.min(max, Math.max(min, drawnView.zoom + steps)) });
}

function moveCamera(view: MapView | null): void {
  // Any zoom, fit or return to the saved view ends the following, which would otherwise set the
  // centre again at the next drawing.
  isFollowing = false;
  chosenView = view;
  redraw();
}
