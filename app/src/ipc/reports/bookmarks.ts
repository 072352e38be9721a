/**
 * Bookmarks of documents that are printed without tags: the browser makes them only from tags. For a link inside the
 * document, though, the printed PDF names the place of its target.
 */
import { unescapeHtml } from '../../shared/text.ts';

export interface Bookmark {
  /** The name of its place in the PDF. */
  readonly id: string;
  readonly title: string;
}

const HEADING = /<h2(?<attributes>[^>]*)>(?<content>.*?)<\/h2>/gs;
const DIRECTION_ISOLATES = /[\u2066-\u2069]/g;

/** Links each heading to itself, and adds it to `bookmarks`. */
export function* linkHeadings(pieces: Iterable<string>, bookmarks: Bookmark[]): Generator<string> {
  for (const piece of pieces) {
    yield piece.replace(HEADING, (_heading, attributes: string, content: string) => {
      const id = `bookmark-${bookmarks.length}`;
      bookmarks.push({ id, title: textOf(content) });
      return `<h2 id="${id}"${attributes}><a href="#${id}" hidden></a>${content}</h2>`;
    });
  }
}

const textOf = (markup: string): string =>
  unescapeHtml(markup.replace(/<[^>]*>/g, '').replace(DIRECTION_ISOLATES, '')).trim();
