/** The building blocks of the preview's pages. */
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { readText } from '../../../src/shared/values/read.ts';
import { icon, make } from '../../page/elements.ts';
import { showRows } from '../../page/growing-list.ts';

/** A false or empty part is left out. */
export type Part = Node | string | false | null | undefined;

export const present = (parts: readonly Part[]): (Node | string)[] =>
  parts.filter((part): part is Node | string => Boolean(part));

export const joinTexts = (texts: readonly unknown[], separator = ' · '): string =>
  texts.map(readText).filter(Boolean).join(separator);

export const eyebrow = (symbol: string, caption: string): HTMLElement =>
  make('h2', { class: 'exp-eyebrow' }, icon(symbol), caption);

/**
 * The papers show hidden controls, and their preview has to show the same: with a hidden U+202E, "photo\u202egpj.exe"
 * reads "photoexe.jpg".
 */
export function revealControls<Drawn extends HTMLElement>(drawn: Drawn): Drawn {
  const texts = document.createTreeWalker(drawn, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    const shown = showHiddenControls(text.data);
    if (shown !== text.data) text.data = shown;
  }
  return drawn;
}

interface Heading {
  readonly symbol: string;
  readonly title: string;
  readonly count?: number;
  readonly hint?: string;
}

export function section({ symbol, title, count, hint }: Heading, ...content: readonly Part[]): HTMLElement {
  const extras = present([
    count !== undefined && make('span', { class: 'count' }, String(count)),
    hint && make('span', { class: 'field-hint' }, hint),
  ]);
  const heading = make('h3', {}, icon(symbol), title, ...extras);
  return make('section', { class: 'exp-section' }, heading, ...present(content));
}

export const mutedLine = (text: string): HTMLElement => make('p', { class: 'muted' }, text);

export const toned = (tone: string, text: string): HTMLElement =>
  make('span', { class: `tone-text ${tone}` }, text);

/** Counts the entries of a list beyond its limit. */
export const moreLine = (all: readonly unknown[], limit: number, noun: string): Part =>
  all.length > limit && mutedLine(`+ ${all.length - limit} more ${noun}…`);

/** A list that may have thousands of entries. More of them are drawn as the user scrolls. */
export function growingList<Item>(
  list: HTMLElement,
  items: readonly Item[],
  draw: (item: Item, index: number) => HTMLElement,
  onDrawn?: () => void,
): HTMLElement {
  const rows = items.map((item, index) => ({ key: index, draw: () => revealControls(draw(item, index)) }));
  showRows(list, rows, { ...(onDrawn && { onDrawn }) });
  return list;
}

export const cell = (look: string, ...content: readonly Part[]): HTMLElement =>
  make('td', { class: look || null }, ...present(content));

export const table = (headers: readonly string[], rows: readonly HTMLElement[]): HTMLElement =>
  make(
    'table',
    { class: 'exp-table' },
    make('thead', {}, make('tr', {}, ...headers.map((text) => make('th', { scope: 'col' }, text)))),
    make('tbody', {}, ...rows),
  );
