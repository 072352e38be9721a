/*
 * Takes statement files through drafting, finalizing, signing, opening, exporting, backup and
 * restore. Except for the time formatting at the end, each test opens workspaces of its own, asks
 * them for an operation, and compares the files and records with what should be there. Faults are
 * planted directly: by altering files, by SQL, or through the printer's `whilePrinting` hook,
 * which acts in the middle of a finalization. Refusals are recognized by their message, so
 * rewording a message means changing its pattern here.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import { noFileLinks } from '../../../../tests/lacking.ts';
import {
  findLostStatementFiles,
  listStatementBackupArtifacts,
  verifyStatementRestoreArtifacts,
} from '../../db/statements/statement-backup.ts';
import { formatStatementTimestamp } from '../../shared/statements/entered-time.ts';
import { hashFileWithWorker } from '../../utils/files/index.ts';
import { openStatementWorkspace, type StatementWorkspace } from './test-workspace.ts';

/**
 * Relative to the case folder, as `ws.files()` lists them. The database stores the same path with
 * `statements/case-1/` in front.
 */
const PDF = 'STM-001/R01/STM-001_R01_Statement.pdf';
const SIGNED = 'STM-001/R01/STM-001_R01_Signed.pdf';
/**
 * The answer when a dialog is closed, and also when the confirmation is declined.
 */
const CANCELED = { ok: false, canceled: true, reason: 'cancelled' };

/**
 * Writes a file straight to disk, past the handlers, and replaces one that is already there. The
 * name may climb out of the case folder with `..`.
 */
function plant({ caseFolder }: StatementWorkspace, name: string, content: string): string {
  const path = join(caseFolder, name);
  fs.mkdirSync(dirname(path), { recursive: true });
  fs.writeFileSync(path, content);
  return path;
}

test("a page sets neither a draft's provenance nor its author, and a closed dialog changes nothing", async () => {
  const ws = openStatementWorkspace();
  const forged = { actor: 'Eve', status: 'finalized', sourceKind: 'attached', originalRelativePath: '../x' };
  const { id } = await ws.draft(forged);
  // The same forged fields are sent a second time as a patch, because creating and updating could
  // each let them through.
  const saved = await ws.ask('updateDraft', {
    statementId: id,
    patch: { ...forged, expectedEditVersion: 1 },
  });
  const own = {
    createdBy: 'Ana',
    updatedBy: 'Ana',
    status: 'draft',
    sourceKind: 'authored',
    originalRelativePath: '',
  };
  // Spreading `saved` first makes the fields in `own` the only ones that can differ.
  assert.deepEqual(saved, { ...saved, ...own });
  assert.deepEqual(await ws.ask('attachOriginal', { caseId: 1 }), CANCELED);
  assert.deepEqual(await ws.ask('attachWetSignedCopy', { statementId: id }), CANCELED);
  // Still one record, equal in every field, so the two closed dialogs neither added nor touched
  // anything.
  assert.deepEqual(ws.db.listStatements(1), [saved]);
});

test('a finalization that is refused leaves the draft, and no file', async () => {
  // Each row has the expected refusal, what happens while the PDF is printing, and the draft's
  // content if that matters. In the first row an update that sets no field still counts as a
  // change. The last row interrupts nothing: its empty text is the reason for the refusal.
  const interruptions: [RegExp, (ws: StatementWorkspace) => unknown, object?][] = [
    [/changed before finalization/, ({ db }) => db.updateStatementDraft(1, { expectedEditVersion: 1 })],
    [/Archived cases/, ({ db }) => db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'")],
    [/Not authenticated/, ({ state }) => Object.assign(state, { isSignedIn: false })],
    [/PDF is empty/, ({ printer }) => Object.assign(printer, { pdf: '' })],
    [/text is required/, () => {}, { bodyHtml: '' }],
  ];
  for (const [refusal, interrupt, content] of interruptions) {
    const ws = openStatementWorkspace();
    ws.printer.whilePrinting = () => interrupt(ws);
    await assert.rejects(ws.finalize(await ws.draft(content)), refusal);
    assert.equal(ws.db.getStatement(1)?.status, 'draft');
    // The list would show a lock file too, so this also proves that the lock was released.
    assert.deepEqual(ws.files(), []);
  }
});

test('one finalization runs at a time, and it sets aside what an earlier crash left', async () => {
  const ws = openStatementWorkspace();
  const draft = await ws.draft();
  // Lies exactly where the new PDF has to go, as if a crash had come before the record was saved.
  plant(ws, PDF, 'orphan');
  const lock = plant(ws, `${PDF}.lock`, '');
  await assert.rejects(ws.finalize(draft), /already being created/);
  // Sets the lock's times back to 1970. A fresh lock blocks the finalization above, and one this
  // old no longer does.
  fs.utimesSync(lock, 0, 0);
  // Now the running finalization holds a lock of its own, which must turn away a second one.
  ws.printer.whilePrinting = () => assert.rejects(ws.finalize(draft), /already being created/);
  const { pdfRelativePath, pdfSha256, finalizedBy } = await ws.finalize(draft);
  await assert.rejects(ws.finalize(draft), /Only a draft/);

  assert.deepEqual([pdfRelativePath, finalizedBy], [`statements/case-1/${PDF}`, 'Ana']);
  assert.equal(await hashFileWithWorker(ws.pathOf(pdfRelativePath)), pdfSha256);
  // The list is sorted, so the new PDF comes first and the file that was set aside second.
  assert.match(ws.files()[1] ?? '', /R01\/_recovery\/STM-001_R01_Statement\.pdf\.\d+\..*\.orphan$/);
  const contents = ws.files().map((name) => fs.readFileSync(join(ws.caseFolder, name), 'utf8'));
  // Exactly two files: the lock is gone, and the orphan kept its content instead of being
  // overwritten.
  assert.deepEqual(contents, ['printed', 'orphan']);
});

test('a finalization whose lock was taken over publishes nothing and leaves that lock', async () => {
  const ws = openStatementWorkspace();
  // Overwrites the lock in the middle of the run with another token, so the finalization no longer
  // owns it when it wants to publish.
  ws.printer.whilePrinting = () => plant(ws, `${PDF}.lock`, '{"token":"other"}');
  await assert.rejects(ws.finalize(await ws.draft()), /already being created/);
  assert.deepEqual(ws.files(), [`${PDF}.lock`]);
});

test('an original that is missing, changed or misplaced stops the finalization', async () => {
  // Plants the same content in another place and points the record there, so that only the place
  // is wrong. The update needs no WHERE, as the workspace holds a single statement.
  const move = (ws: StatementWorkspace, name: string) => {
    plant(ws, name, 'original');
    ws.db.db.exec(`UPDATE case_statements SET original_relative_path = 'statements/case-1/${name}'`);
  };
  // The damage comes after the original is attached and before the finalization. `original!` has 9
  // bytes instead of 8 and fails on size, while `ORIGINAL` keeps the length and can only fail on
  // its hash. The row that alters the file during printing passes the first check and must be
  // caught by a later one.
  const faults: [RegExp, (path: string, ws: StatementWorkspace) => unknown][] = [
    [/original is missing/, (path) => fs.rmSync(path)],
    [/size does not match/, (path) => alterOriginal(path, 'original!')],
    [/failed its integrity check/, (path) => alterOriginal(path, 'ORIGINAL')],
    [/identity could not be verified/, (path) => fs.linkSync(path, `${path}2`)],
    [
      /original changed/,
      (path, ws) => Object.assign(ws.printer, { whilePrinting: () => alterOriginal(path, '') }),
    ],
    [/outside its managed/, (_path, ws) => move(ws, 'STM-002/R01/x')],
    [/outside its managed/, (_path, ws) => move(ws, 'STM-001/R02/x')],
    [/outside its managed/, (_path, ws) => move(ws, 'originals/sub/x')],
    [/escapes managed storage/, (_path, ws) => move(ws, '../../../x')],
  ];
  for (const [refusal, damage] of faults) {
    const ws = openStatementWorkspace();
    const draft = await ws.attachOriginal();
    damage(ws.pathOf(draft.originalRelativePath), ws);
    await assert.rejects(ws.finalize(draft), refusal);
    // The original itself may still be there, so only the absence of a statement PDF is checked.
    assert.ok(!ws.files().some((name) => name.includes('Statement.pdf')));
  }
});

test('an original with a long name in any script is stored under a name that fits', async () => {
  const ws = openStatementWorkspace();
  // Each character takes 3 bytes in UTF-8, so the name has 80 × 3 + 4 = 244 bytes. Under the
  // common limit of 255 bytes that leaves 11 for anything added to it, although it has only 84
  // characters.
  const name = `${'証'.repeat(80)}.txt`;
  const { originalName, originalRelativePath } = await ws.attachOriginal(name);
  // The record keeps the full name. Only the name on disk is fitted.
  assert.equal(originalName, name);
  assert.equal(fs.readFileSync(ws.pathOf(originalRelativePath), 'utf8'), 'original');
});

test('a revision takes one wet-signed copy, and a refused copy leaves no file', async () => {
  const ws = openStatementWorkspace();
  const draft = await ws.draft();
  await assert.rejects(ws.attachSigned(draft), /no longer eligible/);
  await ws.finalize(draft);
  // The first name ends in the wrong extension after a misleading `.pdf`. The next file has the
  // right name, but its content isn't a PDF.
  await assert.rejects(ws.attachSigned(draft, 'scan.pdf.exe'), /must be a PDF/);
  await assert.rejects(ws.attachSigned(draft, 'scan.pdf', undefined, 'a letter'), /must be a PDF/);
  await assert.rejects(ws.attachSigned(draft, 'scan.pdf', 'yesterday'), /signed_at must be/);
  // Button 1 declines the confirmation and button 0 accepts it.
  ws.shown.button = 1;
  assert.deepEqual(await ws.attachSigned(draft, 'wrong.pdf'), CANCELED);
  assert.equal(ws.shown.boxes.at(-1)?.message, 'Attach “wrong.pdf” as the signed copy of STM-001 R01?');
  assert.deepEqual(ws.files(), [PDF]);
  ws.shown.button = 0;
  assert.equal((await ws.attachSigned(draft)).signatureStatus, 'signed_wet');
  await assert.rejects(ws.attachSigned(draft), /no longer eligible/);
  assert.deepEqual(ws.files(), [SIGNED, PDF]);
});

test('a retained file is opened as a private copy, if it is still what was recorded and no program', async () => {
  const ws = openStatementWorkspace();
  const open = (file: string, statementId = 1) => ws.ask('openFile', { statementId, file });
  const signed = await ws.attachSigned(await ws.finalize(await ws.attachOriginal()));
  await open('original');
  await open('signedCopy');
  assert.deepEqual(
    ws.shown.files.map((path) => fs.readFileSync(path, 'utf8')),
    ['original', '%PDF-signed'],
  );
  // What is opened lies outside the data folder, so a change made in the viewer can't reach the
  // retained file.
  assert.ok(ws.shown.files.every((path) => !path.startsWith(ws.context.dataDir)));
  alterOriginal(ws.pathOf(signed.signedCopyRelativePath), 'forged');
  await assert.rejects(open('signedCopy'), /no longer matches its recorded SHA-256/);
  // Such a file may be attached as an original. The refusal comes only when it is opened.
  await ws.attachOriginal('letter.exe');
  await assert.rejects(open('original', 2), /can't be opened from here/);
  // Still the two files from before: neither refused call opened anything.
  assert.equal(ws.shown.files.length, 2);
});

test('only a retained PDF that matches its hash is exported, and only for unchanged records', async () => {
  const ws = openStatementWorkspace();
  // The slash can't stand in a file name, so the suggested name further down has `C_7` instead.
  ws.db.db.exec("UPDATE cases SET case_no = 'C/7'");
  const draft = await ws.draft();
  const exportPdf = () => ws.ask('exportPdf', { statementId: draft.id });
  await assert.rejects(exportPdf(), /Finalize the Statement before/);
  const path = ws.pathOf((await ws.finalize(draft)).pdfRelativePath);

  // Not awaited, so that the case can be renamed while the export is still under way.
  const duringDialog = exportPdf();
  ws.db.db.exec("UPDATE cases SET title = 'Renamed'");
  await assert.rejects(duringDialog, /The Statement or workspace changed/);
  // As long as `printed`, so the hash is what gives it away.
  alterOriginal(path, 'PRINTED');
  await assert.rejects(exportPdf(), /export policy\. It does not match its recorded hash\.$/);
  fs.rmSync(path);
  await assert.rejects(exportPdf(), /export policy\. Its stored file is missing\.$/);
  // The refused exports wrote no file and no audit row.
  assert.deepEqual([ws.outputs(), ws.auditRows()], [{}, []]);

  // With the recorded bytes back in place the export works again, although the file was deleted
  // and newly made.
  fs.writeFileSync(path, 'printed');
  await exportPdf();
  assert.deepEqual(ws.outputs(), { saved: 'printed' });
  assert.match(ws.dialogs[0]?.defaultPath ?? '', /Downloads.C_7_STM-001_R01_Statement\.pdf$/);
  assert.deepEqual(
    ws.auditRows().map(({ message }) => message),
    ['Statement PDF exported: STM-001 R01'],
  );
});

/** An attached, finalized and signed statement with an amendment under way, and an authored draft. */
async function openWithEveryFile() {
  // The ids follow the order of creation: 1 is the signed revision, 2 its amendment and 3 the
  // authored draft.
  const ws = openStatementWorkspace();
  const signed = await ws.attachSigned(await ws.finalize(await ws.attachOriginal('my letter.txt')));
  await ws.ask('createAmendment', { statementId: signed.id });
  await ws.draft();
  return ws;
}

test('a backup and a restore need every statement file as it was recorded', async (t) => {
  const ws = await openWithEveryFile();
  const { db } = ws.db;
  const artifacts = listStatementBackupArtifacts(db);
  // The amendment has an original but no PDF yet, and the draft has no file at all, so three
  // records give four artifacts.
  const labels = ['R01 original', 'R01 pdf', 'R01 signed copy', 'R02 original'].map(
    (label) => `STM-001 ${label}`,
  );
  assert.deepEqual(
    artifacts.map(({ label }) => label),
    labels,
  );
  // Changes the backup's inventory and counts what is then missing. A path in capitals is still
  // found, while another path, size or hash loses all four.
  const rows: [change: (path: string) => object, lost: number][] = [
    [(path) => ({ path: path.toUpperCase() }), 0],
    [() => ({ path: 'other' }), 4],
    [() => ({ sizeBytes: 1 }), 4],
    [() => ({ sha256: '0'.repeat(64) }), 4],
  ];
  for (const [change, lost] of rows) {
    const inventory = artifacts.map((one) => ({ ...one, ...change(one.path) }));
    assert.equal(findLostStatementFiles(artifacts, inventory).length, lost);
  }

  const hashFile = t.mock.fn(hashFileWithWorker);
  const verify = () => verifyStatementRestoreArtifacts(db, ws.context.dataDir, { hashFile });
  // Four artifacts take three hash runs, because R01 and R02 share one original.
  assert.deepEqual([await verify(), hashFile.mock.callCount()], [{ artifactCount: 4 }, 3]);
  const forged = join(ws.caseFolder, SIGNED);
  alterOriginal(forged, 'forged');
  await assert.rejects(verify(), /1 signed copy is missing or changed in the restore archive/);
  // A link can't be made where a file still exists, so the forged copy has to go first.
  fs.rmSync(forged);
  await t.test('a link is no signed copy', { skip: noFileLinks }, async () => {
    fs.symlinkSync(join(ws.caseFolder, PDF), forged);
    await assert.rejects(verify(), /1 signed copy has an unsafe restore path/);
  });

  // The first three paths lead to another case, climb with `..`, or name a stream. The one with
  // backslashes is accepted as a path, and fails only because the draft has no recorded hash to go
  // with it.
  for (const [path, refusal] of [
    ['statements/case-2/x', /STM-002 R01 pdf has an invalid managed artifact path; backup was not created/],
    ['statements/case-1/../case-2/x', /invalid managed artifact path/],
    ['statements/case-1/x:stream', /invalid managed artifact path/],
    ['statements\\case-1\\x', /STM-002 R01 pdf has an invalid integrity baseline/],
  ] as const) {
    db.prepare('UPDATE case_statements SET pdf_relative_path = ? WHERE id = 3').run(path);
    assert.throws(() => listStatementBackupArtifacts(db), refusal);
  }
});

test('an entered time prints with its own offset', () => {
  // Missing seconds print as 00 and fractions are dropped. An impossible date, here month 13,
  // prints as it was entered, and an empty one as a dash.
  for (const [entered, printed] of [
    ['2025-03-04T09:15-05:00', 'Mar 04, 2025, 09:15:00 UTC-05:00'],
    ['2025-03-04T09:15:30.5Z', 'Mar 04, 2025, 09:15:30 UTC'],
    ['2025-13-04T09:15Z', '2025-13-04T09:15Z'],
    ['', '-'],
  ] as const) {
    assert.equal(formatStatementTimestamp(entered), printed);
  }
});
