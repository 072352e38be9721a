import { type Content, type Html, html } from '../../shared/reports/html.ts';

export interface PdfColumn<Row> {
  readonly title: string;
  /** In percent. Fixed widths keep one long name from pushing the other columns off the page. */
  readonly width: number;
  readonly className?: string;
  readonly cell: (row: Row, index: number) => Content;
}

/** A table whose head repeats on every page. `emptyText` stands in place of the rows when there are none. */
export function buildPdfTable<Row>(
  columns: readonly PdfColumn<Row>[],
  rows: readonly Row[],
  emptyText = '',
): Html {
  const head = columns.map(
    ({ title, width, className }) => html`<th class="${className}" style="width:${width}%">${title}</th>`,
  );
  const lines = rows.map(
    (row, index) =>
      html`<tr>${columns.map(({ cell, className }) => html`<td class="${className}">${cell(row, index)}</td>`)}</tr>`,
  );
  const empty = html`<tr><td colspan="${columns.length}" class="export-muted export-center">${emptyText}</td></tr>`;
  return html`<table class="export-table"><thead><tr>${head}</tr></thead><tbody>${rows.length ? lines : empty}</tbody></table>`;
}
