/*
 * Runs the two ZIP exports against a workspace with a real database and files, then reads back the
 * archive, the output folder and the audit rows. The first block puts both exports through the
 * same cases, so some message patterns there hold one alternative per export; the later tests take
 * one export each. `workspace` and `onProgress` are shared by the tests and replaced before each
 * one. To disturb an export midway, a test sets `onProgress`; `add` has to come first, as it
 * creates the rows and stored files whose ids are exported.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, mock, test } from 'node:test';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { readZip } from '../../../../../tests/read-zip.ts';
import type { EvidenceRow } from '../../../db/evidence/evidence-statements.ts';
import { cancelFileJob, onFileJobEvent } from '../../../utils/files/index.ts';
import { getQelTempRoot } from '../../../utils/qel-temp-root.ts';
import { auditIntake, type ExportWorkspace, openExportWorkspace } from '../test-export.ts';
import { exportCompressedFiles } from './compressed-files-export.ts';
import { describeSelectedEvidenceIds } from './selected-evidence.ts';
import { exportSelectedIn } from './test-zips.ts';

const sha256 = (bytes: string | Buffer) => createHash('sha256').update(bytes).digest('hex');

let workspace: ExportWorkspace;
/** Runs at each progress event of any file job, with the export's step if it names one. */
let onProgress: (step: string, jobId: string) => unknown;
// Subscribed once for all tests: `onProgress` is looked up at each event, so a test can swap the
// function without subscribing again.
onFileJobEvent(({ kind, currentStep, jobId }) => kind === 'progress' && onProgress(currentStep ?? '', jobId));

beforeEach(() => {
  workspace = openExportWorkspace();
  // Keeps the hook of the previous test from acting on this workspace.
  onProgress = () => {};
  // A second case, for items that lie outside case 1. Its number has to match the folder name that
  // `pathOf` builds.
  sql("INSERT INTO cases (id, case_no, status) VALUES (2, 'C-2', 'Active')");
});
afterEach(() => {
  mock.restoreAll();
  // Has to follow the restore: modules that import `fs` functions by name would otherwise keep the
  // mocked ones.
  syncBuiltinESMExports();
});

const sql = (text: string) => workspace.db.db.exec(text);
const pathOf = (id: number, caseId = 1) => join(workspace.state.evidenceRoot, `C-${caseId}`, `stored-${id}`);
const inOutputFolder = () => fs.readdirSync(workspace.outputFolder);
/**
 * `Ü.txt` is the item name in the test that calls this, so a working copy left at any depth is
 * found by its ending.
 */
const stagedCopies = () =>
  fs.readdirSync(getQelTempRoot(), { recursive: true }).filter((path) => String(path).endsWith('Ü.txt'));
const messages = () => workspace.auditRows().map(({ message }) => message);
/**
 * Folder entries end in a slash and are left out. Sorting makes the order inside the archive
 * irrelevant.
 */
const entriesOfZip = () =>
  [...readZip(workspace.state.chosenPath).keys()].filter((name) => !name.endsWith('/')).sort();
/**
 * The database itself rejects the matching rows. With `exported`, a message such as "Compressed
 * files export started: saved" still goes in, so the export fails at its completion row and not at
 * its start.
 */
const refuseAuditOf = (words: string) =>
  sql(
    `CREATE TRIGGER refuse BEFORE INSERT ON logs WHEN new.message LIKE '%${words}%' BEGIN SELECT raise(ABORT, 'no'); END`,
  );

/** Adds items with the ids 1, 2, … and a stored file each. */
function add(...items: (string | Partial<EvidenceRow>)[]): void {
  for (const [index, item] of items.entries()) {
    const given = typeof item === 'string' ? { original_name: item } : item;
    // The second item gets id 2 and the content `file 2`, six bytes long.
    const [id, name, content] = [index + 1, given.original_name ?? 'a.txt', `file ${index + 1}`];
    const path = pathOf(id, given.case_id);
    fs.mkdirSync(dirname(path), { recursive: true });
    fs.writeFileSync(path, content);
    const file = { path, size_bytes: content.length, sha256_hash: sha256(content) };
    // `given` comes last, so a test can override the path, size or hash in the row while the
    // stored file stays intact at its usual place.
    const row = {
      id,
      case_id: 1,
      item_type: 'file',
      original_name: name,
      stored_name: name,
      ...file,
      ...given,
    };
    // An array in a template is joined with commas: this yields `id,case_id,…` and
    // `:id,:case_id,…`, and `run` binds the values by name.
    const columns = Object.keys(row);
    workspace.db.db
      .prepare(`INSERT INTO evidence (${columns}) VALUES (${columns.map((one) => `:${one}`)})`)
      .run(row);
  }
}

/**
 * The colon in the name isn't allowed in a Windows file name, which the check of the suggested
 * path relies on.
 */
const compress = (evidenceIds: unknown[], caseId: number | null = null) =>
  exportCompressedFiles(workspace.context, { caseId, evidenceIds, name: 'Case 7: photos' }, workspace.call);

const exportSelected = (evidenceIds: unknown[], useFolderStructure?: boolean) =>
  exportSelectedIn(workspace, evidenceIds, useFolderStructure);

for (const [name, run] of [
  ['Compress Files', compress],
  ['the selected-files ZIP', exportSelected],
] as const) {
  describe(name, () => {
    for (const isFat of [false, true]) {
      test(`replaces the approved file and leaves nothing else${isFat ? ', on FAT' : ''}`, async (t) => {
        if (isFat) pretendFatVolume(t);
        add('Ü.txt');
        fs.writeFileSync(workspace.state.chosenPath, 'old');
        assert.equal((await run([1])).ok, true);
        // The contents of all entries are joined, so a second file with bytes in it would show up
        // here, too.
        assert.equal([...readZip(workspace.state.chosenPath).values()].join(''), 'file 1');
        // A temporary file left beside the destination would appear as a second name.
        assert.deepEqual(inOutputFolder(), ['saved']);
        assert.deepEqual(stagedCopies(), []);
      });
    }

    // `prepare` either spoils the starting state or sets `onProgress`, which then strikes at the
    // first progress event of the running export.
    const rows: [when: string, prepare: () => unknown, message: RegExp][] = [
      [
        'an original has changed',
        () => fs.writeFileSync(pathOf(1), 'file x'),
        /not match .*a\.txt|a\.txt does not match/,
      ],
      [
        'an original is missing',
        () => fs.rmSync(pathOf(1)),
        /1 requested file is missing: a\.txt|stored file of a\.txt was not found/,
      ],
      ['the window closes', () => (onProgress = workspace.closeWindow), /cancel/],
      ['the user cancels', () => (onProgress = (_step, jobId) => cancelFileJob(jobId)), /was canceled/],
      [
        'the user signs out',
        () => (onProgress = () => (workspace.state.isSignedIn = false)),
        /Not authenticated/,
      ],
      [
        'the destination is in the workspace',
        () => (workspace.state.chosenPath = pathOf(1)),
        /outside the QEL/,
      ],
    ];
    for (const [when, prepare, message] of rows) {
      test(`saves nothing when ${when}`, async () => {
        add('a.txt');
        prepare();
        await assert.rejects(run([1]), message);
        assert.deepEqual(inOutputFolder(), []);
        // A refusal before the start leaves no audit row. Once a start is recorded, exactly one
        // closing row must follow; the default `''` makes the match fail if it is missing.
        const [started, ended = '', ...more] = messages();
        assert.equal(more.length, 0);
        if (started) assert.match(ended, /export (failed|canceled): saved$/);
      });
    }

    test('names the file that cannot be read, and its case', async () => {
      add('a.txt', 'b.txt');
      fs.rmSync(pathOf(2));
      mock.method(fs, 'existsSync', () => true); // Only the copy finds out.
      // Carries the mock over to modules that import `existsSync` by name, as
      // `selected-evidence.ts` does.
      syncBuiltinESMExports();
      await assert.rejects(
        run([1, 2]),
        /^Error: b\.txt \(C-1\) could not be read\. The source file was not found/,
      );
    });

    test('keeps a file that appeared at the destination after the dialog', async () => {
      add('a.txt');
      // Unlike the old file in the replacement test, this one wasn't there when the destination
      // was chosen, so nobody has agreed to replace it.
      onProgress = () => fs.writeFileSync(workspace.state.chosenPath, 'theirs');
      await assert.rejects(run([1]), /destination changed after it was chosen/);
      assert.deepEqual(workspace.outputs(), { saved: 'theirs' });
    });

    test('writes nothing for a cancelled dialog, and reports a ZIP whose audit row failed as saved', async () => {
      add('a.txt');
      const { chosenPath } = workspace.state;
      workspace.state.chosenPath = '';
      // Array elements are evaluated in order, so `messages()` is read after the export has ended:
      // a cancelled dialog doesn't even leave a start row.
      assert.deepEqual(
        [await run([1]), messages()],
        [{ ok: false, canceled: true, reason: 'cancelled' }, []],
      );
      workspace.state.chosenPath = chosenPath;
      refuseAuditOf('exported');
      // `Object` hands back the same object typed as `any`, so fields of one outcome can be read
      // without narrowing the result.
      const { ok, artifactCreated, completionAuditRecorded, error } = Object(await run([1]));
      // The ZIP is already in place when its completion row is refused. It is kept, and the answer
      // reports both facts instead of throwing.
      assert.deepEqual(
        [ok, artifactCreated, completionAuditRecorded, inOutputFolder()],
        [false, true, false, ['saved']],
      );
      assert.match(error, /could not record its completion audit|not recorded in case history/);
    });
  });
}

test('Compress Files gives every item a name of its own that Windows can open, by case when there are several', async () => {
  // The names cover a clash that differs only in letter case, a reserved device name, a character
  // that reverses the text direction, and a trailing dot and space.
  add('photo.jpg', 'PHOTO.jpg', 'aux.txt', 'a\u202egpj.exe', 'notes. ', {
    case_id: 2,
    original_name: 'photo.jpg',
  });
  // The repeated id and the unusable `0` and `null` are dropped, which leaves five items.
  await compress([1, '1', 0, null, 2, 3, 4, 5], 1);
  assert.deepEqual(entriesOfZip(), ['PHOTO_1.jpg', '_aux.txt', 'a_gpj.exe', 'notes', 'photo.jpg']);
  assert.match(workspace.dialogs[0]?.defaultPath ?? '', /Case 7_ photos\.zip$/);
  // With no case given and items of two cases, the case number goes in front and keeps the two
  // equal names apart.
  await compress([6, 1]);
  assert.deepEqual(entriesOfZip(), ['C-1_photo.jpg', 'C-2_photo.jpg']);
  const zipPath = workspace.state.chosenPath;
  const rows = workspace.db.db.prepare('SELECT case_id, meta_json FROM logs ORDER BY id DESC LIMIT 2').all();
  // The comparison is on the JSON text, so the order of the keys matters as well.
  const metaOf = (id: number) =>
    JSON.stringify({ zipPath, fileCount: 1, fileNames: ['photo.jpg'], evidenceIds: [id] });
  // Newest first. Each case gets a row that counts and names its own file, although the ZIP holds
  // two.
  assert.deepEqual(rows, [
    { case_id: 1, meta_json: metaOf(1) },
    { case_id: 2, meta_json: metaOf(6) },
  ]);
});

test('a failed ZIP of two cases names a file only in the history of its own case', async () => {
  add('a.txt', { case_id: 2, original_name: 'secret.txt' });
  // The reasons of the last two audit rows, turned back into the order of writing: case 1, then
  // case 2.
  const reasons = () => {
    const rows = workspace.db.db.prepare('SELECT meta_json FROM logs ORDER BY id DESC LIMIT 2').pluck().all();
    return rows.map((meta) => JSON.parse(String(meta)).reason).reverse();
  };
  const other = 'A file of another case stopped the export.';
  // As long as `file 2`, so the size still fits and the hash alone gives the change away.
  fs.writeFileSync(pathOf(2, 2), 'file x');
  await assert.rejects(compress([1, 2]), /did not match the evidence record for secret\.txt \(C-2\)/);
  // The second element is compared with itself, so this line tests the row of case 1; the next one
  // tests that of case 2.
  assert.deepEqual(reasons(), [other, reasons()[1]]);
  assert.match(reasons()[1], /secret\.txt/);
  fs.rmSync(pathOf(2, 2));
  await assert.rejects(compress([1, 2]), /1 requested file is missing: secret\.txt \(C-2\)/);
  assert.equal(reasons()[0], other);
  fs.rmSync(pathOf(1));
  await assert.rejects(
    compress([1, 2]),
    /2 requested files are missing: a\.txt \(C-1\), secret\.txt \(C-2\)/,
  );
  // Takes the part after the first colon: with a missing file in both cases, each history lists
  // its own and not the other.
  assert.deepEqual(
    reasons().map((reason) => reason.split(': ')[1]),
    ['a.txt (C-1)', 'secret.txt (C-2)'],
  );
});

test('Compress Files refuses a selection as a whole, before the dialog where it can', async () => {
  add(
    { case_id: 2 },
    { original_name: 'Knife', item_type: 'physical' },
    { sha256_hash: null },
    { size_bytes: null },
    { path: join(workspace.outputFolder, 'own.txt') },
  );
  await assert.rejects(compress([0]), /No files selected$/);
  await assert.rejects(compress([1], 1), /not found in that case$/);
  await assert.rejects(compress([1, 2]), /This item has no stored file to compress: Knife\. Remove it /);
  await assert.rejects(compress([1, 5]), /not in managed evidence storage, so QEL cannot compress it/);
  // Asserted here because the four refusals above must come before the dialog and the first audit
  // row. The two below are held to their messages alone.
  assert.deepEqual([workspace.dialogs, messages()], [[], []]);
  await assert.rejects(compress([1, 3]), /stored SHA-256 hash for evidence #3/);
  await assert.rejects(compress([4]), /stored file size for evidence #4/);
});

test('Compress Files refuses a selection whose copies would fill the system drive', async () => {
  // One pebibyte, but in the row only: the stored file has six bytes, so the refusal must rest on
  // the recorded size.
  add({ size_bytes: 1024 ** 5 });
  await assert.rejects(compress([1]), /not enough free space/);
});

test('Compress Files records a long selection by its digest, so that the audit row keeps its metadata', async () => {
  const ids = Array.from({ length: 10_000 }, (_none, index) => index + 1);
  // One statement creates all the rows, and they share a path without a file, so the export fails
  // without 10,000 files on disk.
  sql(`INSERT INTO evidence (id, case_id, item_type, path)
    SELECT value, 1, 'file', '${join(workspace.state.evidenceRoot, 'C-1', 'missing')}' FROM json_each('${JSON.stringify(ids)}')`);
  await assert.rejects(compress(ids), /10000 requested files are missing/);
  const [started, failed] = workspace.auditRows().map(({ meta }) => meta);
  assert.equal(started.requestedFileCount, 10_000);
  // `join()` puts commas between ids that are already ascending, which is the text that
  // `describeSelectedEvidenceIds` hashes.
  for (const meta of [started, failed]) assert.equal(meta.evidenceIdListSha256, sha256(ids.join()));
});

test('Compress Files reports a ZIP that changed as it got its name as saved but unverified', async () => {
  add('a.txt');
  // Kept before mocking, as a call to `fs.renameSync` inside the mock would call the mock again.
  const { renameSync } = fs;
  mock.method(fs, 'renameSync', (from: string, to: string) => {
    renameSync(from, to);
    // One extra byte right after the final rename makes the saved file differ from the archive
    // that was built.
    if (to === workspace.state.chosenPath) fs.appendFileSync(to, 'x');
  });
  syncBuiltinESMExports();
  assert.equal((await compress([1])).reason, 'output_unverified');
  assert.deepEqual(
    [inOutputFolder(), messages()],
    [
      ['saved'],
      ['Compressed files export started: saved', 'Compressed files saved, but not verified: saved'],
    ],
  );
});

test('the selected-files ZIP follows the folder rules or is flat, and is audited with its hash', async () => {
  add({ doc_type: 'PHO', original_name: 'a.jpg' }, { item_type: 'evidence_file', original_name: 'b.bin' });
  const steps = new Set<string | undefined>();
  // A set keeps the order of first insertion, so the comparison below also proves the order of the
  // phases.
  onProgress = (step) => steps.add(step.split(' ')[0]);
  await exportSelected([2, 2, 1]);
  assert.deepEqual([...steps], ['Checking', 'Copying', 'Building', 'Verifying', 'Saving']);
  assert.deepEqual(entriesOfZip(), ['Files/Images/a.jpg', 'Files/Other/b.bin']);
  const { outputReceipt, evidenceIdListSha256 } = workspace.auditRows().at(-1)?.meta ?? {};
  assert.deepEqual(
    [outputReceipt.sha256, evidenceIdListSha256],
    [sha256(fs.readFileSync(workspace.state.chosenPath)), sha256('1,2')],
  );
  // No intake has been audited for these items yet. Once both have one with the matching hash, the
  // qualification disappears.
  assert.deepEqual(outputReceipt.qualifications, ['recorded_origin_unknown']);
  for (const id of [1, 2]) auditIntake(workspace, id, sha256(`file ${id}`));
  const { qualifications } = Object(await exportSelected([1, 2], false));
  assert.deepEqual([entriesOfZip(), qualifications], [['a.jpg', 'b.bin'], []]);

  sql("UPDATE cases SET investigator = 'M. Kessler', location_code = 'WH', priority = 'HIGH' WHERE id = 1");
  const name = '{caseNo} {investigator} {status} {location} {priority}';
  workspace.db.setSetting('export_folder_rules', [{ id: 'root', name, accepts: ['all'] }]);
  await exportSelected([1]);
  assert.deepEqual(entriesOfZip(), ['C-1 M. Kessler Active WH HIGH/a.jpg']);

  // The ids arrive as 501 down to 1. They are sorted before the cut at 500, so the last one listed
  // is 500; without sorting it would be 2.
  const many = describeSelectedEvidenceIds(Array.from({ length: 501 }, (_none, index) => 501 - index));
  assert.deepEqual([many.evidenceIds.at(-1), many.evidenceIdsTruncated], [500, true]);
});

test('the selected-files ZIP refuses what it cannot export as a verified copy', async () => {
  const outside = join(workspace.outputFolder, 'x');
  // Ids 1 and 2 are different strings for the same letter in another case, the second with a
  // combining accent. Where Compress Files would rename such items, this export refuses them.
  add(
    'é',
    'E\u0301',
    'AUX.txt',
    'dot.',
    { item_type: 'physical' },
    { path: outside },
    { size_bytes: null },
    { sha256_hash: null },
    { case_id: 2 },
  );
  const rows: [unknown[], RegExp][] = [
    [[1, 'x'], /Select evidence files in a case/],
    [[1, 2], /unsafe or colliding/],
    [[3], /unsafe or colliding/],
    [[4], /unsafe or colliding/],
    [[5], /a\.txt has no recorded file path/],
    [[6], /not in managed evidence storage/],
    [[7], /no valid recorded size/],
    [[8], /has no recorded hash/],
    [[9], /not found in this case/],
  ];
  for (const [ids, message] of rows) await assert.rejects(exportSelected(ids), message);
  // Reports 64 MiB free. That is far more than the file needs, so the check must ask for a reserve
  // on top.
  mock.method(fs, 'statfsSync', () => ({ bavail: 64n * 1024n ** 2n, bsize: 1n }));
  syncBuiltinESMExports();
  await assert.rejects(exportSelected([1]), /not enough free space at the selected destination/);
  assert.deepEqual(inOutputFolder(), []);
});

test('the selected-files ZIP reads its rows again after a write, not for every entry', async () => {
  add(...Array.from({ length: 20 }, (_none, index) => `${index}.txt`));
  const listSelectedEvidence = mock.fn(workspace.db.listSelectedEvidence);
  const db = { ...workspace.db, listSelectedEvidence };
  // Both accessors have to return the wrapped object, or some reads would go past the counter.
  Object.assign(workspace.context.caseDb, { ensureDb: () => db, getDbRef: () => db });
  assert.equal((await exportSelected(Array.from({ length: 20 }, (_none, index) => index + 1))).ok, true);
  // Once at the start, and once after each of the two audit rows.
  assert.equal(listSelectedEvidence.mock.callCount(), 3);
});

test('the selected-files ZIP stops at a cancel, or a change of its rows or naming, but not at another change', async () => {
  add('a.txt');
  const exportWith = (change: (jobId: string) => unknown) => {
    // By this step the archive is built but not yet saved, so a change now has to stop the export
    // late.
    onProgress = (step, jobId) => step.startsWith('Verifying') && change(jobId);
    return exportSelected([1]);
  };
  const changed = /The selected files or workspace changed/;
  await assert.rejects(
    exportWith((jobId) => cancelFileJob(jobId)),
    /cancel/,
  );
  await assert.rejects(
    exportWith(() => sql("UPDATE evidence SET stored_name = 'b.txt'")),
    changed,
  );
  await assert.rejects(
    exportWith(() =>
      sql(`REPLACE INTO settings (key, value) VALUES ('export_folder_rules', '[{"id":"x","name":"X"}]')`),
    ),
    changed,
  );
  assert.deepEqual(inOutputFolder(), []);
  // The write moves the change stamp and the rows are read again, but flags aren't among the
  // selected columns, so the digest stays the same and the export goes on.
  assert.equal((await exportWith(() => sql(`UPDATE evidence SET flags_json = '["Key"]'`))).ok, true);
});
