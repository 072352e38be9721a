/** Audit rows by their ids: those after `after`, up to `last`. */
export interface LogRowRange {
  readonly after: number;
  readonly last: number;
}

/** The audit rows that this host has written. All others are another host's, also those of the same user. */
export interface OwnLogRows {
  /** Only for rows that are committed: the id of one that is rolled back goes to the next host that writes. */
  add(range: LogRowRange): void;
  has(id: number): boolean;
  /** For the host of a worker, whose rows are its own, too. */
  list(): readonly LogRowRange[];
}

export function createOwnLogRows(): OwnLogRows {
  const ranges: LogRowRange[] = [];
  return {
    add({ after, last }) {
      if (last <= after) return;
      const newest = ranges.at(-1);
      if (newest?.last === after) ranges[ranges.length - 1] = { after: newest.after, last };
      else ranges.push({ after, last });
    },
    // The newest are asked for.
    has: (id) => ranges.findLast(({ after, last }) => after < id && id <= last) !== undefined,
    list: () => ranges,
  };
}
