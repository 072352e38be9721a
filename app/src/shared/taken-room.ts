import { type Box, boxesOverlap } from './graph/geometry.ts';

const CELL = 64;
const ROW = 2 ** 20;

/** The boxes on the canvas that texts may not cover. */
export interface TakenRoom {
  isFree(box: Box): boolean;
  take(box: Box): void;
}

export function createTakenRoom(): TakenRoom {
  const cells = new Map<number, Box[]>();

  /** Visits the cells that a box touches, until one is found. Thousands of boxes are small, and touch only one. */
  function findCell({ left, right, top, bottom }: Box, isWanted: (key: number) => boolean): boolean {
    const lastColumn = Math.floor(right / CELL);
    const lastRow = Math.floor(bottom / CELL);
    for (let row = Math.floor(top / CELL); row <= lastRow; row++) {
      for (let column = Math.floor(left / CELL); column <= lastColumn; column++) {
        if (isWanted(row * ROW + column)) return true;
      }
    }
    return false;
  }
  return {
    isFree: (box) =>
      !findCell(box, (key) => cells.get(key)?.some((taken) => boxesOverlap(taken, box)) ?? false),
    take(box) {
      findCell(box, (key) => {
        const cell = cells.get(key);
        if (cell) cell.push(box);
        else cells.set(key, [box]);
        return false;
      });
    },
  };
}
