/** Reads a log file row by row. Held in memory as a whole, a valid one could end the process. */
import { isAscii } from 'node:buffer';
import { createHash, type Hash } from 'node:crypto';
import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { TextDecoder } from 'node:util';
import { hashFilePath } from '../../../utils/files/index.ts';
import { parseCsv } from './csv-parser.ts';
import { logRefused } from './log-refusal.ts';

export const RECON_SOURCE_MAX_BYTES = 256 * 1024 ** 2;
/** Larger pieces are decoded several times slower. */
const PIECE_BYTES = 64 * 1024;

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
export function* readLogRows({ path, sha256 }: LogFile): Generator<string[], void> {
  assertLogSize(path);
  const hash = createHash('sha256');
  let fault: unknown;
  try {
    for (const row of parseCsv(readPieces(path, hash))) yield row.map((cell) => cell.trim());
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

function* readPieces(path: string, hash: Hash): Generator<string> {
  /** Chosen at the first letter that isn't ASCII. */
  let decoder: TextDecoder | undefined;
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  const file = openSync(path, 'r');
  try {
    for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
      const bytes = piece.subarray(0, length);
      hash.update(bytes);
      if (!isAscii(bytes)) decoder ??= new TextDecoder(encodingOf(bytes));
      yield decoder ? decoder.decode(bytes, { stream: true }) : bytes.toString('latin1');
    }
    if (decoder) yield decoder.decode();
  } finally {
    closeSync(file);
  }
}

/** Excel and other Windows programs save CSV files in Windows' own encoding, too, which is rarely valid UTF-8. */
function encodingOf(bytes: Buffer): string {
  const text = new TextDecoder().decode(bytes, { stream: true });
  const isDamaged = text.includes('\ufffd');
  return isDamaged && !/[\u0080-\ufffc]/.test(text) ? 'windows-1252' : 'utf-8';
}
