import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { buildReportHtml } from '../app/src/ipc/reports/case-report/report-export-builders.ts';
import { buildStandardPdfFooterTemplate } from '../app/src/ipc/reports/export-style.ts';
import { getFfmpegPath } from '../app/src/media/ffmpeg-path.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import type { Html } from '../app/src/shared/reports/html.ts';
import { newFolder } from '../tests/open-app.ts';
import { openPrinter } from '../tests/reports/printed-pdf.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, timed } from './measure.ts';

declare const qelApi: QelApi;

const PHOTO_COUNT = 500;
const [sources, converted] = [newFolder('photos'), newFolder('converted')];
const shell = (script: string, cwd: string) => promisify(execFile)('sh', ['-c', script], { cwd });
const ffmpeg = `'${getFfmpegPath()}' -loglevel error -nostdin -y`;
const ends: (() => unknown)[] = [];
const cleanup = { after: (end: unknown) => ends.push(end as () => unknown) };
const app = await openSignedIn(cleanup);
const printer = openPrinter(cleanup);

await shell(
  `${ffmpeg} -f lavfi -i testsrc2=size=4000x3000 -frames:v ${PHOTO_COUNT} -q:v 3 %03d.jpg`,
  sources,
);
app.answerDialogs(readdirSync(sources).map((name) => join(sources, name)));
const bundle = await app.page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Photos', autoCaseNumber: true });
  await qelApi.evidenceAdd(caseId);
  return qelApi.caseGetBundle(caseId);
});
assert.equal(bundle?.evidence.length, PHOTO_COUNT);
const { evidence, case: caseData } = bundle;

async function exportReport(): Promise<void> {
  app.answerDialogs(join(converted, 'report.pdf'));
  const answer = await app.page.evaluate((id) => qelApi.caseExportReportPdf(id), caseData.id);
  assert.deepEqual(answer, { ...answer, ok: true, fileCount: PHOTO_COUNT, previewFailureCount: 0 });
}

const scale = 'scale=1600:1600:force_original_aspect_ratio=decrease:force_divisible_by=2,format=yuvj420p';
const convertAndHash = `ls | xargs -P4 -I{} ${ffmpeg} -i {} -frames:v 1 -vf ${scale} -q:v 3 ${converted}/{} &&
  openssl dgst -sha256 *`;

/** The report's document, with the photos that the reference has converted. */
function buildDocument(): Html {
  const files = evidence.map(({ id, path, sizeBytes, sha256Hash }) => ({
    evidenceId: id,
    filename: basename(path),
    relativePath: `Files/${basename(path)}`,
    sizeBytes,
    sha256: sha256Hash ?? '',
    baselineSha256: sha256Hash ?? '',
    integrityStatus: 'match' as const,
    thumbnailDataUri: `data:image/jpeg;base64,${readFileSync(join(converted, basename(path)), 'base64')}`,
  }));
  const originalChecks = files.map(({ evidenceId, filename, sha256, sizeBytes }) => ({
    ...({ role: 'primary', readOutcome: 'read', comparison: 'match', derivativeOutcome: 'created' } as const),
    artifactId: `evidence:${evidenceId}:primary`,
    caseId: caseData.id,
    revisionId: null,
    displayName: filename,
    baselineHash: sha256,
    baselineOrigin: null,
    baselineStatus: 'valid' as const,
    observedHash: sha256,
    observedSize: sizeBytes,
    reasonCode: 'read_read',
    startedAt: caseData.updatedAt,
    completedAt: caseData.updatedAt,
  }));
  assert.ok(bundle);
  return buildReportHtml(bundle, files, {
    standalone: true,
    originalPolicy: 'warning_report',
    originalChecks,
  });
}

async function timeReference(): Promise<number> {
  const converting = await timed(() => shell(convertAndHash, dirname(evidence[0]?.path ?? '')));
  const document = buildDocument();
  const footerTemplate = buildStandardPdfFooterTemplate({ left: caseData.caseNo });
  return converting + (await timed(() => printer.printHtml(document, { footerTemplate, isTagged: false })));
}

const reference = 'times xargs -P4 ffmpeg, openssl dgst and printing the same HTML';
await measure('a case report with 500 photos', { reference, limit: 1.3, rounds: 1 }, async () => ({
  ours: await timed(exportReport),
  reference: await timeReference(),
}));
for (const end of ends) await end();
