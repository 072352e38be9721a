/*
 * Answers two channels: one verifies a recorded package, the other verifies it and saves the
 * result as a PDF. Both turn away an unusable package ID first and then work under an export
 * guard, which supplies the database and the cancel signal. The report runs its own verification,
 * asks for a destination, checks the guard again, and then prints and publishes. It doesn't reuse
 * the result of an earlier call to the first channel.
 */
import { basename } from 'node:path';
import { packageChannels } from '../../shared/channels/packages.ts';
import { messageOf } from '../../shared/errors.ts';
import { html } from '../../shared/reports/html.ts';
import { safeName } from '../../shared/safe-name.ts';
import { readId, sentText } from '../../shared/values/read.ts';
import { withIdleTimeout, withTimeout } from '../../utils/flow.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { showApprovedExportSaveDialogForEvent } from '../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../outputs/export-guard.ts';
import { publishGeneratedExport } from '../outputs/generated-export-publication.ts';
import { auditExport } from '../outputs/saved-output-answer.ts';
import { buildStandardPdfFooterTemplate } from '../reports/export-style.ts';
import { MAX_TAGGED_ROWS } from '../reports/pdf-printer.ts';
import { getClassificationDisplay } from '../reports/report-export-primitives.ts';
import { buildExportVerificationHtml } from './verification-report.ts';
import { verifyExportPackage } from './verify-recorded-package.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer'>;
type Payload = { readonly packageId?: unknown; readonly password?: unknown };

/** Counts from the last progress, so that a package of any size can be verified. */
const EXPORT_VERIFICATION_TIMEOUT_MS = 10 * 60_000;
/**
 * Covers the printing alone, and unlike the limit above it isn't extended by progress.
 */
const REPORT_TIMEOUT_MS = 30_000;
const INVALID_ID = { ok: false, reason: 'Invalid packageId' } as const;

export function registerExportHandlers(context: Context): void {
  context.attach(packageChannels, {
    'case:verifyExport': (payload, call) =>
      readId(payload.packageId) ? guardExport(context, call, (guard) => verify(guard, payload)) : INVALID_ID,

    'case:verifyExportPdf': (payload, call) =>
      readId(payload.packageId)
        ? guardExport(context, call, (guard) => saveReport(context, call, guard, payload))
        : INVALID_ID,
  });
}

/**
 * Passing `onProgress` down is what keeps a long verification alive, since the timeout is an idle
 * one. A password that wasn't sent becomes an empty string.
 */
const verify = ({ db, signal }: ExportGuard, { packageId, password }: Payload) =>
  withIdleTimeout(
    (onProgress) =>
      verifyExportPackage({
        db,
        packageId: readId(packageId),
        password: sentText(password) ?? '',
        signal,
        onProgress,
      }),
    EXPORT_VERIFICATION_TIMEOUT_MS,
    'Export verification timed out',
  );

async function saveReport(context: Context, call: Call, guard: ExportGuard, payload: Payload) {
  const result = await verify(guard, payload);
  // A verification that couldn't be done is returned as it is, before any dialog opens. Files that
  // don't match still lead to a report, which has its own wording for them.
  if (!result.ok) return result;
  // The dialog may stay open for long, and the report must not claim a later check.
  const verifiedAt = new Date();
  const { caseNo, packageId } = result;
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Save Verification Report',
    defaultPath: `${safeName(caseNo)}_Verification_Report.pdf`,
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, canceled: true } as const;

  // From here on errors become an answer with a reason. A rejection from the verification or the
  // dialog above goes to the caller instead.
  try {
    // Conditions may have changed while the dialog was open, so this comes before the database is
    // read and anything is printed.
    await guard.revalidate();
    const { db } = guard;
    const code = db.getRecordedPackage(packageId)?.classificationCode;
    const { label } = getClassificationDisplay(code, { settings: db.getSettings() });
    const document = buildExportVerificationHtml(result, { classificationLabel: label, verifiedAt });
    // A report on more than `MAX_TAGGED_ROWS` files is printed without tags.
    const printing = context.printer.printHtml(document, {
      footerTemplate: buildStandardPdfFooterTemplate({
        left: html`${caseNo} - Export Verification`,
        right: label,
      }),
      isTagged: result.perFile.length <= MAX_TAGGED_ROWS,
    });
    const buffer = await withTimeout(printing, REPORT_TIMEOUT_MS, 'Verification PDF generation timed out');
    // The hash is known only once the PDF exists, so the entry is built by a callback. It records
    // the file name without its folder.
    const audit = auditExport(db, ({ sha256 }) => ({
      message: 'Export verification PDF exported',
      meta: { packageId, fileName: basename(destination.filePath), sha256 },
    }));
    // The `await` is needed: without it a failed publication would reject past the catch below.
    return await publishGeneratedExport({
      ...destination,
      guard,
      buffer,
      kind: 'export_verification_pdf',
      audit,
    });
  } catch (error) {
    return { ok: false, reason: messageOf(error) } as const;
  }
}
