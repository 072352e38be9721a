/*
 * Reads the evidence of one case and turns each database row into an `EvidenceItem`. Creating the
 * list prepares both queries once; the function it returns runs them for a given case. Items and
 * notes come from a single join, while the intake condition is not a column and is gathered from
 * audit rows into a map keyed by item id. The two meet in `evidenceItem`, which also settles how
 * NULL columns are shown.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { EvidenceItem } from '../../shared/cases/evidence-item.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { EvidenceRow } from './evidence-statements.ts';

/** Lists a case's evidence, the newest first. */
export function createEvidenceList({ db }: Pick<CaseUnit, 'db'>) {
  // The left join keeps items that have no row in `evidence_notes`; their note comes back as null
  // and ends as ''.
  const ofCase = db.prepare<[caseId: number], EvidenceRow & { readonly note: string | null }>(`
    SELECT evidence.*, evidence_notes.note
    FROM evidence LEFT JOIN evidence_notes ON evidence_notes.evidence_id = evidence.id
    WHERE evidence.case_id = ? ORDER BY evidence.id DESC`);
  const readConditions = prepareIntakeConditions(db);
  return (caseId: number): EvidenceItem[] => {
    const rows = ofCase.all(caseId);
    // The conditions are read from the audit log, which can be long; only physical items have one.
    const conditions = rows.some((row) => row.item_type === 'physical') ? readConditions(caseId) : undefined;
    return rows.map((row) => evidenceItem(row, conditions?.get(row.id) ?? null));
  };
}

/** In what condition each physical item of a case came in; the first record of an item is the one that counts. */
function prepareIntakeConditions(db: Database) {
  // `json_valid` drops rows whose metadata is NULL or malformed, so one such row can't make
  // `JSON.parse` throw and fail the whole list. The message prefix must stay as
  // `addPhysicalEvidence` writes it, or the conditions are no longer found.
  const intakes = db
    .prepare<[caseId: number], string | null>(`
      SELECT meta_json FROM logs
      WHERE case_id = ? AND level = 'Audit' AND category = 'Custody'
        AND message GLOB 'Physical evidence item added:*' AND json_valid(meta_json)
      ORDER BY id`)
    .pluck();
  return (caseId: number): Map<number, string | null> => {
    const conditions = new Map<number, string | null>();
    for (const json of intakes.all(caseId)) {
      const { evidenceId, condition } = readRecord(JSON.parse(json ?? ''));
      const id = readId(evidenceId);
      // Asks `has` rather than testing the value, since a first record without a condition is
      // stored as null and must still win over later ones: null and then 'damp' for item 7 stays
      // null.
      if (id && !conditions.has(id)) {
        conditions.set(id, typeof condition === 'string' && readText(condition) ? condition : null);
      }
    }
    return conditions;
  };
}

/**
 * Columns read with `??` get their default only when NULL; those read with `||` treat '' the same
 * way, so an empty `locked_at` counts as not locked.
 */
const evidenceItem = (
  row: EvidenceRow & { readonly note: string | null },
  conditionAtIntake: string | null,
): EvidenceItem => ({
  id: row.id,
  conditionAtIntake,
  originalName: row.original_name ?? '',
  storedName: row.stored_name ?? '',
  path: row.path ?? '',
  docType: row.doc_type ?? '',
  priorityTag: row.priority_tag ?? '',
  classificationCode: row.classification_code ?? '',
  namingLocationCode: row.naming_location_code ?? '',
  exportSelected: row.export_selected,
  sizeBytes: row.size_bytes ?? 0,
  mimeType: row.mime_type ?? '',
  importedBy: row.imported_by ?? '',
  importedByName: row.imported_by_name ?? '',
  eventAt: row.event_at ?? '',
  packagedAt: row.packaged_at || null,
  lockedAt: row.locked_at || null,
  unlockedAt: row.unlocked_at || null,
  sha256Hash: row.sha256_hash || null,
  verifiedAt: row.verified_at || null,
  lastVerifiedHash: row.last_verified_hash || null,
  lastVerifyResult: row.last_verify_result || null,
  imagePath: row.image_path || null,
  attachmentPath: row.attachment_path || null,
  attachmentName: row.attachment_name || null,
  attachmentHash: row.attachment_hash || null,
  sourceMacTimesJson: row.source_mac_times_json || null,
  intakeDevice: row.intake_device || null,
  parentId: row.parent_id || null,
  derivedMethod: row.derived_method || null,
  itemType: row.item_type || 'file',
  flags: readJsonList(row.flags_json),
  createdAt: row.created_at,
  updatedAt: row.updated_at,
  note: row.note ?? '',
});
