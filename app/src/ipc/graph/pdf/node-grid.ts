import type { Point } from '../../../shared/graph/geometry.ts';

/** The room that a printed node needs for its circle and two lines of caption, with its point at the centre. */
export const NODE_WIDTH = 184;
export const NODE_HEIGHT = 108;

export interface NodeGrid {
  add(node: Point): void;
  /** Whether a node around the box passes the test. No node inside the box is missed. */
  hasIn(left: number, right: number, top: number, bottom: number, test: (node: Point) => boolean): boolean;
}

/** Finds nodes by place. Their rooms never overlap, so a cell of the same size holds one node at most. */
export function createNodeGrid(): NodeGrid {
  const nodes = new Map<number, Point>();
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
