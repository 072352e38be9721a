/*
 * Describes the calls that save reports as PDF or CSV and the ones that fetch totals for the page.
 * Exports ask for `investigator`, totals for `viewer`. The case report and the timeline send a
 * case's id, whereas the general exports send content that the page has put together.
 */
import type { MutationResult } from '../mutation-result.ts';
import type { GeneratedExport } from '../outputs/saved-output.ts';
import type { SavedCaseReport } from '../reports/case-report-answer.ts';
import type { EvidenceTypeCount, LossImpactTotals } from '../reports/case-totals.ts';
import { ofCase } from './common-payloads.ts';
import { answers, asGiven, channel } from './define.ts';
import type { Refusal } from './outcome.ts';

/**
 * The page supplies the finished markup; the other members are optional.
 */
interface ReportPdf {
  readonly html: string;
  readonly defaultName?: string;
  readonly scopeCaseIds?: readonly number[];
  /**
   * May also arrive inside `logMeta.meta`; the types don't make the two agree.
   */
  readonly reportType?: string;
  /** Only what tells the kind of report. The host writes the audit row. */
  readonly logMeta?: { readonly message?: string; readonly meta?: { readonly reportType?: string } };
}

interface ReportCsv {
  /**
   * Cells are unknown and rows may differ in length, so the writer can't assume text or a fixed
   * number of columns.
   */
  readonly rows: readonly (readonly unknown[])[];
  readonly defaultName?: string;
}

/**
 * Without an argument `caseIds` is undefined, which differs from an empty list.
 */
const ofCases = (caseIds?: readonly number[]) => ({ caseIds });

/**
 * Cancelling brings a `reason` but no `error`, so tell it from a refusal before showing a
 * sentence.
 */
type SavedReport = GeneratedExport | Refusal | { readonly ok: false; readonly reason: 'cancelled' };

export const reportChannels = {
  caseExportReportPdf: channel(
    'case:exportReportPdf',
    'investigator',
    (caseId: number, actor?: string, signoff: object = {}) => ({ caseId, actor, signoff }),
    answers<SavedCaseReport | MutationResult>(),
  ),
  timelineExportPdf: channel('timeline:exportPdf', 'investigator', ofCase, answers<SavedReport>()),
  reportsEvidenceBreakdown: channel(
    'reports:evidenceBreakdown',
    'viewer',
    ofCases,
    answers<readonly EvidenceTypeCount[]>(),
  ),
  reportsLossImpactSummary: channel(
    'reports:lossImpactSummary',
    'viewer',
    ofCases,
    answers<LossImpactTotals>(),
  ),
  reportsExportPdf: channel('reports:exportPdf', 'investigator', asGiven<ReportPdf>, answers<SavedReport>()),
  reportsExportCsv: channel('reports:exportCsv', 'investigator', asGiven<ReportCsv>, answers<SavedReport>()),
} as const;
