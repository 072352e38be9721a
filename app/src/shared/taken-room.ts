import { type Box, boxesOverlap } from './graph/geometry.ts';

const CELL = 64;
const ROW = 2 ** 20;

/** The boxes on the canvas that texts may not cover. */
export interface TakenRoom<Taken extends Box = Box> {
  isFree(box: Box): boolean;
  /** One of the boxes that this one overlaps, if any of them is meant. */
  findAt(box: Box, isMeant?: (taken: Taken) => boolean): Taken | undefined;
  take(box: Taken): void;
}

export function createTakenRoom<Taken extends Box = Box>(): TakenRoom<Taken> {
  const cells = new Map<number, Taken[]>();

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
  function findAt(box: Box, isMeant: (taken: Taken) => boolean = () => true): Taken | undefined {
    let found: Taken | undefined;
    findCell(box, (key) => {
      found = cells.get(key)?.find((taken) => boxesOverlap(taken, box) && isMeant(taken));
      return found !== undefined;
    });
    return found;
  }
  return {
    isFree: (box) => !findAt(box),
    findAt,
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
