/*
 * Writes logs as raw bytes to one temporary file, overwritten for each case, and reads them back
 * through `readLogRows`.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readLogRows } from './read-log.ts';

test("a log is read in UTF-8, or in Windows' own encoding if it has been saved in that", () => {
  const path = join(mkdtempSync(join(tmpdir(), 'log-')), 'log.csv');
  // Latin-1 makes "ü" the single byte 0xFC, which is never valid in UTF-8.
  const ansi = (text: string) => Buffer.from(text, 'latin1');
  // The 100,000 letters exceed one 64 KB read, so that "ü" comes in the second piece.
  const rows: [bytes: Buffer, cell: string][] = [
    [Buffer.from('\ufeffMüller'), 'Müller'],
    [ansi('Müller'), 'Müller'],
    [ansi(`${'x'.repeat(100_000)}\nMüller`), 'Müller'],
    [Buffer.concat([Buffer.from('Müller '), ansi('ü')]), 'Müller \ufffd'],
  ];
  for (const [bytes, cell] of rows) {
    writeFileSync(path, bytes);
    assert.equal([...readLogRows({ path, sha256: null })].at(-1)?.[0], cell);
  }
});
