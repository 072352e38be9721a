/*
 * Decides where each evidence file and custody paper goes in a package, before anything is copied.
 * Folder rules become a map of directories, each item is routed to one of them, and its name is
 * then fitted to the package limits. Ordinary files and custody items are planned separately from
 * the same evidence list, so one item can appear in both. Settings are read only where the request
 * leaves them out, and unreadable folder rules fall back to the defaults.
 */
import { posix } from 'node:path';
import { isDatabaseDamage } from '../../db/database-damage.ts';
import { DEFAULT_EXPORT_FOLDER_RULES, type ExportFolderRule } from '../../shared/document-types.ts';
import { messageOf } from '../../shared/errors.ts';
import {
  getEvidenceItemType,
  isChainOfCustodyEvidence,
  isFileBackedEvidence,
  isStandardFileExportItem,
} from '../../shared/evidence/item-types.ts';
import type { ExportPlan, PlannedCustodyItem, PlannedFile } from '../../shared/packages/export-plan.ts';
import { safeName } from '../../shared/safe-name.ts';
import { normalizeFileNamingSettings } from '../../shared/settings/file-naming.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import { logFor } from '../../utils/rolling-log.ts';
import {
  buildEvidenceCocAttachmentName,
  buildEvidenceCocPdfRelativePath,
  buildEvidenceExportLabel,
  buildEvidenceExportRelativeDir,
  type NamedEvidence,
} from '../outputs/entries/evidence-package-paths.ts';
import { fitPackageEntryName, packagePathKey } from '../outputs/entries/package-names.ts';
import type { SettingsResolver, SettingsSource } from '../workspace/settings-resolver.ts';
import {
  buildExportDirMap,
  normAccepts,
  normalizeExportRelativePath,
  type RoutedEvidence,
  routeEvidenceFile,
  type TokenCase,
} from './folder-rules.ts';

type PlannedEvidence = NamedEvidence & RoutedEvidence & { readonly attachmentName?: string | null };

export interface ExportPlanRequest {
  readonly caseNo: string;
  readonly caseMeta: TokenCase;
  readonly evidence: readonly PlannedEvidence[];
  /** The three settings default to those in force. */
  readonly storage?: object;
  readonly fileNaming?: object;
  readonly exportFolderRules?: readonly ExportFolderRule[];
  /** Whether files in the chain of custody are also planned with the ordinary files. */
  readonly includeEvidenceFilesInFilesTree?: boolean;
}

export interface ExportPlanningService {
  /** Falls back to the default rules when the settings can't be read. */
  getExportFolderRulesSafe(): ExportFolderRule[];
  shouldIncludeManifest(storage?: object): boolean;
  resolveExportPlan(request: ExportPlanRequest): ExportPlan;
}

/**
 * Used when no top-level rule accepts "all", which includes every plan without folder structure.
 */
const DEFAULT_ROOT = 'Files';
/**
 * Ends the search for a free name, which would otherwise have no upper bound.
 */
const MAX_UNIQUE_SUFFIX = 999;

/**
 * `ensureDb` is called on each read of the rules and not once here, so later changes to the
 * settings reach the next plan.
 */
export function createExportPlanningService({
  ensureDb,
  settings,
}: {
  readonly ensureDb: () => SettingsSource;
  readonly settings: SettingsResolver;
}): ExportPlanningService {
  function getExportFolderRulesSafe(): ExportFolderRule[] {
    try {
      // `getSettings` has replaced an empty list and the rules of earlier versions already.
      return readList(ensureDb().getSettings().export_folder_rules).map(readRule);
    } catch (error) {
      // Damage must reach the caller; falling back to the defaults would hide it behind a plan
      // that looks normal.
      if (isDatabaseDamage(error)) throw error;
      logFor('packages').warn('The export folder rules cannot be read; the defaults apply.', {
        reason: messageOf(error),
      });
      // Passed through `readRule` as well, so both paths return new rule objects of the same
      // shape.
      return DEFAULT_EXPORT_FOLDER_RULES.map(readRule);
    }
  }

  // Settings that are passed in replace the stored ones entirely and are normalized first.
  const shouldIncludeManifest = (storage?: object): boolean =>
    (storage ? settings.normalizeStorageSettings(storage) : settings.getStorageSettingsSafe())
      .includeManifest;

  function resolveExportPlan(request: ExportPlanRequest): ExportPlan {
    const {
      caseMeta,
      evidence,
      exportFolderRules,
      fileNaming = settings.getFileNamingSettingsSafe(),
    } = request;
    const caseNo = request.caseNo.trim();
    const includeManifest = shouldIncludeManifest(request.storage);
    const useFolderStructure = normalizeFileNamingSettings(fileNaming).autoFolders;
    // An empty list counts as no list, so it doesn't switch the folders off. Only `autoFolders`
    // does that.
    const wanted = exportFolderRules?.length ? exportFolderRules : getExportFolderRulesSafe();
    // With no rules, the lookup of a root below finds nothing and the evidence folder becomes
    // "Files".
    const rules = useFolderStructure ? wanted : [];
    // The trimmed case number overrides the one in `caseMeta`, but a blank one leaves it in place.
    const folders = buildExportDirMap(rules, '', { case: { ...caseMeta, ...(caseNo && { caseNo }) } });
    // The first top-level rule that accepts "all" wins. Its folder is the fallback for files that
    // are routed nowhere else.
    const root = rules.find(({ parentId, accepts }) => !parentId && normAccepts(accepts).includes('all'));
    const evidenceFolder = (root && folders.get(root.id)) ?? DEFAULT_ROOT;
    // This choice affects `files` alone: `custodyItems` always lists the items in the chain of
    // custody.
    const isPlanned = request.includeEvidenceFilesInFilesTree
      ? isFileBackedEvidence
      : isStandardFileExportItem;
    const folderOf = (item: PlannedEvidence) =>
      normalizeExportRelativePath(routeEvidenceFile(item, rules, folders, evidenceFolder));
    return {
      caseNo,
      includeManifest,
      useFolderStructure,
      evidenceFolder,
      manifestFolder: includeManifest ? 'Manifest' : null,
      manifestFiles: includeManifest ? ['Manifest/manifest.json', 'Manifest/manifest.txt'] : [],
      files: planFiles(evidence.filter(isPlanned), folderOf, useFolderStructure),
      custodyItems: evidence.filter(isChainOfCustodyEvidence).map(planCustodyItem),
    };
  }

  return Object.freeze({ getExportFolderRulesSafe, shouldIncludeManifest, resolveExportPlan });
}

/**
 * Stored rules are untyped, so every field is converted. A blank parent becomes null, which marks
 * a top-level folder.
 */
function readRule(stored: unknown): ExportFolderRule {
  const { id, name, parentId, accepts, createIfEmpty } = readRecord(stored);
  return {
    id: readText(id),
    name: readText(name),
    parentId: readText(parentId) || null,
    accepts: normAccepts(accepts),
    createIfEmpty: Boolean(createIfEmpty),
  };
}

/**
 * Empty names are passed over, but an id of 0 is kept: the result can be "evidence_0", or
 * "evidence_file" without an id. It is never empty.
 */
const sourceNameOf = (item: PlannedEvidence): string =>
  item.storedName || item.originalName || `evidence_${item.id ?? 'file'}`;

/** Names that fit are kept even when they repeat; only shortened names are made unique. */
function planFiles(
  items: readonly PlannedEvidence[],
  folderOf: (item: PlannedEvidence) => string,
  useFolderStructure: boolean,
): PlannedFile[] {
  // Every name is fitted before any is made unique, because the next step needs to know which ones
  // stayed whole.
  const sources = items.map((item) => {
    const entry = { directory: folderOf(item), name: safeName(sourceNameOf(item)) };
    return { ...entry, evidenceId: item.id ?? null, fitted: fitPackageEntryName(entry) };
  });
  const keyOf = (directory: string, name: string) => packagePathKey(`${directory}/${name}`);
  const kept = sources.filter(({ name, fitted }) => name === fitted);
  // Whole names are reserved first, so a shortened name gives way to them even when its item comes
  // earlier in the list.
  const taken = new Set(kept.map(({ directory, name }) => keyOf(directory, name)));

  return sources.map(({ directory, name, evidenceId, fitted }) => {
    let outputName = fitted;
    if (fitted !== name) {
      // The suffix is always put on the full name and not on the last attempt, so a second clash
      // gives "_2" and not "_1_2".
      for (let number = 1; number <= MAX_UNIQUE_SUFFIX && taken.has(keyOf(directory, outputName)); number++) {
        outputName = fitPackageEntryName({ directory, name, uniqueSuffix: `_${number}` });
      }
      // Reserved at once, so that the next shortened name in the same folder avoids it.
      taken.add(keyOf(directory, outputName));
    }
    // The last folder only: "Files/Photos" gives "Photos".
    const docTypeFolder = useFolderStructure ? posix.basename(directory) : '';
    return { evidenceId, outputName, docTypeFolder, relativePath: `${directory}/${outputName}` };
  });
}

function planCustodyItem(item: PlannedEvidence): PlannedCustodyItem {
  const itemType = getEvidenceItemType(item);
  const relativeDir = buildEvidenceExportRelativeDir(item);
  // A physical item may have no file, so its attachment is optional. Other types always have a
  // source name.
  const attachment = itemType === 'physical' ? item.attachmentName : sourceNameOf(item);
  // Without an attachment both this name and the path built from it are null, while the custody
  // PDF is still planned.
  const attachmentOutputName = attachment ? buildEvidenceCocAttachmentName(item, attachment) : null;
  return {
    evidenceId: item.id ?? null,
    itemType,
    label: buildEvidenceExportLabel(item),
    relativeDir,
    cocRelativePath: buildEvidenceCocPdfRelativePath(item),
    attachmentOutputName,
    attachmentRelativePath: attachmentOutputName && `${relativeDir}/${attachmentOutputName}`,
  };
}
