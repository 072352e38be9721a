import { ofCase } from './common-payloads.ts';
import { asGiven, channel } from './define.ts';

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
  ),
  timelineExportPdf: channel('timeline:exportPdf', 'investigator', ofCase),
  reportsEvidenceBreakdown: channel('reports:evidenceBreakdown', 'viewer', ofCases),
  reportsLossImpactSummary: channel('reports:lossImpactSummary', 'viewer', ofCases),
  reportsExportPdf: channel('reports:exportPdf', 'investigator', asGiven<ReportPdf>),
  reportsExportCsv: channel('reports:exportCsv', 'investigator', asGiven<ReportCsv>),
} as const;
