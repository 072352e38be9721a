/*
 * Exports the audit timeline twice through the page's API and reads the saved file after each run.
 * Both exports go to the same path, so the first file has to be checked before the second replaces
 * it.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { readPdfText } from './printed-pdf.ts';

declare const qelApi: QelApi;

test("the active case's audit timeline is saved as a marked PDF, and the next one lists that export", async (t) => {
  const path = join(newFolder('out'), 'timeline.pdf');
  // One dialog answer for each of the two exports.
  const app = await openSignedIn(t, { dialogs: [path, path] });
  const { burglary } = await addSampleCases(app.page);
  await app.page.evaluate((id) => qelApi.caseSetActive(id), burglary);

  // The id 0 stands for the active case, which was set just before. The second export names the
  // case itself.
  const answer = await app.page.evaluate(() => qelApi.timelineExportPdf(0));
  assert.ok(answer.ok, JSON.stringify(answer));
  // The hash in the answer has to be that of the bytes on the disk.
  assert.equal(answer.sha256, createHash('sha256').update(readFileSync(path)).digest('hex'));
  const text = readPdfText(readFileSync(path));
  assert.match(text, /Warehouse burglary, Harbour Road 18/);
  assert.match(text, /· Audit Timeline CONFIDENTIAL Vardane Systems Inc\. · Kestrune · Page 1 of/);

  // The first export is by now an entry in the timeline, with its file name, so this PDF can list
  // it.
  await app.page.evaluate((id) => qelApi.timelineExportPdf(id), burglary);
  assert.match(readPdfText(readFileSync(path)), /Audit Timeline PDF exported.*timeline\.pdf/);
  assert.equal(await app.close(), 0);
});
