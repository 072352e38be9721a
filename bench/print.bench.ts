/*
 * Times the export of a new case's timeline to PDF through the page's API. The first export is
 * reported apart, because it also starts the print browser, and the median of the later ones
 * stands for the usual wait.
 */
import { join } from 'node:path';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const folder = newFolder('pdfs');
/**
 * One path for each export: the first, and five later ones.
 */
const paths = Array.from({ length: 6 }, (_, index) => join(folder, `${index}.pdf`));
const ends: (() => unknown)[] = [];
const { page } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) }, { dialogs: paths });
const { caseId } = await page.evaluate(() => qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' }));

async function exportTimeline(): Promise<void> {
  const answer = await page.evaluate((id) => qelApi.timelineExportPdf(id), caseId);
  // A refused export would otherwise pass for a fast one.
  if (!answer.ok) throw new Error(JSON.stringify(answer));
}

const first = await timed(exportTimeline);
const later: number[] = [];
while (later.length < paths.length - 1) later.push(await timed(exportTimeline));
report('first PDF', first, 2000, 'ms to save a one-page audit timeline, with the start of the print browser');
report('later PDFs', median(later), 1000, 'ms to save a one-page audit timeline');
for (const end of ends) await end();
