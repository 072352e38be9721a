/** The small pieces that the sections of the case report share. */
import { type Content, type Html, html, longList } from '../../../shared/reports/html.ts';
import { formatPdfLocalDateTime } from '../export-style.ts';

/** A CSS class that sets a colour and its tint. */
export type Tone = 'blue' | 'green' | 'amber' | 'red' | 'violet' | 'pink' | 'grey';

export const fmtDateTime = (value: string | null | undefined): string =>
  value ? formatPdfLocalDateTime(value) : '';

// The span keeps the heading's text together: each child of the heading is a flex item.
export const section = (title: Content, body: Content): Html =>
  html`<h2 class="export-section-title"><span>${title}</span></h2>${body}`;

/** A section with the number of its entries in the heading. Without entries it says `emptyText`, or is left out. */
export function listSection<Entry>(
  title: string,
  entries: readonly Entry[],
  build: (entry: Entry, index: number) => Html,
  { layout, emptyText = '' }: { readonly layout: string; readonly emptyText?: string },
): Content {
  const body = entries.length
    ? html`<div class="${layout}">${longList(entries, build)}</div>`
    : emptyText && remark(emptyText);
  return body && section(`${title} (${entries.length})`, body);
}

export const remark = (text: Content): Html => html`<p class="remark">${text}</p>`;

/** Prints nothing for empty content. */
export const line = (content: Content, className = ''): Content =>
  String(content || '') && html`<div class="${className}">${content}</div>`;

/** Text that a user typed, with its line breaks. */
export const plainText = (text: string | null | undefined, className = ''): Content =>
  line(text, `export-lines ${className}`);

export const pill = (text: string, tone: Tone): Content =>
  text && html`<span class="pill ${tone}">${text}</span>`;

export const styledPill = (text: string, style: string): Html =>
  html`<span class="pill" style="${style}">${text}</span>`;

export const pills = (items: readonly Content[]): Content =>
  items.some(Boolean) && html`<div class="pills">${items}</div>`;
