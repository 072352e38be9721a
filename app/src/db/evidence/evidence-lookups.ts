import { QelError } from '../../shared/errors.ts';
import { targetPathKey } from '../../utils/files/index.ts';
import { PRIMARY_INTAKE_MESSAGE } from '../custody/baseline-records.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { EvidenceRow } from './evidence-statements.ts';

export interface EvidenceKey {
  readonly caseId: number;
  readonly evidenceId: number;
}

export interface EvidenceAccessRow extends EvidenceRow {
  readonly case_no: string | null;
}

export type EvidenceNames = Readonly<Record<'originalName' | 'storedName' | 'path' | 'mimeType', string>>;

export interface EvidenceLookups {
  /** The names that the case's items occupy, and their types; '' for what an item lacks. */
  listEvidenceNames(caseId: number): EvidenceNames[];
  countEvidence(caseId: number): number;
  /** The name of an item of the case that has this baseline. */
  findEvidenceNameByHash(caseId: number, sha256: string): string | undefined;
  /** Which files of an import came in, as their places in it. Reads the case's log. */
  listImportedPlaces(caseId: number, importId: string): number[];
  /** With a case id of 0 the item is found in whichever case it is. */
  getEvidenceAccessRow(key: EvidenceKey): EvidenceAccessRow | undefined;
  /** Finds the item only in the given case. */
  getCustodyEvidenceRow(key: EvidenceKey): EvidenceAccessRow | undefined;
  /** Those of the items that exist, in the order given. With a case id other than 0, only items of that case. */
  listSelectedEvidence(evidenceIds: readonly number[], caseId: number): EvidenceAccessRow[];
  /** As `getEvidenceAccessRow`, but throws for an item that doesn't exist. */
  requireEvidence(key: EvidenceKey): EvidenceAccessRow;
  /** As `getCustodyEvidenceRow`, but throws for an item that isn't in the case. */
  requireEvidenceInCase(key: EvidenceKey): EvidenceAccessRow;
  /** Whether any item records this path as its file, photo or attachment. Links are not resolved. */
  isEvidencePathRecorded(path: string): boolean;
}

export function createEvidenceLookups({ db }: Pick<CaseUnit, 'db'>): EvidenceLookups {
  const byId = db.prepare<[id: number], EvidenceAccessRow>(`
    SELECT evidence.*, cases.case_no FROM evidence LEFT JOIN cases ON cases.id = evidence.case_id
    WHERE evidence.id = ?`);
  const byIds = db.prepare<[idList: string], EvidenceAccessRow>(`
    SELECT evidence.*, cases.case_no FROM json_each(?) AS wanted
    CROSS JOIN evidence ON evidence.id = wanted.value LEFT JOIN cases ON cases.id = evidence.case_id
    ORDER BY wanted.key`);
  const similarPaths = db
    .prepare<[path: string], (string | null)[]>(`
      SELECT path, image_path, attachment_path FROM evidence
      WHERE ? COLLATE NOCASE IN (path, image_path, attachment_path)`)
    .raw();

  const namesInCase = db.prepare<[caseId: number], EvidenceNames>(`
    SELECT coalesce(original_name, '') AS originalName, coalesce(stored_name, '') AS storedName,
      coalesce(path, '') AS path, coalesce(mime_type, '') AS mimeType
    FROM evidence WHERE case_id = ?`);
  const countInCase = db
    .prepare<[caseId: number], number>('SELECT count(*) FROM evidence WHERE case_id = ?')
    .pluck();
  const nameByHash = db
    .prepare<[caseId: number, sha256: string], string>(`
      SELECT coalesce(nullif(stored_name, ''), original_name, '') FROM evidence WHERE case_id = ? AND sha256_hash = ?`)
    .pluck();

  const importedPlaces = db
    .prepare<[caseId: number, importId: string], number>(`
      SELECT meta_json ->> 'importIndex' FROM logs
      WHERE case_id = ? AND category = 'Intake' AND message = '${PRIMARY_INTAKE_MESSAGE}'
        AND CASE WHEN json_valid(meta_json) THEN meta_json ->> 'importId' = ? END`)
    .pluck();

  function getCustodyEvidenceRow({ caseId, evidenceId }: EvidenceKey): EvidenceAccessRow | undefined {
    const row = byId.get(evidenceId);
    return row?.case_id === caseId ? row : undefined;
  }

  const getEvidenceAccessRow = (key: EvidenceKey): EvidenceAccessRow | undefined =>
    key.caseId > 0 ? getCustodyEvidenceRow(key) : byId.get(key.evidenceId);

  return {
    countEvidence: (caseId) => countInCase.get(caseId) ?? 0,
    listImportedPlaces: (caseId, importId) => importedPlaces.all(caseId, importId),
    listEvidenceNames: (caseId) => namesInCase.all(caseId),
    findEvidenceNameByHash: (caseId, sha256) => nameByHash.get(caseId, sha256),
    getCustodyEvidenceRow,
    getEvidenceAccessRow,
    listSelectedEvidence: (evidenceIds, caseId) =>
      byIds.all(JSON.stringify(evidenceIds)).filter((row) => !caseId || row.case_id === caseId),

    requireEvidence(key) {
      const row = getEvidenceAccessRow(key);
      if (!row) throw new Error('Evidence not found');
      return row;
    },

    requireEvidenceInCase(key) {
      const row = getCustodyEvidenceRow(key);
      if (!row) {
        throw new QelError('QEL_EVIDENCE_NOT_FOUND', 'Evidence not found in the requested case.');
      }
      return row;
    },

    isEvidencePathRecorded: (path) =>
      similarPaths
        .all(path)
        .flat()
        .some((recorded) => targetPathKey(recorded ?? '') === targetPathKey(path)),
  };
}

/** How audit rows and refusals name an item. */
export const evidenceLabel = (row: Pick<EvidenceRow, 'id' | 'stored_name' | 'original_name'>): string =>
  row.stored_name || row.original_name || `Evidence #${row.id}`;
