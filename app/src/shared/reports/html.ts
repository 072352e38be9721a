import { escapeHtml } from '../text.ts';

/** Markup that is safe to place in a document. Only this file creates it. */
class Html {
  readonly #markup: string;

  constructor(markup: string) {
    this.#markup = markup;
  }

  toString(): string {
    return this.#markup;
  }
}

export type { Html };

/** What `html` accepts. Null, undefined and false print nothing; 0 prints "0". */
export type Content = Html | string | number | false | null | undefined | readonly Content[];

/** Control characters other than tab and line breaks, and those that override the direction of text. */
const HIDDEN_CONTROLS = /(?![\t\n\r])[\p{Cc}\u2028-\u202e\u2066-\u2069]/gu;
/** The Unicode blocks of right-to-left scripts, and the right-to-left mark. */
const RIGHT_TO_LEFT =
  /[\u0590-\u08ff\u200f\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u;
const FIRST_STRONG_ISOLATE = '\u2068';
const POP_DIRECTIONAL_ISOLATE = '\u2069';

/**
 * The one way to write a document's HTML. Every value is escaped and isolated in direction, unless it is `Html`
 * itself; lists are joined. Quote every attribute: html`<td class="${tone}">${name}</td>`.
 */
export function html(parts: TemplateStringsArray, ...values: readonly Content[]): Html {
  return new Html(parts.reduce((markup, part, index) => markup + markupOf(values[index - 1]) + part));
}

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

function markupOf(content: Content): string {
  if (content instanceof Html) return content.toString();
  if (Array.isArray(content)) return content.map(markupOf).join('');
  if (content === false) return '';
  return isolate(showHiddenControls(escapeHtml(content)));
}

/**
 * Keeps an Arabic name from reordering the date after it. Isolate characters, unlike `<bdi>`, also work in SVG and
 * in titles. A line break ends an isolate, so each line gets its own.
 */
function isolate(text: string): string {
  if (!RIGHT_TO_LEFT.test(text)) return text;
  return text.replace(/[^\r\n]+/g, `${FIRST_STRONG_ISOLATE}$&${POP_DIRECTIONAL_ISOLATE}`);
}
