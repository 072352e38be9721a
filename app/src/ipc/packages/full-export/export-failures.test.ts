/*
 * Runs whole exports of a small case and breaks one thing at a chosen moment. Before the
 * publication, a fault must reject with a precise sentence and leave no package, no record and no
 * new staging folder. After it, the answer must admit that the package exists and warn about what
 * went wrong. The faults are planted through the workspace's `hooks`, through mocked `fs`
 * functions or through direct SQL, and a cancel reaches the running job by the id that a listener
 * has noted.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { hideFfmpeg } from '../../../../../tests/lacking.ts';
import {
  cancelFileJob,
  getIntegrityStaging,
  markFailure,
  onFileJobEvent,
} from '../../../utils/files/index.ts';
import { SAVED_PACKAGE_MESSAGES } from './export-answers.ts';
import { openPackageWorkspace, type PackageWorkspace } from './test-package.ts';

/**
 * Exactly 12 characters, the least that is accepted; the refused 'eleven char' has 11.
 */
const PASSWORD = 'twelve chars';
/**
 * Reading a root that doesn't exist would throw, so it counts as empty. Tests compare the names
 * before and after, so folders that were there already do no harm.
 */
const stagingFolders = () =>
  fs.existsSync(getIntegrityStaging().root) ? fs.readdirSync(getIntegrityStaging().root) : [];

/**
 * Shared by all tests of the file, which works because they run one after another. `cancel` reads
 * it when called, so it stops the full export that last sent an event.
 */
let jobId = '';
onFileJobEvent((event) => {
  if (event.type === 'fullCaseExport') jobId = event.jobId;
});

/** A case with one ordinary file and one under custody. */
function openCase(t: TestContext) {
  // The order matters: a.txt becomes EV-0001 and b.txt EV-0002, and the expected sentences name
  // them so.
  const ws = openPackageWorkspace(t);
  ws.addFile('a.txt');
  ws.addFile('b.txt', { item_type: 'evidence_file' });
  // The copy is shallow, so `hooks` is still the workspace's own object. Tests must change its
  // fields; a new object assigned to `ws.hooks` would not reach the workspace.
  return { ...ws, cancel: () => cancelFileJob(jobId) };
}

type Case = ReturnType<typeof openCase>;

const REFUSALS: [string, object, RegExp][] = [
  ['a short password', { packagePassword: 'eleven char' }, /at least 12 characters/],
  ['a password for a folder', { packagePassword: PASSWORD, compress: false }, /requires ZIP packaging/],
  [
    'a password without manifest',
    { packagePassword: PASSWORD, includeManifest: false },
    /require an integrity/,
  ],
];

test('a request that cannot succeed is refused before the destination dialog', async (t) => {
  const ws = openCase(t);
  for (const [name, options, sentence] of REFUSALS) await assert.rejects(ws.ask(options), sentence, name);
  await assert.rejects(ws.ask({}, { caseId: 2 }), /Case not found/);
  // Removed only now, so that the refusals above can't come from the missing file.
  fs.rmSync(join(ws.state.evidenceRoot, 'C-1/a.txt'));
  await assert.rejects(ws.ask(), /because 1 requested file is missing\. EV-0001 a\.txt: Its stored/);
  // One check covers all five requests: three refused options, the unknown case and the missing
  // file.
  assert.deepEqual(ws.dialogs, []);
});

test('without the parts that hold or show a damaged file, a package can be made', async (t) => {
  const ws = openCase(t);
  fs.rmSync(join(ws.state.evidenceRoot, 'C-1/a.txt'));
  ws.write('C-1/b.txt', 'changed');
  // Serves both as the options that switch the three parts off and as the list of parts to try.
  const damaged = { includeFiles: false, includeReport: false, includeEvidenceCoc: false };
  for (const part of Object.keys(damaged)) {
    // The computed key comes after the spread and so overrides its false: each round asks for just
    // one of the three parts, and that part alone must refuse.
    await assert.rejects(
      ws.ask({ ...damaged, [part]: true }),
      /Its stored file is missing|does not match/,
      part,
    );
  }
  assert.equal((await ws.save(damaged)).ok, true);
});

test('a cancelled destination dialog is an answer', async (t) => {
  const ws = openCase(t);
  ws.hooks.folder = '';
  // The string 'false' doesn't switch a section off, only the boolean does: the report is expected
  // as true and the timeline as false.
  const { canceled, exportResult } = await ws.ask({ includeReport: 'false', includeTimeline: false });
  const { report, timeline } = exportResult?.requestedSections ?? {};
  assert.deepEqual(
    [canceled, exportResult?.failureReason, report, timeline],
    [true, 'cancelled', true, false],
  );
});

/** Acts once, when the export reports the step. */
const at = (step: string, act: (ws: Case) => unknown) => (ws: Case) => {
  // Steps are matched by their beginning, so 'Rendering Incident' also fits a longer text. The
  // result of `act` isn't awaited, so a fault has to do its work synchronously.
  ws.hooks.onStep = (current) => {
    if (!current.startsWith(step)) return;
    // Disarmed before acting, so a later step with the same beginning can't plant the fault twice.
    ws.hooks.onStep = () => {};
    act(ws);
  };
};
const inArchive = (ws: PackageWorkspace) =>
  ws.building(String(fs.readdirSync(ws.building()).find((name) => name.endsWith('.zip'))));
/** Changes a byte of the archive and leaves its size, as a bad drive would. */
const damage = (text: string) => (ws: Case) => {
  const bytes = fs.readFileSync(inArchive(ws));
  // Replaces the first letter of the first occurrence: 'Case Export Report' becomes 'Xase Export
  // Report'. The text must stand uncompressed in the archive; if it isn't found, the offset is -1
  // and the write throws.
  bytes.write('X', bytes.indexOf(text));
  fs.writeFileSync(inArchive(ws), bytes);
};
/** Changes the last entry's CRC in both of its headers. The entry's SHA-256 still matches. */
function damageCrc(ws: Case): void {
  const bytes = fs.readFileSync(inArchive(ws));
  // The last central directory record belongs to the last entry. It holds the CRC at byte 16 and
  // the position of the entry's local header at byte 42; the local header has its own CRC at byte
  // 14.
  const record = bytes.lastIndexOf('PK\x01\x02');
  const localHeader = bytes.readUInt32LE(record + 42);
  // Flipping all bits gives a value that surely differs: 0 becomes -1, that is 0xFFFFFFFF. `~`
  // yields a signed number, hence the signed read and write.
  const wrong = ~bytes.readInt32LE(record + 16);
  for (const offset of [record + 16, localHeader + 14]) bytes.writeInt32LE(wrong, offset);
  fs.writeFileSync(inArchive(ws), bytes);
}
/**
 * Keeps the file's name, so the set of entries still matches and only a check of the content can
 * notice.
 */
const forgeReport = (ws: Case) =>
  fs.writeFileSync(ws.building('payload', 'C-1_Incident_Report.pdf'), 'forged');

/**
 * Each row holds the test's name, the fault, the expected error and, if needed, options for the
 * request. A fault either acts at once, before the export starts, or uses `at` to wait for a step.
 */
const FAULTS: [string, (ws: Case, t: TestContext) => unknown, RegExp, object?][] = [
  [
    'a destination in the workspace',
    (ws) => Object.assign(ws.hooks, { folder: ws.state.evidenceRoot }),
    /outside the QEL-managed/,
  ],
  [
    'a changed file',
    (ws) => ws.write('C-1/a.txt', 'A.txt'),
    /^Error: The package requires readable originals.* EV-0001 a\.txt: It does not match its recorded hash\.$/,
  ],
  [
    'a changed file that only the report shows',
    (ws) => ws.write('C-1/a.txt', 'A.txt'),
    /EV-0001 a\.txt: It does not/,
    { includeFiles: false },
  ],
  [
    'changed files, of which the copies show only the first',
    (ws) => ['a', 'b'].map((name) => ws.write(`C-1/${name}.txt`, 'changed')),
    /^Error: The package requires .* EV-0001 a\.txt: [^:]*\. EV-0002 b\.txt: It does not match its recorded hash\.$/,
  ],
  [
    'a file of which only the copy finds out that it cannot be read',
    (ws, t) => {
      const { statSync } = fs;
      const path = join(ws.state.evidenceRoot, 'C-1/a.txt');
      // Taken while the file exists. The mock goes on returning these stats after the removal, so
      // looking at the file finds nothing wrong and only the copy fails.
      const stats = statSync(path);
      at('Copying files', () => fs.rmSync(path))(ws);
      t.mock.method(fs, 'statSync', (given: string, options?: fs.StatOptions) =>
        given === path ? stats : statSync(given, options),
      );
    },
    /baselines\. C-1: EV-0001 a\.txt: Its stored file could not be read\. The source file was not found\.$/,
  ],
  [
    'a custody file without baseline',
    (ws) => ws.addFile('c.txt', { item_type: 'evidence_file', sha256_hash: null }),
    /EV-0003 c\.txt: Its custody report requires a recorded hash/,
  ],
  [
    'a broken thumbnail',
    (ws) => ws.insert('case_assets', { name: 'Safe', photo: 'data:' }),
    /Assets photo 1 .* photo is invalid/,
  ],
  [
    'a photo without FFmpeg',
    (ws, t) => [ws.setPhoto('person', ws.insert('case_people', {})), hideFfmpeg(t)],
    /FFmpeg is missing from this installation/,
  ],
  ...["UPDATE cases SET case_no = 'C-2'", "UPDATE cases SET classification_code = 'TOP'"].map(
    (change): (typeof FAULTS)[number] => [
      change,
      at('Rendering Incident', ({ db }) => db.db.exec(change)),
      /Case or workspace changed/,
    ],
  ),
  ...['DELETE FROM evidence WHERE id = 1', "UPDATE evidence SET path = path || 'x' WHERE id = 1"].map(
    (change): (typeof FAULTS)[number] => [
      change,
      at('Creating manifest', ({ db }) => db.db.exec(change)),
      /Report originals changed/,
    ],
  ),
  [
    'a printer that fails',
    ({ hooks }) => Object.assign(hooks, { duringPrint: () => assert.fail('No browser.') }),
    /Audit Timeline export was requested but failed: No browser/,
  ],
  [
    'a full drive',
    (_ws, t) => {
      // The message carries a path, but the export is expected to put its own sentence about free
      // space in its place.
      const full = Object.assign(new Error('ENOSPC: /private/path'), { code: 'ENOSPC' });
      t.mock.method(fs.promises, 'writeFile', () => Promise.reject(full));
      // Makes named imports of the built-in modules follow the mock; without it, a module that
      // imports `writeFile` by name would keep the real one.
      syncBuiltinESMExports();
      // Restoring comes first and syncing second, or the named imports would keep the mock for
      // later tests.
      t.after(() => [t.mock.restoreAll(), syncBuiltinESMExports()]);
    },
    /failed: There is insufficient free space/,
  ],
  [
    'a drive that takes no file of 4 GiB',
    (ws, t) => {
      ws.addFile('video.mp4');
      // Grows the file to 4,294,967,296 bytes, one more than a FAT32 file can have, without
      // writing that much data from here.
      fs.truncateSync(join(ws.state.evidenceRoot, 'C-1/video.mp4'), 2 ** 32);
      // Reports 1 TiB free, far above the 8 GiB and 64 MiB that payload, archive and margin need,
      // so the refusal must come from the limit on a single file.
      t.mock.method(fs, 'statfsSync', () => ({ bavail: 2n ** 40n, bsize: 1n }));
      pretendFatVolume(t);
    },
    /This drive takes no files above 4 GB\. Save as a folder, or use another drive\./,
  ],
  [
    'a read-only drive',
    (ws, t) => {
      const { mkdirSync } = fs;
      // Fails only below the output folder; folders elsewhere, such as those for staging, are
      // still made by the real function.
      t.mock.method(fs, 'mkdirSync', (path: string, options?: fs.MakeDirectoryOptions) => {
        if (!path.startsWith(ws.outputFolder)) return mkdirSync(path, options);
        throw Object.assign(new Error('EROFS: /private/path'), { code: 'EROFS' });
      });
      syncBuiltinESMExports();
      t.after(() => [t.mock.restoreAll(), syncBuiltinESMExports()]);
    },
    /The destination drive is read-only/,
  ],
  [
    'a removed build folder',
    at('Building reports', (ws) => fs.rmSync(ws.building(), { recursive: true })),
    /workspace was removed/,
  ],
  [
    'an extra file in the payload',
    at('Creating manifest', (ws) => fs.writeFileSync(ws.building('payload', 'x'), '')),
    /entry set did not match/,
  ],
  ['a changed payload', at('Creating manifest', forgeReport), /no longer matches its producer/],
  [
    'a copy that the drive has damaged',
    at('Creating manifest', (ws) =>
      fs.writeFileSync(ws.building('payload', 'Evidence/Digital/EV-0002_b/EV-0002_COC_b.txt'), 'B.txt'),
    ),
    /no longer matches its producer/,
  ],
  [
    'a changed payload of a folder',
    at('Finalizing', forgeReport),
    /folder integrity did not match/,
    { compress: false },
  ],
  [
    'a payload changed while it is packed',
    at('Creating ZIP', forgeReport),
    /no longer matches its producer/,
    { includeManifest: false },
  ],
  [
    'a damaged entry of the archive',
    at('ZIP archive created', damage('Case Export Report')),
    /failed manifest verification: 1 modified/,
  ],
  [
    'a damaged entry without a manifest',
    at('ZIP archive created', damage('Case Export Report')),
    /ZIP entry integrity did not match/,
    { includeManifest: false },
  ],
  [
    'a damaged description in the packed manifest',
    at('ZIP archive created', damage('historyScope')),
    /did not match the evidence record for Manifest\/manifest\.json/,
  ],
  ['a wrong CRC in the archive', at('ZIP archive created', damageCrc), /Archive entry is damaged/],
  [
    'a changed archive',
    at('Verifying ZIP', (ws) => fs.appendFileSync(inArchive(ws), 'x')),
    /changed|failed manifest verification/,
  ],
  ['a closed window', at('Creating manifest', (ws) => ws.closeWindow()), /was canceled/],
  ['a cancel while copying', at('Copying files', (ws) => ws.cancel()), /The fullCaseExport job was canceled/],
  [
    'a cancel while encrypting',
    at('Encrypting', (ws) => ws.cancel()),
    /job was canceled/,
    { packagePassword: PASSWORD },
  ],
  ['a cancel before the publication', at('Finalizing', (ws) => ws.cancel()), /job was canceled/],
];

for (const [name, arrange, sentence, options] of FAULTS) {
  test(`${name}: nothing is published and nothing stays`, async (t) => {
    const ws = openCase(t);
    // Noted before the fault is arranged, as the state to which the staging root must return.
    const before = stagingFolders();
    arrange(ws, t);
    await assert.rejects(ws.ask(options), sentence);
    assert.deepEqual([ws.published(), ws.db.listPackages(1), stagingFolders()], [[], [], before]);
    if (name === 'a closed window') return; // Nobody is there any more in whose name a row could be written.
    // Takes the first row of the log, which must be the one that ends the export. Its pattern is
    // anchored at both ends, so the row may hold no path or error text.
    const [end] = ws.db.getCaseBundle(1)?.logs ?? [];
    assert.match(end?.message ?? '', /^Case package export (failed|canceled)$/);
  });
}

test('while a worker may still run, the build folder is left to the sweep', async (t) => {
  const ws = openCase(t);
  // Cancels and then fails with the mark that a worker hasn't drained. Such a worker could still
  // write into the build folder, so the export must not remove it.
  ws.hooks.duringPrint = () => {
    ws.cancel();
    throw markFailure(new Error('stuck'), { workerDrainIncomplete: true });
  };
  await assert.rejects(ws.ask(), { code: 'FILE_JOB_DRAIN_INCOMPLETE', cleanupIncomplete: true });
  assert.ok(fs.existsSync(ws.building('payload')));
});

for (const compress of [true, false]) {
  test(`a ${compress ? 'ZIP' : 'folder'} whose audit row fails is reported as saved, without a record`, async (t) => {
    const ws = openCase(t);
    // Aborts only the row that records a created package; other log rows are still written. The
    // package's registration must fail along with that row, hence the empty list below.
    ws.db.db.exec(`CREATE TRIGGER no_audit BEFORE INSERT ON logs WHEN NEW.message LIKE 'Export package created%'
      BEGIN SELECT raise(ABORT, 'disk full'); END`);
    // `save` resolves although `ok` is false: the package is already at its destination, and an
    // error would hide that from the user.
    const { ok, reason, warning, packageRegistered, zipPath } = await ws.save({ compress });
    assert.deepEqual(
      [ok, reason, warning, packageRegistered, ws.db.listPackages(1)],
      [false, 'completion_registration_failed', SAVED_PACKAGE_MESSAGES.notRecorded, false, []],
    );
    // Exactly one output exists, and it is the one the answer names. For an uncompressed export,
    // `zipPath` holds the folder's path.
    assert.deepEqual(
      ws.published().map((name) => join(ws.outputFolder, name)),
      [zipPath],
    );
  });
}

for (const trouble of ['stopped', 'cleanup'] as const) {
  test(`trouble after the publication leaves a recorded package and a warning: ${trouble}`, async (t) => {
    const ws = openCase(t);
    const { rm } = fs.promises;
    t.mock.method(fs.promises, 'rm', (path: string, options: object) => {
      // The removal of the payload folder marks the moment after the publication; other removals
      // go to the real function.
      if (!path.endsWith('payload')) return rm(path, options);
      if (trouble === 'cleanup') return Promise.reject(new Error('in use'));
      // The cancel comes too late to undo the package, and the removal itself still succeeds. In
      // the 'cleanup' case it is the removal that fails.
      ws.cancel();
      return rm(path, options);
    });
    const { ok, partial, cleanupIncomplete, warning, packageRegistered } = await ws.save();
    // Both troubles give the same flags and differ only in the warning. `ok` stays true because
    // the package itself was verified and recorded.
    assert.deepEqual(
      [ok, partial, cleanupIncomplete, packageRegistered, warning],
      [true, true, true, true, SAVED_PACKAGE_MESSAGES[trouble]],
    );
  });
}
