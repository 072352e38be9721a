/*
 * Checks the judgement whether a recorded file lies where the storage keeps a case's files. Most
 * tests call classifyByFolders, which works on the path's text alone, and pass it Windows or POSIX
 * rules, so their rows give the same result on any system. The last test goes through
 * classifyManagedEvidencePath, which first judges the text and then looks at the disk, so it needs
 * a real temporary folder. The claims come from one helper, and each test changes just the fields
 * it is about.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join, posix, win32 } from 'node:path';
import { describe, test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import {
  classifyByFolders,
  classifyManagedEvidencePath,
  type EvidencePathClaim,
} from './managed-evidence-ownership.ts';

/**
 * `more` is spread last, so a row can replace any default, the data folder C:\D included.
 */
const claim = (filePath: string, more: Partial<EvidencePathClaim> = {}): EvidencePathClaim => ({
  filePath,
  caseNo: '2024-001',
  role: 'primary',
  managedStorageBase: 'C:\\D',
  ...more,
});
const custody = { role: 'custody', evidenceId: 7 } as const;
const entity = { role: 'entity' } as const;

describe('a case owns a file that lies where the storage keeps it', () => {
  // An empty owner stands for the file's parent folder. The third row expects root and owner in
  // the record's own letter case, not in that of the case number. In the second, the search starts
  // at ...\old\2024-001, finds no match, and succeeds one folder up, at ...\old. Custody also
  // accepts the case folder, and entity photos may lie at any depth below theirs.
  const rows: [filePath: string, more: Partial<EvidencePathClaim>, root: string, owner: string][] = [
    ['C:\\D\\evidence\\2024-001\\photo.jpg', {}, 'C:\\D\\evidence', 'C:\\D\\evidence\\2024-001'],
    ['C:\\D\\evidence-custom\\old\\2024-001\\a.pdf', {}, 'C:\\D\\evidence-custom\\old', ''],
    ['c:\\d\\Evidence\\Case-A\\a.pdf', { caseNo: 'CASE-a' }, 'c:\\d\\Evidence', 'c:\\d\\Evidence\\Case-A'],
    [
      'C:\\D\\evidence\\_physical\\ev-7\\a.jpg',
      custody,
      'C:\\D\\evidence',
      'C:\\D\\evidence\\_physical\\ev-7',
    ],
    ['C:\\D\\evidence\\2024-001\\a.jpg', custody, 'C:\\D\\evidence', 'C:\\D\\evidence\\2024-001'],
    [
      'C:\\D\\evidence\\2024-001\\_entity-photos\\person\\12\\a.jpg',
      entity,
      'C:\\D\\evidence',
      'C:\\D\\evidence\\2024-001\\_entity-photos',
    ],
  ];
  for (const [filePath, more, impliedRoot, owner] of rows) {
    test(`${more.role ?? 'primary'} ${filePath}`, () => {
      const ownerDirectory = owner || win32.dirname(filePath);
      const ownership = classifyByFolders(claim(filePath, more), win32);
      assert.deepEqual(ownership, { ok: true, impliedRoot, ownerDirectory });
    });
  }
});

describe('a case does not own', () => {
  // The statement and the files among media or photos do have a parent that fits the case, but the
  // folder above it can't be an evidence root. C:\Data begins with the text C:\D, yet lies outside
  // it. The path with ".." would resolve to the case's own folder, so it must be refused before it
  // is resolved.
  const rows: [what: string, reason: string, filePath: string, more?: Partial<EvidencePathClaim>][] = [
    ['a file in a folder within its own', 'unexpected_folder', 'C:\\D\\evidence\\2024-001\\sub\\a.jpg'],
    ["another case's file", 'unexpected_folder', 'C:\\D\\evidence\\2024-002\\a.jpg'],
    ["another item's media", 'unexpected_folder', 'C:\\D\\evidence\\_physical\\ev-8\\a.jpg', custody],
    ['media as evidence', 'unexpected_folder', 'C:\\D\\evidence\\_physical\\ev-7\\a.jpg'],
    ['a statement', 'unexpected_folder', 'C:\\D\\Statements\\2024-001\\a.pdf'],
    ['a file without an evidence root', 'unexpected_folder', 'C:\\D\\2024-001\\a.pdf'],
    ['a file among the media', 'unexpected_folder', 'C:\\D\\evidence\\_physical\\2024-001\\a.jpg'],
    [
      "a file among another case's entity photos",
      'unexpected_folder',
      'C:\\D\\evidence\\2\\_Entity-Photos\\2024-001\\_entity-photos\\a.jpg',
      entity,
    ],
    [
      'the media of all items, whatever its number',
      'unexpected_folder',
      'C:\\D\\evidence\\_physical\\a.jpg',
      { caseNo: '_Physical' },
    ],
    ['anything without a valid number', 'unexpected_folder', 'C:\\D\\evidence\\a\\a.jpg', { caseNo: 'a.' }],
    ['a file outside the data folder', 'outside_managed_storage', 'C:\\Data\\evidence\\2024-001\\a.jpg'],
    ['a relative path', 'unsafe_path', 'evidence\\2024-001\\a.jpg'],
    ['a path that goes up and comes back', 'unsafe_path', 'C:\\D\\evidence\\2024-001\\x\\..\\a.jpg'],
    ['a device path', 'unsafe_path', '\\\\?\\C:\\D\\evidence\\2024-001\\a.jpg'],
    ['a path with a zero byte', 'unsafe_path', 'C:\\D\\evidence\\2024-001\\a.jpg\0'],
    ['an empty path', 'unsafe_path', ' '],
  ];
  for (const [what, reason, filePath, more] of rows) {
    test(what, () => {
      // Strict equality also proves that the check on the text adds no `detail`.
      assert.deepEqual(classifyByFolders(claim(filePath, more), win32), { ok: false, reason });
    });
  }
});

test('where letter case counts, another letter case is another case', () => {
  const upper = claim('/d/evidence/CASE/a.jpg', { caseNo: 'case', managedStorageBase: '/d' });
  assert.deepEqual(classifyByFolders(upper, posix), { ok: false, reason: 'unexpected_folder' });
});

// The claim has no evidenceId, so it counts as 0, and ev-0 is just the folder that would be built
// for 0. The error comes before the path is read, so the test needs no path rules.
test('custody media are judged only for an item', () => {
  assert.throws(() => classifyByFolders(claim('C:\\D\\evidence\\_physical\\ev-0\\a', { role: 'custody' })), {
    message: 'Custody media ownership requires a positive evidence ID.',
  });
});

test('a file need not exist, but no link may lead to it', { skip: noFolderLinks }, () => {
  // The temporary folder may itself be reached through a link, so its real path is taken and the
  // link made below is the one under test.
  const base = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'ownership-')));
  fs.mkdirSync(join(base, 'evidence', 'other'), { recursive: true });
  const photo = claim(join(base, 'evidence', '2024-001', 'photo.jpg'), { managedStorageBase: base });
  // The folder 2024-001 doesn't exist yet. The walk down from the base stops at the first missing
  // name and accepts the rest.
  assert.equal(classifyManagedEvidencePath(photo).ok, true);
  // The link's target lies within the data folder, and the path is still refused: the link itself
  // counts, not where it leads. Node heeds the type "junction" on Windows alone.
  fs.symlinkSync(join(base, 'evidence', 'other'), join(base, 'evidence', '2024-001'), 'junction');
  assert.deepEqual(classifyManagedEvidencePath(photo), {
    ok: false,
    reason: 'unsafe_path',
    detail: 'Managed evidence paths cannot contain reparse points.',
  });
});
