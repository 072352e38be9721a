import { NODE_HEIGHT, NODE_WIDTH } from '../../../shared/graph/captions.ts';
import type { Point } from '../../../shared/graph/geometry.ts';

export interface NodeGrid<Node extends Point> {
  add(node: Node): void;
  /** Whether a node around the box passes the test. No node inside the box is missed. */
  hasIn(left: number, right: number, top: number, bottom: number, test: (node: Node) => boolean): boolean;
}

/** Finds nodes by place. Their rooms never overlap, so a cell of the same size holds one node at most. */
export function createNodeGrid<Node extends Point>(): NodeGrid<Node> {
  const nodes = new Map<number, Node>();
  const columnOf = (x: number) => Math.floor(x / NODE_WIDTH);
  const rowOf = (y: number) => Math.floor(y / NODE_HEIGHT);
  const cellAt = (column: number, row: number) => column * 2 ** 24 + row;
  return {
    add: (node) => void nodes.set(cellAt(columnOf(node.x), rowOf(node.y)), node),
    hasIn(left, right, top, bottom, test) {
      const [lastColumn, lastRow] = [columnOf(right), rowOf(bottom)];
      for (let column = columnOf(left); column <= lastColumn; column++) {
        for (let row = rowOf(top); row <= lastRow; row++) {
          const node = nodes.get(cellAt(column, row));
          if (node && test(node)) return true;
        }
      }
      return false;
    },
  };
}
