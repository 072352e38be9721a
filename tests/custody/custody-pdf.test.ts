/*
 * Follows one seized phone through its custody events and checks the PDF that is made of them. The
 * events are sent through qelApi inside the page, not through the forms, in three groups: before,
 * during and after the stored photo is altered. While the photo differs, an event needs an
 * acknowledged exception and the PDF is refused; with the original bytes back, the PDF is written
 * and tells of the exception. The groups must be recorded in this order, because each event starts
 * from the custody that the one before it left behind.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import type { CustodyFacts } from '../../app/src/shared/custody/custody-event.ts';
import { alterOriginal } from '../alter-original.ts';
import { bytesOf, RED } from '../cases/photos.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { readPdfText } from '../reports/printed-pdf.ts';
import { openSignedIn, signIn, signOut } from '../signed-in.ts';

declare const qelApi: QelApi;

const PHONE = {
  description: 'Mobile phone, black, cracked screen',
  category: 'Electronics',
  condition: 'Damaged',
  notes: 'Found under the loading ramp.\nSealed in bag 0412.',
};

/**
 * The order matters, since the PDF takes the start of a step from an earlier event: "Harbour Road
 * 18 → Evidence locker 12" joins the places of the first two.
 */
const BEFORE_TAMPERING: CustodyFacts[] = [
  {
    eventType: 'received',
    toLocation: 'Harbour Road 18',
    details: { officer: 'Sgt. Okafor', condition: 'Damaged' },
  },
  { eventType: 'move', toLocation: 'Evidence locker 12', details: { purpose: 'Secure storage' } },
  { eventType: 'examination', toCustodian: 'Dr. Lindqvist', toLocation: 'Regional laboratory' },
  { eventType: 'imaging', details: { tool: 'Write blocker and imager', version: '4.2' } },
  { eventType: 'cannot_locate', notes: 'Not on its shelf at the weekly count.' },
];
const WHILE_TAMPERED: CustodyFacts = {
  eventType: 'located',
  toCustodian: 'Sgt. Okafor',
  toLocation: 'Laboratory safe 2',
};
const AFTER_TAMPERING: CustodyFacts[] = [
  { eventType: 'transfer', toCustodian: 'Clerk of the District Court', toLocation: 'Courtroom 3' },
  {
    eventType: 'released',
    toCustodian: 'Maria Jansen (owner)',
    details: { authorization: 'Court order 26/118' },
  },
];

test("a phone's PDF tells its way from seizure to its owner, and is refused while its photo is tampered with", async (t) => {
  const folder = newFolder('files');
  const [photo, receipt, pdf] = [
    join(folder, 'phone.png'),
    join(folder, 'Receipt.txt'),
    join(folder, 'custody.pdf'),
  ];
  writeFileSync(photo, bytesOf(RED));
  writeFileSync(receipt, 'One phone.');
  // The answers are used in the order in which the test asks for files: the photo, the receipt,
  // then the PDF's path twice, because savePdf is called twice.
  const app = await openSignedIn(t, { dialogs: [photo, receipt, pdf, pdf] });
  const { burglary: caseId } = await addSampleCases(app.page);
  const { evidenceId } = await app.page.evaluate(
    (id, item) => qelApi.evidenceAddPhysicalItem(id, item),
    caseId,
    PHONE,
  );
  const key = { caseId, evidenceId };
  const attached = await app.page.evaluate(
    (item) => qelApi.evidenceAttachImage(item.caseId, item.evidenceId),
    key,
  );
  // Stops here if the photo wasn't attached, since the later steps overwrite and delete the file
  // at imagePath.
  assert.ok(attached.ok);
  await app.page.evaluate((item) => qelApi.evidenceAttachFile(item.caseId, item.evidenceId), key);

  // Recording takes two calls: prepare returns a token for the event, and commit uses it up. Each
  // event gets its own requestId. The exception's fields go along with the commit and are left out
  // for an ordinary event.
  const record = (facts: CustodyFacts, exception = {}) =>
    app.page.evaluate(
      async (request, acknowledged) => {
        const { operationToken } = await qelApi.evidenceCustodyPrepare({
          ...request,
          requestId: crypto.randomUUID(),
        });
        await qelApi.evidenceCustodyCommit({ operationToken, ...acknowledged });
      },
      { ...key, facts },
      exception,
    );
  const savePdf = () =>
    app.page.evaluate((item) => qelApi.evidenceCustodyPdf(item.caseId, item.evidenceId), key);

  for (const facts of BEFORE_TAMPERING) await record(facts);
  alterOriginal(attached.imagePath, 'another photo');
  await record(WHILE_TAMPERED, {
    exceptionReason: 'The stored photo was overwritten.',
    acknowledgeException: true,
  });
  // A result without a reason becomes an empty string, which fails the match, so a PDF that is
  // saved by mistake can't pass. Nothing may have been written to the path either.
  assert.match((await savePdf()).reason ?? '', /requires matching originals/);
  assert.equal(existsSync(pdf), false);

  // The same bytes as at the start make the photo match again. The exception recorded meanwhile
  // stays in the history, and the PDF must tell of it.
  alterOriginal(attached.imagePath, bytesOf(RED));
  for (const facts of AFTER_TAMPERING) await record(facts);
  assert.equal((await savePdf()).ok, true);
  const story = [
    'Condition at intake: Damaged',
    'Filename: Receipt.txt',
    'Photo matched its recorded baseline',
    'No gap over 7 days between the records',
    'Received / Seized Recorded .* by ada',
    'Harbour Road 18 → Evidence locker 12',
    'Evidence locker 12 → Regional laboratory',
    'Cannot Locate',
    'Regional laboratory → not recorded',
    'Missing → In Custody',
    'Integrity exception: The stored photo was overwritten. Acknowledged by ada',
    'Clerk of the District Court → Maria Jansen',
    'I certify',
    'CONFIDENTIAL',
  ];
  // Joined with ".*", the parts must appear in exactly this order. As the dot doesn't match a line
  // break, the comparison relies on readPdfText giving the text without any between them.
  assert.match(readPdfText(readFileSync(pdf)), new RegExp(story.join('.*')));

  // The next sign-in can't account for the photo, and says so.
  rmSync(attached.imagePath);
  await signOut(app.page);
  await signIn(app.page, app.user);
  await app.page.waitForSelector('::-p-text(Custody media relocation needs attention)');
  // Even with the photo gone, the app has to close with 0.
  assert.equal(await app.close(), 0);
});
