/** Reads a log file row by row. Held in memory as a whole, a valid one could end the process. */
import { createHash, type Hash } from 'node:crypto';
import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { TextDecoder } from 'node:util';
import { excerptAt } from '../../../shared/text.ts';
import { hashFilePath } from '../../../utils/files/index.ts';
import { type CsvRow, parseCsv } from './csv-parser.ts';
import { logRefused } from './log-refusal.ts';

export const RECON_SOURCE_MAX_BYTES = 256 * 1024 ** 2;
/** Larger pieces are decoded several times slower. */
const PIECE_BYTES = 64 * 1024;
/** Other files than text have a zero among their first bytes. */
const TEXT_BYTES = 32;
/** They tell whether a column without a name holds values. */
const FIRST_ROWS = 5;
/** A column's name goes wherever its values go, and one stray quote can make a whole file of it. */
const LONGEST_NAME = 1000;

export interface LogFile {
  readonly path: string;
  /** The hash that the file must have, or null for one that has just been copied. */
  readonly sha256: string | null;
}

export function assertLogSize(path: string): void {
  if (statSync(path).size <= RECON_SOURCE_MAX_BYTES) return;
  throw logRefused('Reconstruction CSV exceeds the 256 MB import limit.');
}

/** Reads the rows with trimmed cells, headers first. Throws after the last one if the file has another hash. */
export function* readLogRows({ path, sha256 }: LogFile): Generator<CsvRow, void> {
  assertLogSize(path);
  const hash = createHash('sha256');
  let fault: unknown;
  try {
    for (const { line, cells } of parseCsv(readPieces(path, hash))) {
      yield { line, cells: cells.map((cell) => cell.trim()) };
    }
  } catch (error) {
    fault = error;
  }
  // The parser stops at a fault, and then the hash lacks the rest.
  if (sha256 !== null && (fault ? hashFilePath(path) : hash.digest('hex')) !== sha256) {
    throw logRefused(
      'Reconstruction source file has changed since import. Re-import the source before parsing.',
    );
  }
  if (fault) throw fault;
}

/**
 * Names each column that has no name but a value in each of the first rows, such as the messages of Event Viewer. Cuts
 * names that are too long.
 */
export function nameColumns(
  names: readonly string[],
  rows: Generator<CsvRow, void>,
): { readonly headers: readonly string[]; readonly rows: Iterable<CsvRow> } {
  const firstRows: CsvRow[] = [];
  for (let row = rows.next(); !row.done; row = rows.next()) {
    firstRows.push(row.value);
    if (firstRows.length === FIRST_ROWS) break;
  }
  const headers = names.map((name) => excerptAt(name, 0, LONGEST_NAME));
  const isTitle = names.filter(Boolean).length < 2;
  const width = isTitle || !firstRows.length ? 0 : Math.min(...firstRows.map(({ cells }) => cells.length));
  for (let column = 0; column < width; column++) {
    if (headers[column] || !firstRows.every(({ cells }) => cells[column])) continue;
    while (headers.length < column) headers.push('');
    headers[column] = `Column ${column + 1}`;
  }
  return { headers, rows: inOrder(firstRows, rows) };
}

function* inOrder<Item>(first: Iterable<Item>, others: Iterable<Item>): Generator<Item, void> {
  yield* first;
  yield* others;
}

function* readPieces(path: string, hash: Hash): Generator<string> {
  let decoder: TextDecoder | undefined;
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  const file = openSync(path, 'r');
  try {
    for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
      const bytes = piece.subarray(0, length);
      hash.update(bytes);
      decoder ??= new TextDecoder(encodingOf(bytes));
      yield decoder.decode(bytes, { stream: true });
    }
    if (decoder) yield decoder.decode();
  } finally {
    closeSync(file);
  }
}

/** Some Windows programs write UTF-16, which begins with a byte order mark. Throws for a workbook, say. */
function encodingOf(start: Uint8Array): string {
  const [first, second] = start;
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  if (first === 0xfe && second === 0xff) return 'utf-16be';
  if (!start.subarray(0, TEXT_BYTES).includes(0)) return 'utf-8';
  throw logRefused('Could not parse CSV: This is no text file. Export the log again, as CSV (UTF-8).');
}
