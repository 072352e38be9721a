import { searchForm } from '../../../src/shared/text.ts';
import { readText } from '../../../src/shared/values/read.ts';
import type { SystemLogFilters, SystemLogRow } from '../../../src/shared/workstream/system-log.ts';
import { buildSystemLogSearchText } from '../../../src/shared/workstream/system-log-search.ts';

export type SysLogViewModel = ReturnType<typeof buildSysLogViewModel>;
export type ChoiceFilter = Exclude<keyof SystemLogFilters, 'query'>;

/** These choices come first, in this order; the others follow alphabetically. */
const LEADING_CHOICES: Readonly<Record<ChoiceFilter, readonly string[]>> = {
  category: 'system settings intake case task finding comment file export integrity maps workstream ui'.split(
    ' ',
  ),
  user: ['system'],
  level: ['error', 'warning', 'info', 'audit', 'debug', 'trace'],
};

export function buildSysLogViewModel(raw: SystemLogRow) {
  return {
    level: readText(raw.level) || 'Info',
    category: readText(raw.category),
    user: readText(raw.actor) || 'System',
    searchText: buildSystemLogSearchText(raw),
    raw,
  };
}

/** Values with the same key are one choice. The list and the filter must agree on this, or a choice would hide rows. */
export const choiceKey = (filter: ChoiceFilter, value: string): string =>
  filter === 'user' ? value : value.toLowerCase();

export function filterSysLogRows(
  rows: readonly SysLogViewModel[],
  filters: SystemLogFilters,
): SysLogViewModel[] {
  const query = searchForm(filters.query).trim();
  const chosen = (['category', 'user', 'level'] as const).filter((filter) => filters[filter]);
  return rows.filter(
    (row) =>
      row.searchText.includes(query) &&
      chosen.every((filter) => choiceKey(filter, row[filter]) === choiceKey(filter, filters[filter])),
  );
}

/** The choices of one filter, each in the spelling of its newest row. */
export function uniqueSortedLogValues(rows: readonly SysLogViewModel[], filter: ChoiceFilter): string[] {
  const values = new Map<string, string>();
  for (const row of rows) {
    const key = choiceKey(filter, row[filter]);
    if (!values.has(key)) values.set(key, row[filter]);
  }
  const leading = LEADING_CHOICES[filter];
  const rankOf = (value: string) => leading.indexOf(value.toLowerCase()) + 1 || leading.length + 1;
  const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' });
  return [...values.values()]
    .filter(Boolean)
    .sort((one, other) => rankOf(one) - rankOf(other) || compare(one, other));
}
