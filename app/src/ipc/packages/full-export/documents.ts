/** What the generated documents of a package have in common. */
import { messageOf } from '../../../shared/errors.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { buildStandardPdfFooterTemplate } from '../../reports/export-style.ts';
import { MAX_TAGGED_ROWS } from '../../reports/pdf-printer.ts';
import { failRequestedExportPart } from '../required-artifacts.ts';
import type { PackageBuild } from './export-state.ts';

/** `title` follows the case number in the footer. `rowCount` is the length of the document's lists. */
export function printPackagePdf(
  { printer, bundle, classificationLabel }: PackageBuild,
  document: string | Html,
  {
    title,
    rowCount,
    landscape = false,
  }: { readonly title?: string; readonly rowCount: number; readonly landscape?: boolean },
): Promise<Buffer> {
  const { caseNo } = bundle.case;
  const left = title ? html`${caseNo} · ${title}` : caseNo;
  return printer.printHtml(document, {
    landscape,
    footerTemplate: buildStandardPdfFooterTemplate({ left, right: classificationLabel }),
    isTagged: rowCount <= MAX_TAGGED_ROWS,
  });
}

/** For `catch`: logs the failure of a document, and ends the export under the document's label. */
export const failDocument =
  (label: string, logLine: string, level: 'warn' | 'error' = 'warn') =>
  (error: unknown): never => {
    logFor('packages')[level](logLine, { error: messageOf(error) });
    return failRequestedExportPart(label, error);
  };
