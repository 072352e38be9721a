/** Accepts or refuses a request before the user is asked for a destination. Writes no file. */
import { existsSync } from 'node:fs';
import type { CaseBundleOptions } from '../../../db/cases/case-bundle.ts';
import type { QelDb } from '../../../db/qel-db.ts';
import type { CaseBundle } from '../../../shared/cases/case-bundle.ts';
import { isStandardFileExportItem } from '../../../shared/evidence/item-types.ts';
import { evidenceArtifactId } from '../../../shared/outputs/original-check.ts';
import type { ExportSections } from '../../../shared/packages/export-result.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import { resolveEvidencePath } from '../../../utils/storage/managed-storage.ts';
import type { ExportGuard } from '../../outputs/export-guard.ts';
import { faultOf, listRefused, type RefusedOriginal } from '../../outputs/originals/original-checks.ts';
import { getClassificationDisplay } from '../../reports/report-export-primitives.ts';
import { assertFitsPackage } from './capture-originals.ts';
import type { FullExportContext, PreparedExport } from './export-state.ts';

/**
 * `options` holds unchecked values, which `resolveSections` compares with exact booleans. The
 * password is not part of the request: `encrypted` only says that there is one, and
 * `performExport` takes it separately.
 */
export interface ExportRequest extends Pick<PreparedExport, 'encrypted' | 'signoff' | 'emitProgress'> {
  readonly caseId: number;
  readonly operationId: string;
  readonly options: Readonly<Record<string, unknown>>;
}

/**
 * Caps `samplePaths` in the trace row; `plannedFileCount` still gives the full number.
 */
const TRACED_PATHS = 6;

/**
 * Throws for an unknown case, so callers need no null check.
 */
export function readBundle(db: QelDb, caseId: number, options?: CaseBundleOptions): CaseBundle {
  const bundle = db.getCaseBundle(caseId, options);
  if (!bundle) throw new Error('Case not found');
  return bundle;
}

/** Where a package puts the files of its case, and how it is marked. */
export function planPackage(
  { exportPlanning }: Pick<FullExportContext, 'exportPlanning'>,
  db: QelDb,
  { case: record, evidence }: CaseBundle,
): Pick<PreparedExport, 'folderRules' | 'plan' | 'classificationLabel'> {
  // The plan is resolved from the same rules that are returned, because `ruleFolders` later
  // creates its folders from them and these must agree with the planned paths.
  const folderRules = exportPlanning.getExportFolderRulesSafe();
  const plan = exportPlanning.resolveExportPlan({
    caseNo: record.caseNo,
    caseMeta: record,
    evidence,
    exportFolderRules: folderRules,
  });
  const { label } = getClassificationDisplay(record.classificationCode, { settings: db.getSettings() });
  return { folderRules, plan, classificationLabel: label };
}

/**
 * Every check throws, and all of them come before the trace row, so a refused request leaves no
 * row about its options. The bundle read here serves these checks and the plan; `exportTo` reads
 * the case again once a destination is chosen.
 */
export async function prepareExport(
  context: FullExportContext,
  guard: ExportGuard,
  { caseId, operationId, options, ...request }: ExportRequest,
): Promise<PreparedExport> {
  const bundle = readBundle(guard.db, caseId);
  const requested = resolveSections(options, context.exportPlanning.shouldIncludeManifest());
  assertFitsPackage(bundle, requested);
  const planned = planPackage(context, guard.db, bundle);
  if (requested.files) await assertFilesExist(bundle);
  if (request.encrypted) assertEncryptable(requested);

  // Asks the guard for the actor at each call, since later stages also trace through this
  // function.
  const trace: PreparedExport['trace'] = (message, meta, throttleKey) => {
    const { actor } = guard.assertCurrent();
    context.results.writeTraceLog({ category: 'Export', caseId, actor, message, meta, throttleKey });
  };
  const { useFolderStructure, manifestFiles } = planned.plan;
  // The row stands in the Audit Timeline of this very package, so it tells what was chosen.
  const includeManifest = requested.manifest;
  // Without the files section the row reports a count of 0 and no sample paths, whatever the plan
  // holds.
  const files = requested.files ? planned.plan.files : [];
  // The last argument is the throttle key: case 12 with a manifest, folder structure and 40 files
  // gives "export-options-12-m1-f1-40", and another count or flag gives another key.
  trace(
    'Export options resolved',
    {
      caseNo: bundle.case.caseNo,
      includeManifest,
      useFolderStructure,
      plannedFileCount: files.length,
      manifestFiles: includeManifest ? manifestFiles : [],
      encryptedPackage: request.encrypted,
      samplePaths: files.slice(0, TRACED_PATHS).map(({ relativePath }) => relativePath),
    },
    `export-options-${caseId}-m${Number(includeManifest)}-f${Number(useFolderStructure)}-${files.length}`,
  );

  // The payload hands this job to its copy and hash workers, which is how the guard's signal
  // reaches them.
  const job = { signal: guard.signal, operationId, broadcast: false };
  return {
    ...request,
    ...planned,
    bundle,
    guard,
    requested,
    linkAnalysisPositions: options.linkAnalysisPositions,
    job,
    trace,
  };
}

/**
 * Most sections stay on unless the option is exactly `false`, so a missing or null value keeps
 * them. Reconstructions need exactly `true`, statements cannot be turned off, and a manifest also
 * needs `includeManifest`. Empty options thus give a ZIP with everything except reconstructions,
 * and a manifest if the planning wants one.
 */
function resolveSections(options: ExportRequest['options'], includeManifest: boolean): ExportSections {
  return {
    files: options.includeFiles !== false,
    evidenceCoc: options.includeEvidenceCoc !== false,
    report: options.includeReport !== false,
    timeline: options.includeTimeline !== false,
    linkAnalysis: options.includeLinkAnalysis !== false,
    recon: options.includeRecon === true,
    statements: true,
    incidentMap: options.includeIncidentMap !== false,
    manifest: options.includeManifest !== false && includeManifest,
    compressedPackage: options.compress !== false,
  };
}

/**
 * Gathers all missing files before it throws, so the user learns the full count at once. A case
 * without standard file items passes.
 */
async function assertFilesExist({ evidence }: CaseBundle): Promise<void> {
  const missing: RefusedOriginal[] = [];
  const fault = faultOf({ readOutcome: 'missing', comparison: 'not_checked' });
  await checkEachInChunks(
    evidence.filter(isStandardFileExportItem),
    ({ id, path, originalName, storedName }) => {
      // Tests presence only; content is compared with its baseline when the file is copied.
      if (existsSync(resolveEvidencePath({ path }))) return;
      const displayName = originalName || storedName;
      missing.push({ artifactId: evidenceArtifactId(id, 'primary'), role: 'primary', displayName, fault });
    },
  );
  if (!missing.length) return;
  const subject = missing.length === 1 ? 'file is' : 'files are';
  throw new Error(
    `Full case export cannot start because ${missing.length} requested ${subject} missing. ${listRefused(missing)}`,
  );
}

/**
 * With both missing, the ZIP message comes first. The manifest may be off through the planning
 * although the request did not exclude it.
 */
function assertEncryptable({ compressedPackage, manifest }: ExportSections): void {
  if (!compressedPackage) throw new Error('Password protection requires ZIP packaging.');
  if (!manifest) throw new Error('Password-protected export packages require an integrity manifest.');
}
