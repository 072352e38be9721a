import { logRefused } from './log-refusal.ts';

const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
const QUOTE = 34;
const COMMA = 44;

/** More than any spreadsheet has. A file of commas alone would otherwise fill the memory with one row. */
const MAX_COLUMNS = 16_384;

/** Where the parser stands in a cell. `closing`: right after a quote, which is either doubled or the last one. */
type Place = 'plain' | 'quoted' | 'closing' | 'closed';

export interface CsvRow {
  /** The number of the line in which the row begins, from 1. */
  readonly line: number;
  readonly cells: string[];
}

/**
 * Reads the rows of a log, whose text may come in pieces of any size. Cells keep their blanks, and rows their own
 * lengths; a line of nothing but white space is no row. Throws at the first fault.
 */
export function* parseCsv(pieces: Iterable<string>): Generator<CsvRow, void> {
  let line = 1;
  let rowLine = 1;
  let quoteLine = 1;
  /** Whether the last piece ended with a carriage return, which belongs to the line feed that may follow. */
  let isAfterReturn = false;
  let row: string[] = [];
  /** What earlier pieces have given of the current cell. */
  let cell = '';
  let place: Place = 'plain';

  function endCell(): void {
    if (row.length === MAX_COLUMNS) throw faulty('CSV has too many columns.', line);
    row.push(place === 'plain' ? cell : cell.replace(/\r\n?/g, '\n'));
    cell = '';
  }

  /** Returns the finished row, if the line was one. */
  function endRow(): CsvRow | undefined {
    const isBlank = !row.length && place === 'plain' && !cell.trim();
    if (isBlank) {
      cell = '';
      return undefined;
    }
    endCell();
    const ended = { line: rowLine, cells: row };
    row = [];
    return ended;
  }

  /** Takes over a part of a quoted cell, which may have several lines. */
  function addQuoted(part: string, isAtStart: boolean): void {
    cell += part;
    line += part.match(/\r\n?|\n/g)?.length ?? 0;
    if (isAtStart && isAfterReturn && part.startsWith('\n')) line -= 1;
  }

  for (const text of pieces) {
    /** Where this piece's part of the cell begins. */
    let start = 0;
    for (let at = 0; at < text.length; at++) {
      if (place === 'quoted') {
        const end = text.indexOf('"', at);
        if (end < 0) break;
        addQuoted(text.slice(start, end), start === 0);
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
        if (code !== COMMA) {
          const isSecondHalf =
            code === LINE_FEED && (at ? text.charCodeAt(at - 1) === CARRIAGE_RETURN : isAfterReturn);
          if (!isSecondHalf) line += 1;
          rowLine = line;
        }
        if (ended) yield ended;
        place = 'plain';
        start = at + 1;
      } else if (place !== 'plain') {
        if (code !== 32 && code !== 9) throw faulty('CSV contains characters after a closing quote.', line);
        place = 'closed';
      } else if (code === QUOTE) {
        if ((cell + text.slice(start, at)).trim()) {
          throw faulty('CSV contains an unexpected quote in an unquoted field.', line);
        }
        cell = '';
        place = 'quoted';
        quoteLine = line;
        start = at + 1;
      }
    }
    if (place === 'plain') cell += text.slice(start);
    if (place === 'quoted') addQuoted(text.slice(start), start === 0);
    if (text) isAfterReturn = text.endsWith('\r');
  }
  if (place === 'quoted') throw faulty('CSV contains an unterminated quoted field.', quoteLine);
  const last = endRow();
  if (last) yield last;
}

/** The line lets users find the fault in their file. */
export const faulty = (fault: string, line: number) =>
  logRefused(`Could not parse CSV: ${fault} See line ${line}.`);
