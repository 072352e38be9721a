import type { GraphScope } from '../../db/graph/graph-repository.ts';
import { readId, readList } from '../../shared/values/read.ts';

interface GivenScope {
  readonly caseIds?: unknown;
  readonly expandedCaseIds?: unknown;
}

const readIds = (value: unknown): number[] => [...new Set(readList(value).map(readId))].filter(Boolean);

/** The cases that a request names. Unless it expands some of them, all are expanded. */
export function readGraphScope(given: GivenScope): GraphScope {
  const caseIds = readIds(given.caseIds);
  const expanded = readIds(given.expandedCaseIds).filter((id) => caseIds.includes(id));
  return { caseIds, expandedCaseIds: expanded.length ? expanded : caseIds };
}
