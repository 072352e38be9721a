import { type Content, type Html, html, longList } from '../../shared/reports/html.ts';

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
  const lines = longList(
    rows,
    (row, index) =>
      html`<tr>${columns.map(({ cell, className }) => html`<td class="${className}">${cell(row, index)}</td>`)}</tr>`,
  );
  const empty = html`<tr><td colspan="${columns.length}" class="export-muted export-center">${emptyText}</td></tr>`;
  return html`<table class="export-table"><thead><tr>${head}</tr></thead><tbody>${rows.length ? lines : empty}</tbody></table>`;
}

/** A file's name in a package, over the one that it had when it was taken in (`findOriginalName`). */
export const withOriginalName = (name: Content, originalName: string): Content =>
  originalName ? html`${name}<div class="export-muted">Original name: ${originalName}</div>` : name;

/** "-" for an unknown size. An empty file has "0 B", as on every page. */
export function formatSize(bytes: number | null | undefined): string {
  if (bytes == null || bytes < 0) return '-';
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** A SHA-256 breaks into two even lines. */
export const formatHash = (hash: string | null | undefined): Content =>
  hash?.length === 64 ? html`${hash.slice(0, 32)}<wbr>${hash.slice(32)}` : hash;
