/**
 * The colours of the heat map. The density itself is coloured, so the map still shows where it is worst when thousands
 * of points overlap.
 */

export interface HeatPoint {
  /** In pixels of the map. */
  readonly x: number;
  readonly y: number;
  readonly weight: number;
}

export interface HeatPicture {
  /**
   * In its own pixels, each of which covers `cellSize` pixels of the map. The first one's centre is the map's corner, so
   * draw the picture smoothed, from half a cell before it.
   */
  readonly width: number;
  readonly height: number;
  readonly cellSize: number;
  /** RGBA, for an `ImageData`. */
  readonly data: Uint8ClampedArray<ArrayBuffer>;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

export interface HeatOptions extends Size {
  /** How far a point reaches, in pixels of the map. */
  readonly radius: number;
  /** From 0 to 1. */
  readonly intensity: number;
  /** The middle part of the map whose densest place gets the strongest colour; all of it if left out. */
  readonly focus?: Size | undefined;
}

const CELLS_PER_RADIUS = 12;
/** Finer cells would cost time and show nothing more. */
const MIN_CELL_SIZE = 3;

/** From the edge of a lone point to its centre: its share of the way, red, green, blue and opacity. */
const STOPS = [
  [0, 255, 0, 0, 0],
  [0.3, 255, 220, 0, 0.2],
  [0.65, 255, 136, 0, 0.35],
  [1, 255, 56, 56, 0.55],
] as const;

/** The colours by closeness, in 256 steps. */
const COLOURS = Uint8ClampedArray.from({ length: 4 * 256 }, (_none, index) => {
  const closeness = Math.floor(index / 4) / 255;
  const channel = 1 + (index % 4);
  return interpolate(
    STOPS.map((stop) => [stop[0], (stop[channel] ?? 0) * (channel === 4 ? 255 : 1)]),
    closeness,
  );
});

/** How much the heat's radius grows as the map zooms out. */
const SCALES = [
  [2, 1.75],
  [8, 1.35],
  [12, 1],
  [16, 0.78],
  [19, 0.62],
] as const;

/** In pixels of the map, for the radius that the user has set. */
export function getGlobalHeatVisualRadius(setting: number, zoom: number): number {
  const radius = Math.max(16, setting || 70) * interpolate(SCALES, zoom);
  return Math.min(170, Math.max(18, radius));
}

/** The value at x on the line through the points, which come in the order of their x. */
export function interpolate(points: readonly (readonly [x: number, y: number])[], x: number): number {
  const next = points.findIndex(([end]) => x <= end);
  const [endX, endY] = points.at(next) ?? [0, 0]; // Beyond the last point its value holds.
  const [startX, startY] = points[next - 1] ?? [endX, endY];
  return endX === startX ? endY : startY + ((x - startX) / (endX - startX)) * (endY - startY);
}

/** Paints the points that reach into the map. The densest place in it gets the strongest colour. */
export function paintHeat(points: Iterable<HeatPoint>, options: HeatOptions): HeatPicture {
  const { width: mapWidth, height: mapHeight, radius, intensity, focus = options } = options;
  const cellSize = Math.max(MIN_CELL_SIZE, radius / CELLS_PER_RADIUS);
  const width = Math.ceil(mapWidth / cellSize) + 1;
  const height = Math.ceil(mapHeight / cellSize) + 1;
  // Room on every side for the points that reach in, and for what they reach beyond them.
  const margin = 2 * Math.ceil(radius / cellSize) + 1;
  const stride = width + 2 * margin;
  const cellAt = (column: number, row: number) => (row + margin) * stride + column + margin;
  const weights = new Float64Array(stride * (height + 2 * margin));
  const densities = new Float64Array(weights.length);

  const add = (grid: Float64Array, cell: number, heat: number) => {
    grid[cell] = (grid[cell] as number) + heat;
  };

  for (const { x, y, weight } of points) {
    if (!(x > -radius && x < mapWidth + radius && y > -radius && y < mapHeight + radius)) continue;
    const [column, row] = [Math.floor(x / cellSize), Math.floor(y / cellSize)];
    const [right, below] = [x / cellSize - column, y / cellSize - row];
    const cell = cellAt(column, row);
    const heat = Math.max(0.05, weight || 1);
    // Shared among the four cells around the point, so that the heat moves smoothly with the map.
    add(weights, cell, heat * (1 - right) * (1 - below));
    add(weights, cell + 1, heat * right * (1 - below));
    add(weights, cell + stride, heat * (1 - right) * below);
    add(weights, cell + stride + 1, heat * right * below);
  }

  const reach = reachOf(radius / cellSize, stride);
  weights.forEach((weight, cell) => {
    if (!weight) return;
    for (const { offset, row } of reach) {
      // Plain loops: with 100,000 points, this line runs some 30 million times.
      for (let column = 0; column < row.length; column++) {
        add(densities, cell + offset + column, weight * (row[column] as number));
      }
    }
  });

  const densestWithin = (part: Size): number => {
    const left = Math.max(0, Math.round((mapWidth - part.width) / 2 / cellSize));
    const top = Math.max(0, Math.round((mapHeight - part.height) / 2 / cellSize));
    let densest = 0;
    for (let row = top; row < height - top; row++) {
      for (let cell = cellAt(left, row); cell < cellAt(width - left, row); cell++) {
        densest = Math.max(densest, densities[cell] as number);
      }
    }
    return densest;
  };
  const densest = densestWithin(focus) || densestWithin(options);
  const data = new Uint8ClampedArray(4 * width * height);
  for (let pixel = 0; pixel < width * height; pixel++) {
    const density = densities[cellAt(pixel % width, Math.floor(pixel / width))] as number;
    if (!density) continue;
    const colour = 4 * Math.round(255 * Math.sqrt(Math.min(1, density / densest)));
    data.set(COLOURS.subarray(colour, colour + 4), 4 * pixel);
    data[4 * pixel + 3] = (COLOURS[colour + 3] as number) * intensity;
  }
  return { width, height, cellSize, data };
}

/** The densities that a point of weight 1 gives to the cells around it, row by row. */
function reachOf(radius: number, stride: number) {
  const cells = Math.ceil(radius);
  return Array.from({ length: 2 * cells + 1 }, (_none, index) => {
    const dy = index - cells;
    const row = Float64Array.from(
      { length: 2 * cells + 1 },
      (_cell, column) => Math.max(0, 1 - Math.hypot(column - cells, dy) / radius) ** 2,
    );
    return { offset: dy * stride - cells, row };
  });
}
