/*
 * Makes small RGB strips in memory, each beginning with a different row filter, and has
 * writeJoinedPng write them to a temporary file. It then takes that file apart by hand and undoes
 * the filters over the whole picture, where a strip's first row has real pixels above it.
 * filterRows works in both directions, so the same predictions make the strips and check the
 * result.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { deflateSync, inflateSync } from 'node:zlib';
import { writeJoinedPng } from './join-png.ts';

const [WIDTH, CHANNELS] = [7, 3];
const ROW = WIDTH * CHANNELS;

/** What a filter of a PNG expects of a byte, from those to its left, above it, and above that to its left. */
const EXPECTED: readonly ((left: number, up: number, corner: number) => number)[] = [
  () => 0,
  (left) => left,
  (_left, up) => up,
  (left, up) => (left + up) >> 1,
  (left, up, corner) => {
    const far = (value: number) => Math.abs(left + up - corner - value);
    // Ties go to left, then to up. In a first row, up and corner are 0, so left is at distance 0
    // and wins.
    if (far(left) <= far(up) && far(left) <= far(corner)) return left;
    return far(up) <= far(corner) ? up : corner;
  },
];

/** Adds or takes away what the filters expect. The row before the first one is zero. */
function filterRows(rows: readonly Buffer[], filters: readonly number[], isReading: boolean): Buffer[] {
  const plain: Buffer[] = [];
  return rows.map((row, y) => {
    const above = plain[y - 1] ?? Buffer.alloc(ROW);
    const changed = Buffer.alloc(ROW);
    // Predictions rest on unfiltered bytes. When reading, those are the ones this loop has just
    // written, so x must ascend.
    const known = isReading ? changed : row;
    for (let x = 0; x < ROW; x++) {
      const [left, up, corner] = [known[x - CHANNELS] ?? 0, above[x] ?? 0, above[x - CHANNELS] ?? 0];
      const expected = EXPECTED[filters[y] ?? 0]?.(left, up, corner) ?? 0;
      // The buffer keeps the value modulo 256: 5 - 9 is stored as 252, and 252 + 9 gives 5 again.
      changed[x] = (row[x] ?? 0) + (isReading ? expected : -expected);
    }
    plain.push(known);
    return changed;
  });
}

/** A PNG without checksums, which the joining doesn't read. */
function encode(rows: readonly Buffer[], filters: readonly number[]): Buffer {
  const filtered = filterRows(rows, filters, false).flatMap((row, y) => [
    Buffer.from([filters[y] ?? 0]),
    row,
  ]);
  const header = Buffer.from([0, 0, 0, WIDTH, 0, 0, 0, rows.length, 8, 2, 0, 0, 0]);
  const chunks = Object.entries({ IHDR: header, IDAT: deflateSync(Buffer.concat(filtered)) });
  return Buffer.concat([
    Buffer.alloc(8),
    ...chunks.flatMap(([type, data]) => {
      const length = Buffer.alloc(4);
      length.writeUInt32BE(data.length);
      return [length, Buffer.from(type), data, Buffer.alloc(4)];
    }),
  ]);
}

test('joins strips into one picture, whatever filters they begin with', async () => {
  const rows = Array.from({ length: 10 }, (_none, y) =>
    Buffer.from(Array.from({ length: ROW }, (_byte, x) => (x * x * 37 + y * 91 + x * y) % 256)),
  );
  // The second row's Paeth filter builds on the first, so a badly converted first row would spoil
  // both.
  const strips = [0, 1, 2, 3, 4].map((filter) => encode(rows.slice(2 * filter, 2 * filter + 2), [filter, 4]));
  const path = join(mkdtempSync(join(tmpdir(), 'png-')), 'whole.png');
  await writeJoinedPng(path, strips);

  const whole = readFileSync(path);
  assert.deepEqual([whole.readUInt32BE(16), whole.readUInt32BE(20)], [WIDTH, 10]);
  const parts: Buffer[] = [];
  // The first IDAT follows 8 bytes of signature and 25 of IHDR. The compressed stream may span
  // several.
  for (let at = 33; whole.toString('latin1', at + 4, at + 8) === 'IDAT'; at += whole.readUInt32BE(at) + 12) {
    parts.push(whole.subarray(at + 8, at + 8 + whole.readUInt32BE(at)));
  }
  const data = inflateSync(Buffer.concat(parts));
  const read = rows.map((_row, y) => data.subarray(y * (ROW + 1), (y + 1) * (ROW + 1)));
  const filters = read.map((row) => row[0] ?? 0);
  assert.deepEqual(
    filterRows(
      read.map((row) => row.subarray(1)),
      filters,
      true,
    ),
    rows,
  );
});
