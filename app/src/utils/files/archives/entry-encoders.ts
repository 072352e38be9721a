import { readSync } from 'node:fs';
import { constants, deflateRawSync } from 'node:zlib';
import { METHOD } from './zip-format.ts';

/** Turns one file's bytes into a ZIP entry's data. An encoder with state, such as a cipher, serves one entry. */
export interface EntryEncoder {
  readonly method: number;
  /** Set in both headers, as is `extra`: whole blocks of the extra area. */
  readonly flags?: number;
  readonly extra?: Buffer;
  readonly versionNeeded?: number;
  /** False leaves the CRC at 0, which WinZip AES requires. */
  readonly hasChecksum: boolean;
  /** Whether the entry is stored instead when its data comes out no smaller. */
  readonly mustShrink: boolean;
  /** Written before the first chunk. */
  readonly head?: Uint8Array;
  /** May overwrite the chunk, whose memory is reused after the call. */
  update(chunk: Uint8Array): Uint8Array;
  final(): Uint8Array;
}

const SAMPLE_BYTES = 32 * 1024;
const MIN_SAMPLES = 8;
const SAMPLE_EVERY_BYTES = 16 * 1024 * 1024;
/** A smaller gain isn't worth it: deflating is some twenty times slower than storing. */
const WORTHWHILE_RATIO = 0.95;
const EMPTY_FINAL_BLOCK = Uint8Array.of(0x03, 0x00);

export const storing: EntryEncoder = {
  method: METHOD.stored,
  hasChecksum: true,
  mustShrink: false,
  update: (chunk) => chunk,
  final: () => new Uint8Array(),
};

/** Each chunk ends on a byte boundary without closing the stream, so the chunks join into one deflate stream. */
export const deflating: EntryEncoder = {
  method: METHOD.deflated,
  hasChecksum: true,
  mustShrink: true,
  update: (chunk) => deflateRawSync(chunk, { finishFlush: constants.Z_SYNC_FLUSH }),
  final: () => EMPTY_FINAL_BLOCK,
};

/** Judges a large file by samples from its whole length, so that a video is never deflated in vain. */
export function chooseEncoder(file: number, size: number): EntryEncoder {
  const count = MIN_SAMPLES + Math.min(56, Math.floor(size / SAMPLE_EVERY_BYTES));
  if (size <= count * SAMPLE_BYTES) return deflating;
  const sample = Buffer.allocUnsafe(SAMPLE_BYTES);
  let deflatedBytes = 0;
  for (let index = 0; index < count; index++) {
    const position = Math.floor(((size - SAMPLE_BYTES) * (index + 0.5)) / count);
    const bytes = sample.subarray(0, readSync(file, sample, 0, SAMPLE_BYTES, position));
    deflatedBytes += deflateRawSync(bytes, { level: constants.Z_BEST_SPEED }).length;
  }
  return deflatedBytes < count * SAMPLE_BYTES * WORTHWHILE_RATIO ? deflating : storing;
}
