import {
  ALLOWED_TAGS,
  CELL_BAR,
  DROP_WITH_CONTENT,
  LIST_NUMBERS,
  NOTE_SIZES,
  RENAMED_TAGS,
} from '../../src/shared/note-sanitiser.ts';
import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import { unescapeHtml } from '../../src/shared/text.ts';

/** Reduces HTML to the text and formatting that a note allows. */
export const normalizeNoteHtml = (html: string | null | undefined): string => noteIn(parseHtml(html));

/** Returns an editor's content as clean note HTML. The editor isn't modified, which would break its undo history. */
export function noteIn(editor: Node): string {
  const clean = document.createElement('div');
  copyChildren(editor, clean);
  return clean.innerHTML.replace(/<(div|p)>(?:\s|&nbsp;|<br>)*<\/\1>/g, '<div><br></div>');
}

/** Parses into an inert template: no script runs and nothing is fetched. */
export function parseHtml(html: string | null | undefined): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = html ?? '';
  return template.content;
}

function copyChildren(source: Node, target: Node): void {
  for (const node of source.childNodes) {
    if (node instanceof Text) target.appendChild(new Text(node.data));
    else if (node instanceof Element) copyElement(node, target);
  }
}

function copyElement(source: Element, target: Node): void {
  const given = source.localName.toLowerCase();
  if (DROP_WITH_CONTENT.has(given)) return;
  if (source.matches(CELLS)) {
    copyCell(source, target);
    return;
  }
  const name = RENAMED_TAGS.get(given) ?? given;
  const copy = ALLOWED_TAGS.has(name) ? target.appendChild(copyOf(source, name)) : target;
  if (name !== 'br') copyChildren(source, copy);
}

function copyCell(cell: Element, line: Node): void {
  if (cell.previousElementSibling?.matches(CELLS)) line.appendChild(new Text(CELL_BAR));
  const content = document.createDocumentFragment();
  copyChildren(cell, content);
  // Word processors give each cell a paragraph, which would break the line.
  const paragraph = content.childElementCount === 1 ? content.firstElementChild : null;
  if (paragraph?.matches('p, div')) paragraph.replaceWith(...paragraph.childNodes);
  line.appendChild(content);
}

function copyOf(source: Element, name: string): Element {
  // The editor puts lists inside <p>, which the HTML parser would split into empty paragraphs.
  const copy = document.createElement(name === 'p' && source.querySelector(BLOCKS) ? 'div' : name);
  if (name === 'span') copyMarks(source, copy);
  for (const [attribute, value] of LIST_NUMBERS[name] ?? []) {
    const given = source.getAttribute(attribute) ?? '';
    if (value.test(given)) copy.setAttribute(attribute, given);
  }
  return copy;
}

export const BLOCKS = 'div, p, h1, h2, h3, ul, ol, li';
const CELLS = 'td, th';
const FONT_SIZES: Readonly<Record<string, (typeof NOTE_SIZES)[number]>> = {
  1: 'small',
  3: 'normal',
  5: 'large',
};
const { MARKER_ATTRIBUTE } = QelNoteTemplateScaffold;

function copyMarks(source: Element, copy: Element): void {
  const given = source.getAttribute('data-note-size')?.trim().toLowerCase();
  const size =
    source.localName === 'font'
      ? FONT_SIZES[source.getAttribute('size')?.trim() ?? '']
      : NOTE_SIZES.find((known) => known === given);
  if (size) copy.setAttribute('data-note-size', size);
  if (source.getAttribute(MARKER_ATTRIBUTE) === '1') copy.setAttribute(MARKER_ATTRIBUTE, '1');
}

export const htmlToPlainText = (html: string | null | undefined): string =>
  unescapeHtml(
    normalizeNoteHtml(html)
      .replace(/<\/div>|<\/p>|<br>/g, '\n')
      .replace(/<[^>]*>/g, ''),
  )
    .replace(/\n{3,}/g, '\n\n')
    .trim();
