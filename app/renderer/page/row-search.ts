import { searchForm } from '../../src/shared/text.ts';

/**
 * Returns the search of a list: it finds the rows whose text holds what the user has typed, compared as the search of all
 * cases does. The form of a row's text is kept, so that each further letter costs little.
 */
export function createRowSearch<Row extends object>(textOf: (row: Row) => string) {
  const forms = new WeakMap<Row, string>();
  function formOf(row: Row): string {
    const known = forms.get(row);
    if (known !== undefined) return known;
    const form = searchForm(textOf(row));
    forms.set(row, form);
    return form;
  }
  return (rows: readonly Row[], typed: string): readonly Row[] => {
    const wanted = searchForm(typed).trim();
    return wanted ? rows.filter((row) => formOf(row).includes(wanted)) : rows;
  };
}
