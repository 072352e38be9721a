/*
 * Plans packages without a disk or a database and compares the folders and names that come out.
 * The tests reach the service through one helper, which supplies a case and default evidence
 * fields so that a test states just what matters to it. Folder rules are built in memory and
 * passed with the request. The tests cover routing by document type, tokens and illegal names,
 * cuts to length, clashes between shortened names, and the separate tree for custody items.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ExportFolderRule } from '../../shared/document-types.ts';
import { createSettingsResolver } from '../workspace/settings-resolver.ts';
import { createExportPlanningService, type ExportPlanRequest } from './export-planning-service.ts';

/**
 * The return type never fits whatever database type the two factories expect, so no cast is
 * needed.
 */
function ensureDb(): never {
  throw new Error('The database is locked.');
}
const settings = createSettingsResolver({ ensureDb, getDefaultEvidenceRoot: () => '/evidence' });
const { resolveExportPlan } = createExportPlanningService({ ensureDb, settings });

/**
 * An item's id is its position plus one, and its own fields override the defaults. The case values
 * are awkward on purpose: the number has outer spaces and a slash, and the status holds both a
 * replacement pattern and a token.
 */
const plan = (items: ExportPlanRequest['evidence'], request: Partial<ExportPlanRequest> = {}) =>
  resolveExportPlan({
    caseNo: ' C/7 ',
    caseMeta: { investigator: 'A. Smith Jr.', status: '$& {year}' },
    evidence: items.map((item, index) => ({ id: index + 1, itemType: 'file', storedName: 'a', ...item })),
    ...request,
  });

/**
 * The id equals the name, so a test can give a parent by name. Names within one rule set must
 * therefore differ.
 */
const rule = (name: string, parentId: string | null, ...accepts: string[]): ExportFolderRule => ({
  id: name,
  name,
  parentId,
  accepts,
  createIfEmpty: false,
});

test('a file goes to the deepest rule that names its kind, else to the unmatched, else to the catch-all', () => {
  // With no filter words, normAccepts reads the rule as a catch-all.
  const top = rule('Top', null);
  // In the MIS row, Rest also takes unmatched files and so ranks as general, which lets the later
  // Mis win. In the loop row, A and B are each other's parent and C's parent is absent, so none of
  // them has a folder and Top remains.
  const rows: [docType: string, rules: ExportFolderRule[], folder: string][] = [
    ['pho', [], 'Files/Images'],
    ['STM', [], 'Files/Documents'],
    ['', [], 'Files/Other'],
    ['STM', [rule('Docs', null, 'doc:DOC'), rule('Said', null, 'DOC:stm')], 'Said'],
    ['IMG', [rule('A', null, 'doc:IMG'), rule('B', null, 'doc:IMG')], 'A'],
    ['IMG', [rule('A', null, 'doc:IMG'), rule('Raw', 'A', 'doc:IMG')], 'A/Raw'],
    ['MIS', [rule('Rest', null, 'doc:MIS', 'unmatched'), rule('Mis', null, 'doc:MIS')], 'Mis'],
    ['', [top, rule('Deep', 'Top', 'all'), rule('Rest', null, 'unmatched')], 'Rest'],
    ['', [top, rule('Word', 'Top', 'Images', 'doc:'), rule('Old', 'Top', 'images')], 'Top/Old'],
    ['IMG', [top, rule('A', 'B', 'doc:IMG'), rule('B', 'A', 'all'), rule('C', 'gone', 'all')], 'Top'],
    ['IMG', [rule('Video', null, 'video')], 'Files'],
  ];
  for (const [docType, exportFolderRules, folder] of rows) {
    const { files } = plan([{ docType, storedName: 'a.JPG' }], { exportFolderRules });
    assert.equal(files[0]?.relativePath, `${folder}/a.JPG`);
  }
});

test('a rule gives exactly one folder, with its tokens filled in, that Windows can open', (t) => {
  // The time is local and just before midnight. West of Greenwich the UTC date is already 6 March,
  // so a stamp made from UTC would fail there.
  t.mock.timers.enable({ apis: ['Date'], now: new Date(2024, 2, 5, 23, 59) });
  const rows = [
    ['{CASENO}_{date} {year}-{month}', 'C_7_20240305 2024-03'],
    ['{status} {priority} {other}', '$& {year} file {other}'],
    ['{investigator}', 'A. Smith Jr'],
    ['../a', '.._a'],
    ['..', 'folder'],
    ['', 'file'],
    ['nul.', '_nul'],
  ] as const;
  for (const [name, folder] of rows) {
    assert.equal(plan([], { exportFolderRules: [rule(name, null)] }).evidenceFolder, folder);
  }
});

test('a folder name that no drive could store is cut, and stays different from others', () => {
  // The mark # replaces the hash suffix, so the expected values show where the cut falls without
  // fixing the hash.
  const folderOf = (name: string) =>
    plan([], { exportFolderRules: [rule(name, null)] }).evidenceFolder.replace(/_[0-9a-f]{8}$/, '#');
  // This character takes 3 bytes in UTF-8, so 85 of them fill the 255 bytes exactly and nothing is
  // cut.
  assert.equal(folderOf('証'.repeat(85)), '証'.repeat(85));
  // 86 characters need 258 bytes. The suffix takes 9, which leaves 246, or 82 whole characters.
  assert.equal(folderOf('証'.repeat(86)), `${'証'.repeat(82)}#`);
  // The two names differ only in character 301, beyond the cut, so the hash alone can tell them
  // apart.
  const { evidenceFolder: one } = plan([], { exportFolderRules: [rule(`${'x'.repeat(300)}1`, null)] });
  const { evidenceFolder: other } = plan([], { exportFolderRules: [rule(`${'x'.repeat(300)}2`, null)] });
  assert.notEqual(one, other);
});

test('shortened names are made unique in their folder, and names that fit stay as they are', () => {
  const long = { storedName: `${'x'.repeat(300)}.mp4` };
  const flat = { fileNaming: { autoFolders: false }, storage: { autoManifest: false } };
  // A first plan reveals the shortened name, which the next plan then uses as a stored name in
  // capitals.
  const shortened = plan([long], flat).files[0]?.outputName ?? '';
  // Both long names shorten to the same text, which also equals the third name but for case. The
  // third fits and keeps its name, so the other two take the numbers.
  const { files, manifestFiles } = plan([long, long, { storedName: shortened.toUpperCase() }, {}, {}], flat);
  const ends = files.map(({ relativePath }) => relativePath.replace(/x+_[0-9a-f]{8}/i, '…'));
  assert.deepEqual(ends, ['Files/…_1.mp4', 'Files/…_2.mp4', 'Files/….MP4', 'Files/a', 'Files/a']);
  // The 150 characters include the folder and its slash, which leaves 144 for the name.
  assert.deepEqual([files[0]?.relativePath.length, files[0]?.docTypeFolder, manifestFiles], [150, '', []]);
});

test('custody items get folders of their own, and join the files only on request', () => {
  const items = [
    { itemType: 'evidence_file', storedName: 'door.mp4' },
    { itemType: 'physical', storedName: 'Knife', attachmentName: 'lab.pdf' },
    { itemType: 'physical' },
  ];
  const { files, custodyItems } = plan(items);
  assert.deepEqual(files, []);
  assert.deepEqual(
    custodyItems.map(({ attachmentRelativePath }) => attachmentRelativePath),
    [
      'Evidence/Digital/EV-0001_door/EV-0001_COC_door.mp4',
      'Evidence/Physical/EV-0002_Knife/EV-0002_COC_lab.pdf',
      null,
    ],
  );
  // Only the digital item joins the files. The physical ones stay out, even the one with an
  // attachment.
  assert.deepEqual(plan(items, { includeEvidenceFilesInFilesTree: true }).files, [
    { evidenceId: 1, outputName: 'door.mp4', docTypeFolder: 'Other', relativePath: 'Files/Other/door.mp4' },
  ]);
});
