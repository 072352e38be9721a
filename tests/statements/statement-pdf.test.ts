/*
 * Takes statements through the application's own calls, without its screens, and reads the PDFs
 * that come out. `finalizeAndExport` serves a long statement, its amendment and an attached
 * original with hostile names, and checks each time that the exported file has the hash of the
 * retained one. The system dialogs are answered from one list, so the order of the steps is bound
 * to it.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { COMPLETE_DRAFT } from '../../app/src/ipc/statements/test-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import type { StatementRecord } from '../../app/src/shared/statements/statement-record.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { HOSTILE_NAMES, readPdfPages, readPdfText } from '../reports/printed-pdf.ts';
import { openSignedIn } from '../signed-in.ts';
import { FIVE_PAGES } from './long-statement.ts';

declare const qelApi: QelApi;

test('statements are finalized, signed on paper, amended and exported as the PDFs that were retained', async (t) => {
  const folder = newFolder('statements');
  const [scan, saved] = [join(folder, 'scan.pdf'), join(folder, 'saved.pdf')];
  // 1536 bytes are 1.5 KB, the size that the last PDF has to state.
  writeFileSync(scan, '%PDF-'.padEnd(1536, 'x'));
  // In order: the first export, the signed copy and its confirmation, the amendment's export, the
  // original to attach, and its export.
  const app = await openSignedIn(t, { dialogs: [saved, scan, 'Attach', saved, scan, saved] });
  const { page } = app;
  const { burglary: caseId } = await addSampleCases(page);

  async function finalizeAndExport({ id, editVersion }: StatementRecord) {
    const record = await page.evaluate(
      (one, version) => qelApi.statementFinalize(one, version),
      id,
      editVersion,
    );
    const answer = await page.evaluate((one) => qelApi.statementExportPdf(one), id);
    assert.equal(answer.ok && answer.sha256, record.pdfSha256);
    // Read at once, since the next export overwrites the same file.
    return { record, pdf: readFileSync(saved) };
  }

  const content = { ...COMPLETE_DRAFT, bodyHtml: FIVE_PAGES };
  const first = await finalizeAndExport(
    await page.evaluate((id, given) => qelApi.statementCreateDraft(id, given), caseId, content),
  );
  const pages = readPdfPages(first.pdf);
  assert.equal(pages.length, 5);
  assert.match(pages[0] ?? '', /Taken at Mar 04, 2025, 09:15:00 UTC-05:00 .* What I saw/);
  assert.match(
    pages[4] ?? '',
    /To be signed on paper .* Signer Mia Holt Signed at - Signature Date and time/,
  );
  // The number and the marking have to be on every page, not just the first.
  assert.ok(pages.every((text) => text.includes('· STM-001 R1 CONFIDENTIAL')));

  const amendment = await page.evaluate(async (id) => {
    await qelApi.statementAttachWetSignedCopy(id, '2025-03-05T10:00+02:00');
    const draft = await qelApi.statementCreateAmendment(id);
    const patch = {
      bodyHtml: 'The van was grey.',
      takenAt: '2025-03-06T08:00-05:00',
      signatureMethod: 'typed_acknowledgment',
      signerName: 'M. Holt',
    };
    // A new draft has version 1. The update names the version that it expects to change.
    return qelApi.statementUpdateDraft(draft.id, { ...patch, expectedEditVersion: 1 });
  }, first.record.id);
  const amended = readPdfText((await finalizeAndExport(amendment)).pdf);
  assert.match(amended, new RegExp(`van was grey.*Prior Revision PDF SHA-256 ${first.record.pdfSha256}`));
  assert.match(amended, /Typed acknowledgment recorded .* Signer M\. Holt Signed at \w{3} \d\d, 20/);

  const [providerName, location, interpreterName, providerRole, method] = HOSTILE_NAMES;
  // Tags that are left open or close nothing, to see that they do not swallow the parts of the PDF
  // after the text.
  const bodyHtml = `<script>alert(2)</script><p>${interpreterName}.</p></div></table><s><h1>left open`;
  const hostile = { providerName, location, interpreterName, providerRole, method, bodyHtml };
  const attached = await page.evaluate((id, given) => qelApi.statementAttachOriginal(id, given), caseId, {
    ...COMPLETE_DRAFT,
    ...hostile,
    signatureMethod: 'external_signed',
  });
  assert.ok('id' in attached);
  const text = readPdfText((await finalizeAndExport(attached)).pdf);
  // U+202E reverses the direction of the text after it and would disguise how the name ends, so it
  // is printed as a code.
  for (const shown of [
    providerName,
    'invoice[U+202E]gpj.exe',
    `Size 1.5 KB SHA-256 ${attached.originalSha256}`,
    'The time is that of the finalization.',
  ]) {
    assert.ok(text.includes(shown), shown);
  }
  // The content of the script must be gone too, not just its tags.
  assert.doesNotMatch(text, /alert\(2\)/);
  assert.equal(await app.close(), 0);
});
