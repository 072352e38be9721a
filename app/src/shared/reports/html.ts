import { escapeHtml } from '../text.ts';

/** Finished markup, or a long list whose items are built each time it is read. */
type Part = string | Iterable<Html>;

/** Markup that is safe to place in a document. Only this file creates it. */
class Html {
  readonly parts: readonly Part[];

  constructor(...parts: readonly Part[]) {
    this.parts = parts;
  }

  /** The markup piece by piece, so that whoever writes a long document can let the host answer in between. */
  *pieces(): Generator<string> {
    for (const part of this.parts) {
      if (typeof part === 'string') yield part;
      else for (const item of part) yield* item.pieces();
    }
  }

  toString(): string {
    return [...this.pieces()].join('');
  }
}

export type { Html };

/** What `html` accepts. Null, undefined and false print nothing; 0 prints "0". */
export type Content = Html | string | number | false | null | undefined | readonly Content[];

/** Control characters other than tab and line breaks, and those that override the direction of text. */
const HIDDEN_CONTROLS = /(?![\t\n\r])[\p{Cc}\u2028-\u202e\u2066-\u2069]/gu;
/** What may need escaping, a visible form or isolation. Most values have none, and a picture's data URI is long. */
const NEEDS_CARE = /[^\t\n\r !#-%(-;=?-~]/;
/** The Unicode blocks of right-to-left scripts, and the right-to-left mark. */
const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;
/**
 * Such a name, also with its size behind it, reads from the left even if it begins in Arabic: its number stays first, and
 * its extension last.
 */
const FILE_NAME = /\.[a-z0-9]{1,8}(?: \([\d.]+ [KMGT]?B\))?$/i;
const LEFT_TO_RIGHT_ISOLATE = '\u2066';
const FIRST_STRONG_ISOLATE = '\u2068';
const POP_DIRECTIONAL_ISOLATE = '\u2069';

/**
 * The one way to write a document's HTML. Every value is escaped and isolated in direction, unless it is `Html`
 * itself; lists are joined. Quote every attribute: html`<td class="${tone}">${name}</td>`.
 */
export function html(texts: TemplateStringsArray, ...values: readonly Content[]): Html {
  const parts: Part[] = [];
  let markup = '';
  function add(content: Content): void {
    if (Array.isArray(content)) content.forEach(add);
    else if (!(content instanceof Html)) markup += escapeValue(content);
    else {
      for (const part of content.parts) {
        if (typeof part === 'string') markup += part;
        else {
          parts.push(markup, part);
          markup = '';
        }
      }
    }
  }
  for (const [index, text] of texts.entries()) {
    if (index > 0) add(values[index - 1]);
    markup += text;
  }
  return new Html(...parts, markup);
}

/**
 * A list that may have thousands of items. They are built while the document is written, which keeps the host
 * answering. Each item must be whole elements.
 */
export const longList = <Item>(items: readonly Item[], build: (item: Item, index: number) => Html): Html =>
  new Html({
    *[Symbol.iterator]() {
      for (const [index, item] of items.entries()) yield build(item, index);
    },
  });

/** Applies a change to the text of a document, piece by piece. */
export const mapMarkup = ({ parts }: Html, change: (markup: string) => string): Html =>
  new Html(
    ...parts.map((part) =>
      typeof part === 'string'
        ? change(part)
        : {
            *[Symbol.iterator]() {
              for (const item of part) yield mapMarkup(item, change);
            },
          },
    ),
  );

/** Joins the items that aren't empty. Unlike a joined string, each item keeps its own direction. */
export function joinHtml(items: readonly Content[], separator: Content): Html {
  return new Html(items.map(markupOf).filter(Boolean).join(markupOf(separator)));
}

/** Skips escaping. Only for our own constants and for the output of the note sanitiser. */
export const trustedHtml = (markup: string): Html => new Html(markup);

/** Prints U+202E as "[U+202E]": left hidden, it would make "photo\u202egpj.exe" read "photoexe.jpg". */
export const showHiddenControls = (text: string): string =>
  text.replace(
    HIDDEN_CONTROLS,
    (control) => `[U+${control.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}]`,
  );

const markupOf = (content: Content): string => html`${content}`.toString();

function escapeValue(value: Content): string {
  const text = String(value === false ? '' : (value ?? ''));
  return NEEDS_CARE.test(text) ? isolateDirection(showHiddenControls(escapeHtml(text))) : text;
}

/**
 * Keeps an Arabic name from reordering the date after it. Isolate characters, unlike `<bdi>`, also work in SVG and
 * in titles. A line break ends an isolate, so each line gets its own.
 */
export function isolateDirection(text: string): string {
  if (!RIGHT_TO_LEFT.test(text)) return text;
  return text.replace(/[^\r\n]+/g, (line) => {
    const start = FILE_NAME.test(line) ? LEFT_TO_RIGHT_ISOLATE : FIRST_STRONG_ISOLATE;
    return `${start}${line}${POP_DIRECTIONAL_ISOLATE}`;
  });
}
