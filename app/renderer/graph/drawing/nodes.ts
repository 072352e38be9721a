/*
 * Paints a single node and its caption onto the stage, in canvas pixels. A node is built from the
 * back to the front: halo, disc, ring of a shared record, then letter, badge and pin if the disc
 * is large enough. Captions are drawn by a separate call, so that the caller decides what lies
 * between discs and texts. Both functions set the painter's opacity for themselves and put it back
 * to 1.
 */
import { isolateDirection } from '../../../src/shared/reports/html.ts';
import { LOOKS } from '../node-looks.ts';
import { type Caption, type OnCanvas, SMALLEST_TEXT, textLines } from './captions.ts';
import { circle, fontOf, type Stage } from './stage.ts';

/** The opacity of a node that the user has hidden. */
const FAINT = 0.3;
/** A smaller disc is drawn without anything in or on it. */
const SMALLEST_DETAILED = 6;

export interface DrawnNode extends OnCanvas {
  /** From 0 to 1 while a new node appears. */
  readonly growth: number;
}

export function drawNode(stage: Stage, drawn: DrawnNode, hasLetter: boolean): void {
  const { painter, view, palette } = stage;
  const { node, at, growth, emphasis } = drawn;
  // A new node starts at 30% of its radius and 20% of its opacity. At growth 0.5 it has 65% and
  // 60%, or 18% opacity if hidden.
  const radius = drawn.radius * (0.3 + 0.7 * growth);
  const unit = Math.max(view.scale, 0.5); // Marks around a node stay visible in a large network.
  const opacity = (0.2 + 0.8 * growth) * (node.isHidden ? FAINT : 1);

  // The halo comes before the disc, which then covers its middle.
  if (emphasis) {
    painter.fillStyle = painter.strokeStyle = node.color;
    painter.globalAlpha = 0.19 * opacity;
    circle(painter, at, radius + 7 * unit);
    painter.fill();
    painter.globalAlpha = (emphasis === 'strong' ? 0.9 : 0.45) * opacity;
    painter.lineWidth = 2 * unit;
    circle(painter, at, radius + 4 * unit);
    painter.stroke();
  }
  painter.globalAlpha = opacity;
  painter.fillStyle = node.color;
  circle(painter, at, radius);
  painter.fill();
  if (node.caseCount > 1) {
    painter.strokeStyle = palette.amber;
    painter.lineWidth = 1.5 * unit;
    circle(painter, at, radius + 3 * unit);
    painter.stroke();
  }
  // Runs before the opacity is reset, so the details fade along with the disc. The radius compared
  // is the one already shrunk by growth.
  if (radius >= SMALLEST_DETAILED) drawDetails(stage, drawn, hasLetter);
  painter.globalAlpha = 1;
}

function drawDetails(
  { painter, view, palette }: Stage,
  { node, at, radius }: DrawnNode,
  hasLetter: boolean,
): void {
  painter.textAlign = 'center';
  painter.textBaseline = 'middle';
  if (hasLetter) {
    painter.fillStyle = 'white';
    painter.font = fontOf(Math.max(SMALLEST_TEXT, 0.8 * radius), true);
    painter.fillText(LOOKS[node.type].letter, at.x, at.y + 0.5);
  }
  if (node.caseCount > 1) {
    // The badge sits at the upper right corner of the square around the disc. Its size is fixed in
    // pixels, so the number stays readable at any scale.
    const badge = { x: at.x + radius, y: at.y - radius };
    painter.fillStyle = palette.amber;
    circle(painter, badge, 8);
    painter.fill();
    painter.fillStyle = palette.ground;
    painter.font = fontOf(SMALLEST_TEXT, true);
    painter.fillText(String(node.caseCount), badge.x, badge.y + 0.5);
  }
  if (node.isPinned) {
    painter.fillStyle = palette.amber;
    circle(painter, { x: at.x + 0.65 * radius, y: at.y + 0.65 * radius }, Math.max(2.5, 3.5 * view.scale));
    painter.fill();
  }
  // Captions give the baseline of each line and don't set this property themselves: left at
  // 'middle', it would move their text.
  painter.textBaseline = 'alphabetic';
}

/** The text stands on a plate of the ground's colour, so that no edge crosses it. `drawOver` draws on the plate. */
export function drawCaption({ painter, palette }: Stage, caption: Caption, drawOver?: () => void): void {
  const { left, right, top, bottom } = caption.box;
  painter.globalAlpha = caption.node.isHidden ? FAINT : 1;
  painter.fillStyle = palette.ground;
  painter.fillRect(left, top, right - left, bottom - top);
  // The clip keeps `drawOver` within the plate, and `restore` lifts it again, or everything drawn
  // later would be cut off too. The text follows, so it stays on top.
  if (drawOver) {
    painter.save();
    painter.beginPath();
    painter.rect(left, top, right - left, bottom - top);
    painter.clip();
    drawOver();
    painter.restore();
  }
  painter.textAlign = 'center';
  for (const { text, size, baseline, isDetail } of textLines(caption)) {
    painter.font = fontOf(size, caption.isBold && !isDetail);
    painter.fillStyle = isDetail ? palette.quietText : palette.text;
    painter.fillText(isolateDirection(text), (left + right) / 2, baseline);
  }
  painter.globalAlpha = 1;
}
