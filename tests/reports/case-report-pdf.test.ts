/*
 * Exports the report of one sample case twice and searches the text of the PDF. The first export
 * must contain the case's own data and no warning. The stored evidence file is then overwritten,
 * and the second export must report that. The order matters, since the first export needs the file
 * intact.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { BLUE, bytesOf, RED } from '../cases/photos.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { openSignedIn } from '../signed-in.ts';
import { HOSTILE_NAMES, readPdfText } from './printed-pdf.ts';

declare const qelApi: QelApi;

test('the case report prints the whole case, and warns once an original has changed', async (t) => {
  const folder = newFolder('out');
  const [photo, path] = [join(folder, 'door.png'), join(folder, 'report.pdf')];
  writeFileSync(photo, bytesOf(RED));
  const app = await openSignedIn(t);
  const { burglary } = await addSampleCases(app.page);
  app.answerDialogs([photo]);
  // Fills the case with evidence, a comment and a person's photo, and returns the path of the
  // stored evidence file, which is overwritten later. An empty path means that no evidence was
  // listed.
  const stored = await app.page.evaluate(
    async (caseId, markup, originalDataUrl) => {
      await qelApi.evidenceAdd(caseId);
      await qelApi.commentsAdd(caseId, { body: markup });
      await qelApi.caseEntityPhotoSet({
        caseId,
        entityType: 'person',
        entityKey: 1,
        originalDataUrl,
        originalName: 'face.png',
      });
      return (await qelApi.evidenceList(caseId))[0]?.path ?? '';
    },
    burglary,
    HOSTILE_NAMES[0],
    BLUE,
  );
  async function exportReport(): Promise<string> {
    // Answered anew for each export. Both go to the same path, so the second replaces the first,
    // whose text has already been read.
    app.answerDialogs(path);
    const answer = await app.page.evaluate(
      (id) => qelApi.caseExportReportPdf(id, '', { managerName: 'Rui Duarte' }),
      burglary,
    );
    assert.ok(answer.ok, JSON.stringify(answer));
    return readPdfText(readFileSync(path));
  }

  const first = await exportReport();
  const expected = [
    'Warehouse burglary, Harbour Road 18',
    'CONFIDENTIAL Vardane Systems Inc. · Kestrune · Page 1 of',
    'Reported by Ingrid Talvik',
    'Net Loss $26,129.50',
    HOSTILE_NAMES[0],
    'Origin: Verified during saved intake',
    'Rui Duarte',
  ];
  for (const text of expected) assert.ok(first.includes(text), `"${text}" is not in: ${first}`);
  assert.doesNotMatch(first, /Integrity warning|preview unavailable/i);

  // Changes the content behind the stored evidence without going through the application. The
  // person's photo is left alone, so exactly one mismatch is expected.
  writeFileSync(stored, bytesOf(BLUE));
  assert.match(
    await exportReport(),
    /1 digital file hash mismatch\(es\).*Preview unavailable.*Case report PDF exported/,
  );
  assert.equal(await app.close(), 0);
});
