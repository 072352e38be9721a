import { priorityLabel } from '../../shared/cases/priorities.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { normalizeClassificationSettings } from './taxonomies.ts';

/** The setting that names the codes of a column. */
const LISTS: ReadonlyMap<string, string> = new Map([
  ['location_code', 'locations'],
  ['naming_location_code', 'locations'],
  ['classification_code', 'classifications'],
  ['doc_type', 'doc_types'],
  ['priority_tag', 'priority_tags'],
]);

export interface CodeNames {
  /** "Public" for "PUB", as the workspace names it today; '' for a column without codes, and for an unknown code. */
  nameOfCode(column: string, code: unknown): string;
  /** Adds to a changed field what its codes mean, so that its audit row still says so when the settings have changed. */
  withCodeNames<Change extends { readonly before: unknown; readonly after: unknown }>(
    column: string,
    change: Change,
  ): Change & { readonly beforeName?: string; readonly afterName?: string };
}

export function createCodeNames({ statements }: Pick<CaseUnit, 'statements'>): CodeNames {
  function nameOfCode(column: string, given: unknown): string {
    if (column === 'priority') return priorityLabel(given);
    const setting = LISTS.get(column);
    const code = readText(given).toUpperCase();
    if (!setting || !code) return '';
    const stored = readJsonList(statements.stmtGetSetting.get(setting)?.value ?? null);
    const entries = setting === 'classifications' ? normalizeClassificationSettings(stored) : stored;
    const entry = entries.map(readRecord).find((one) => readText(one.code).toUpperCase() === code);
    return readText(entry?.name) || readText(entry?.label);
  }

  return {
    nameOfCode,
    withCodeNames(column, change) {
      const [beforeName, afterName] = [change.before, change.after].map((code) => nameOfCode(column, code));
      return { ...change, ...(beforeName && { beforeName }), ...(afterName && { afterName }) };
    },
  };
}
