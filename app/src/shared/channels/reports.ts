import type { MutationResult } from '../mutation-result.ts';
import type { GeneratedExport } from '../outputs/saved-output.ts';
import type { SavedCaseReport } from '../reports/case-report-answer.ts';
import { ofCase } from './common-payloads.ts';
import { answers, asGiven, channel } from './define.ts';
import type { Refusal } from './outcome.ts';

interface ReportPdf {
  readonly html: string;
  readonly defaultName?: string;
  readonly scopeCaseIds?: readonly number[];
  readonly reportType?: string;
  readonly logMeta?: object;
}

interface ReportCsv {
  readonly rows: readonly (readonly unknown[])[];
  readonly defaultName?: string;
}

const ofCases = (caseIds?: readonly number[]) => ({ caseIds });

export const reportChannels = {
  caseExportReportPdf: channel(
    'case:exportReportPdf',
    'investigator',
    (caseId: number, actor?: string, signoff: object = {}) => ({ caseId, actor, signoff }),
    answers<SavedCaseReport | MutationResult>(),
  ),
  timelineExportPdf: channel(
    'timeline:exportPdf',
    'investigator',
    ofCase,
    answers<GeneratedExport | Refusal | { readonly ok: false; readonly reason: 'cancelled' }>(),
  ),
  reportsEvidenceBreakdown: channel('reports:evidenceBreakdown', 'viewer', ofCases),
  reportsLossImpactSummary: channel('reports:lossImpactSummary', 'viewer', ofCases),
  reportsExportPdf: channel('reports:exportPdf', 'investigator', asGiven<ReportPdf>),
  reportsExportCsv: channel('reports:exportCsv', 'investigator', asGiven<ReportCsv>),
} as const;
