/*
 * Runs the custody PDF export from request to saved file in a temporary workspace, with a printer
 * that returns the document's text in place of a PDF. The tests can then match wording directly in
 * the saved output. Changes and failures are injected through a callback that runs inside the
 * print, after the snapshot and captures were taken. Refusals are checked by their message and by
 * the absence of outputs. The last test calls the strict check on its own with altered data.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { hideFfmpeg, noFfmpeg } from '../../../../../tests/lacking.ts';
import { sha256 } from '../../../db/cases/embedded-records.ts';
import { QelError } from '../../../shared/errors.ts';
import { guardExport } from '../../outputs/export-guard.ts';
import { openMediaWorkspace, writeFile } from '../test-media.ts';
import { registerCustodyPdfExportHandler } from './custody-pdf-export-handler.ts';
import { type CheckedItem, captureCustodyReportOriginals, strictOriginalChecks } from './report-originals.ts';

/** Its printer saves the document's text, and first runs `whilePrinting`. */
function openReports(
  whilePrinting: (workspace: ReturnType<typeof openMediaWorkspace>) => unknown = () => {},
) {
  const workspace = openMediaWorkspace();
  // Drops the styles and tags and collapses whitespace, so a pattern can run across several
  // elements. Entities stay as they are, which lets a test see that markup in notes was escaped.
  // The callback isn't awaited, so it must do its work synchronously.
  async function printHtml(document: string) {
    whilePrinting(workspace);
    return Buffer.from(document.replace(/<style>.*<\/style>|<[^>]*>/gs, '').replace(/\s+/g, ' '));
  }
  registerCustodyPdfExportHandler({
    ...workspace.context,
    printer: { ...workspace.context.printer, printHtml },
  });
  return workspace;
}

type Reports = ReturnType<typeof openReports>;

const WITHOUT_FFMPEG = /FFmpeg is missing from this installation/;

/**
 * Adds a digital item whose file lies in the case's folder. The default hash matches the bytes
 * written, so the item passes its check; null leaves it without a baseline.
 */
function addDigitalItem({ db, root }: Reports, hash: string | null = sha256('video')): number {
  const path = writeFile(join(root, 'C-1', 'gate.mp4'), 'video');
  const id = db.addEvidence(1, {
    originalName: 'Bag 1.mp4',
    storedName: 'gate.mp4',
    path,
    itemType: 'evidence_file',
  });
  // The hash is set directly, without a record of where it came from, which is why a report on
  // this item carries the qualification baseline_origin_unknown.
  if (hash) db.unaudited('test', () => db.setEvidenceHash(id, hash));
  return id;
}

/** Earlier versions also took a file that is no picture. */
function addOldPhoto({ db, root }: Reports): void {
  // The logged hash matches these bytes, so what sets this photo apart is that its content is no
  // picture.
  const filePath = writeFile(join(root, '_physical', 'ev-1', 'photo.jpg'), 'notes');
  const meta = { evidenceId: 1, mediaType: 'photo', filePath, sha256: sha256('notes') };
  const message = 'Physical evidence photo attached: Phone';
  db.addLog({ level: 'Audit', category: 'Custody', caseId: 1, message, meta });
  db.unaudited('test', () => db.setEvidenceMedia(1, { imagePath: filePath }));
}

test('an item without files or events gets a report that says so, and one audit row', async () => {
  const { ask, outputs, auditRows } = openReports();
  const { ok, includedScope, sha256: hash } = await ask('custodyPdf');
  assert.deepEqual([ok, includedScope], [true, ['custody_pdf']]);
  assert.match(
    outputs().saved ?? '',
    /Condition at intake:Not recorded.*Not assessed.*No custody events recorded\./,
  );
  // A physical item without files has no photo, attachment or check, so these sections must be
  // missing and not merely empty.
  assert.doesNotMatch(outputs().saved ?? '', /Item Photo|Attached File|Integrity Status|Stored as/);
  assert.deepEqual(
    auditRows().map(({ actor, message, meta }) => [actor, message, meta.output.sha256]),
    [['Ana', 'Chain of Custody report exported: Phone', hash]],
  );
});

test("a digital item's report shows its check, its gaps and the case's marking, not the item's", async () => {
  const workspace = openReports();
  const { ask, db, dialogs, outputs } = workspace;
  const evidenceId = addDigitalItem(workspace);
  // The two codes differ, so the report shows which one it used: SECRET can only come from the
  // case.
  db.db.exec(
    "UPDATE cases SET classification_code = 'SECRET'; UPDATE evidence SET classification_code = 'PUBLIC'",
  );
  // The first two events are exactly 7 days apart, which is no gap. The next two are 7 days and 1
  // hour apart, which is one, printed as 7 days. The report must therefore count 1 gap and not 2.
  for (const time of ['01T10', '08T10', '15T11']) {
    db.unaudited('test', () =>
      db.addCustodyEvent(evidenceId, {
        eventType: 'sealed',
        createdAt: `2026-03-${time}:00:00.000Z`,
        notes: '<i>',
      }),
    );
  }
  const { qualifications } = await ask('custodyPdf', { evidenceId });
  assert.deepEqual(qualifications, ['baseline_origin_unknown']);
  assert.match(dialogs[0]?.defaultPath ?? '', /C-1_EV-0002_Bag 1\.mp4_COC\.pdf$/);
  assert.match(
    outputs().saved ?? '',
    /SECRET.*Stored as:gate\.mp4.*Primary file matched.*WARNING: 1 gap over.*\(7 days\).*SEALED.*Notes: &lt;i&gt;/,
  );
});

test('a transfer between two right-to-left names keeps its direction', async () => {
  const { ask, db, outputs } = openReports();
  db.unaudited('test', () =>
    db.addCustodyEvent(1, { toCustodian: 'דנה', details: { fromCustodian: 'عمر' } }),
  );
  await ask('custodyPdf');
  // Each name is wrapped in its own isolate, U+2068 to U+2069, and the arrow stays outside both.
  // Without that, two right-to-left names could be laid out in reverse and the transfer would read
  // backwards.
  assert.match(outputs().saved ?? '', /\u2068عمر\u2069 → \u2068דנה\u2069/);
});

test('nothing is saved when something changes or fails during the print, and the reason is told', async () => {
  const changed = { ok: false, reason: 'The report item or workspace changed. Reload and try again.' };
  const failed = 'The custody report could not be exported. Check its originals and try again.';
  // Returns a function, so the error is thrown when the printer runs and not while the table of
  // cases is built.
  const failWith = (code: string, message: string) => () => {
    throw new QelError(code, message);
  };
  const full = { ok: false, reason: 'There is insufficient free space for the file operation.' };
  // The cases cover each way a reason is chosen: a lasting cause for the full disk, the error's
  // own sentence for an explained code, and the reload sentence for a new event, an edited note or
  // a new case marking. Closing the window keeps the general sentence and adds canceled.
  const cases: [(workspace: Reports) => unknown, object][] = [
    [failWith('ENOSPC', 'write'), full],
    [failWith('QEL_BROWSER_FORBIDDEN', 'Ask.'), { ok: false, reason: 'Ask.' }],
    [({ db }) => db.unaudited('test', () => db.addCustodyEvent(1, { eventType: 'move' })), changed],
    [({ db }) => db.unaudited('test', () => db.setEvidenceNote(1, 'Cracked')), changed],
    [({ db }) => db.db.exec("UPDATE cases SET classification_code = 'SECRET'"), changed],
    [({ closeWindow }) => closeWindow(), { ok: false, reason: failed, canceled: true }],
  ];
  // Each case gets a fresh workspace, so a file or audit row left by one can't hide in the next.
  for (const [whilePrinting, expected] of cases) {
    const { ask, outputs, auditRows } = openReports(whilePrinting);
    assert.deepEqual(await ask('custodyPdf'), expected);
    assert.deepEqual([outputs(), auditRows()], [{}, []]);
  }
});

test('an original that is missing, unproven or outside managed storage refuses the report', async (t) => {
  const unmatched = /requires matching originals/;
  // Each entry pairs the expected reason with the damage that causes it. The photo that is no
  // picture has two possible reasons, because without FFmpeg the missing converter is reported
  // first.
  const cases: [RegExp, (workspace: Reports) => unknown][] = [
    [
      unmatched,
      ({ db }) => db.unaudited('test', () => db.setEvidenceMedia(1, { attachmentName: 'receipt.pdf' })),
    ],
    [noFfmpeg ? WITHOUT_FFMPEG : unmatched, addOldPhoto],
    [
      unmatched,
      ({ attachMedia, row }) =>
        attachMedia('attachment', 'a').then(() => fs.rmSync(row().attachment_path ?? '')),
    ],
    [unmatched, (workspace) => addDigitalItem(workspace, null)],
    [
      /^Phone is not in managed/,
      ({ db, outputFolder }) =>
        db.unaudited('test', () => db.setEvidenceMedia(1, { imagePath: join(outputFolder, 'p.jpg') })),
    ],
    [WITHOUT_FFMPEG, ({ attachMedia }) => attachMedia('photo', 'p.jpg').then(() => hideFfmpeg(t))],
  ];
  for (const [reason, damage] of cases) {
    const workspace = openReports();
    await damage(workspace);
    // Asks for the first listed item. The case that adds a digital item depends on that item being
    // listed first, as the phone alone would export without a refusal.
    const answer = await workspace.ask('custodyPdf', { evidenceId: workspace.db.listEvidence(1)[0]?.id });
    assert.match(answer.reason, reason);
    assert.deepEqual(workspace.outputs(), {});
  }
});

test("the document refuses checks that don't prove this item's originals", async () => {
  const workspace = openReports();
  const key = { caseId: 1, evidenceId: addDigitalItem(workspace) };
  const { inventory, captures, originalPreviews } = await guardExport(
    workspace.context,
    workspace.call,
    (guard) => captureCustodyReportOriginals(guard, key, 0),
  );
  // The captures are released before the checks are examined: the strict check needs only the
  // recorded results, not the captured files.
  await captures.dispose();
  const evRow = workspace.row(key.evidenceId);
  const item = { ...key, evRow, originalInventory: inventory, originalPreviews };
  // Applies the same change to every check and leaves the rest of the previews as they were.
  const withCheck = (change: object) => ({
    originalPreviews: {
      ...originalPreviews,
      checks: originalPreviews.checks.map((check) => ({ ...check, ...change })),
    },
  });
  // Shows that the unaltered data passes with one check, so each refusal below is due to its
  // single change.
  assert.equal(strictOriginalChecks(item).length, 1);
  // The changes cover another item's id, a row whose hash or files differ from what was checked, a
  // policy that isn't strict, and a check of another revision, with another observed hash or
  // without an end time.
  for (const change of [
    { evidenceId: 1 },
    { evRow: { ...evRow, sha256_hash: sha256('other') } },
    { evRow: { ...evRow, image_path: 'p.jpg' } },
    { originalPreviews: { ...originalPreviews, policy: 'warning_report' } },
    withCheck({ revisionId: 'older' }),
    withCheck({ observedHash: sha256('other') }),
    withCheck({ completedAt: null }),
  ] satisfies Partial<CheckedItem>[]) {
    assert.throws(() => strictOriginalChecks({ ...item, ...change }), {
      code: 'QEL_REPORT_INTEGRITY_REFUSED',
    });
  }
});
