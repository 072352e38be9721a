import { type Box, boxesOverlap, discBox } from '../graph/geometry.ts';
import { createTakenRoom, type TakenRoom } from '../taken-room.ts';
import type { PixelPoint } from './projection.ts';

/** A label that stands centred above or below the icon on a point. In pixels. */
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

/** A label that is drawn, and how much higher than right above its icon. */
export interface ShownMapLabel extends MapLabel {
  readonly lift?: number;
}

/** Between an icon and its label. */
export const LABEL_GAP = 5;
/** The part of an icon's size, to each side of its middle, that a name may not cover. */
const BODY = 0.4;
/** Icons cover each other if less than half of the lower one can be seen. Those that only touch have names of their own. */
const COVERING = 0.25;
/** A name that stands farther away would no longer be found to belong to its icon. */
const MOST_IN_PILE = 6;
const LINE_GAP = 4;
/** Around a label. */
const PADDING = 8;

interface Icon extends Box {
  /** Around the point on which the icon stands. */
  readonly foot: Box;
}

/** The icons on a map, which the names of others should not cover. */
export type MapIcons = TakenRoom<Icon>;

const footOf = ({ pt, size }: MapLabel): Box => discBox(pt, COVERING * size);

export function findIcons(labels: readonly MapLabel[]): MapIcons {
  const icons = createTakenRoom<Icon>();
  for (const label of labels) {
    const { pt, size, yOffset } = label;
    const middle = { x: pt.x, y: pt.y - yOffset + LABEL_GAP + size / 2 };
    if (size) icons.take({ ...discBox(middle, BODY * size), foot: footOf(label) });
  }
  return icons;
}

interface Place {
  readonly index: number;
  readonly lift: number;
  readonly padded: Box;
  /** Where no icon but those of the pile may be. */
  readonly clear: Box;
}

/**
 * The labels for which there is room, most important first, and of equal ones the first in the list; with each, how much
 * higher it stands than right above its icon. The names of icons that cover each other stand in a pile, the upper icon's
 * next to it: any other one there would name it wrongly. For the same reason, names that would cover another icon stand
 * below their own, if there is room, and so do those for which there is none above.
 */
export function selectNonOverlappingMapLabelIndexes(
  labels: readonly MapLabel[],
  icons = findIcons(labels),
): ReadonlyMap<number, number> {
  const room = createTakenRoom();
  const shown = new Map<number, number>();
  for (const pile of rank(pileUp(labels))) {
    const names = pile.slice(0, MOST_IN_PILE);
    const above = stack(names, room);
    const uppermost = pile[0] as MapLabel;
    const own = footOf(uppermost);
    const isOthers = ({ foot }: Icon) => !boxesOverlap(foot, own);
    const coversOther = ({ clear }: Place) => icons.findAt(clear, isOthers) !== undefined;
    // Below, there must be room for more names than above, unless those would cover another icon.
    const wanted = above.some(coversOther) ? above.length : above.length + 1;
    // Without an icon, a name means the place on which it stands.
    const mayHang = uppermost.size > 0 && wanted <= names.length;
    const below = mayHang ? stack(names, room, { isBelow: true }) : [];
    const isBelow = below.length >= wanted && !below.some(coversOther);
    for (const { index, lift, padded } of isBelow ? below : above) {
      shown.set(index, lift);
      room.take(padded);
    }
  }
  return shown;
}

/** The index of the label that stands here: the one drawn last. */
export const findLabelAt = ({ x, y }: PixelPoint, labels: readonly ShownMapLabel[]): number | undefined =>
  labels.findLast(({ pt, width, height, yOffset, lift = 0 }) => {
    const bottom = pt.y - yOffset - lift;
    return Math.abs(x - pt.x) <= width / 2 && y <= bottom && y >= bottom - height;
  })?.index;

/** The places of as many of a pile's names as there is room for, from the uppermost icon up or down. */
function stack(names: readonly MapLabel[], room: TakenRoom, { isBelow = false } = {}): readonly Place[] {
  const places: Place[] = [];
  const feet = names.map(({ pt, yOffset, size }) => pt.y - yOffset + 2 * LABEL_GAP + size);
  let edge = isBelow ? Math.max(...feet) : Number.POSITIVE_INFINITY;
  for (const { index, pt, width, height, yOffset, force } of names) {
    const lowest = pt.y - yOffset;
    const bottom = isBelow ? edge + height : Math.min(lowest, edge);
    const text = { left: pt.x - width / 2, right: pt.x + width / 2, top: bottom - height, bottom };
    edge = isBelow ? bottom + LINE_GAP : text.top - LINE_GAP;
    const padded = {
      left: text.left - PADDING,
      right: text.right + PADDING,
      top: text.top - PADDING,
      bottom: bottom + PADDING,
    };
    if (!force && !room.isFree(padded)) break;
    // Right above another icon, a name would seem to be that icon's.
    const clear = isBelow ? { ...text, bottom: bottom + LABEL_GAP + height } : text;
    places.push({ index, lift: lowest - bottom, padded, clear });
  }
  return places;
}

/** The labels of icons that cover each other together, from the uppermost icon down. Labels come as they are drawn. */
function pileUp(labels: readonly MapLabel[]): readonly MapLabel[][] {
  const icons = createTakenRoom<Box & { readonly pile: MapLabel[] }>();
  const piles: MapLabel[][] = [];
  const isOnTop = ({ force }: MapLabel) => force === true;
  const fromTop = [...labels.filter(isOnTop), ...labels.filter((label) => !isOnTop(label)).reverse()];
  for (const label of fromTop) {
    const icon = footOf(label);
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
