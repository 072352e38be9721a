import { type Box, discBox } from '../graph/geometry.ts';
import { createTakenRoom } from '../taken-room.ts';
import type { PixelPoint } from './projection.ts';

/** A label that stands centred above a point. In pixels. */
export interface MapLabel {
  /** Identifies the label in the result. */
  readonly index: number;
  readonly pt: PixelPoint;
  /** Of the icon on the point; 0 if none is drawn. */
  readonly size: number;
  readonly width: number;
  readonly height: number;
  /** From the point up to the label's lower edge. */
  readonly yOffset: number;
  readonly priority: number;
  /** Shown whatever it covers. Its icon lies on top. */
  readonly force?: boolean;
}

/** Icons that lie closer together than this share of their sizes cover each other. */
const COVERING = 0.4;
/** A name that stands higher would no longer be found to belong to its icon. */
const MOST_IN_PILE = 6;
const LINE_GAP = 4;

/**
 * The labels for which there is room, most important first, and of equal ones the first in the list; with each, how much
 * higher it stands than right above its icon. The names of icons that cover each other stand in a pile, the upper icon's
 * next to it: any other one there would name it wrongly.
 */
export function selectNonOverlappingMapLabelIndexes(
  labels: readonly MapLabel[],
  padding = 8,
): ReadonlyMap<number, number> {
  const room = createTakenRoom();
  const shown = new Map<number, number>();
  for (const pile of rank(pileUp(labels))) {
    const boxes: Box[] = [];
    let top = Number.POSITIVE_INFINITY;
    for (const { index, pt, width, height, yOffset, force } of pile.slice(0, MOST_IN_PILE)) {
      const lowest = pt.y - yOffset;
      const bottom = Math.min(lowest, top - LINE_GAP);
      top = bottom - height;
      const box = {
        left: pt.x - width / 2 - padding,
        right: pt.x + width / 2 + padding,
        top: top - padding,
        bottom: bottom + padding,
      };
      if (!force && !room.isFree(box)) break;
      boxes.push(box);
      shown.set(index, lowest - bottom);
    }
    for (const box of boxes) room.take(box);
  }
  return shown;
}

/** The labels of icons that cover each other together, from the uppermost icon down. Labels come as they are drawn. */
function pileUp(labels: readonly MapLabel[]): readonly MapLabel[][] {
  const icons = createTakenRoom<Box & { readonly pile: MapLabel[] }>();
  const piles: MapLabel[][] = [];
  const isOnTop = ({ force }: MapLabel) => force === true;
  const fromTop = [...labels.filter(isOnTop), ...labels.filter((label) => !isOnTop(label)).reverse()];
  for (const label of fromTop) {
    const icon = discBox(label.pt, COVERING * label.size);
    const covering = label.size ? icons.findAt(icon) : undefined;
    if (covering) {
      covering.pile.push(label);
      continue;
    }
    const pile = [label];
    piles.push(pile);
    if (label.size) icons.take({ ...icon, pile });
  }
  return piles;
}

function rank(piles: readonly MapLabel[][]): readonly MapLabel[][] {
  const ranked = piles.map((pile) => ({
    pile,
    priority: Math.max(...pile.map((one) => (one.force ? Number.POSITIVE_INFINITY : one.priority))),
    first: Math.min(...pile.map(({ index }) => index)),
  }));
  ranked.sort((one, other) =>
    one.priority === other.priority ? one.first - other.first : other.priority - one.priority,
  );
  return ranked.map(({ pile }) => pile);
}
