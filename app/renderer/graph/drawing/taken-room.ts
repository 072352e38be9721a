import { type Box, boxesOverlap } from '../../../src/shared/graph/geometry.ts';

const CELL = 64;

/** The boxes on the canvas that texts may not cover. */
export interface TakenRoom {
  isFree(box: Box): boolean;
  take(box: Box): void;
}

export function createTakenRoom(): TakenRoom {
  const cells = new Map<number, Box[]>();

  function* keysOf({ left, right, top, bottom }: Box): Generator<number> {
    for (let row = Math.floor(top / CELL); row <= bottom / CELL; row++) {
      for (let column = Math.floor(left / CELL); column <= right / CELL; column++)
        yield row * 2 ** 20 + column;
    }
  }
  return {
    isFree(box) {
      for (const key of keysOf(box))
        if (cells.get(key)?.some((taken) => boxesOverlap(taken, box))) return false;
      return true;
    },
    take(box) {
      for (const key of keysOf(box)) {
        const cell = cells.get(key);
        if (cell) cell.push(box);
        else cells.set(key, [box]);
      }
    },
  };
}
