import type { Point } from '../../../src/shared/graph/geometry.ts';

type Cells<Item> = ReadonlyMap<number, readonly Item[]>;

/** Keys of neighbouring cells, in one direction only, so that each pair of cells is met once. */
const ROW = 2 ** 20;
const FURTHER_ON = [1, ROW - 1, ROW, ROW + 1];
const AROUND = [0, ...FURTHER_ON, ...FURTHER_ON.map((step) => -step)];

const cellOf = ({ x, y }: Point, size: number): number => Math.floor(y / size) * ROW + Math.floor(x / size);

function sortIntoCells<Item extends Point>(items: readonly Item[], size: number): Cells<Item> {
  const cells = new Map<number, Item[]>();
  for (const item of items) {
    const key = cellOf(item, size);
    const cell = cells.get(key);
    if (cell) cell.push(item);
    else cells.set(key, [item]);
  }
  return cells;
}

/** Visits every pair that is at most `reach` apart, and some others, without comparing each with all. */
export function forNearPairs<Item extends Point>(
  items: readonly Item[],
  reach: number,
  visit: (one: Item, other: Item) => void,
): void {
  const cells = sortIntoCells(items, reach);
  for (const [key, cell] of cells) {
    const further = FURTHER_ON.map((step) => cells.get(key + step) ?? []);
    cell.forEach((one, index) => {
      for (let next = index + 1; next < cell.length; next++) visit(one, cell[next] as Item);
      for (const neighbours of further) for (const other of neighbours) visit(one, other);
    });
  }
}

/** Returns a function that lists the items at most `reach` from a point, and some others. */
export function findNearby<Item extends Point>(
  items: readonly Item[],
  reach: number,
): (point: Point) => readonly Item[] {
  const cells = sortIntoCells(items, reach);
  return (point) => AROUND.flatMap((step) => cells.get(cellOf(point, reach) + step) ?? []);
}
