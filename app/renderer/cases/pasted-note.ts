import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import { dropCountedNumbers } from './list-numbers.ts';
import { noteIn, parseHtml } from './note-html.ts';

/** Stands in the note where something was that a note can't hold. */
const leftOut = (what: string): string => `[${what} left out]`;
const PICTURE = leftOut('picture');
const NOT_HELD = 'img, input, select, textarea, audio, video, .msocomanchor';

const TAGS = /<[a-z](?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
/** The browser logs each style that the page may not apply, thousands in a long report: read them as plain data. */
const withPlainStyles = (html: string): string =>
  html.replace(TAGS, (tag) => tag.replace(/\sstyle(?=\s*=)/i, ' data-style'));

/** Hidden text, the comments below a document, and the pictures with which mails count their readers. */
const UNSEEN =
  'title, [hidden], [data-style*="display:none" i], [data-style*="display: none" i], [data-style*="mso-element:comment" i], img[width="1"]';

/** Inline elements. A web page may show any of them as a line of its own. */
const INLINE = 'a, b, em, font, i, label, small, span, strong, time, u';
const SAYS_NOTHING = `span:not([data-note-size], [${QelNoteTemplateScaffold.MARKER_ATTRIBUTE}])`;
const SPACE_AROUND_BLOCKS = / ?(<\/?(?:div|p|h[1-3]|ul|ol|li)\b[^>]*>) ?/g;

/** Looks that change what a text says, and the tags that say it in a note. */
const TELLING_LOOKS = [
  [/text-decoration[a-z-]*:[^;]*line-through/i, 's'],
  [/vertical-align:\s*super/i, 'sup'],
  [/vertical-align:\s*sub\b/i, 'sub'],
] as const;

/** The letters that this font shows as signs. Word processors write them for ticks, arrows and bullets. */
const WINGDINGS: ReadonlyMap<string, string> = new Map(
  'à→ ß← á↑ â↓ è→ ü✓ û✗ þ☑ ý☒ x☒ ¨☐ o☐ q☐ §▪ Ø➢ l● n■ v❖ J☺ L☹'
    .split(' ')
    .map((pair) => [pair.charAt(0), pair.slice(1)]),
);

/**
 * Reduces what another program has put on the clipboard to note HTML. A note keeps no looks, so what they say becomes a
 * tag or a word first: people sign the text of a note.
 */
export function pastedNote(html: string): string {
  const pasted = parseHtml(withPlainStyles(html));
  for (const element of pasted.querySelectorAll(UNSEEN)) element.remove();
  // Some web pages are one large form.
  for (const form of pasted.querySelectorAll('form')) form.replaceWith(...form.childNodes);
  for (const element of pasted.querySelectorAll('[data-style], [face], pre')) readLooks(element);
  for (const quote of pasted.querySelectorAll('q')) quote.replaceChildren('“', ...quote.childNodes, '”');
  for (const item of pasted.querySelectorAll('li')) keepListType(item);
  for (const box of pasted.querySelectorAll('[aria-checked]')) showTick(box);
  for (const element of pasted.querySelectorAll(NOT_HELD)) element.replaceWith(wordsFor(element));
  const note = document.createElement('div');
  note.append(parseHtml(noteIn(pasted)));
  // The browser drops these itself as it inserts them, but takes minutes for those of a long report.
  for (const span of note.querySelectorAll(SAYS_NOTHING)) span.replaceWith(...span.childNodes);
  for (const list of note.querySelectorAll('ol')) dropCountedNumbers(list);
  // The source breaks its lines anywhere, which would become spaces and empty lines here.
  const lines = note.innerHTML.replace(/[ \t\n\r\f]+/g, ' ').replace(SPACE_AROUND_BLOCKS, '$1');
  return asOneBlock(lines, note.childElementCount);
}

/** The browser takes each block out of an empty paragraph by itself, which freezes the page for a long report. */
export const asOneBlock = (blocks: string, count: number): string =>
  count > 50 ? `<div>${blocks}</div>` : blocks;

export const isOnlyPicture = (note: string): boolean => parseHtml(note).textContent.trim() === PICTURE;

function readLooks(element: Element): void {
  const style = element.getAttribute('data-style') ?? '';
  if (/font-family:\s*["']?wingdings\b(?! \d)/i.test(style) || element.matches('[face="Wingdings" i]')) {
    for (const text of textsIn(element)) text.data = text.data.replace(/./gu, (letter) => signFor(letter));
  }
  if (/text-transform:\s*uppercase/i.test(style)) {
    for (const text of textsIn(element)) text.data = text.data.toUpperCase();
  }
  if (/white-space[a-z-]*:\s*(pre|break-spaces)/i.test(style) || element.matches('pre')) {
    for (const text of textsIn(element)) text.replaceWith(...withLineBreaks(text.data));
  }
  for (const [look, tag] of TELLING_LOOKS) {
    if (!look.test(style) || element.matches(tag)) continue;
    const marked = document.createElement(tag);
    marked.append(...element.childNodes);
    element.append(marked);
  }
  // Some programs wrap all that is copied in a <b> that isn't bold.
  if (element.matches('b') && /(^|[;\s])font-weight:\s*normal/i.test(style))
    element.replaceWith(...element.childNodes);
  if (element.matches(INLINE) && /(^|[;\s])display:\s*(block|flex|grid)/i.test(style)) {
    const line = document.createElement('div');
    element.replaceWith(line);
    line.append(element);
  }
}

function textsIn(element: Element): readonly Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  return texts;
}

/** Some programs write the letters of such fonts as private characters from U+F000. */
const signFor = (letter: string): string =>
  WINGDINGS.get(
    letter.replace(/[\uf000-\uf0ff]/, (own) => String.fromCharCode(own.charCodeAt(0) - 0xf000)),
  ) ?? letter;

const withLineBreaks = (text: string): readonly (Node | string)[] =>
  text.split('\n').flatMap((line, index) => (index ? [document.createElement('br'), line] : [line]));

/** The letters of a list may stand in the style of its items. */
function keepListType({ parentElement: list }: Element): void {
  const styles = [list, list?.firstElementChild]
    .map((one) => one?.getAttribute('data-style') ?? '')
    .join(';');
  const [, letterCase, kind] = /list-style-type:\s*(lower|upper)-(alpha|latin|roman)/i.exec(styles) ?? [];
  if (!list || !letterCase || !kind) return;
  const type = kind.toLowerCase() === 'roman' ? 'i' : 'a';
  list.setAttribute('type', letterCase.toLowerCase() === 'upper' ? type.toUpperCase() : type);
}

function showTick(box: Element): void {
  box.querySelector('[aria-roledescription="checkbox"]')?.remove();
  // In a list, the text has a paragraph of its own.
  (box.querySelector('p') ?? box).prepend(box.ariaChecked === 'true' ? '☑ ' : '☐ ');
}

/** A copied form doesn't say what is ticked or filled in. */
function wordsFor(element: Element): string {
  const words = element.getAttribute('alt') ?? '';
  if (/^\p{Extended_Pictographic}/u.test(words)) return words;
  if (element.matches('[type="hidden" i]')) return '';
  if (element.matches('[type="checkbox" i], [type="radio" i]')) return leftOut('tick box');
  if (element.matches('audio, video')) return leftOut('recording');
  if (element.matches('.msocomanchor')) return leftOut('comment');
  return element.matches('img') ? PICTURE : leftOut('form field');
}
