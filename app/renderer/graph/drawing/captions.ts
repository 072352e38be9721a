import { cutText, wrapCaption } from '../../../src/shared/graph/captions.ts';
import { type Box, discBox, type Point } from '../../../src/shared/graph/geometry.ts';
import { GRAPH_NODE_TYPES } from '../../../src/shared/graph/graph-data.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import type { TakenRoom } from '../../../src/shared/taken-room.ts';
import { readText } from '../../../src/shared/values/read.ts';
import type { NetworkNode } from '../network.ts';

/** The width of a text in the page's font, in pixels. */
export type MeasureText = (text: string, size: number, isBold: boolean) => number;

/** The smallest text that the page shows. */
export const SMALLEST_TEXT = 11;
const LARGEST_TEXT = 16;
const LINE_HEIGHT = 1.2;
const GAP = 3;
/** Below this scale, a caption is its label alone. */
const DETAIL_SCALE = 0.5;

export interface Caption {
  readonly node: NetworkNode;
  readonly at: Point;
  readonly lines: readonly string[];
  readonly size: number;
  readonly isBold: boolean;
  /** A person's role, or what kind of device an alarm is. */
  readonly detail: string;
  readonly detailSize: number;
  readonly box: Box;
}

interface Shown {
  readonly at: Point;
  /** As it is drawn, in pixels. */
  readonly radius: number;
  readonly scale: number;
  readonly isBold: boolean;
}

const linesByNode = new WeakMap<NetworkNode, readonly string[]>();

/** Names of files need their ends; of others, the beginning is enough. */
export const captionLines = ({ type, label }: Pick<NetworkNode, 'type' | 'label'>): readonly string[] =>
  type === 'file' || type === 'evidence' ? wrapCaption(label) : [shorten(label, 20)];

/** Texts up to `length` stay whole. */
const shorten = (text: string, length: number): string =>
  text.length > length ? `${cutText(text, length - 2)}…` : text;

function detailOf({ type, data }: NetworkNode): string {
  const detail = type === 'person' ? data.role : type === 'alarm' ? data.device_type : '';
  return shorten(showHiddenControls(readText(detail)), 18);
}

/** The node's caption below its disc. */
export function captionOf(
  node: NetworkNode,
  { at, radius, scale, isBold }: Shown,
  measure: MeasureText,
): Caption {
  const lines = linesByNode.get(node) ?? captionLines(node);
  linesByNode.set(node, lines);
  const size = Math.min(LARGEST_TEXT, Math.max(SMALLEST_TEXT, 6.6 + 8 * scale));
  const detailSize = Math.min(size - 1, Math.max(SMALLEST_TEXT, 9 * scale));
  const detail = scale > DETAIL_SCALE ? detailOf(node) : '';
  const widths = [
    ...lines.map((line) => measure(line, size, isBold)),
    detail ? measure(detail, detailSize, false) : 0,
  ];
  const halfWidth = Math.max(...widths) / 2;
  const top = at.y + radius + GAP;
  const height = (lines.length * size + (detail ? detailSize : 0)) * LINE_HEIGHT;
  const box = { left: at.x - halfWidth, right: at.x + halfWidth, top, bottom: top + height };
  return { node, at, lines, size, isBold, detail, detailSize, box };
}

/** Each line of a caption with its baseline. */
export function* textLines({ lines, size, detail, detailSize, box }: Caption) {
  let { top } = box;
  for (const text of lines) {
    yield { text, size, baseline: top + 0.95 * size, isDetail: false };
    top += size * LINE_HEIGHT;
  }
  if (detail) yield { text: detail, size: detailSize, baseline: top + 0.95 * detailSize, isDetail: true };
}

const ALWAYS = Number.NEGATIVE_INFINITY;
/** Behind the strongly marked ones. Among small dots, nothing else says which case is which. */
const CASES = -1000;

export interface OnCanvas {
  readonly node: NetworkNode;
  readonly at: Point;
  /** As it is drawn, in pixels. */
  readonly radius: number;
  /** The selected and the focused node stand out most, then what belongs to them. */
  readonly emphasis: 'strong' | 'light' | null;
}

/** What any caption would cover. Most nodes of a large network have no room there, and need no measuring. */
const underneath = ({ left, right, bottom }: Box): Box => {
  const middle = (left + right) / 2;
  return { left: middle - 2, right: middle + 2, top: bottom + GAP, bottom: bottom + GAP + SMALLEST_TEXT };
};

function rankOf({ emphasis, node }: OnCanvas): number {
  const rank = GRAPH_NODE_TYPES.indexOf(node.type);
  if (emphasis === 'strong') return ALWAYS;
  if (node.type === 'case') return CASES;
  return emphasis === 'light' ? rank - GRAPH_NODE_TYPES.length : rank;
}

/**
 * The captions for which there is room, most important first: those of cases and of marked nodes, then by type. They
 * may cover less important nodes; where everything is small, only those of cases may. A strongly marked node always
 * has its caption.
 */
export function fitCaptions<Node extends OnCanvas>(
  nodes: readonly Node[],
  isSmall: boolean,
  write: (node: Node) => Caption,
  room: TakenRoom,
): readonly Caption[] {
  const groups = Map.groupBy(nodes, rankOf);
  let areAllTaken = false;
  function takeDiscs(taken: readonly Node[]): void {
    for (const { at, radius } of taken) room.take(discBox(at, radius));
  }
  return [...groups]
    .sort(([one], [other]) => one - other)
    .flatMap(([rank, group]) => {
      if (!areAllTaken) takeDiscs(isSmall && rank > CASES ? nodes : group);
      areAllTaken ||= isSmall && rank > CASES;
      return group.flatMap((node) => {
        if (rank !== ALWAYS && !room.isFree(underneath(discBox(node.at, node.radius)))) return [];
        const caption = write(node);
        if (rank !== ALWAYS && !room.isFree(caption.box)) return [];
        room.take(caption.box);
        return [caption];
      });
    });
}
