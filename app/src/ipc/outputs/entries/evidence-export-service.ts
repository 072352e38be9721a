/** Names, plans and sources for evidence that is copied out of the workspace. */
import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import type { EvidenceAccessRow, EvidenceLookups } from '../../../db/evidence/evidence-lookups.ts';
import type { CaseBundleCase } from '../../../shared/cases/case-bundle.ts';
import type { EvidenceItem } from '../../../shared/cases/evidence-item.ts';
import type { Untrusted } from '../../../shared/channels/define.ts';
import type { Outcome } from '../../../shared/channels/outcome.ts';
import { isFileBackedEvidence } from '../../../shared/evidence/item-types.ts';
import { safeName } from '../../../shared/safe-name.ts';
import type { FileNamingSettings } from '../../../shared/settings/file-naming.ts';
import { toLocalParts } from '../../../shared/values/local-date.ts';
import { readId, readText } from '../../../shared/values/read.ts';
import { resolveEvidencePath } from '../../../utils/storage/managed-storage.ts';
import { fitPackageEntryName } from './package-names.ts';

export type SelectedEvidence = Pick<
  EvidenceItem,
  'id' | 'itemType' | 'storedName' | 'originalName' | 'mimeType' | 'docType'
>;

/** The given name, else one such as "QEL Export_20260305_090702" in local time. Has no extension. */
export function buildEvidenceExportBaseName(
  name: unknown,
  fallback = 'QEL Export',
  now = new Date(),
): string {
  const { date, time } = toLocalParts(now);
  return safeName(readText(name) || `${fallback}_${date.replaceAll('-', '')}_${time.replaceAll(':', '')}`);
}

/** An item's entry in a ZIP without folders. Two items of one name get the same entry name. */
export const buildSelectedEvidenceFlatName = (
  item: Pick<SelectedEvidence, 'id' | 'storedName' | 'originalName'>,
): string =>
  fitPackageEntryName({ name: safeName(item.storedName || item.originalName || `file_${item.id}`) });

interface SelectedExport<FolderRules, Plan> {
  /** Fills in the placeholders of the folder rules. */
  readonly caseMeta: CaseBundleCase;
  readonly exportRows: readonly SelectedEvidence[];
  readonly useFolderStructure?: boolean;
  getFileNamingSettingsSafe(): FileNamingSettings;
  getExportFolderRulesSafe(): FolderRules;
  resolveExportPlan(request: {
    readonly caseNo: string;
    readonly caseMeta: CaseBundleCase;
    readonly evidence: readonly SelectedEvidence[];
    readonly fileNaming: FileNamingSettings;
    readonly exportFolderRules: FolderRules;
    readonly includeEvidenceFilesInFilesTree: boolean;
  }): Plan;
}

/** Unlike a case package, a selection has no custody section: custody files are planned with the other files. */
export const buildSelectedEvidenceExportPlan = <FolderRules, Plan>(
  selection: SelectedExport<FolderRules, Plan>,
): Plan =>
  selection.resolveExportPlan({
    caseNo: selection.caseMeta.caseNo,
    caseMeta: selection.caseMeta,
    evidence: selection.exportRows,
    fileNaming: {
      ...selection.getFileNamingSettingsSafe(),
      autoFolders: selection.useFolderStructure !== false,
    },
    exportFolderRules: selection.getExportFolderRulesSafe(),
    includeEvidenceFilesInFilesTree: true,
  });

export interface SaveAsSource {
  readonly sourcePath: string;
  readonly defaultName: string;
  readonly evidence: EvidenceAccessRow;
}

/** The file to copy is always the recorded one. A path that the page sends is only compared with it. */
export function resolveEvidenceSaveAsSource(
  db: Pick<EvidenceLookups, 'getEvidenceAccessRow'>,
  request: Untrusted<Record<'evidenceId' | 'caseId' | 'sourcePath' | 'defaultName', unknown>>,
): Outcome<SaveAsSource> {
  const evidenceId = readId(request.evidenceId);
  if (!evidenceId) return { ok: false, error: 'Select an evidence file before saving.' };
  const evidence = db.getEvidenceAccessRow({ evidenceId, caseId: readId(request.caseId) });
  if (!evidence) return { ok: false, error: 'Evidence file not found.' };
  if (!isFileBackedEvidence(evidence)) return { ok: false, error: 'Only file-backed evidence can be saved.' };
  const sourcePath = resolveEvidencePath(evidence);
  if (!existsSync(sourcePath)) return { ok: false, error: 'Source file not found.' };
  const requested = readText(request.sourcePath);
  if (requested && resolve(requested) !== resolve(sourcePath)) {
    return { ok: false, error: 'Requested file does not match the evidence record.' };
  }
  const defaultName =
    readText(request.defaultName) || evidence.stored_name || evidence.original_name || basename(sourcePath);
  return { ok: true, sourcePath, defaultName, evidence };
}
