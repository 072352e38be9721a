/*
 * Exports whole packages from a test workspace and checks their files, manifest, notice, reports,
 * audit rows and package record against each other. A test fills the case, may set hooks that act
 * while the export runs, saves, and then reads the package back from disk. The last two tests call
 * the capacity checks directly, since cases of thousands of items would be slow to export.
 * Expected evidence ids and item numbers follow from the order in which files are added, so that
 * order matters.
 */
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { test } from 'node:test';
import { bytesOf, RED } from '../../../../../tests/cases/photos.ts';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { noFfmpeg } from '../../../../../tests/lacking.ts';
import type { CaseBundle } from '../../../shared/cases/case-bundle.ts';
import type { ExportSections } from '../../../shared/packages/export-result.ts';
import { listManifestEntries } from '../../../shared/packages/manifest.ts';
import { hashOf } from '../../outputs/originals/test-originals.ts';
import { admitPackage, assertFitsPackage } from './capture-originals.ts';
import { openPackageWorkspace, readPackage } from './test-package.ts';

/**
 * The manifest isn't mentioned, so a package made with these options still has one unless an
 * option or the storage setting turns it off.
 */
const NOTHING = {
  includeFiles: false,
  includeEvidenceCoc: false,
  includeReport: false,
  includeTimeline: false,
  includeLinkAnalysis: false,
};

test('a package holds every part, lists each file once, and is recorded in the case', {
  skip: noFfmpeg,
}, async (t) => {
  const ws = openPackageWorkspace(t);
  const image = bytesOf(RED);
  const plain = ws.addFile('scene.png', {}, image);
  // A file of zero bytes must be copied like the others, not treated as missing.
  ws.addFile('empty.txt', {}, '');
  // The attachment has the name of the item's own file.
  const attachment = ws.write('C-1/attached.txt', 'attached');
  const held = ws.addFile('log.txt', {
    item_type: 'evidence_file',
    attachment_path: attachment,
    attachment_name: 'log.txt',
    attachment_hash: hashOf('attached'),
  });
  // Two people with the same name and the same picture: their photos have to get different names,
  // ending in no_1 and no_2.
  for (let twins = 0; twins < 2; twins++) {
    ws.setPhoto('person', ws.insert('case_people', { first_name: 'Alex', last_name: 'Quinn' }), image);
  }

  // The unusual x of 1234 is looked for in the graph below, which proves that the position sent
  // with the options was used.
  const options = { linkAnalysisPositions: [{ id: 'person_1', x: 1234, y: 0 }] };
  const answer = await ws.save(options, { signoff: { purpose: 'For the court', managerName: 'Mo Manager' } });
  assert.match(ws.published().join(), /^C-1_Export_\d\d_\d\d_\d\d_\d{4}\.zip$/);
  const { files, text, manifest, notice } = readPackage(answer.zipPath);
  const folder = 'Evidence/Digital/EV-0003_log';
  // Cuts the subfolders below Files, so that "Files/x/scene.png" becomes "Files/scene.png" and the
  // test doesn't depend on the folder rules. Paths in People are left whole, as their names are
  // under test.
  assert.deepEqual(files.map((name) => name.replace(/^Files\/(?!People).*\//, 'Files/')).sort(), [
    'Audit Timeline/C-1_Audit_Data.json',
    'Audit Timeline/C-1_Timeline_Report.pdf',
    'C-1_Incident_Report.pdf',
    `${folder}/EV-0003_COC_log.txt`,
    `${folder}/EV-0003_COC_log_1.txt`,
    `${folder}/EV-0003_log_COC.pdf`,
    'Files/People/01_Alex_Quinn_no_1.png',
    'Files/People/02_Alex_Quinn_no_2.png',
    'Files/empty.txt',
    'Files/scene.png',
    'Integrity_Notice.json',
    'Link Analysis/C-1_Link_Analysis.pdf',
    'Manifest/C-1_Manifest.pdf',
    'Manifest/manifest.json',
    'Manifest/manifest.txt',
    'verify_integrity.html',
  ]);
  const listed = listManifestEntries(manifest()).map(({ relativePath }) => relativePath);
  // The manifest can't list itself, since it can't contain its own hash. Adding it must give
  // exactly the files of the package, with no duplicate.
  assert.deepEqual([...listed, 'Manifest/manifest.json'].sort(), files);
  assert.equal(manifest().totalFiles, listed.length);
  assert.equal(text(`${folder}/EV-0003_COC_log_1.txt`), 'attached');
  // Pins the two-space indent, the version as the first key and the newline at the end.
  assert.match(text('Audit Timeline/C-1_Audit_Data.json'), /^{\n {2}"formatVersion": 2,.*}\n$/s);

  const graph = text('Link Analysis/C-1_Link_Analysis.pdf');
  // The workspace's PDFs can be read as text with their markup, so drawn elements can be searched
  // for.
  assert.ok(['<circle cx="1234"', 'Alex Quinn', 'Exported by Ana'].every((part) => graph.includes(part)));

  const report = text('C-1_Incident_Report.pdf');
  assert.ok(['Mo Manager', 'EV-0003_COC_log.txt', 'data:image/jpeg'].every((part) => report.includes(part)));
  assert.doesNotMatch(report, /01_Alex_Quinn/);
  const { acknowledgment, originals, reportChecks } = notice();
  // Six originals: three files, one attachment and two portraits. All have a baseline, so no box
  // was shown and nothing had to be acknowledged.
  assert.deepEqual([acknowledgment, originals.length, reportChecks.length, ws.boxes], [null, 6, 6, []]);

  const [record] = ws.db.listPackages(1);
  // The 2 is the id of empty.txt, which was added second.
  assert.deepEqual(
    [answer.ok, record?.packageHash, record?.purpose, record?.evidenceIds.toSorted()],
    [true, answer.zipHash, 'For the court', [plain, 2, held]],
  );
  const name = basename(answer.zipPath);
  const rows = ws.auditRows();
  assert.deepEqual(
    rows.map(({ message }) => message),
    [
      'Export options resolved',
      'Export file staging complete',
      `Package created: ${name} (v1)`,
      `Export package created: ${name}`,
    ],
  );
  assert.deepEqual(rows.at(-1)?.meta.fileNames.toSorted(), [
    '01_Alex_Quinn_no_1.png',
    '02_Alex_Quinn_no_2.png',
    'EV-0003_COC_log.txt',
    'EV-0003_COC_log_1.txt',
    'empty.txt',
    'scene.png',
  ]);
  // The receipt in the audit log must be the hash of the notice exactly as it was written to the
  // package.
  assert.equal(rows.at(-1)?.meta.originalInventoryReceipt.sha256, hashOf(text('Integrity_Notice.json')));
});

test('a package without a section does not deny what the case has', { skip: noFfmpeg }, async (t) => {
  const ws = openPackageWorkspace(t);
  const picture = ws.addFile('scene.png', {}, bytesOf(RED));
  const held = ws.addFile('phone.bin', { item_type: 'evidence_file' });
  for (const id of [picture, held])
    ws.db.editEvidenceNote({ caseId: 1, evidenceId: id }, `note ${id}`, 'Ana');

  // Drops everything before the body, then turns each run of tags and spaces into one space.
  // Neighbouring cells such as "note 1" and "phone.bin" can so be matched as one phrase.
  const textOf = (html: string) => html.replace(/^.*<body/s, '').replace(/(<[^>]*>|\s)+/g, ' ');
  async function exportWith(options: object) {
    const { files, text, manifest } = readPackage((await ws.save({ ...NOTHING, ...options })).zipPath);
    const report = textOf(text('C-1_Incident_Report.pdf'));
    return { report, manifest: files.includes('Manifest/manifest.json') ? manifest() : null };
  }
  const reportOnly = await exportWith({ includeReport: true });
  // The report still counts both files and shows their notes, and says that the files themselves
  // are left out, so a reader won't take the case for empty.
  for (const part of [
    'Digital Evidence (2 files, 0 in this package)',
    'Their chain-of-custody reports, files and photos are not in this package.',
    'File Notes (2) scene.png note 1 phone.bin note 2 SHA',
  ]) {
    assert.ok(reportOnly.report.includes(part), part);
  }
  assert.deepEqual(reportOnly.manifest?.sections, {
    included: ['Incident Report', 'Manifest'],
    excluded: ['Files', 'Evidence and Chain of Custody', 'Audit Timeline', 'Link Analysis', 'Timeline Recon'],
  });
  assert.deepEqual(reportOnly.manifest?.historyScope, { logsIncluded: 0, fullHistory: false });
  // Without a purpose in the sign-off, the record lists the included sections instead.
  assert.equal(ws.db.listPackages(1)[0]?.purpose, 'Incident Report, Manifest');

  const withFiles = await exportWith({ includeReport: true, includeFiles: true, includeManifest: false });
  // Only scene.png counts as being in the package. The item phone.bin travels with the custody
  // section, which is off, yet its note is printed all the same.
  assert.match(withFiles.report, /Digital Evidence \(2 files, 1 in this package\)/);
  assert.match(withFiles.report, /phone\.bin note 2 1 image note is shown/);
  assert.match(withFiles.report, /This package was made without a manifest\. File hashes are still listed/);
  // The report words this differently from the option above, because here the setting turned the
  // manifest off.
  ws.db.setSetting('storage', { includeManifest: false });
  const { report } = await exportWith({ includeReport: true });
  assert.match(report, /disabled in Storage settings for this export\. No manifest\.json/);
});

test('a package shows the case as it was when its destination had been chosen', {
  skip: noFfmpeg,
}, async (t) => {
  const ws = openPackageWorkspace(t);
  const { db } = ws;
  ws.addFile('scene.txt');
  ws.addFile('phone.bin', { item_type: 'evidence_file' });
  // Adds one of each kind of record, marked with the moment it was made, so that a leak of late
  // data can be traced to its kind.
  const work = (text: string) => {
    db.addComment(1, { body: `comment ${text}` }, 'Bo');
    db.addTask(1, { title: `task ${text}` }, 'Bo');
    db.unaudited('test', () => db.addCustodyEvent(2, { resultingState: 'in_lab', notes: `moved ${text}` }));
    ws.insert('case_people', { first_name: `Person ${text}` });
    ws.addFile(`file ${text}.txt`);
  };
  let choosing = true;
  ws.hooks.onChoose = () => work('before');
  // The step that announces the destination only flips the flag. Each later step changes the case
  // again, so a part that read live data instead of the captured state would pick up an "after".
  ws.hooks.onStep = (step) => {
    if (choosing && step.startsWith('Destination selected')) choosing = false;
    else if (!choosing) work('after');
  };
  const { zipPath } = await ws.save();
  const { files, text } = readPackage(zipPath);
  // File names are searched as well as contents. The .bin file isn't text and is left out of the
  // reading.
  const everything =
    files.join() +
    files
      .filter((name) => !name.endsWith('.bin'))
      .map(text)
      .join();
  for (const what of ['comment', 'task', 'moved', 'Person', 'file']) {
    assert.ok(everything.includes(`${what} before`), what);
    assert.ok(!everything.includes(`${what} after`), what);
  }
});

for (const compress of [true, false]) {
  const form = compress ? 'ZIP' : 'folder';
  test(`a ${form} with nothing requested holds only the notice, and takes a free name, also on FAT`, async (t) => {
    pretendFatVolume(t);
    // Months count from 0, so 2 is March and the name becomes 25_03_07_0905. The clock stands
    // still, so the second export meets the name of the first and takes _1.
    t.mock.timers.enable({ apis: ['Date'], now: new Date(2025, 2, 7, 9, 5) });
    const ws = openPackageWorkspace(t);
    ws.addFile('gone.txt', { path: null });
    // The setting outranks the option: the options below ask for a manifest, but none is written.
    ws.db.setSetting('storage', { includeManifest: false });
    const options = { ...NOTHING, includeManifest: true, compress };
    const [first, second] = [await ws.save(options), await ws.save(options)];
    const extension = compress ? '.zip' : '';
    assert.deepEqual(ws.published(), [
      `C-1_Export_25_03_07_0905${extension}`,
      `C-1_Export_25_03_07_0905_1${extension}`,
    ]);
    // The Files folder is there even though the only item has no path and so nothing to copy.
    assert.deepEqual(readPackage(second.zipPath).names, ['Files', 'Integrity_Notice.json']);
    const hashes = [first.zipHash, ws.db.listPackages(1)[0]?.packageHash];
    // Only a ZIP is a single file that can be hashed. For a folder, both the answer and the record
    // have no hash.
    assert.deepEqual(
      [first.ok, first.exportResult.completedSections.compressedPackage, ...hashes.map(Boolean)],
      [true, compress, compress, compress],
    );
  });
}

test('names that Windows would merge or refuse get paths of their own', async (t) => {
  const ws = openPackageWorkspace(t);
  // The user's folder differs from the package's own Manifest folder only in case, so Windows
  // would merge the two. The user's manifest.json must then give way and become manifest_1.json.
  ws.db.setSetting('export_folder_rules', [
    { id: 'root', name: 'MANIFEST', parentId: null, accepts: ['all'], createIfEmpty: true },
  ]);
  // Covers names that differ only in case, a reserved device name, trailing dots, the package's
  // own manifest, and one word in composed and decomposed Unicode.
  const names = ['note.txt', 'NOTE.txt', 'con.txt', 'dots..', 'manifest.json', 'caf\u00e9', 'cafe\u0301'];
  // On disk the files are called 0, 1 and so on, so the test doesn't need a file system that
  // accepts the odd names.
  for (const [index, name] of names.entries()) ws.addFile(`${index}`, { stored_name: name });
  const { manifest } = readPackage((await ws.save()).zipPath);
  assert.deepEqual(
    manifest()
      .files.map(({ relativePath }) => relativePath.normalize().toLowerCase())
      .sort(),
    ['_con.txt', 'caf\u00e9', 'caf\u00e9_1', 'dots', 'manifest_1.json', 'note.txt', 'note_1.txt'].map(
      (name) => `manifest/${name}`,
    ),
  );
});

test('a folder whose name a file has taken is numbered', { skip: noFfmpeg }, async (t) => {
  const ws = openPackageWorkspace(t);
  // The second rule asks for a folder with the name of the package's own notice file, and wants it
  // even when it is empty.
  ws.db.setSetting('export_folder_rules', [
    { id: 'root', name: 'Files', parentId: null, accepts: ['all'] },
    { id: 'odd', name: 'Integrity_Notice.json', parentId: null, accepts: ['video'], createIfEmpty: true },
  ]);
  // This file takes the path Files/People, so the folder for portraits has to become People_1.
  ws.addFile('People');
  ws.setPhoto('person', ws.insert('case_people', { first_name: 'Alex' }), bytesOf(RED));
  const { manifest } = readPackage((await ws.save()).zipPath);
  assert.deepEqual(
    manifest().files.map(({ relativePath }) => relativePath),
    ['Files/People', 'Files/People_1/01_Alex.png'],
  );
});

test('content without a baseline is exported only after the user has acknowledged it', async (t) => {
  const ws = openPackageWorkspace(t);
  ws.addFile('old.txt', { sha256_hash: null });
  ws.insert('case_alarms', { device_identifier: 'Door 7', photo: RED });
  ws.hooks.button = 0;
  // The job id is taken out so that the rest of the answer can be compared whole.
  const { jobId, ...declined } = await ws.ask();
  assert.deepEqual([declined, ws.published()], [{ ok: false, canceled: true, reason: 'cancelled' }, []]);
  // Originals without a hash and stored thumbnails are counted apart, one of each here.
  assert.match(ws.boxes[0]?.detail ?? '', /^1 original\(s\) have no .* 1 stored thumbnail\(s\)/);

  ws.hooks.button = 1;
  const answer = await ws.save({ compress: false });
  assert.deepEqual(answer.qualifications, ['baseline_absent_acknowledged', 'legacy_derivatives']);
  const { manifest, notice } = readPackage(answer.zipPath);
  const { actor, artifactIds } = notice().acknowledgment;
  // The acknowledgment names each artifact it covers, including the thumbnail, and who gave it.
  assert.deepEqual([actor, artifactIds], ['Ana', ['evidence:1:primary', 'entity:device:1:photo']]);
  const { relativePath, sha256, integrity } = manifest().files[1] ?? {};
  // The thumbnail's hash is that of its decoded bytes. There was nothing to compare it with, hence
  // not_checked.
  assert.deepEqual(
    [relativePath, sha256, integrity?.comparison],
    ['Files/Devices/01_Door 7.png', hashOf(bytesOf(RED)), 'not_checked'],
  );
});

test('capacity and free space are judged to the entry and the byte', () => {
  const MARGIN = 64 * 1024 * 1024;
  // Rows come in pairs on both sides of a limit: with a report 4,660 entries pass and 4,661 fail.
  // Rows with null test the entries alone. Beyond the margin, a payload of 100 bytes needs 100
  // free bytes as a folder but 200 as a ZIP, so 199 are refused.
  const cases = [
    [{ manifest: true }, 5461 - 64 - 1, null, ''],
    [{ manifest: true }, 5462 - 64 - 1, null, 'QEL_EXPORT_CAPACITY'],
    [{}, 9320, null, ''],
    [{}, 9321, null, 'QEL_EXPORT_CAPACITY'],
    [{ report: true }, 4660, null, ''],
    [{ report: true }, 4661, null, 'QEL_EXPORT_CAPACITY'],
    [{}, 1, MARGIN + 100, ''],
    [{ compressedPackage: true }, 1, MARGIN + 200, ''],
    [{ compressedPackage: true }, 1, MARGIN + 199, 'QEL_EXPORT_DESTINATION_SPACE'],
  ] as const;
  for (const [sections, entryCount, free, code] of cases) {
    const admit = () =>
      admitPackage(
        { manifest: false, report: false, compressedPackage: false, ...sections },
        { entryCount, generatedEntries: 1, payloadBytes: 100 },
        free === null ? null : BigInt(free),
      );
    if (code) assert.throws(admit, { code });
    else admit();
  }
});

test('a case that is too large is refused with what it has and what fits', () => {
  // One shared object fills the whole array, because only the number of items with a path matters
  // here.
  const bundleOf = (length: number) =>
    ({ evidence: Array(length).fill({ path: 'a' }) }) as unknown as CaseBundle;
  const requested = { files: true, report: true } as ExportSections;
  // The same limit as for a report in the test above: 4,660 items fit exactly.
  assertFitsPackage(bundleOf(4660), requested);
  assert.throws(() => assertFitsPackage(bundleOf(4661), requested), {
    code: 'QEL_EXPORT_CAPACITY',
    message: 'This export has too many items for one package: 4,661, of which 4,660 fit. Export it in parts.',
  });
});
