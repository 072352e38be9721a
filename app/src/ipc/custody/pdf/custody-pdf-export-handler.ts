/** Saves one item's chain-of-custody PDF. Any change to the item or its custody history meanwhile stops the export. */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { StoredReportRow } from '../../../db/custody/custody-report-row.ts';
import type { EvidenceKey } from '../../../db/evidence/evidence-lookups.ts';
import { fitsAuditRow } from '../../../db/workstream/audit-log.ts';
import { custodyChannels } from '../../../shared/channels/custody.ts';
import type { CustodyEvent } from '../../../shared/custody/custody-event.ts';
import type {
  CustodyPdfResult,
  SavedCustodyPdf,
  UnsavedCustodyPdf,
} from '../../../shared/custody/custody-pdf.ts';
import { codeOf, messageOf, QelError } from '../../../shared/errors.ts';
import type { ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { readId } from '../../../shared/values/read.ts';
import { flagsOf } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { Call } from '../../access/call.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../../outputs/export-guard.ts';
import { publishExportOutput } from '../../outputs/export-output-publication.ts';
import { stageOutputBytes } from '../../outputs/generated-export-publication.ts';
import { baselineOriginQualifications } from '../../outputs/originals/report-original-previews.ts';
import type { AuditReceipt, OutputRecord } from '../../outputs/publication-request.ts';
import {
  answerFromReceipt,
  lastingCause,
  type SavedOutputWording,
  saveThenDispose,
} from '../../outputs/saved-output-answer.ts';
import { buildStandardPdfFooterTemplate } from '../../reports/export-style.ts';
import { MAX_TAGGED_ROWS } from '../../reports/pdf-printer.ts';
import { getClassificationDisplay } from '../../reports/report-export-primitives.ts';
import {
  buildCustodyPdfDefaultName,
  buildCustodyPdfHtml,
  type CustodyReport,
  itemLabelOf,
} from './evidence-custody-pdf-service.ts';
import { captureCustodyReportOriginals } from './report-originals.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer'>;

/** The item as it was when the request began. The guard throws once it differs. */
interface Snapshot {
  /**
   * Already includes the check that the row and the latest event id are unchanged, so later steps
   * extend this guard and never start from the request's own.
   */
  readonly guard: ExportGuard;
  readonly key: EvidenceKey;
  readonly row: StoredReportRow;
  readonly events: readonly CustodyEvent[];
}

/**
 * Serves as the output's id, the kind in the publication context and the prefix of the audit
 * receipt id.
 */
const KIND = 'custody-pdf';
const MIB = 1024 * 1024;
const CHANGED = 'The report item or workspace changed. Reload and try again.';
const FAILED = 'The custody report could not be exported. Check its originals and try again.';
/**
 * Both codes mean that the data moved on under the export, so the user gets the one sentence that
 * asks for a reload.
 */
const CHANGE_CODES = ['QEL_EXPORT_CONTEXT_CHANGED', 'REPORT_ORIGINAL_ASSOCIATION_CHANGED'];
/** The errors whose own sentence the user may see. */
const EXPLAINED_CODES = [
  'QEL_REPORT_INTEGRITY_REFUSED',
  'REPORT_ORIGINAL_OWNERSHIP_INVALID',
  'QEL_EXPORT_CAPACITY',
  'QEL_EXPORT_OUTPUT_UNVERIFIED',
  'FFMPEG_MISSING',
  'FFMPEG_BLOCKED',
  'QEL_BROWSER_FORBIDDEN',
];

const WORDING: SavedOutputWording = {
  unverified:
    'The PDF was saved, but it could not be verified after saving. Do not rely on it. Export the report again.',
  notRecorded: 'The PDF was saved, but it was not recorded in case history.',
  incomplete: 'The PDF was saved, but cleanup is incomplete.',
  cleanup: 'The PDF was saved. QEL will remove its temporary files later.',
};

/**
 * A function, so that each refusal gets an error of its own; guardExport receives it too.
 */
const changed = (): Error => new QelError('QEL_EXPORT_CONTEXT_CHANGED', CHANGED);

export function registerCustodyPdfExportHandler(context: Context): void {
  context.attach(custodyChannels, {
    'evidence:custodyPdf'({ caseId, evidenceId }, call) {
      const key = { caseId: readId(caseId), evidenceId: readId(evidenceId) };
      // Failures are turned into an answer here, while the guard's signal is still at hand to tell
      // a cancellation from an error. The outer catch covers what guardExport itself throws, where
      // no signal is passed.
      const exportReport = (guard: ExportGuard) =>
        askAndSave(context, call, guard, key).catch((error) => refusalOf(error, guard.signal));
      return guardExport(context, call, exportReport, changed).catch(refusalOf);
    },
  });
}

/**
 * Turns any failure into the answer for the window and logs the original message. An explained
 * code shows its own sentence, a change code shows CHANGED, and anything else shows its lasting
 * cause or, failing that, FAILED. For example, ENOSPC is in neither list, so the user reads the
 * sentence about insufficient free space.
 */
function refusalOf(failure: unknown, signal?: AbortSignal): UnsavedCustodyPdf {
  const code = codeOf(failure);
  logFor('custody').warn('Custody PDF export did not complete.', { code, error: messageOf(failure) });
  const otherwise = CHANGE_CODES.includes(code) ? CHANGED : lastingCause(failure) || FAILED;
  return {
    ok: false,
    reason: EXPLAINED_CODES.includes(code) ? messageOf(failure) : otherwise,
    ...((signal?.aborted || code === 'FILE_JOB_CANCELED') && { canceled: true }),
    ...(flagsOf(failure).cleanupIncomplete && { cleanupIncomplete: true }),
  };
}

/**
 * Takes the snapshot, asks for a destination and hands both to saveReport. A missing item and a
 * dismissed dialog are returned as answers; a change is thrown, for refusalOf to word.
 */
async function askAndSave(
  context: Context,
  call: Call,
  requestGuard: ExportGuard,
  key: EvidenceKey,
): Promise<CustodyPdfResult> {
  const { db } = requestGuard;
  const { caseId, evidenceId } = key;
  // An id that readId turned into a falsy value can't belong to an item, so it is answered like a
  // change.
  if (!caseId || !evidenceId) throw changed();
  const readState = () => ({
    row: db.readCustodyReportRow(key),
    lastEventId: db.getLatestCustodyEventId(evidenceId),
  });
  // Read before the events, so that an event which another user adds in between counts as a change.
  const state = readState();
  const { row } = state;
  if (!row) return { ok: false, reason: 'Evidence not found.' };
  const events = db.listCustodyEvents(evidenceId);
  // Reads the same two things again and compares them by value. A new event shows in the latest
  // event id, and an edited note or case marking shows in the row.
  const guard = requestGuard.withCheck(() => {
    if (!isDeepStrictEqual(readState(), state)) throw changed();
  });

  const itemLabel = itemLabelOf(row, evidenceId);
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Save Chain of Custody Report',
    buttonLabel: 'Save PDF',
    defaultPath: buildCustodyPdfDefaultName({ caseNo: row.case_no, evidenceId, itemLabel }),
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, canceled: true };
  // The dialog can stay open for any length of time, so the snapshot is checked again before files
  // are captured.
  await guard.revalidate();
  return saveReport(context, { guard, key, row, events }, destination);
}

/**
 * Captures the originals, prints the PDF, stages it in the operation's directory and publishes it
 * from there to the chosen path. A failure in printing or staging therefore leaves nothing at the
 * destination.
 */
async function saveReport(
  context: Context,
  snapshot: Snapshot,
  { filePath, destinationApproval }: ApprovedDestination,
): Promise<SavedCustodyPdf> {
  const { key, row, events } = snapshot;
  // The space estimate is 8 MiB plus eight times the JSON size of the row and events, but at least
  // 16 MiB. JSON of 2 MiB gives 8 + 16 = 24 MiB, while JSON of up to 1 MiB stays at the floor.
  const estimate = Math.max(16 * MIB, 8 * MIB + 8 * Buffer.byteLength(JSON.stringify({ row, events })));
  const { inventory, captures, originalPreviews } = await captureCustodyReportOriginals(
    snapshot.guard,
    key,
    estimate,
  );
  const { operation } = captures;
  const { checks } = originalPreviews;
  // From here on the captured originals must be current as well as the row and events.
  const guard = snapshot.guard.withCheck(captures.assertCurrent);

  return saveThenDispose(captures, WORDING, async () => {
    const pdf = await captures.use({ selections: [] }, () =>
      printReport(context, snapshot, { originalInventory: inventory, originalPreviews }),
    );
    const staged = await stageOutputBytes(guard, join(operation.directory, 'custody.pdf'), pdf);
    const receipt = await publishExportOutput({
      ...guard,
      operation,
      output: { ...staged, id: KIND, finalPath: filePath },
      destinationApproval,
      context: {
        kind: KIND,
        workspaceId: guard.dataDir,
        caseId: key.caseId,
        revisionId: inventory.revisionId,
      },
      includedScope: ['custody_pdf', ...checks.map(({ role }) => `${role}_original`)],
      qualifications: baselineOriginQualifications(checks),
      audit: (output) => auditReport(snapshot, checks, output),
    });
    return { ...answerFromReceipt(receipt, WORDING), savedTo: receipt.path };
  });
}

/**
 * Renders the snapshot's row and events, not fresh ones, so the document agrees with what the
 * guard compares. The marking comes from the case's classification code and appears in both the
 * header and the footer.
 */
async function printReport(
  { printer }: Context,
  { guard: { db }, key, row, events }: Snapshot,
  originals: Pick<CustodyReport, 'originalInventory' | 'originalPreviews'>,
): Promise<Buffer> {
  const settings = db.getSettings();
  const { label } = getClassificationDisplay(row.case_classification_code, { settings });
  // The condition at intake is taken from the evidence list and added to the report row; if the
  // item isn't in the list, it becomes null and the report falls back to its default wording.
  const item = db.listEvidence(key.caseId).find(({ id }) => id === key.evidenceId);
  const document = buildCustodyPdfHtml({
    ...key,
    ...originals,
    evRow: { ...row, conditionAtIntake: item?.conditionAtIntake ?? null },
    events,
    classificationLabel: label,
    documentTypes: db.getSetting('doc_types'),
  });
  // Tagging is left out once the events exceed MAX_TAGGED_ROWS; the report still prints every
  // event.
  const pdf = await printer.printHtml(document, {
    footerTemplate: buildStandardPdfFooterTemplate({ left: row.case_no, right: label }),
    isTagged: events.length <= MAX_TAGGED_ROWS,
  });
  // An empty result stops here, before anything is staged or published.
  if (!pdf.length) throw new Error('The custody PDF renderer returned no output.');
  return pdf;
}

/**
 * Writes the one audit row for the published file. The output record is part of the row, so the
 * row holds the hash of the file that was saved.
 */
function auditReport(
  { guard, key: { caseId, evidenceId }, row, events }: Snapshot,
  originalChecks: readonly ReportOriginalCheck[],
  output: OutputRecord,
): AuditReceipt {
  const { db } = guard;
  const { actor } = guard.assertCurrent();
  const meta = {
    evidenceId,
    action: 'custody_pdf_export',
    output,
    originalChecks,
    custodyEventCount: events.length,
  };
  // The size is tested before the insert, because the checks and the output record make the length
  // of this data vary.
  if (!fitsAuditRow(meta)) {
    throw new Error('The report receipt exceeds the audit record limit.');
  }
  const message = `Chain of Custody report exported: ${itemLabelOf(row, evidenceId)}`;
  // Durable, because the journal that would report an unaudited output is removed next.
  db.runDurableTransaction(() =>
    db.addLog({ level: 'Audit', category: 'Access', caseId, actor, message, meta }),
  );
  return { receiptId: `${KIND}:${output.outputId}` };
}
