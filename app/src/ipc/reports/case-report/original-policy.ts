import { MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import { qualifiesForPackage, type ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import type { IncidentReportOptions, Report } from './report-types.ts';

/** Throws if the options don't meet their policy. Otherwise returns the checks and the rule for pictures. */
export function applyOriginalPolicy(
  caseId: number,
  options: IncidentReportOptions,
): Pick<Report, 'checks' | 'admitPreview'> {
  const { originalPolicy, originalChecks: checks = [] } = options;
  if (!originalPolicy) {
    return { checks: [], admitPreview: (_id, preview, unchecked = preview) => ifImage(unchecked) };
  }
  if (originalPolicy === 'qualified_package') assertPackageChecks(caseId, options);
  else if (!options.standalone) {
    throw new Error('The Incident warning-report policy requires an explicit standalone report.');
  }
  const admitted = new Set(checks.filter(hasVerifiedPreview).map(({ artifactId }) => artifactId));
  return { checks, admitPreview: (id, preview) => (admitted.has(id) ? ifImage(preview) : '') };
}

const ifImage = (dataUri = ''): string => (dataUri.startsWith('data:image/') ? dataUri : '');

const hasVerifiedPreview = ({ readOutcome, comparison, derivativeOutcome }: ReportOriginalCheck): boolean =>
  readOutcome === 'read' && comparison === 'match' && derivativeOutcome === 'created';

function assertPackageChecks(caseId: number, options: IncidentReportOptions): void {
  const { packageOutput, standalone, originalChecks: checks } = options;
  if (!packageOutput || standalone || !checks || checks.length > MAX_EXPORT_ORIGINALS) {
    throw new Error('The package report requires an explicit package original inventory.');
  }
  const passes =
    new Set(checks.map(({ artifactId }) => artifactId)).size === checks.length &&
    checks.every((check) => check.artifactId && check.caseId === caseId && qualifiesForPackage(check));
  if (!passes) throw new Error('The package report original checks are incomplete, changed or unavailable.');
}
