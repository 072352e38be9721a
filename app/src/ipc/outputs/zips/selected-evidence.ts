/** What a selected-files export holds: its rows, the check that they are still current, and its entries. */
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { isFromVerifiedIntake } from '../../../db/custody/custody-media-baselines.ts';
import { type EvidenceAccessRow, evidenceLabel } from '../../../db/evidence/evidence-lookups.ts';
import { MAX_AUDIT_METADATA_BYTES } from '../../../db/workstream/audit-log.ts';
import type { Untrusted } from '../../../shared/channels/define.ts';
import { getEvidenceItemType, isFileBackedEvidence } from '../../../shared/evidence/item-types.ts';
import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import { takeFitting } from '../../../shared/text.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { readId, readList } from '../../../shared/values/read.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import { assertManagedOriginal } from '../../../utils/storage/managed-evidence-ownership.ts';
import { isStorableName } from '../../../utils/storage/managed-names.ts';
import { resolveEvidencePath } from '../../../utils/storage/managed-storage.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import {
  buildSelectedEvidenceExportPlan,
  buildSelectedEvidenceFlatName,
} from '../entries/evidence-export-service.ts';
import { type ExpectedEntry, isByteCount } from '../entries/expected-entries.ts';
import { packagePathKey } from '../entries/package-names.ts';
import type { ExportContext, ExportGuard } from '../export-guard.ts';

export interface SelectedExportContext extends ExportContext, Pick<IpcHandlerContext, 'exportPlanning'> {
  readonly settings: Pick<
    IpcHandlerContext['settings'],
    'getConfiguredEvidenceRoot' | 'getFileNamingSettingsSafe'
  >;
}

export type SelectedExportRequest = Untrusted<
  Record<'caseId' | 'evidenceIds' | 'useFolderStructure' | 'operationId', unknown>
>;

type SelectedRow = ReturnType<typeof toSelectedRow>;

export interface EvidenceSelection {
  readonly caseId: number;
  readonly caseNo: string;
  readonly useFolderStructure: boolean;
  /** In id order. */
  readonly rows: readonly SelectedRow[];
  /** A digest of the rows and the naming settings. */
  readonly revisionId: string;
  /** Throws if the case number, a row or the naming settings have changed. */
  readonly assertUnchanged: () => void;
}

export interface SelectedOriginal extends ExpectedEntry {
  readonly srcPath: string;
  /** How messages name the item. */
  readonly label: string;
  readonly caseNo: string;
}

export const MAX_AUDITED_IDS = 500;
const MAX_LABEL_LENGTH = 256;

const sha256Of = (text: string): string => createHash('sha256').update(text).digest('hex');

export const selectionChanged = () =>
  new Error('The selected files or workspace changed. Reload and try again.');

/** Keeps an audit row small at any export size: the digest covers the ids that aren't listed. */
export function describeSelectedEvidenceIds(ids: readonly number[]) {
  const sorted = [...ids].sort((one, other) => one - other);
  return {
    evidenceIdCount: sorted.length,
    evidenceIdListScheme: 'sorted-decimal-comma-v1',
    evidenceIdListSha256: sha256Of(sorted.join(',')),
    evidenceIds: sorted.slice(0, MAX_AUDITED_IDS),
    ...(sorted.length > MAX_AUDITED_IDS && { evidenceIdsTruncated: true }),
  };
}

/** Half of an audit row: its other metadata needs room, too. */
const MAX_NAMES_BYTES = MAX_AUDIT_METADATA_BYTES / 2;

/** For the audit row of an output: the names of its files, as many as have room in the row. */
export const listSentFiles = (names: readonly string[]) => ({
  fileCount: names.length,
  fileNames: takeFitting(names, MAX_NAMES_BYTES, (name) => Buffer.byteLength(JSON.stringify(name))),
});

/** The same for evidence, under the names of its intake rows. */
export const describeSentFiles = (rows: readonly Parameters<typeof evidenceLabel>[0][]) =>
  listSentFiles(rows.map(evidenceLabel));

/** Only the columns that decide the ZIP: a note or a flag may change during the export. */
const toSelectedRow = (row: EvidenceAccessRow) => ({
  id: row.id,
  case_id: row.case_id,
  path: row.path,
  item_type: row.item_type,
  original_name: row.original_name,
  stored_name: row.stored_name,
  mime_type: row.mime_type,
  doc_type: row.doc_type,
  size_bytes: row.size_bytes,
  sha256_hash: row.sha256_hash,
});

export function readEvidenceSelection(
  { settings, exportPlanning }: SelectedExportContext,
  { db }: ExportGuard,
  request: SelectedExportRequest,
): EvidenceSelection {
  const caseId = readId(request.caseId);
  const ids = [...new Set(readList(request.evidenceIds).map(readId))].sort((one, other) => one - other);
  if (!caseId || !ids.length || ids.includes(0))
    throw new Error('Select evidence files in a case before exporting.');
  if (ids.length > MAX_EXPORT_ORIGINALS) throw exportCapacityError(ids.length, MAX_EXPORT_ORIGINALS);

  function read() {
    const rows = db.listSelectedEvidence(ids, caseId).map(toSelectedRow);
    const naming = [settings.getFileNamingSettingsSafe(), exportPlanning.getExportFolderRulesSafe()];
    const revisionId = sha256Of(JSON.stringify(rows) + JSON.stringify(naming));
    return { caseNo: db.getCaseNo(caseId), rows, revisionId };
  }
  let checkedStamp = db.getChangeStamp();
  const { caseNo, rows, revisionId } = read();
  if (caseNo === null) throw new Error('Case not found');
  if (rows.length < ids.length)
    throw new Error('One or more selected evidence files were not found in this case');

  /** Runs for every entry of the ZIP, so the rows are read again only after a write to the database. */
  function assertUnchanged(): void {
    const stamp = db.getChangeStamp();
    if (stamp === checkedStamp) return;
    const now = read();
    if (now.caseNo !== caseNo || now.revisionId !== revisionId) throw selectionChanged();
    checkedStamp = stamp;
  }
  return {
    caseId,
    caseNo,
    rows,
    revisionId,
    assertUnchanged,
    useFolderStructure: request.useFolderStructure !== false,
  };
}

/** Refuses the selection unless every row can be exported as a verified copy, under a safe name of its own. */
export async function planSelectedOriginals(
  context: SelectedExportContext,
  guard: ExportGuard,
  selection: EvidenceSelection,
): Promise<SelectedOriginal[]> {
  const paths = planEntryPaths(context, guard, selection);
  const originals: SelectedOriginal[] = [];
  await checkEachInChunks(selection.rows, (row) =>
    originals.push({
      ...checkRow(row, selection.caseNo, context.dataDir),
      relativePath: paths.get(row.id) ?? '',
    }),
  );
  const isSafe = (path: string) => path.split('/').every((segment) => segment && isStorableName(segment));
  const keys = new Set(originals.map(({ relativePath }) => packagePathKey(relativePath)));
  if (keys.size < originals.length || !originals.every(({ relativePath }) => isSafe(relativePath))) {
    throw new Error(
      'Selected export contains unsafe or colliding file names. Review the file names before exporting.',
    );
  }
  return originals;
}

/** What the receipt says about the hashes that the ZIP was compared with. */
export function originQualifications({ db }: ExportGuard, { rows }: EvidenceSelection): string[] {
  const histories = db.readCustodyBaselineHistories(rows);
  const isKnown = (row: SelectedRow) => {
    const history = histories.get(row.id);
    return history !== undefined && isFromVerifiedIntake(history, row);
  };
  return rows.every(isKnown) ? [] : ['recorded_origin_unknown'];
}

function checkRow(row: SelectedRow, caseNo: string, dataDir: string): Omit<SelectedOriginal, 'relativePath'> {
  const label = (row.original_name || row.stored_name || `Evidence #${row.id}`).slice(0, MAX_LABEL_LENGTH);
  const srcPath = resolveEvidencePath(row);
  if (!isFileBackedEvidence(row) || !isAbsolute(srcPath))
    throw new Error(`${label} has no recorded file path.`);
  assertManagedOriginal({ ...row, case_no: caseNo }, dataDir, { subject: label, what: 'export it' });
  if (!existsSync(srcPath))
    throw new Error(`The stored file of ${label} was not found. Nothing was exported.`);
  if (!isByteCount(row.size_bytes)) throw new Error('A selected original has no valid recorded size.');
  const sha256 = normalizeSha256(row.sha256_hash);
  if (!sha256) throw new Error(`${label} has no recorded hash, so it cannot be exported as a verified copy.`);
  return { label, caseNo, srcPath, sha256, sizeBytes: row.size_bytes };
}

/** By evidence id. The plan holds every item that has a file. */
function planEntryPaths(
  { settings, exportPlanning }: SelectedExportContext,
  { db }: ExportGuard,
  { caseId, rows, useFolderStructure }: EvidenceSelection,
): Map<number | null, string> {
  const exportRows = rows.map((row) => ({
    id: row.id,
    itemType: getEvidenceItemType(row),
    storedName: row.stored_name ?? '',
    originalName: row.original_name ?? '',
    mimeType: row.mime_type ?? '',
    docType: row.doc_type ?? '',
  }));
  if (!useFolderStructure)
    return new Map(exportRows.map((row) => [row.id, buildSelectedEvidenceFlatName(row)]));
  const bundle = db.getCaseBundle(caseId, { includeEvidence: false, includeEntityPhotos: false });
  if (!bundle) throw selectionChanged();
  const caseMeta = bundle.case;
  const { files } = buildSelectedEvidenceExportPlan({ ...settings, ...exportPlanning, caseMeta, exportRows });
  return new Map(files.map(({ evidenceId, relativePath }) => [evidenceId, relativePath]));
}
