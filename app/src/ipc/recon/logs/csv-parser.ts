import { logRefused } from './log-refusal.ts';

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
const QUOTE = 34;
const COMMA = 44;

/** More than any spreadsheet has. A file of commas alone would otherwise fill the memory with one row. */
const MAX_COLUMNS = 16_384;

/** Where the parser stands in a cell. `closing`: right after a quote, which is either doubled or the last one. */
type Place = 'plain' | 'quoted' | 'closing' | 'closed';

/**
 * Reads the rows of a log, whose text may come in pieces of any size. Cells keep their blanks, and rows their own
 * lengths; a line of nothing but white space is no row. Throws at the first fault.
 */
export function* parseCsv(pieces: Iterable<string>): Generator<string[], void> {
  let row: string[] = [];
  /** What earlier pieces have given of the current cell. */
  let cell = '';
  let place: Place = 'plain';

  function endCell(): void {
    if (row.length === MAX_COLUMNS) throw faulty('CSV has too many columns.');
    row.push(place === 'plain' ? cell : cell.replace(/\r\n?/g, '\n'));
    cell = '';
  }

  /** Returns the finished row, if the line was one. */
  function endRow(): string[] | undefined {
    const isBlank = !row.length && place === 'plain' && !cell.trim();
    if (isBlank) {
      cell = '';
      return undefined;
    }
    endCell();
    const ended = row;
    row = [];
    return ended;
  }

  for (const text of pieces) {
    /** Where this piece's part of the cell begins. */
    let start = 0;
    for (let at = 0; at < text.length; at++) {
      if (place === 'quoted') {
        const end = text.indexOf('"', at);
        if (end < 0) break;
        cell += text.slice(start, end);
        place = 'closing';
        at = end;
        continue;
      }
      const code = text.charCodeAt(at);
      if (place === 'closing' && code === QUOTE) {
        place = 'quoted';
        start = at; // The second quote belongs to the cell.
        continue;
      }
      if (code > COMMA && place === 'plain') continue;
      if (code === COMMA || code === LINE_FEED || code === CARRIAGE_RETURN) {
        if (place === 'plain') cell += text.slice(start, at);
        const ended = code === COMMA ? endCell() : endRow();
        if (ended) yield ended;
        place = 'plain';
        start = at + 1;
      } else if (place !== 'plain') {
        if (code !== 32 && code !== 9) throw faulty('CSV contains characters after a closing quote.');
        place = 'closed';
      } else if (code === QUOTE) {
        if ((cell + text.slice(start, at)).trim()) {
          throw faulty('CSV contains an unexpected quote in an unquoted field.');
        }
        cell = '';
        place = 'quoted';
        start = at + 1;
      }
    }
    if (place === 'plain' || place === 'quoted') cell += text.slice(start);
  }
  if (place === 'quoted') throw faulty('CSV contains an unterminated quoted field.');
  const last = endRow();
  if (last) yield last;
}

const faulty = (fault: string) => logRefused(`Could not parse CSV: ${fault}`);
