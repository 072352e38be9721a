/*
 * Exports the audit timeline of one case as a PDF. The handler runs the export inside a guard: it
 * settles the case, reads its log, asks for a destination, builds the HTML, prints it and hands
 * the bytes over for publishing with an audit entry. Reading comes before the dialog, so the
 * document shows the state at the time of the request. An expected refusal returns early as a
 * value, while a thrown error is logged and turned into an answer of the same shape.
 */
import { basename } from 'node:path';
import { reportChannels } from '../../shared/channels/reports.ts';
import { messageOf } from '../../shared/errors.ts';
import { html } from '../../shared/reports/html.ts';
import { safeName } from '../../shared/safe-name.ts';
import { formatLocalDateStamp } from '../../shared/values/local-date.ts';
import { readId } from '../../shared/values/read.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { showApprovedExportSaveDialogForEvent } from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { readCaseLog } from '../outputs/read-case-log.ts';
import { auditExport } from '../outputs/saved-output-answer.ts';
import { buildTimelineHtml } from './audit-timeline-pdf-builder.ts';
import { buildStandardPdfFooterTemplate } from './export-style.ts';
import { MAX_TAGGED_ROWS } from './pdf-printer.ts';
import { getClassificationDisplay } from './report-export-primitives.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer'>;

export function registerTimelineExportHandlers(context: Context): void {
  context.attach(reportChannels, {
    'timeline:exportPdf': ({ caseId }, call) =>
      guardExport(context, call, (guard) => exportTimeline(context, call, guard, readId(caseId))).catch(
        (error) => {
          logFor('ipc').error('Timeline export PDF failed.', { error: messageOf(error) });
          return { ok: false, error: messageOf(error) } as const;
        },
      ),
  });
}

async function exportTimeline(context: Context, call: Call, guard: ExportGuard, givenCaseId: number) {
  const { db } = guard;
  const settings = db.getSettings();
  // The id that was sent wins, then the active case of this actor, then the stored setting. An id
  // of 0 counts as missing at each step.
  const caseId = givenCaseId || db.getActiveCaseId(call.actor) || readId(db.getSetting('activeCaseId'));
  if (!caseId) return { ok: false, error: 'No active case selected.' } as const;
  // The wait yields a function, and the rows are fetched by calling it below. The guard is asked
  // in between, because the workspace may have changed during the wait.
  const readLog = await readCaseLog(db, caseId);
  guard.assertCurrent();
  const bundle = db.getAuditTimelineExportBundle(caseId, readLog());
  if (!bundle) return { ok: false, error: 'Unable to load the active case for timeline export.' } as const;
  // The dialog may stay open for long. The document is dated when its rows were read, so that none is missing.
  const generatedAt = new Date();

  const name = bundle.case.caseNo || 'Timeline';
  // The stamp loses its century and its hyphens: 2026-03-05 becomes 26_03_05.
  const day = formatLocalDateStamp(generatedAt).slice(2).replaceAll('-', '_');
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Timeline as PDF',
    buttonLabel: 'Export PDF',
    defaultPath: `${safeName(name)}_Timeline_${day}.pdf`,
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, reason: 'cancelled' } as const;

  // Resolved once and used for both the document and the footer, so the two can't show different
  // markings.
  const marking = getClassificationDisplay(bundle.case.classificationCode, { settings });
  const { document, eventCount: recordCount } = await buildTimelineHtml(bundle, {
    generatedAt,
    getClassificationDisplay: () => marking,
  });
  // Up to MAX_TAGGED_ROWS events the PDF is tagged, and a longer timeline is printed without tags.
  const buffer = await context.printer.printHtml(document, {
    footerTemplate: buildStandardPdfFooterTemplate({
      left: html`${name} · Audit Timeline`,
      right: marking.label,
    }),
    isTagged: recordCount <= MAX_TAGGED_ROWS,
  });
  // The entry is described in a callback because it needs the hash of the file, which is passed
  // in. An export that was refused or cancelled above never gets here and leaves no row.
  const audit = auditExport(db, ({ sha256 }) => ({
    caseId,
    message: 'Audit Timeline PDF exported',
    meta: { fileName: basename(destination.filePath), recordCount, sha256 },
  }));
  return publishGeneratedExport({ ...destination, guard, buffer, kind: 'audit_timeline_pdf', caseId, audit });
}
