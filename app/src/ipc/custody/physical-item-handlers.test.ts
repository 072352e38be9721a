/*
 * Tests adding a physical item and attaching its photo or file, from the request to the stored
 * row, baseline and audit record. Each test opens its own workspace, in which ask sends a request
 * and attachMedia attaches the given content under a file name. The refusals matter as much as the
 * successes: after a bad picture, a stale page, an archived case or a cancel, the tests check that
 * the earlier state still stands.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { BLUE, bytesOf, RED } from '../../../../tests/cases/photos.ts';
import { noFfmpeg } from '../../../../tests/lacking.ts';
import { sha256 } from '../../db/cases/embedded-records.ts';
import { cancelFileJob, onFileJobEvent } from '../../utils/files/index.ts';
import { openMediaWorkspace, writeFile } from './test-media.ts';

/**
 * The sources are PNG as well as JPEG, but the preview is expected as JPEG in both cases.
 */
const JPEG = /^data:image\/jpeg;base64,/;

test('a physical item is added with its condition and note', async () => {
  const { ask, db } = openMediaWorkspace();
  // The spaces around Knife are there to be trimmed. The same trimming turns the description ' '
  // below into an empty one, which is refused.
  const knife = { description: ' Knife ', category: 'Weapon', condition: 'Sealed', notes: 'Bag 4' };
  const { evidenceId } = await ask('addPhysicalItem', knife);
  const [item] = db.listEvidence(1);
  assert.deepEqual(
    [item?.id, item?.itemType, item?.storedName, item?.docType, item?.conditionAtIntake, item?.note],
    [evidenceId, 'physical', 'Knife', 'Weapon', 'Sealed', 'Bag 4'],
  );
  await assert.rejects(ask('addPhysicalItem', { description: ' ' }), /Description is required/);
  await assert.rejects(ask('addPhysicalItem', { ...knife, caseId: 0 }), /Invalid caseId/);
});

test('a photo gets a verified baseline and a preview, and a file that is no picture never replaces it', {
  skip: noFfmpeg,
}, async () => {
  const { attachMedia, ask, baseline, audit, db, outputFolder } = openMediaWorkspace();
  // The item has no photo yet, which is answered with ok: false and not with a rejection.
  assert.deepEqual(await ask('getImageDataUri'), { ok: false });
  const first = await attachMedia('photo', 'My Photo (1).PNG', bytesOf(RED));
  // The stored name keeps the brackets, turns the space into an underscore and puts the extension
  // in lower case.
  assert.match(basename(first.imagePath), /^photo_\d+_My_Photo_\(1\)\.png$/);
  assert.match(first.dataUri, JPEG);
  assert.match((await ask('getImageDataUri')).dataUri, JPEG);

  await assert.rejects(attachMedia('photo', 'notes.jpg', 'notes'), /“notes.jpg” can't be read as a picture/);
  assert.match((await ask('getImageDataUri')).dataUri, JPEG);
  const second = await attachMedia('photo', 'blue.jpg', bytesOf(BLUE));
  // The picture is readable, so the refusal below depends on where it lies: image_path may point
  // to it, but it is outside the folders the app manages.
  const own = writeFile(join(outputFolder, 'own.png'), bytesOf(RED));
  db.db.prepare('UPDATE evidence SET image_path = ?').run(own);
  assert.deepEqual(await ask('getImageDataUri'), { ok: false }, "the user's own file");
  db.db.prepare('UPDATE evidence SET image_path = ?').run(second.imagePath);
  assert.deepEqual(
    [baseline('photo').hash, baseline('photo').origin],
    [createHash('sha256').update(bytesOf(BLUE)).digest('hex'), 'verified_intake'],
  );
  // The second audit row belongs to the blue photo. It names the replaced file by path and has no
  // previousSha256 key at all, unlike the rows for attached files.
  const [, meta] = audit('Physical evidence photo attached: Phone');
  assert.deepEqual(
    [meta.previousFilePath, meta.retainedPrevious, 'previousSha256' in meta],
    [first.imagePath, true, false],
  );
  assert.ok(fs.existsSync(first.imagePath));
});

test('where the system refuses to start FFmpeg, a photo comes in, and its preview tells why it is missing', {
  skip: noFfmpeg,
}, async (t) => {
  const { attachMedia, ask, baseline } = openMediaWorkspace();
  // A child process inherits this environment, and one variable of this size makes the system
  // refuse the start although FFmpeg is installed.
  process.env.TOO_LONG_TO_START_ANYTHING = 'x'.repeat(200_000);
  // Without this, later tests in the same process couldn't start FFmpeg either.
  t.after(() => delete process.env.TOO_LONG_TO_START_ANYTHING);
  assert.equal((await attachMedia('photo', 'phone.png', bytesOf(RED))).dataUri, '');
  assert.equal(baseline('photo').origin, 'verified_intake');
  assert.match((await ask('getImageDataUri')).reason, /^The system refused to start FFmpeg\./);
});

test('of two files attached at once, the later is refused; the next one records the hash it replaces', async () => {
  const { attachMedia, row, audit } = openMediaWorkspace();
  // Both calls start before either has finished, so both begin from an item without an attachment.
  // Whichever stores its file second finds the row changed.
  const outcomes = await Promise.allSettled([attachMedia('attachment', 'a'), attachMedia('attachment', 'b')]);
  const refusals = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? outcome.reason.message : [],
  );
  assert.deepEqual(refusals, ['Evidence changed while attaching its media. Reload the item and try again.']);
  // Either file may have won, so the hash is taken from the row and not from 'a' or 'b'.
  const replaced = row().attachment_hash;

  const { attachmentName, attachmentHash } = await attachMedia('attachment', 'notes');
  assert.deepEqual([attachmentName, attachmentHash], ['notes', sha256('notes')]);
  assert.match(row().attachment_path ?? '', /_notes\.bin$/);
  // Three attempts leave two audit rows, because the refused one writes none: null for the first
  // file, then the hash that 'notes' replaced.
  assert.deepEqual(
    audit('file attached').map((meta) => meta.previousSha256),
    [null, replaced],
  );
});

test('a photo or file is replaced only by a user who has seen it', async () => {
  const { attachMedia, ask, row, db } = openMediaWorkspace();
  await attachMedia('photo', 'a.png');
  await attachMedia('attachment', 'notes');
  // The page proves what it has seen by the path for a photo, but by the hash for a file.
  const rows: [verb: string, what: string, shown: string | null][] = [
    ['attachImage', 'photo', row().image_path],
    ['attachFile', 'supplemental file', row().attachment_hash],
  ];
  for (const [verb, what, expected] of rows) {
    const refusal = new RegExp(`^The item has a new ${what} by now \\(.* attached: .*Phone\\)\\. Nothing of`);
    // An empty expected value says that the page showed nothing, which is out of date here. With
    // the right value the request gets as far as the picker, where no file is chosen.
    await assert.rejects(ask(verb, { expected: '' }), { message: refusal });
    assert.deepEqual(await ask(verb, { expected }), { ok: false, canceled: true });
  }
  db.db.close();
});

test('nothing is copied for a closed dialog, an item of another case or an archived case', async () => {
  const { attachMedia, ask, db, root } = openMediaWorkspace();
  assert.deepEqual(await ask('attachFile'), { ok: false, canceled: true });
  await assert.rejects(ask('attachFile', { caseId: 2 }), /not found in the requested case/);
  // This isn't awaited, so the case is archived while the attachment is under way.
  const attaching = attachMedia('photo', 'late.jpg');
  db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'");
  await assert.rejects(attaching, /Archived cases are read-only/);
  // The evidence root itself doesn't exist, so the refusals came before any folder was made.
  assert.equal(fs.existsSync(root), false);
});

test('a cancelled intake attaches nothing, and says whether a copy was left behind', async (t) => {
  // The listener outlives a single workspace, so an idle one takes its place when the test ends.
  t.after(() => onFileJobEvent(() => {}));
  // The step at which the cancel arrives decides the answer: during the capture nothing is left
  // behind, but during the verification a copy remains and cleanupIncomplete is reported.
  for (const [step, leftover] of [
    ['Capturing original', {}],
    ['Verifying saved original', { cleanupIncomplete: true }],
  ] as const) {
    const { attachMedia, row } = openMediaWorkspace();
    onFileJobEvent(({ jobId, currentStep }) => {
      if (currentStep === step) cancelFileJob(jobId);
    });
    const answer = await attachMedia('attachment', 'notes');
    assert.deepEqual([answer, row().attachment_path], [{ ok: false, canceled: true, ...leftover }, null]);
  }
});
