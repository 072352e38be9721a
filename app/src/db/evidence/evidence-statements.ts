/*
 * Prepares the SQL statements for evidence items, their notes, custody events and packages, and
 * describes the rows that are read back. The returned object holds the statements for callers to
 * run with their own values. Those with many columns are built by `writesTo` from column lists and
 * take an object with a value per column; the written-out ones take positional values in the order
 * of their `?`. `EVIDENCE_FIELDS` feeds both the insert and the update of an item, so a column
 * added there must be supplied to both.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { writesTo } from '../table-writes.ts';

/**
 * Query results are typed with this and not checked against it, so a column renamed in the
 * database must be renamed here too.
 */
export interface EvidenceRow {
  readonly id: number;
  readonly case_id: number;
  /**
   * Written on insert only: no update here touches it, so the name at intake survives a change of
   * `stored_name`.
   */
  readonly original_name: string | null;
  readonly stored_name: string | null;
  /** NULL for a physical item. */
  readonly path: string | null;
  readonly doc_type: string | null;
  readonly priority_tag: string | null;
  readonly classification_code: string | null;
  readonly naming_location_code: string | null;
  /**
   * A number, as SQLite has no boolean type; intake writes 1 unless the item is explicitly
   * deselected.
   */
  readonly export_selected: 0 | 1;
  readonly created_at: string | null;
  readonly updated_at: string | null;
  readonly flags_json: string | null;
  readonly size_bytes: number | null;
  readonly mime_type: string | null;
  readonly imported_by: string | null;
  /** The display name of that user at intake. */
  readonly imported_by_name: string | null;
  readonly event_at: string | null;
  readonly packaged_at: string | null;
  /**
   * Says alone whether the item is locked: unlocking sets it to NULL, while locking leaves an
   * older `unlocked_at` in place.
   */
  readonly locked_at: string | null;
  /** When the name was last unlocked; NULL while it has never been locked. */
  readonly unlocked_at: string | null;
  /** The baseline of the original. Once set, the database refuses to change it. */
  readonly sha256_hash: string | null;
  /**
   * Written together with the next two columns, so that the three describe the same check.
   */
  readonly verified_at: string | null;
  readonly last_verified_hash: string | null;
  readonly last_verify_result: string | null;
  readonly image_path: string | null;
  readonly attachment_path: string | null;
  readonly attachment_name: string | null;
  readonly attachment_hash: string | null;
  readonly source_mac_times_json: string | null;
  readonly intake_device: string | null;
  readonly parent_id: number | null;
  readonly derived_method: string | null;
  /**
   * Intake writes `file`, `evidence_file` or `physical`; the evidence list shows an empty value as
   * `file`.
   */
  readonly item_type: string;
}

/**
 * An entry in the custody history of an item. The statements here only insert and read such rows,
 * and the highest id counts as the latest event, not the latest `created_at`.
 */
export interface CustodyEventRow {
  readonly id: number;
  readonly evidence_id: number;
  readonly event_type: string;
  readonly sub_type: string | null;
  readonly actor: string;
  readonly to_custodian: string | null;
  readonly to_location: string | null;
  readonly resulting_state: string;
  readonly details_json: string | null;
  readonly notes: string | null;
  readonly created_at: string;
  readonly verified_hash: string | null;
}

export interface PackageRow {
  readonly id: number;
  readonly case_id: number;
  readonly name: string | null;
  readonly created_at: string | null;
  readonly file_path: string | null;
  /**
   * The ids are kept as JSON text in the package's own row, so the statements here need no join to
   * store or list a package.
   */
  readonly evidence_ids_json: string | null;
  readonly size_bytes: number | null;
  readonly package_hash: string | null;
  readonly version: number | null;
  readonly actor: string | null;
  readonly purpose: string | null;
}

/** What intake records of an item and an edit may change. */
const EVIDENCE_FIELDS = [
  'stored_name',
  'path',
  'doc_type',
  'priority_tag',
  'classification_code',
  'export_selected',
  'size_bytes',
  'mime_type',
  'imported_by',
  'event_at',
] as const;

/**
 * Statements that match `case_id` next to the id, such as lock, unlock and delete, change nothing
 * when the item belongs to another case. Those that match the id alone rely on the caller having
 * picked the right item.
 */
export function prepareEvidenceStatements(db: Database) {
  const evidence = writesTo<EvidenceRow>(db, 'evidence');
  return {
    stmtInsertEvidence: evidence.insert([
      ...EVIDENCE_FIELDS,
      'case_id',
      'original_name',
      'imported_by_name',
      'created_at',
      'updated_at',
      'source_mac_times_json',
      'intake_device',
      'parent_id',
      'derived_method',
      'item_type',
    ]),
    stmtUpdateEvidence: evidence.update({
      by: ['id', 'case_id'],
      set: ['updated_at'],
      keep: [...EVIDENCE_FIELDS, 'naming_location_code', 'packaged_at'],
    }),
    stmtLockEvidence: db.prepare<[locked_at: string, updated_at: string, id: number, case_id: number]>(
      'UPDATE evidence SET locked_at = ?, updated_at = ? WHERE id = ? AND case_id = ?',
    ),
    stmtUnlockEvidence: db.prepare<[unlocked_at: string, updated_at: string, id: number, case_id: number]>(
      'UPDATE evidence SET locked_at = NULL, unlocked_at = ?, updated_at = ? WHERE id = ? AND case_id = ?',
    ),
    stmtSetEvidenceHash: db.prepare<[sha256_hash: string, updated_at: string, id: number]>(
      'UPDATE evidence SET sha256_hash = ?, updated_at = ? WHERE id = ?',
    ),
    stmtSetEvidenceVerification: evidence.update({
      by: ['id'],
      set: ['verified_at', 'last_verified_hash', 'last_verify_result', 'updated_at'],
    }),
    stmtSetEvidenceFlags: db.prepare<[flags_json: string, updated_at: string, id: number]>(
      'UPDATE evidence SET flags_json = ?, updated_at = ? WHERE id = ?',
    ),
    stmtSetEvidenceMedia: evidence.update({
      by: ['id'],
      set: ['updated_at'],
      keep: ['image_path', 'attachment_path', 'attachment_name', 'attachment_hash'],
    }),
    stmtDeleteEvidence: db.prepare<[id: number, case_id: number]>(
      'DELETE FROM evidence WHERE id = ? AND case_id = ?',
    ),
    stmtUpsertEvidenceNote: db.prepare<[evidence_id: number, note: string, updated_at: string]>(`
      INSERT INTO evidence_notes (evidence_id, note, updated_at) VALUES (?, ?, ?)
      ON CONFLICT (evidence_id) DO UPDATE SET note = excluded.note, updated_at = excluded.updated_at`),

    stmtInsertCustodyEvent: writesTo<CustodyEventRow>(db, 'evidence_custody_events').insert([
      'evidence_id',
      'event_type',
      'sub_type',
      'actor',
      'to_custodian',
      'to_location',
      'resulting_state',
      'details_json',
      'notes',
      'created_at',
      'verified_hash',
    ]),
    stmtListCustodyEvents: db.prepare<[evidence_id: number], CustodyEventRow>(
      'SELECT * FROM evidence_custody_events WHERE evidence_id = ? ORDER BY id',
    ),
    stmtLatestCustodyEvent: db.prepare<[evidence_id: number], CustodyEventRow>(
      'SELECT * FROM evidence_custody_events WHERE evidence_id = ? ORDER BY id DESC LIMIT 1',
    ),

    stmtInsertPackage: writesTo<PackageRow>(db, 'packages').insert([
      'case_id',
      'name',
      'created_at',
      'file_path',
      'evidence_ids_json',
      'size_bytes',
      'package_hash',
      'version',
      'actor',
      'purpose',
    ]),
    stmtListPackages: db.prepare<[case_id: number], PackageRow>(
      'SELECT * FROM packages WHERE case_id = ? ORDER BY id DESC',
    ),
  };
}
