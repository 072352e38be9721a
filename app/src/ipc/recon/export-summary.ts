/*
 * Turns one reconstruction session into a PDF at a place the user picks. The guard that
 * guardExport hands over accompanies the whole run, and askAndSave adds its own check to it. The
 * save dialog comes before the data is gathered, so the document shows the session as it stands
 * after the choice, not as it stood when the export was asked for. The parts are then read
 * together, rendered as HTML, printed and published along with an audit entry. Errors thrown on
 * the way end as refusals with a reason, or as a cancellation if the guard was aborted.
 */
import { messageOf } from '../../shared/errors.ts';
import type { GeneratedExport } from '../../shared/outputs/saved-output.ts';
import type { ReconCanceled, ReconRefusal } from '../../shared/recon/recon-answers.ts';
import { safeName } from '../../shared/safe-name.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { showApprovedExportSaveDialogForEvent } from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { auditExport } from '../outputs/saved-output-answer.ts';
import { buildStandardPdfFooterTemplate } from '../reports/export-style.ts';
import { getClassificationDisplay } from '../reports/report-export-primitives.ts';
import { refusalOf } from './import-log.ts';
import { collectVerifiedReconMapClips } from './map-clips.ts';
import type { ReconWorkers } from './recon-workers.ts';
import { buildReconSessionSummaryHtml } from './session-summary.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'printer'> & { readonly workers: ReconWorkers };
type Answer = GeneratedExport | ReconCanceled | ReconRefusal;

/**
 * Bounds the rereading in readAtOneMoment, so that a case which is being edited steadily ends the
 * export with an error instead of holding it forever.
 */
const MOST_READS = 10;
const reconstructionChanged = () => new Error('The reconstruction changed. Reload and try again.');
const workspaceChanged = () => new Error('The reconstruction or workspace changed. Reload and try again.');

/** Saves the summary of one session as a PDF where the user chooses. */
export const exportReconSummary = (context: Context, call: Call, sessionId: number): Promise<Answer> =>
  guardExport(
    context,
    call,
    (guard) =>
      askAndSave(context, call, guard, sessionId).catch((error) => {
        // Tested before the message is looked at, since after an abort the error may be a mere
        // consequence of it.
        if (guard.signal.aborted) return { ok: false, canceled: true } as const;
        return refusalOf(messageOf(error));
      }),
    workspaceChanged,
  );

async function askAndSave(
  context: Context,
  call: Call,
  requestGuard: ExportGuard,
  sessionId: number,
): Promise<Answer> {
  const { db } = requestGuard;
  const session = db.getReconSession(sessionId);
  if (!session) return refusalOf('Session not found');
  const { caseId } = session;
  const caseRow = db.getReconCase(caseId);
  if (!caseRow) return refusalOf('Case not found');
  const identity = db.readCaseIdentity(caseId);
  // From here on the guard also fails if the case's identity differs from the one read before the
  // dialog. caseRow dates from that moment too, and its number and classification go into the
  // document.
  const guard = requestGuard.withCheck(() => {
    if (db.readCaseIdentity(caseId) !== identity) throw reconstructionChanged();
  });

  const { caseNo } = caseRow;
  // Everything but ASCII letters, digits, underscores and hyphens becomes an underscore, so "Night
  // 2/3" gives Night_2_3.
  const stem = (session.title || 'Timeline').replace(/[^a-z0-9_-]/gi, '_');
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Reconstructed Timeline',
    defaultPath: safeName(`${caseNo && `${caseNo}_`}Reconstruction_${stem}.pdf`),
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, canceled: true };
  // The dialog may have been open for long, so the permission is confirmed anew. The actor named
  // in the document comes from this answer.
  const { actor } = await guard.revalidate();
  const shown = await readAtOneMoment(context, guard, caseId, sessionId);
  const { mapClips } = shown;

  const { label } = getClassificationDisplay(caseRow.classificationCode, { settings: db.getSettings() });
  const document = buildReconSessionSummaryHtml({
    caseInfo: { ...caseRow, classificationLabel: label },
    ...shown,
    actor,
    generatedAt: new Date(),
    eventsCsv: null,
  });
  guard.assertCurrent();
  const buffer = await context.printer.printHtml(document, {
    landscape: true,
    footerTemplate: buildStandardPdfFooterTemplate({ left: caseNo, right: label }),
  });
  // Keyed by the artifact's id, so a map that several clips use is listed once in the audit entry.
  const maps = new Map(mapClips.map(({ mapArtifactId, snapshot }) => [mapArtifactId, snapshot.sha256]));
  const audit = auditExport(db, () => ({
    caseId,
    message: `Timeline Reconstruction PDF exported: ${session.title}`,
    meta: { sessionId, retainedMapArtifacts: Array.from(maps, ([id, sha256]) => ({ id, sha256 })) },
  }));
  return publishGeneratedExport({ ...destination, guard, buffer, kind: 'reconstruction_pdf', caseId, audit });
}

/** Whoever changes the reconstruction meanwhile only makes it be read again. Later changes are not in the document. */
async function readAtOneMoment(
  { workers }: Context,
  { db, dataDir }: ExportGuard,
  caseId: number,
  sessionId: number,
) {
  for (let reads = 0; reads < MOST_READS; reads += 1) {
    // Taken before the other reads and compared after the last one. If both ids are equal, no
    // recorded change fell between them, and the parts belong together.
    const newestChange = db.getLatestReconChangeId(caseId);
    const session = db.getReconSession(sessionId);
    // A removed session leaves the loop at once and ends in the same error as ten vain reads.
    if (!session) break;
    const sources = db.listReconSources(sessionId);
    const clips = db.listReconClips(sessionId);
    const mapClips = await collectVerifiedReconMapClips(db, dataDir, sessionId);
    const events = await workers.read('summarizeEvents', { sessionId });
    if (db.getLatestReconChangeId(caseId) === newestChange)
      return { session, sources, clips, mapClips, events };
  }
  throw reconstructionChanged();
}
