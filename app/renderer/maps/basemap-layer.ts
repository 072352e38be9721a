import type { MapPoint } from '../../src/shared/cases/map-records.ts';
import { messageOf } from '../../src/shared/errors.ts';
import { moveView } from '../../src/shared/maps/map-frame.ts';
import type { MapView, PixelPoint } from '../../src/shared/maps/projection.ts';
import { el } from '../page/elements.ts';
import type { Gesture } from '../page/pointer-gestures.ts';
import { canStartWorkers, MAY_BE_FORBIDDEN } from '../page/worker-address.ts';
import { type BasemapHandle, QelBasemapAdapter } from './basemap.ts';
import { basemapRuntime, loadBasemapRuntime } from './basemap-runtime.ts';

const SLOW_FRAME_MS = 50;
/** A single slow frame may only mean that a part of the map has arrived. */
const SLOW_FRAMES = 3;
const FORBIDDEN = `Maps can't be drawn here. ${MAY_BE_FORBIDDEN}`;

interface BasemapLayerOptions {
  /** The id of the element to fill. Its parent holds all that moves with the map. */
  readonly container: string;
  /** The view's name, for the log. */
  readonly name: string;
  /** Runs when the basemap is there, has been drawn or has failed. */
  readonly changed: () => void;
}

/** The basemap under a view's own canvas. */
export interface BasemapLayer {
  /** Draws the basemap as soon as the map renderer has loaded. `isWanted` is asked when it has. */
  open(view: () => MapView, isWanted: () => boolean): Promise<void>;
  /** Releases the graphics memory that only a shown map needs. */
  close(): void;
  /** To be called in each frame, just before the view draws on its canvas. */
  move(view: MapView): void;
  /** The map follows the pointer until its release, and returns if that doesn't come. */
  drag(start: PixelPoint, view: () => MapView, setView: (view: MapView) => void): Gesture;
  /** Whether there is a map under this point for the user to see. */
  showsMapAt(point: MapPoint): boolean;
  /** Returns `incomplete` if some of the map's data couldn't be loaded or drawn, and '' if nothing is wrong. */
  describeFault(incomplete: string): string;
}

let canDraw3d: boolean | undefined;

/** Asked once, since each canvas for it counts towards the few that a page may have. */
function hasWebGl(): boolean {
  canDraw3d ??= document.createElement('canvas').getContext('webgl2') !== null;
  return canDraw3d;
}

export function createBasemapLayer({ container, name, changed }: BasemapLayerOptions): BasemapLayer {
  let basemap: BasemapHandle | undefined;
  let drawnView: MapView | undefined;
  let hasFailed = false;
  let isForbidden = false;
  let slowFrames = 0;

  const createBasemap = (view: MapView): BasemapHandle =>
    QelBasemapAdapter.create({
      container,
      view,
      theme: 'light',
      onReady() {
        hasFailed = false;
        changed();
      },
      onError(error) {
        fail(error);
        changed();
      },
    });

  function fail(error: unknown): void {
    hasFailed = true;
    const code = /^QEL_MAP_[A-Z\d_]+$/.exec(messageOf(error))?.[0] ?? 'QEL_MAP_RENDER_ERROR';
    console.warn(`[QEL Maps] ${name} failed.`, { code });
  }

  return {
    async open(view, isWanted) {
      await loadBasemapRuntime();
      if (basemap || !isWanted()) return;
      hasFailed = !basemapRuntime();
      try {
        if (!hasFailed) basemap = createBasemap(view());
      } catch (error) {
        fail(error);
      }
      changed();
      isForbidden = !hasWebGl() || !(await canStartWorkers());
      if (isWanted()) changed();
    },
    close() {
      basemap?.destroy();
      basemap = undefined;
      drawnView = undefined;
    },
    move(view) {
      if (!basemap || view === drawnView) return;
      drawnView = view;
      basemap.setView(view);
      const start = performance.now();
      requestAnimationFrame(() => {
        slowFrames = performance.now() - start > SLOW_FRAME_MS ? slowFrames + 1 : 0;
      });
    },
    drag(start, view, setView) {
      const layers = el(container).parentElement as HTMLElement;
      const before = view();
      let shown = before;
      /** Where the pointer was when the map was drawn last, and where it is now. */
      let [drawn, now] = [start, start];
      /** How far the layers are moved as a whole. The pointer's place is measured on them. */
      let shift = { x: 0, y: 0 };
      const follow = (at: PixelPoint) => {
        now = { x: at.x + shift.x, y: at.y + shift.y };
      };
      function moveLayers(x: number, y: number): void {
        shift = { x, y };
        layers.style.translate = x || y ? `${x}px ${y}px` : '';
      }
      function show(): void {
        moveLayers(0, 0);
        shown = moveView(view(), { x: now.x - drawn.x, y: now.y - drawn.y });
        setView(shown);
        drawn = now;
      }
      return {
        move(at) {
          follow(at);
          if (slowFrames < SLOW_FRAMES) return show();
          // Drawing such a basemap anew in each frame, as without a graphics card, would stutter. The picture moves as a
          // whole until the release.
          moveLayers(Math.round(now.x - drawn.x), Math.round(now.y - drawn.y));
        },
        end(at) {
          if (at) follow(at);
          // Back to where it was, unless another map or the wheel has changed the view meanwhile.
          if (at || view() !== shown) return show();
          moveLayers(0, 0);
          setView(before);
        },
      };
    },
    showsMapAt: (point) => !isForbidden && (basemap?.showsMapAt(point) ?? !hasFailed),
    describeFault(incomplete) {
      if (isForbidden) return FORBIDDEN;
      return hasFailed ? incomplete : '';
    },
  };
}
