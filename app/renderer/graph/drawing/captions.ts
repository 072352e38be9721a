import { captionStandsAbove, cutText, wrapCaption } from '../../../src/shared/graph/captions.ts';
import { type Box, boxesOverlap, discBox, type Point } from '../../../src/shared/graph/geometry.ts';
import { GRAPH_NODE_TYPES } from '../../../src/shared/graph/graph-data.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { createTakenRoom, type TakenRoom } from '../../../src/shared/taken-room.ts';
import { readText } from '../../../src/shared/values/read.ts';
import { type Network, type NetworkNode, otherEnd } from '../network.ts';
import { isInside, type Size } from '../viewport.ts';
import type { NamedLinks } from './named-links.ts';

/** The width of a text in the page's font, in pixels. */
export type MeasureText = (text: string, size: number, isBold: boolean) => number;

/** The smallest text that the page shows. */
export const SMALLEST_TEXT = 11;
const USUAL_TEXT = 12;
const LINE_HEIGHT = 1.2;
/** Between a disc, with the rings around it, and its caption. */
const GAP = 4;
/** Beside the text, on its plate. */
const PADDING = 3;
/** Below this scale, a caption is its label alone, and small. */
const DETAIL_SCALE = 0.5;

/** Where a caption stands, seen from its disc: across and down. */
type Side = readonly [across: -1 | -0.6 | 0 | 0.6 | 1, down: -1 | 0 | 1];
const BELOW: Side = [0, 1];
const ABOVE: Side = [0, -1];
/** The best one first. */
const SIDES: readonly Side[] = [BELOW, ABOVE, [1, 0], [-1, 0], [0.6, 1], [-0.6, 1], [0.6, -1], [-0.6, -1]];

export interface Place {
  readonly side: Side;
  /** Between others, for which there is no room otherwise. */
  readonly isNarrow: boolean;
}

/** What a caption says, with the room that it takes. */
interface CaptionText extends Size {
  readonly node: NetworkNode;
  readonly lines: readonly string[];
  readonly size: number;
  readonly isBold: boolean;
  /** A person's role, or what kind of device an alarm is. */
  readonly detail: string;
}

export interface Caption extends CaptionText {
  readonly place: Place;
  readonly box: Box;
}

const NARROW = 14;

interface Words {
  readonly lines: readonly string[];
  readonly narrowLines: readonly string[];
  readonly detail: string;
}
const wordsByNode = new WeakMap<NetworkNode, Words>();

function wordsOf(node: NetworkNode): Words {
  const known = wordsByNode.get(node);
  if (known) return known;
  const { label } = node;
  const words = {
    lines: wrapCaption(label),
    narrowLines: wrapCaption(label, NARROW),
    detail: detailOf(node),
  };
  wordsByNode.set(node, words);
  return words;
}

function detailOf({ type, data }: NetworkNode): string {
  const detail = showHiddenControls(
    readText(type === 'person' ? data.role : type === 'alarm' ? data.device_type : ''),
  );
  return detail.length > 18 ? `${cutText(detail, 16)}…` : detail;
}

interface Look {
  readonly scale: number;
  readonly isSelected: boolean;
  readonly isNarrow: boolean;
}

export function writeCaption(
  node: NetworkNode,
  { scale, isSelected, isNarrow }: Look,
  measure: MeasureText,
): CaptionText {
  const words = wordsOf(node);
  const lines = isNarrow ? words.narrowLines : words.lines;
  const isBold = isSelected || node.type === 'case';
  const size = scale > DETAIL_SCALE ? USUAL_TEXT : SMALLEST_TEXT;
  const detail = scale > DETAIL_SCALE ? words.detail : '';
  const widths = lines.map((line) => measure(line, size, isBold));
  const width = Math.max(...widths, detail ? measure(detail, SMALLEST_TEXT, false) : 0) + 2 * PADDING;
  const height = (lines.length * size + (detail ? SMALLEST_TEXT : 0)) * LINE_HEIGHT;
  return { node, lines, size, isBold, detail, width, height };
}

/** A disc as it is drawn, in pixels. */
interface Disc {
  readonly at: Point;
  readonly radius: number;
}

export const placeCaption = (text: CaptionText, disc: Disc, place: Place): Caption => ({
  ...text,
  place,
  box: boxBeside(disc, place.side, text),
});

function boxBeside({ at, radius }: Disc, [across, down]: Side, { width, height }: Size): Box {
  const away = radius + GAP;
  const left = at.x + across * (width / 2 + (down ? 0 : away)) - width / 2;
  const top = at.y + down * (height / 2 + away) - height / 2;
  return { left, right: left + width, top, bottom: top + height };
}

/** Each line of a caption with its baseline. */
export function* textLines({ lines, size, detail, box }: Caption) {
  let { top } = box;
  for (const text of lines) {
    yield { text, size, baseline: top + 0.95 * size, isDetail: false };
    top += size * LINE_HEIGHT;
  }
  if (detail) {
    yield { text: detail, size: SMALLEST_TEXT, baseline: top + 0.95 * SMALLEST_TEXT, isDetail: true };
  }
}

/** Where the node's own edges don't run through its caption, if there is such a place. */
export const usualPlace = (network: Network, node: NetworkNode): Place => ({
  side: captionStandsAbove(node, otherEndsOf(network, node)) ? ABOVE : BELOW,
  isNarrow: false,
});

function* otherEndsOf({ edgesAt }: Network, node: NetworkNode) {
  for (const edge of edgesAt.get(node) ?? []) yield otherEnd(edge, node);
}

const ALWAYS = Number.NEGATIVE_INFINITY;
/** Behind the strongly marked ones. Among small dots, nothing else says which case is which. */
const CASES = -1000;

export interface OnCanvas extends Disc {
  readonly node: NetworkNode;
  /** The selected and the focused node stand out most, then what belongs to them. */
  readonly emphasis: 'strong' | 'light' | null;
}

/** Between a text and the dots beside its own, in pixels: any closer, and it would seem to name one of them. */
const CLEARANCE = 12;
/** The same beside a nameless end of a named link: a reader looks around it for its name. */
const CLEARANCE_OF_END = 20;
/** Between two texts, one above the other: any closer, and a phone would seem to be that person's. */
const TEXT_GAP = 6;

/** A side without room for this needs no measuring. */
const SMALLEST_CAPTION = { width: 20, height: SMALLEST_TEXT };

function rankOf({ emphasis, node }: OnCanvas, links: NamedLinks): number {
  const rank = GRAPH_NODE_TYPES.indexOf(node.type);
  if (emphasis === 'strong') return ALWAYS;
  if (node.type === 'case') return CASES;
  if (emphasis === 'light') return rank - 2 * GRAPH_NODE_TYPES.length;
  return links.isEnd(node) ? rank - GRAPH_NODE_TYPES.length : rank;
}

interface ToCaption {
  /** The nodes that may have a caption. */
  readonly named: readonly OnCanvas[];
  /** All that are on the canvas. */
  readonly drawn: readonly OnCanvas[];
  readonly links: NamedLinks;
  /** Whether a person's name without a free place may stand on a named link, which is then drawn over its plate. */
  readonly mayCoverLinks?: boolean;
}

/**
 * The captions for which there is room beside their discs, most important first: those of cases and of marked nodes,
 * then those at the ends of named links, then by type. None covers another one. Only those of cases and of strongly
 * marked nodes may stand at other discs, or cover a named link without `mayCoverLinks`.
 */
export function fitCaptions(
  { named, drawn, links, mayCoverLinks = false }: ToCaption,
  usualPlaceOf: (node: NetworkNode) => Place,
  write: (node: NetworkNode, isNarrow: boolean) => CaptionText,
  room: TakenRoom,
  canvas: Size,
): readonly Caption[] {
  for (const { at, radius } of named) room.take(discBox(at, radius));
  const texts = new Set<Box>();
  const captioned = new Set<NetworkNode>();
  let dots: TakenRoom<OnCanvas & Box> | undefined;

  const keepsClear = ({ node }: OnCanvas) =>
    links.isEnd(node) && !captioned.has(node) ? CLEARANCE_OF_END : CLEARANCE;

  function isMistakable(text: Box, { node }: OnCanvas, mayCover: boolean): boolean {
    const around = { ...text, top: text.top - TEXT_GAP, bottom: text.bottom + TEXT_GAP };
    if (room.findAt(around, (taken) => texts.has(taken))) return true;
    if (!mayCover && links.runBehind(text, node)) return true;
    if (!dots) {
      dots = createTakenRoom();
      for (const one of drawn) dots.take({ ...one, ...discBox(one.at, one.radius + keepsClear(one)) });
    }
    const isNear = (dot: OnCanvas) => boxesOverlap(text, discBox(dot.at, dot.radius + keepsClear(dot)));
    return dots.findAt(text, (dot) => dot.node !== node && isNear(dot)) !== undefined;
  }

  function findPlace(one: OnCanvas, mayCover: boolean): Caption | undefined {
    const rank = rankOf(one, links);
    let second: Caption | undefined;
    const usual = usualPlaceOf(one.node);
    const sides = [usual.side, ...SIDES.filter((side) => side !== usual.side)].filter((side) =>
      room.isFree(boxBeside(one, side, SMALLEST_CAPTION)),
    );
    for (const isNarrow of sides.length ? [false, true] : []) {
      const text = write(one.node, isNarrow);
      for (const side of sides) {
        const box = boxBeside(one, side, text);
        // At the canvas's edge, a caption leaves its usual side only for one where it is whole.
        if (!room.isFree(box) || (side !== usual.side && !isInside(box, canvas))) continue;
        const caption = { ...text, place: { side, isNarrow }, box };
        if (!isMistakable(box, one, mayCover)) return caption;
        second ??= caption;
      }
    }
    if (rank > CASES) return undefined;
    if (second) return second;
    const caption = placeCaption(write(one.node, false), one, usual);
    const coversText = room.findAt(caption.box, (taken) => texts.has(taken)) !== undefined;
    return coversText && rank !== ALWAYS ? undefined : caption;
  }
  const fit = (ones: readonly OnCanvas[], mayCover: boolean): readonly Caption[] =>
    ones.flatMap((one) => {
      const caption = findPlace(one, mayCover);
      if (!caption) return [];
      room.take(caption.box);
      texts.add(caption.box);
      captioned.add(one.node);
      return [caption];
    });
  const sorted = named.toSorted((one, other) => rankOf(one, links) - rankOf(other, links));
  const captions = fit(sorted, false);
  if (!mayCoverLinks) return captions;
  // The names of files and the like would take the room of what the links say.
  const nameless = sorted.filter(
    ({ node }) => !captioned.has(node) && (node.type === 'person' || links.isEnd(node)),
  );
  return [...captions, ...fit(nameless, true)];
}
