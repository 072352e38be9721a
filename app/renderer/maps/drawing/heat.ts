import type { HeatPicture } from '../../../src/shared/maps/heat-pixels.ts';
import type { Painter } from './texts.ts';

export function drawHeat(painter: Painter, { width, height, cellSize, data }: HeatPicture): void {
  const cells = new OffscreenCanvas(width, height);
  cells.getContext('2d')?.putImageData(new ImageData(data, width, height), 0, 0);
  painter.imageSmoothingQuality = 'high';
  painter.drawImage(cells, -cellSize / 2, -cellSize / 2, width * cellSize, height * cellSize);
}
