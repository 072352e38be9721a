import type { Html } from '../../shared/reports/html.ts';

/** Some 100 pages. The longer a document is, the more memory and time the browser needs for each page. */
const STRETCH_LETTERS = 1_000_000;
/** An item that is longer has pictures, whose letters take no room on the page. */
const MAX_ITEM_LETTERS = 10_000;
/** Keeps rows of two or three pictures whole, and the stripes of tables as they are. */
const ITEMS_TOGETHER = 6;

const TAG = /<(\/?)([a-z][a-z\d]*)[^>]*>/g;
const VOID = new Set(['br', 'col', 'hr', 'img', 'input', 'link', 'meta', 'wbr']);
/** Elements that also serve what follows them. */
const LASTING = new Set(['head', 'colgroup', 'col', 'thead']);

interface Piece {
  readonly markup: string;
  /** What must stand before the piece when a document begins with it. Absent where none can begin. */
  readonly opening?: string | undefined;
}

/**
 * Cuts a long document between the items of its long lists. Each stretch is a document of its own, with the same
 * styles and table heads; read it to its end before the next.
 */
export function* cutDocument(document: Html, stretchLetters = STRETCH_LETTERS): Generator<Iterable<string>> {
  const pieces = piecesOf(document);
  let piece = pieces.next().value;
  function* readStretch(): Generator<string> {
    let letters = 0;
    yield piece?.opening ?? '';
    while (piece) {
      yield piece.markup;
      letters += Math.min(piece.markup.length, MAX_ITEM_LETTERS);
      piece = pieces.next().value;
      if (piece?.opening !== undefined && letters >= stretchLetters) return;
    }
  }
  while (piece) yield readStretch();
}

function* piecesOf({ parts }: Html): Generator<Piece, undefined> {
  let opening = '';
  for (const part of parts) {
    if (typeof part === 'string') {
      yield { markup: part };
      opening = openElementsOf(opening + part);
      continue;
    }
    let index = 0;
    for (const item of part) {
      yield { markup: item.toString(), opening: index && index % ITEMS_TOGETHER === 0 ? opening : undefined };
      index += 1;
    }
  }
}

/** The start tags of the elements that are open at the end of the markup, with the lasting elements in them. */
function openElementsOf(markup: string): string {
  const open = [{ start: 0, opening: '<!doctype html>' }];
  for (const { 0: tag, 1: slash, 2: name = '', index } of markup.matchAll(TAG)) {
    const isVoid = VOID.has(name);
    const start = slash ? open.pop()?.start : index;
    const parent = open.at(-1);
    if (!slash && !isVoid && !tag.endsWith('/>')) open.push({ start: index, opening: tag });
    else if (parent && LASTING.has(name)) parent.opening += markup.slice(start, index + tag.length);
  }
  return open.map(({ opening }) => opening).join('');
}
