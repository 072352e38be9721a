/*
 * Has a worker paint the heat and draws its last picture, moved and scaled to the present view,
 * until a fitting one arrives. Each layer has one worker and one painting under way at most. A
 * `draw` during a painting isn't queued, so the listener's `painted` has to lead to another
 * `draw`, which then asks for whatever is wanted by that time.
 */
import { createMapFrame, type MapFrame } from '../../src/shared/maps/map-frame.ts';
import { heatPainter } from '../maps/drawing/heat.ts';
import type { Painter } from '../maps/drawing/texts.ts';
import { canStartWorkers, workerAddress } from '../page/worker-address.ts';
import type { HeatAnswer, HeatRequest } from './heat-painter.ts';
import type { HeatPoints } from './points.ts';

interface PaintedHeat {
  readonly points: HeatPoints;
  readonly request: HeatRequest;
  readonly draw: (painter: Painter) => void;
  readonly hotspots: number;
}

export interface HeatLayer {
  /** Draws the heat as it was painted last. If that was for something else, it is painted anew beside the page. */
  draw(painter: Painter, points: HeatPoints, request: HeatRequest): void;
  close(): void;
}

interface HeatListener {
  /** Runs when there is another heat to draw. */
  painted(heat: Pick<PaintedHeat, 'hotspots' | 'request'>): void;
  /** The heat may still come, on a very slow computer. */
  failed(): void;
}

/**
 * Shared by all layers, so that the address is asked for once, while each layer starts a worker of
 * its own.
 */
let address: Promise<string> | undefined;

export function openHeatLayer({ painted, failed }: HeatListener): HeatLayer {
  address ??= workerAddress('heat-painter.js');
  const starting = address.then((script) => new Worker(script));
  // The points that the worker holds. They are compared by identity, so a new list is sent even if
  // its contents are equal.
  let sent: HeatPoints | undefined;
  let last: PaintedHeat | undefined;
  let isPainting = false;
  let isClosed = false;

  async function paint(points: HeatPoints, request: HeatRequest): Promise<void> {
    // Set before the first wait; otherwise each frame drawn while the worker starts would request
    // another painting.
    isPainting = true;
    if (!last) void tellIfForbidden();
    const worker = await starting;
    worker.onerror = failed;
    worker.onmessage = ({ data: { picture, hotspots } }: MessageEvent<HeatAnswer>) => {
      isPainting = false;
      last = { points, request, hotspots, draw: heatPainter(picture) };
      painted(last);
    };
    // The points must go first, because the worker paints a request with those it received last.
    if (sent !== points) worker.postMessage(points);
    sent = points;
    worker.postMessage(request);
  }

  async function tellIfForbidden(): Promise<void> {
    if (!(await canStartWorkers()) && !isClosed) failed();
  }

  return {
    draw(painter, points, request) {
      // Requests are compared by content, since an equal one may be a new object.
      const isCurrent = last?.points === points && JSON.stringify(last.request) === JSON.stringify(request);
      if (!isCurrent && !isPainting) void paint(points, request);
      if (last) drawMoved(painter, last, createMapFrame(request.view, request));
    },
    close() {
      isClosed = true;
      // Also ends a worker that is still starting, as soon as it is there.
      void starting.then((worker) => worker.terminate());
    },
  };
}

/** Puts the heat of another view where it belongs in this one. */
function drawMoved(painter: Painter, { request, draw }: PaintedHeat, frame: MapFrame): void {
  const { view, width, height } = request;
  const { x, y } = frame.toScreen(view);
  const scale = 2 ** (frame.view.zoom - view.zoom);
  painter.save();
  // Painted at zoom 10 for 800 × 600 and shown at zoom 11, the picture has scale 2. It covers 1600
  // × 1200 pixels, so its corner lies 800 to the left of its old centre and 600 above it. Moving
  // comes before scaling, which keeps these distances in pixels of the frame.
  painter.translate(x - (scale * width) / 2, y - (scale * height) / 2);
  painter.scale(scale, scale);
  draw(painter);
  painter.restore();
}
