import type { GraphScope } from '../../db/graph/graph-repository.ts';
import { readId, readList } from '../../shared/values/read.ts';

const readIds = (value: unknown): number[] => [...new Set(readList(value).map(readId))].filter(Boolean);

/** The cases that a request names. If it expands none of them, it means all. */
export function readGraphScope(
  given: { readonly caseIds?: unknown; readonly expandedCaseIds?: unknown },
  caseIds = readIds(given.caseIds),
): GraphScope {
  const expanded = readIds(given.expandedCaseIds).filter((id) => caseIds.includes(id));
  return { caseIds, expandedCaseIds: expanded.length ? expanded : caseIds };
}
