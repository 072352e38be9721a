/*
 * Runs the `case:exportReportPdf` handler on a test workspace and checks what it leaves behind:
 * the answer, the saved document, the audit rows and the staging folders. `openChannel` registers
 * the handler with a printer that hands the HTML back, so the tests can search the printed text.
 * `hooks.duringPrint` is their way to interfere in the middle of an export, or to fail if one gets
 * that far. The batches of originals are tested on their own at the end.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { bytesOf, RED } from '../../../../../tests/cases/photos.ts';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { noFfmpeg } from '../../../../../tests/lacking.ts';
import type { SavedCaseReport } from '../../../shared/reports/case-report-answer.ts';
import type { Html } from '../../../shared/reports/html.ts';
import { getIntegrityStaging } from '../../../utils/files/index.ts';
import { hashOf, openOriginalsWorkspace } from '../../outputs/originals/test-originals.ts';
import { getReportExportBuilderContext } from './builder-context.ts';
import { registerCaseReportExportHandler } from './case-report-export-handler.ts';
import { formBatches } from './check-originals.ts';

/** The "PDF" that this printer returns is the document's HTML. */
function openChannel(t: TestContext) {
  const workspace = openOriginalsWorkspace(t);
  const handlers: Record<string, (payload: object, call: unknown) => Promise<SavedCaseReport>> = {};
  // `printHtml` looks the function up at each call, so a test can replace it after the handler is
  // registered. If it throws, the print is rejected.
  const hooks = { duringPrint() {} };
  async function printHtml(document: string | Html) {
    hooks.duringPrint();
    return Buffer.from(String(document));
  }
  registerCaseReportExportHandler({
    ...workspace.context,
    // Collects the handlers in an object, from which `exportPdf` calls one by its channel name.
    attach: (_: unknown, given: object) => Object.assign(handlers, given),
    printer: { printHtml },
    exportPlanning: { resolveExportPlan: () => ({ files: [], includeManifest: true }) },
  } as never);
  const exportPdf = async (caseId = 1) => {
    const answer = await handlers['case:exportReportPdf']?.({ caseId }, workspace.call);
    return answer ?? assert.fail('The channel is not attached.');
  };
  return { ...workspace, hooks, exportPdf };
}

const stagingFolders = () => fs.readdirSync(getIntegrityStaging().root);

test('an empty case is saved without warnings, also on FAT', async (t) => {
  pretendFatVolume(t);
  const { exportPdf, auditRows, dialogs, outputs } = openChannel(t);
  const answer = await exportPdf();
  assert.deepEqual(
    [answer.ok, answer.qualifications, answer.sha256],
    [true, [], hashOf(outputs().saved ?? '')],
  );
  assert.match(dialogs[0]?.defaultPath ?? '', /C-1_Incident_Report\.pdf$/);
  assert.deepEqual(
    auditRows().map(({ actor, message }) => `${actor}: ${message}`),
    ['Ana: Case report PDF exported: C-1'],
  );
});

test('failed originals are counted and listed, and only matching images are shown', {
  skip: noFfmpeg,
}, async (t) => {
  const { exportPdf, addFile, insert, setPhoto, db, outputs, outputFolder, auditRows } = openChannel(t);
  const image = bytesOf(RED);
  addFile('good.png', { item_type: 'evidence_file' }, image);
  db.unaudited('test', () => db.addCustodyEvent(1, { resultingState: 'in_lab' }));
  // This image could be shown, but its recorded hash belongs to other bytes, so it must be missing
  // from the paper.
  addFile('changed.png', { sha256_hash: hashOf('before') }, image);
  addFile('undecodable.png');
  addFile('gone.txt', { path: null });
  addFile('elsewhere.txt', { path: join(outputFolder, 'elsewhere.txt') });
  addFile('flagged.txt', { last_verify_result: 'mismatch' });
  setPhoto('person', insert('case_people', {}), image);
  // The second person's photo stays recorded while its file is gone, which gives the "missing"
  // failure below.
  fs.rmSync(setPhoto('person', insert('case_people', {}), image));

  const answer = await exportPdf();
  const counts = {
    fileCount: 6,
    missingEvidenceCount: 1,
    previewFailureCount: 2,
    integrityMismatchCount: 2,
    unverifiedEvidenceCount: 1,
  };
  const qualifications = ['warning_report', 'unverified_illustrations_omitted', 'baseline_origin_unknown'];
  // Spreading the answer first limits the comparison to the fields named after it; one that
  // differs or is absent still fails.
  assert.deepEqual(answer, { ...answer, ...counts, ok: true, qualifications });
  const document = outputs().saved ?? '';
  // These are good.png and the photo of the first person.
  assert.equal(document.match(/src="data:image\/jpeg/g)?.length, 2);
  // The paper tells of one mismatch and two unverified files where the answer counts two and one,
  // so neither set of numbers can be checked against the other.
  assert.match(document, /1 digital file hash mismatch\(es\), 2 unverified file\(s\), 1 missing file\(s\)/);
  assert.match(document, /stored outside managed storage.*In Lab/s);
  // The default is evaluated if there is no row, and then fails as an assertion.
  const [{ id, message, meta } = assert.fail()] = auditRows();
  assert.equal(message, 'Case report PDF exported with integrity warnings: C-1');
  assert.equal(db.db.prepare('SELECT level FROM logs WHERE id = ?').pluck().get(id), 'Warning');
  assert.deepEqual(meta.previewFailures, [
    { evidenceId: 3, status: 'unrenderable' },
    { artifactId: 'entity:person:2:photo', status: 'missing' },
  ]);
  // Six files and two photos make 8 checks.
  assert.deepEqual([meta.originalCheckCount, meta.output.sha256], [8, answer.sha256]);
  assert.deepEqual(stagingFolders(), []);
});

test('a report that is interrupted saves and records nothing, and leaves no copies', async (t) => {
  // Each action strikes during the print, when the originals have already been read. The handler
  // therefore has to check the originals, the window, the sign-in and the workspace again before
  // it saves.
  const interruptions: [(channel: ReturnType<typeof openChannel>) => unknown, RegExp][] = [
    [({ db }) => db.db.exec("UPDATE evidence SET stored_name = 'b.txt'"), /Report originals changed/],
    [({ closeWindow }) => closeWindow(), /canceled/],
    [({ state }) => Object.assign(state, { isSignedIn: false }), /Not authenticated/],
    [({ state }) => Object.assign(state, { evidenceRoot: `${state.evidenceRoot}2` }), /or workspace changed/],
    [() => assert.fail('No paper.'), /No paper/],
  ];
  // Each interruption gets a new channel, since a closed window or a lost sign-in would carry over
  // to the next.
  for (const [interrupt, refusal] of interruptions) {
    const channel = openChannel(t);
    channel.addFile('a.txt');
    channel.hooks.duringPrint = () => void interrupt(channel);
    await assert.rejects(channel.exportPdf(), refusal);
    assert.deepEqual([channel.outputs(), channel.auditRows(), stagingFolders()], [{}, [], []]);
  }
});

test('a failed report keeps its own error when its staging folder has to stay', async (t) => {
  const { exportPdf, hooks } = openChannel(t);
  hooks.duringPrint = () => {
    const folder = join(getIntegrityStaging().root, stagingFolders()[0] ?? '');
    // A folder left behind would fail the tests that expect an empty staging root, so its removal
    // is registered before the damage is done.
    t.after(() => fs.rmSync(folder, { recursive: true }));
    fs.writeFileSync(join(folder, 'owner.json'), 'damaged');
    throw new Error('No paper.');
  };
  // The cleanup fails as well, but must not replace the first error; it just adds the flag.
  await assert.rejects(exportPdf(), { message: 'No paper.', cleanupIncomplete: true });
});

test('unreadable custody states end the report, which would otherwise call every item "Not tracked"', (t) => {
  const { db } = openChannel(t);
  const listCustodyStates = () => assert.fail('Unreadable.');
  // The spread keeps the other methods, so `getSettings` still answers and the custody states
  // alone fail.
  assert.throws(() => getReportExportBuilderContext({ ...db, listCustodyStates }, 1), /Unreadable/);
});

test('an unknown case, a full drive and a cancelled dialog print nothing', async (t) => {
  const { exportPdf, hooks, state, outputFolder } = openChannel(t);
  hooks.duringPrint = () => assert.fail('Printed.');
  await assert.rejects(exportPdf(9), /Case not found/);
  // With a block size of 1, 1 MiB is free at the destination and 1 TiB elsewhere, so that the
  // destination alone is too small.
  t.mock.method(fs, 'statfsSync', (path: string) => ({
    bsize: 1n,
    bavail: path === outputFolder ? 2n ** 20n : 2n ** 40n,
  }));
  // Carries the mock over to the named imports of `node:fs`, which would otherwise keep the real
  // function. It has to run again after the restore, or they would keep the mock.
  syncBuiltinESMExports();
  await assert.rejects(exportPdf(), { code: 'QEL_EXPORT_DESTINATION_SPACE' });
  t.mock.restoreAll();
  syncBuiltinESMExports();
  state.chosenPath = '';
  // Unlike the two refusals above, a cancelled dialog is answered and not thrown.
  const answer = await exportPdf();
  assert.deepEqual(answer, { ...answer, ok: false, canceled: true, reason: 'cancelled' });
});

test('a case with too many items is refused before a file is chosen', async (t) => {
  const { exportPdf, db, dialogs } = openChannel(t);
  // The recursion adds n + 1 as long as n is at most 50,000, so it ends with 50,001 rows, one more
  // than fit.
  db.db.exec(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n <= 50000)
    INSERT INTO evidence (case_id, original_name) SELECT 1, 'a' FROM numbers`);
  await assert.rejects(exportPdf(), { code: 'QEL_EXPORT_CAPACITY', message: /50,001, of which 50,000 fit/ });
  assert.deepEqual(dialogs, []);
});

test('a batch holds 32 files or 256 MiB, and a larger file stands alone', () => {
  const lengths = (mebibytes: number[]) =>
    formBatches(mebibytes, (size) => size * 1024 ** 2).map(({ length }) => length);
  assert.deepEqual(lengths(Array(33).fill(1)), [32, 1]);
  // 300 exceeds the limit and stands alone. 0, 200 and 56 make exactly 256 and still fit together,
  // so the last 1 needs a new batch.
  assert.deepEqual(lengths([1, 300, 0, 200, 56, 1]), [1, 1, 3, 1]);
});
