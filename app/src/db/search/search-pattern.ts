import { searchForm } from '../../shared/text.ts';

export interface SearchPattern {
  /** What every matching text contains: the longest piece without wildcards, or the zero byte that ends each text. */
  readonly needle: Buffer;
  /** Whether a text that contains the needle matches. */
  readonly isPlain: boolean;
  /** Where the first match begins in a text in its search form, or -1. */
  find(text: string): number;
}

/** In a query, % stands for any characters and _ for any one. Returns undefined for a blank query. */
export function readSearchPattern(query: string): SearchPattern | undefined {
  // The zero character only ends a text, so nothing is found across two of them.
  const text = searchForm(query).replaceAll('\0', ' ').trim();
  if (!text) return undefined;
  const [needle = ''] = text.split(/[%_]/).sort((one, other) => other.length - one.length);
  const parts = text.split('%').filter(Boolean).map(partFinder);
  return {
    needle: Buffer.from(needle || '\0'),
    isPlain: needle === text,
    find(searched) {
      let first: number | undefined;
      let end = 0;
      for (const findPart of parts) {
        const found = findPart(searched, end);
        if (!found) return -1;
        first ??= found.index;
        end = found.end;
      }
      return first ?? 0;
    },
  };
}

type FindPart = (text: string, from: number) => { readonly index: number; readonly end: number } | undefined;

/** For a part without %, in which _ stands for any one character. */
function partFinder(part: string): FindPart {
  const [first = '', ...others] = part.split('_');
  return (text, from) => {
    let index = text.indexOf(first, from);
    for (; index >= 0 && index < text.length; index = text.indexOf(first, index + 1)) {
      let end = index + first.length;
      const fits = others.every((piece) => {
        const any = text.codePointAt(end);
        if (any === undefined) return false;
        end += String.fromCodePoint(any).length;
        if (!text.startsWith(piece, end)) return false;
        end += piece.length;
        return true;
      });
      if (fits) return { index, end };
    }
    return undefined;
  };
}
