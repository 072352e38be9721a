/*
 * Checks how a file's type, size and dates are turned into text, using tables of inputs and
 * expected results. The size test groups digits with the same locale call as the helper, so it
 * does not depend on the machine's locale.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  formatEvidenceDateTime,
  formatExactSize,
  libraryItemDate,
  resolveEvidenceDisplayType,
} from './file-display.ts';

test('the shown type is the MIME type, else what the extension says, else the document type', () => {
  const cases = [
    [{ mimeType: 'Video/MP4', originalName: 'a.pdf' }, 'video/mp4'],
    [{ originalName: 'a.HEIC', docType: 'CCTV' }, 'Image'],
    [{ storedName: 'a.pdf' }, 'application/pdf'],
    [{ originalName: 'a.pdf.bin', docType: ' CCTV ' }, 'CCTV'],
    [{}, '—'],
  ] as const;
  // Fills the fields a case leaves out, because the function calls string methods on them.
  const blank = { mimeType: '', originalName: '', storedName: '', docType: '' };
  for (const [item, type] of cases) assert.equal(resolveEvidenceDisplayType({ ...blank, ...item }), type);
});

test('a size is rounded in its unit and followed by the exact count', () => {
  const cases = [
    [0, '0 B'],
    [1023, '1023 B'],
    [1536, '2 KB'],
    [1024 ** 2, '1.0 MB'],
    [1.75 * 1024 ** 3, '1.8 GB'],
  ] as const;
  for (const [bytes, size] of cases) {
    assert.equal(formatExactSize(bytes), `${size} (${bytes.toLocaleString()} bytes)`);
  }
});

test('an instant is shown on its local day, and a bare date is never shifted', (t) => {
  const zone = process.env.TZ;
  t.after(() => {
    // Assigning undefined to an environment variable would store the text "undefined", so an unset
    // zone has to be deleted.
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  });
  // New York is four hours behind UTC in September, so 01:30Z becomes 21:30 on the day before.
  process.env.TZ = 'America/New_York';
  assert.equal(formatEvidenceDateTime('2026-09-24'), 'Sep 24, 2026');
  assert.equal(formatEvidenceDateTime('2026-09-24T01:30:00Z'), 'Sep 23, 2026, 21:30');
  assert.equal(libraryItemDate({ eventAt: '2026-09-24', createdAt: null }), 'Sep 24, 2026');
  assert.equal(libraryItemDate({ eventAt: '', createdAt: '2026-09-24T01:30:00Z' }), 'Sep 23, 2026');
  assert.equal(libraryItemDate({ eventAt: 'last week', createdAt: null }), '');
});
