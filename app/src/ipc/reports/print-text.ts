import { sanitizeNoteHtmlForPdf } from '../../shared/note-sanitiser.ts';
import {
  type Content,
  type Html,
  html,
  mapMarkup,
  showHiddenControls,
  trustedHtml,
} from '../../shared/reports/html.ts';
import { QelTimeFormat, type TimeValue } from '../../shared/time-format.ts';

const UTC_OFFSET = /\bUTC[+-]\d\d:\d\d\b/g;
/** Tags, and the elements whose text can't hold a `<span>`. */
const NOT_TEXT = /(<svg\b.*?<\/svg>|<(?:style|script|title)\b.*?<\/(?:style|script|title)>|<[^>]*>)/is;
const IDENTIFIER = /(?<![\w-])(?!UTC[+-])[A-Za-z0-9]+(?:-[A-Za-z0-9]+)+(?![\w-])/g;
const MAX_IDENTIFIER_LENGTH = 16;
const TIME_WITH_OFFSET = /\b\d{1,2}:\d\d(?::\d\d)?(?: ?[AP]M)?\sUTC(?:[+-]\d\d:\d\d)?/g;

/** As a value in `html`, except that 0 prints nothing. */
export const esc = (value: Content): Html => html`${value || ''}`;

/** A note with its formatting, and nothing else that its markup may hold. */
export const buildNoteHtml = (note: string): Html =>
  trustedHtml(showHiddenControls(sanitizeNoteHtmlForPdf(note)));

export const buildPdfMetadataText = (value: Content): Html =>
  mapMarkup(esc(value), (markup) =>
    replaceInText(markup, (text) => text.replace(UTC_OFFSET, '<span class="export-utc-offset">$&</span>')),
  );

/** Keeps line breaks out of times with their offset and of short identifiers such as EV-0042. */
export function keepPrintTokensTogether(document: string): string {
  const bodyStart = Math.max(document.search(/<body\b/i), 0);
  const unbroken = (token: string) => `<span style="white-space:nowrap">${token}</span>`;
  const isShort = (token: string) => token.length <= MAX_IDENTIFIER_LENGTH && /\d/.test(token);
  const body = replaceInText(document.slice(bodyStart), (text) =>
    text
      .replace(IDENTIFIER, (token) => (isShort(token) ? unbroken(token) : token))
      .replace(TIME_WITH_OFFSET, unbroken),
  );
  return document.slice(0, bodyStart) + body;
}

/** The same for a document that is written piece by piece. */
export const keepTokensTogetherInPieces = (document: Html): Html =>
  mapMarkup(document, keepPrintTokensTogether);

const LOOSE_SEPARATOR = / ([·-]) (?=\S|$)/g;

/** A line that breaks at a separator begins with it: at a line's end, "Stock -" would read as if something is missing. */
export const keepSeparators = (content: Html): Html =>
  mapMarkup(content, (markup) =>
    markup.search(LOOSE_SEPARATOR) < 0
      ? markup
      : replaceInText(markup, (text) => text.replace(LOOSE_SEPARATOR, ' $1\u00a0')),
  );

const replaceInText = (markup: string, replace: (text: string) => string): string =>
  markup
    .split(NOT_TEXT)
    .map((part, index) => (index % 2 ? part : replace(part)))
    .join('');

/** "1 file", "1,200 files". */
export function countLabel(count: unknown, noun: string): string {
  const number = Number(count) || 0;
  return `${number.toLocaleString('en-US')} ${noun}${number === 1 ? '' : 's'}`;
}

/** "Mar 05, 2024, 14:03:09 UTC+01:00". An unreadable time prints as it is, a missing one as "-". */
export const formatPdfLocalDateTime = (value: TimeValue, { includeSeconds = true } = {}): string =>
  QelTimeFormat.formatLocalDateTimeWithOffset(value || null, { includeSeconds });
