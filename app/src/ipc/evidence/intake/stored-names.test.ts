/*
 * Checks the names under which imported files are stored, for both the template name and the
 * time-stamped original name. A shared request supplies the defaults, and the tables of cases give
 * an original name with the exact result expected. The long names matter most: they pin down how
 * much of the original text survives once the fixed parts and a reserve of 14 characters for a
 * later number are taken off.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeFileNamingSettings } from '../../../shared/settings/file-naming.ts';
import {
  resolveAutoLockedStoredName,
  resolveImportedStoredName,
  type StoredNameRequest,
} from './stored-names.ts';

/**
 * The time is built from local parts, month 11 being December, so the template's local date and
 * time read 20261221 and 1405 in any time zone. The existing name is in lower case and matches
 * "Taken.pdf", which gets a number only when `autoSequence` is on.
 */
const request = (
  originalName: string,
  settings = {},
  more: Partial<StoredNameRequest> = {},
): StoredNameRequest => ({
  originalName,
  eventAt: new Date(2026, 11, 21, 14, 5).toISOString(),
  caseNo: 'C-1',
  folder: 'D:',
  fileNaming: normalizeFileNamingSettings(settings),
  existingStoredNames: new Set(['c-1_20261221_1405_taken_evd.pdf']),
  ...more,
});

test('a template name keeps its fields whole and spells the description in ASCII', () => {
  // In the last case the prefix takes 18 characters, "_EVD.pdf" 8 and the reserve 14, which leaves
  // 255 - 40 = 215 for the description.
  const cases: readonly [original: string, settings: object, stored: string][] = [
    ['Interview Notes.PDF', { defaultInitials: 'jø' }, 'C-1_20261221_1405_Interview Notes_EVD_JO.pdf'],
    ['Málaga–Straße.jpeg', {}, 'C-1_20261221_1405_Malaga Strasse_EVD.jpeg'],
    ['.profile', { dateFormat: 'DDMMYYYY', includeTime: false }, 'C-1_21122026_profile_EVD.dat'],
    ['scan.', { templateOrder: ['desc'], separator: '/' }, 'scan_EVD_C-1_20261221_1405.dat'],
    ['שלום.a:b', {}, 'C-1_20261221_1405_file_EVD.a_b'],
    ['Taken.pdf', {}, 'C-1_20261221_1405_Taken_EVD.pdf'],
    ['Taken.pdf', { autoSequence: true }, 'C-1_20261221_1405_Taken_EVD_001.pdf'],
    [`${'a'.repeat(300)}.pdf`, {}, `C-1_20261221_1405_${'a'.repeat(215)}_EVD.pdf`],
  ];
  for (const [original, settings, stored] of cases) {
    assert.equal(resolveAutoLockedStoredName(request(original, settings)), stored);
  }
  // Required fields aren't shortened: 245 characters of prefix, 8 of suffix and the reserve of 14
  // make 267, so no room is left and the name is refused.
  assert.throws(
    () => resolveAutoLockedStoredName(request('a', {}, { caseNo: 'C'.repeat(230) })),
    /exceed 255/,
  );
});

test('a time-stamp name keeps its letters, and is cut between characters to what the file system counts', () => {
  const stamp = '_2026-12-21_200645123';
  // Stamp, extension and reserve take 21 + 4 + 14 = 39, leaving 216. Linux counts two bytes for
  // each "ж", so 108 fit. Each emoji is two units on Windows: after the "a", 107 fit and the last
  // unit stays unused rather than splitting a pair.
  const cases: readonly [original: string, platform: NodeJS.Platform, stored: string][] = [
    ['report.final.DOCX', 'win32', `report.final${stamp}.DOCX`],
    ['invoice\u202efdp.exe', 'win32', `invoice_fdp${stamp}.exe`],
    ['README', 'win32', `README${stamp}`],
    [`${'ж'.repeat(125)}.txt`, 'win32', `${'ж'.repeat(125)}${stamp}.txt`],
    [`${'ж'.repeat(125)}.txt`, 'linux', `${'ж'.repeat(108)}${stamp}.txt`],
    [`a${'😀'.repeat(120)}.txt`, 'win32', `a${'😀'.repeat(107)}${stamp}.txt`],
  ];
  for (const [original, platform, stored] of cases) {
    const eventAt = '2026-12-21T20:06:45.123Z';
    assert.equal(resolveImportedStoredName(request(original, {}, { platform, eventAt })), stored);
  }
});

test("on Windows other programs can open the stored file: its whole path fits, even with another name's number", () => {
  const folder = `C:\\ProgramData\\Kestrune\\evidence\\${'C'.repeat(60)}`;
  const more = { folder, platform: 'win32' } as const;
  for (const resolveName of [resolveImportedStoredName, resolveAutoLockedStoredName]) {
    const name = resolveName(request(`${'a'.repeat(300)}.pdf`, {}, more));
    // The folder and its backslash take 94 characters and the reserve 14, so a name of 151 fills
    // the path to exactly 259.
    assert.equal(`${folder}\\${name}_${Date.now()}`.length, 259);
    assert.match(name, /a{50}.*\.pdf$/);
    // Where even the shortest name doesn't fit, the file is stored all the same.
    assert.match(resolveName(request('a.pdf', {}, { ...more, folder: folder.repeat(3) })), /2026.*\.pdf$/);
  }
});
