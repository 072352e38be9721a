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

  /** The cells that a box touches. Returned as a list, which is far faster than a generator. */
  function keysOf({ left, right, top, bottom }: Box): readonly number[] {
    const keys: number[] = [];
    for (let row = Math.floor(top / CELL); row <= bottom / CELL; row++) {
      for (let column = Math.floor(left / CELL); column <= right / CELL; column++) {
        keys.push(row * ROW + column);
      }
    }
    return keys;
  }
  return {
    isFree: (box) => !keysOf(box).some((key) => cells.get(key)?.some((taken) => boxesOverlap(taken, box))),
    take(box) {
      for (const key of keysOf(box)) {
        const cell = cells.get(key);
        if (cell) cell.push(box);
        else cells.set(key, [box]);
      }
    },
  };
}
