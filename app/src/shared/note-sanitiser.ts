import { QelNoteTemplateScaffold } from './note-templates.ts';
import { escapeHtml } from './text.ts';

/** All that a note may be formatted with. Any other element loses its tags and keeps its text. */
export const ALLOWED_TAGS: ReadonlySet<string> = new Set(
  'b br div em h1 h2 h3 i li ol p s span strong sub sup u ul'.split(' '),
);

/** The elements that editor commands and other programs write, and those that a note has instead. */
export const RENAMED_TAGS: ReadonlyMap<string, string> = new Map([
  ['font', 'span'],
  ['strike', 's'],
  // A tracked change stays visible as one.
  ['del', 's'],
  ['ins', 'u'],
  // As blocks, so that their words don't run together.
  ...'tr h4 h5 h6 blockquote pre dt dd address article aside caption center details fieldset figcaption figure footer header legend main nav section summary'
    .split(' ')
    .map((name) => [name, 'div'] as const),
]);

/** Notes have no tables: a row becomes a line, with this between its cells. */
export const CELL_BAR = ' | ';

/** These are removed together with their content. */
export const DROP_WITH_CONTENT: ReadonlySet<string> = new Set(
  'button embed form iframe input link math meta noscript object option script select style svg textarea'.split(
    ' ',
  ),
);
/** The void elements among them. */
const DROPPED_ALONE: ReadonlySet<string> = new Set(['embed', 'input', 'link', 'meta']);

/** The attributes that number a list, by element: the text may refer to its points. */
export const LIST_NUMBERS: Readonly<Record<string, readonly (readonly [name: string, value: RegExp])[]>> = {
  ol: [
    ['start', /^-?\d{1,6}$/],
    ['type', /^[aAiI]$/],
  ],
  li: [['value', /^-?\d{1,6}$/]],
};

/** Held by a span in `data-note-size`. */
export const NOTE_SIZES = ['small', 'normal', 'large'] as const;

const TAG = /<\s*(?<closing>\/\s*)?(?<name>[a-z][a-z\d:-]*)(?<rest>\s[^<>]*|\/\s*)?>/gi;
/** An ampersand that begins a character reference is left as it is. */
const UNSAFE_TEXT = /&(?!(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);)|[<>"']/gi;
const EMPTY_BLOCK = /<(div|p)>(?:\s|&nbsp;|<br>)*<\/\1>/g;

/**
 * Sanitises a note for printing: allowed tags without attributes, everything else escaped. Every tag in the result is
 * generated here, never copied.
 */
export function sanitizeNoteHtmlForPdf(html: string | null | undefined): string {
  const note = QelNoteTemplateScaffold.unwrapTemplateScaffoldSpans(html);
  const dropped: string[] = [];
  let result = '';
  let done = 0;
  let cellsInRow = 0;
  const takeTextUpTo = (end: number) => {
    if (!dropped.length) result += note.slice(done, end).replace(UNSAFE_TEXT, (sign) => escapeHtml(sign));
  };

  for (const { 0: tag, index, groups = {} } of note.matchAll(TAG)) {
    takeTextUpTo(index);
    done = index + tag.length;
    const { name = '', rest = '' } = groups;
    const element = name.toLowerCase();
    const isClosing = groups.closing !== undefined;
    const isAlone = rest.trimEnd().endsWith('/');
    if (!DROP_WITH_CONTENT.has(element)) {
      if (dropped.length) continue;
      if (element === 'tr') cellsInRow = 0;
      if (!isClosing && (element === 'td' || element === 'th')) {
        if (cellsInRow) result += CELL_BAR;
        cellsInRow += 1;
      }
      result += writeTag(element, rest, isClosing, isAlone);
    } else if (isClosing) {
      if (dropped.at(-1) === element) dropped.pop();
    } else if (!isAlone && !DROPPED_ALONE.has(element)) {
      dropped.push(element);
    }
  }
  takeTextUpTo(note.length);
  return result.replace(EMPTY_BLOCK, '<div><br></div>');
}

function writeTag(given: string, attributes: string, isClosing: boolean, isAlone: boolean): string {
  const element = RENAMED_TAGS.get(given) ?? given;
  if (!ALLOWED_TAGS.has(element)) return '';
  if (element === 'br') return isClosing ? '' : '<br>';
  if (isClosing) return `</${element}>`;
  const size = given === 'font' ? fontSize(attributes) : given === 'span' ? noteSize(attributes) : undefined;
  const opening = size
    ? `<span data-note-size="${size}">`
    : `<${element}${listNumbers(element, attributes)}>`;
  return isAlone ? `${opening}</${element}>` : opening;
}

const listNumbers = (element: string, attributes: string): string =>
  (LIST_NUMBERS[element] ?? [])
    .map(([name, value]) => [name, readAttribute(attributes, name), value] as const)
    .map(([name, given, value]) => (value.test(given) ? ` ${name}="${given}"` : ''))
    .join('');

const noteSize = (attributes: string) => {
  const size = readAttribute(attributes, 'data-note-size').toLowerCase();
  return NOTE_SIZES.find((known) => known === size);
};

/** The editors' size control makes the sizes 1, 3 and 5. */
function fontSize(attributes: string): (typeof NOTE_SIZES)[number] {
  const size = Number.parseInt(readAttribute(attributes, 'size').replace(/[^\d-]/g, ''), 10);
  if (size <= 2) return 'small';
  return size >= 5 ? 'large' : 'normal';
}

function readAttribute(attributes: string, name: string): string {
  const value = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'=\`]+))`, 'i').exec(attributes);
  return (value?.[1] ?? value?.[2] ?? value?.[3] ?? '').trim();
}
