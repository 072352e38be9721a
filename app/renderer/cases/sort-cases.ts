/*
 * Sorts case summaries by one column into a new array, comparing priorities by rank and other
 * columns as lower-case text.
 */
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';

export type SortColumn = 'caseNo' | 'title' | 'investigator' | 'status' | 'priority' | 'updatedAt';

const PRIORITY_RANKS: Readonly<Record<string, number>> = { CRIT: 0, HIGH: 1, MED: 2, LOW: 3 };

/** A stable sort: cases with equal keys keep their order. */
export function sortCases(
  cases: readonly CaseSummary[],
  column: SortColumn,
  isDescending: boolean,
): readonly CaseSummary[] {
  // An unknown priority gets 99 and so comes after LOW, or first when descending.
  const keyOf = (one: CaseSummary) =>
    column === 'priority' ? (PRIORITY_RANKS[one.priority] ?? 99) : one[column].toLowerCase();
  const direction = isDescending ? -1 : 1;
  return cases.toSorted((one, other) => {
    const [key, otherKey] = [keyOf(one), keyOf(other)];
    if (key === otherKey) return 0;
    // Descending flips the sign: a smaller key gives 1 and goes last.
    return key < otherKey ? -direction : direction;
  });
}
