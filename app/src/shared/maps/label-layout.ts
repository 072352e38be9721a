import { createTakenRoom } from '../taken-room.ts';
import type { PixelPoint } from './projection.ts';

/** A label that stands centred above a point. In pixels. */
export interface MapLabel {
  /** Identifies the label in the result. */
  readonly index: number;
  readonly pt: PixelPoint;
  readonly width: number;
  readonly height: number;
  /** From the point up to the label's lower edge. */
  readonly yOffset: number;
  readonly priority: number;
  /** Shown whatever it covers. */
  readonly force?: boolean;
}

/** The labels for which there is room, most important first, and of equal ones the first in the list. */
export function selectNonOverlappingMapLabelIndexes(
  labels: readonly MapLabel[],
  padding = 8,
): ReadonlySet<number> {
  const room = createTakenRoom();
  const rankOf = ({ force, priority }: MapLabel) => (force ? Number.POSITIVE_INFINITY : priority);
  const ranked = [...labels].sort((one, other) => {
    const [first, second] = [rankOf(one), rankOf(other)];
    return first === second ? one.index - other.index : second - first;
  });
  const shown = new Set<number>();
  for (const { index, pt, width, height, yOffset, force } of ranked) {
    const bottom = pt.y - yOffset + padding;
    const box = {
      left: pt.x - width / 2 - padding,
      right: pt.x + width / 2 + padding,
      top: bottom - height - 2 * padding,
      bottom,
    };
    if (!force && !room.isFree(box)) continue;
    room.take(box);
    shown.add(index);
  }
  return shown;
}
