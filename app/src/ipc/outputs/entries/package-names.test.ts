/*
 * Checks how names are shortened to keep package paths within 150 characters, using runs of x that
 * can be counted by hand. The digest in a shortened name is masked as #, which stands for nine
 * characters, so each row shows exactly what survives around it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  fitPackageEntryName,
  fitPackageFolderName,
  type PackageEntryName,
  packageReserve,
} from './package-names.ts';

const x = (count: number) => 'x'.repeat(count);
const withoutDigest = (name: string) => name.replace(/_[0-9a-f]{8}/, '#');

test('a file name that is too long keeps its prefix, start, end and extension', () => {
  const lockEnd = `_Lock_0001_${x(30)}`;
  // The second name has 151 characters, one too many: 150 less 9 for the mark and 4 for ".pdf"
  // leaves 137.
  const rows: [PackageEntryName, fitted: string][] = [
    [{ name: `${x(146)}.pdf` }, `${x(146)}.pdf`],
    [{ name: `${x(147)}.pdf` }, `${x(137)}#.pdf`],
    [
      { directory: 'Files/Video//', name: `${x(178)}_EVD_20240115_0930.mp4` },
      `${x(107)}#_EVD_20240115_0930.mp4`,
    ],
    [{ directory: x(140), prefix: 'EV_', name: `${x(99)}.pdf` }, `EV_${x(48)}#.pdf`],
    [{ name: 'scan.pdf', uniqueSuffix: '_1' }, 'scan#_1.pdf'],
    [{ name: `${x(150)}.${x(24)}` }, `${x(141)}#`],
    [{ name: `${x(150)}${lockEnd}.png`, keepEnd: lockEnd }, `${x(96)}#${lockEnd}.png`],
    [{ name: `${x(134)}. 😀${x(50)}.pdf` }, `${x(134)}#.pdf`],
  ];
  for (const [entry, fitted] of rows) assert.equal(withoutDigest(fitPackageEntryName(entry)), fitted);
  assert.notEqual(fitPackageEntryName({ name: `${x(200)}1` }), fitPackageEntryName({ name: `${x(200)}2` }));
});

test('a folder leaves room for what it will hold, down to its own minimum', () => {
  const reserve = packageReserve('History', { file: x(100) });
  // "History/" and 64 of the file's 100 characters make 72; the 1 is the slash after the folder.
  assert.equal(fitPackageFolderName({ name: x(200), reserve }).length, 150 - 72 - 1);
  // Only 150 - 141 = 9 would be left, so the minimum of 24 applies: 15 and the mark.
  assert.equal(withoutDigest(fitPackageFolderName({ name: `${x(99)}.v2`, reserve: 140 })), `${x(15)}#`);
});
