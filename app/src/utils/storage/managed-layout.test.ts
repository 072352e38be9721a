/*
 * Pins the exact folder and file names that the storage builds, since files already recorded are
 * found again by the same names. The tests cover the builders' results, the identities they refuse
 * with an error code, the data folder's reserved folders, and the names given to new files of
 * physical items. Nothing is written to disk.
 */
import assert from 'node:assert/strict';
import { join, win32 } from 'node:path';
import { test } from 'node:test';
import * as layout from './managed-layout.ts';

test('each area names the folders of a case in its own way', () => {
  const rows: [path: string, expected: string][] = [
    [layout.buildManagedCaseDirectory('/d/evidence', ' 2024-001'), '/d/evidence/2024-001'],
    [layout.buildCaseEntityPhotoDirectory('/d/evidence', '7'), '/d/evidence/7/_entity-photos'],
    [layout.getPhysicalEvidenceDir('/d/evidence', 7), '/d/evidence/_physical/ev-7'],
    [layout.buildManagedReconCaseDirectory('/d', 12), '/d/recon-assets/case-12'],
    [layout.buildManagedMapSnapshotCaseDirectory('/d', 12), '/d/map-snapshots/case-12'],
    [layout.buildManagedStatementRevisionDirectory('/d', 12, 7, 3), '/d/statements/case-12/STM-007/R03'],
    [
      layout.buildManagedStatementRevisionDirectory('/d', 12, 1234, 100),
      '/d/statements/case-12/STM-1234/R100',
    ],
    [layout.buildManagedMapPlanDirectory('/d', 12, 'a'), '/d/map-plans/case-12/a'],
  ];
  // join turns the slashes of the expected path into the system's own, so the rows hold on Windows
  // too.
  for (const [path, expected] of rows) assert.equal(path, join(expected));
});

test('an identity that could name another folder builds none', () => {
  // "..x" passes the check of the case number, being neither "." nor ".." and not ending in a
  // period. The check that the folder lies inside the root refuses it, with the same code. The
  // plan ID of 81 characters is one over the limit.
  const rows: [code: string, build: () => string][] = [
    ['QEL_CASE_STORAGE_IDENTITY_INVALID', () => layout.buildManagedCaseDirectory('/d/evidence', '..x')],
    ['QEL_MAP_PLAN_STORAGE_IDENTITY_INVALID', () => layout.buildManagedMapPlanDirectory('/d', 1, '-a')],
    ['QEL_MAP_PLAN_STORAGE_IDENTITY_INVALID', () => layout.buildManagedMapPlanDirectory('/d', 1, 'a_b')],
    [
      'QEL_MAP_PLAN_STORAGE_IDENTITY_INVALID',
      () => layout.buildManagedMapPlanDirectory('/d', 1, 'a'.repeat(81)),
    ],
    [
      'QEL_STATEMENT_STORAGE_IDENTITY_INVALID',
      () => layout.buildManagedStatementRevisionDirectory('/d', 1, 1, 0),
    ],
    ...[0, -1, 1.5, Number.NaN].map((id): [string, () => string] => [
      'QEL_RECON_STORAGE_IDENTITY_INVALID',
      () => layout.buildManagedReconCaseDirectory('/d', id),
    ]),
  ];
  for (const [code, build] of rows) assert.throws(build, { code });
});

test("the data folder's own folders are known in every spelling that opens them", () => {
  // Just the first folder below the data folder counts, so evidence\exports is not reserved, and
  // neither is the data folder itself.
  const rows: [path: string, isOwn: boolean][] = [
    ['C:\\D\\exports\\x', true],
    ['c:\\d\\EXPORTS. ', true],
    ['C:\\D\\branding:x', true],
    ['C:\\D\\evidence', false],
    ['C:\\D\\evidence\\exports', false],
    ['C:\\D', false],
    ['C:\\exports', false],
  ];
  for (const [path, isOwn] of rows) {
    assert.equal(layout.isInManagedDataFolder('C:\\D', path, win32), isOwn, path);
  }
});

test('a file of a physical item gets a name that is safe from end to end', (t) => {
  // The clock stands at 5, which makes the time in each file name predictable.
  t.mock.timers.enable({ apis: ['Date'], now: 5 });
  // In the second row the name comes from the fallback and the extension from the source, so "png"
  // is dropped. "***" leaves nothing usable, so the name becomes "photo". "ends." has an empty
  // extension and gets "bin".
  const rows: [kind: 'image' | 'attachment', source: string, fallback: string, name: string][] = [
    ['image', '/x/IMG.JPEG', '', 'photo_5_IMG.jpeg'],
    ['image', '/x/IMG.JPEG', 'Front door.png', 'photo_5_Front_door.jpeg'],
    ['image', '', '***', 'photo_5_photo.jpg'],
    ['attachment', '/x/report', '', 'attachment_5_report.bin'],
    ['attachment', '', 'a.txt:hidden', 'attachment_5_a.txt_hidden'],
    ['attachment', '/x/ends.', '', 'attachment_5_ends.bin'],
  ];
  for (const [kind, source, fallback, name] of rows) {
    const path = layout.buildPhysicalEvidencePath('/d', 7, kind, source, fallback);
    assert.equal(path, join(`/d/_physical/ev-7/${name}`));
    assert.equal(layout.isManagedPhysicalEvidencePath('/d', 7, path), true);
    assert.equal(layout.isManagedPhysicalEvidencePath('/d', 8, path), false);
  }
});
