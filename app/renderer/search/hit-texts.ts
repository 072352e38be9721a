import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { excerptAt, searchForm } from '../../src/shared/text.ts';
import { make } from '../page/elements.ts';

const placeOf = (text: string, query: string, from = 0): number => {
  const searched = searchForm(text);
  // A text that isn't composed gets shorter: the places would not fit.
  return query && searched.length === text.length ? searched.indexOf(query, from) : -1;
};

/** A piece of a long text that holds the searched words. */
export const excerptOf = (text: string, query: string, length: number): string =>
  excerptAt(text, placeOf(text, query), length);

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
