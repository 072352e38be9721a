import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { cutText } from '../../src/shared/text.ts';
import { make } from '../page/elements.ts';

/** How much of a long text is shown before the searched words. */
const LEAD = 40;

const placeOf = (text: string, query: string, from = 0): number => {
  const lower = text.toLowerCase();
  // In a few languages a small letter takes more characters than the capital: the places would not fit.
  return query && lower.length === text.length ? lower.indexOf(query, from) : -1;
};

/** At most so many characters of the text, around the searched words. */
export function excerptOf(text: string, query: string, length: number): string {
  if (text.length <= length) return text;
  const place = placeOf(text, query);
  const start = place + query.length > length ? place - LEAD : 0;
  const end = start + length;
  return `${start ? '…' : ''}${cutText(text, start, end)}${end < text.length ? '…' : ''}`;
}

/** The text with the searched words marked, isolated from the direction of the texts around it. */
export function markedText(given: string, query: string): HTMLElement {
  const text = showHiddenControls(given);
  const pieces: (Node | string)[] = [];
  let done = 0;
  for (let at = placeOf(text, query); at >= 0; at = placeOf(text, query, done)) {
    pieces.push(text.slice(done, at), make('mark', {}, text.slice(at, at + query.length)));
    done = at + query.length;
  }
  return make('bdi', {}, ...pieces, text.slice(done));
}
