/*
 * Keeps the rows that describe a case's export packages: numbers and inserts them, lists them,
 * looks them up and deletes them. Creating takes a version, inserts the row and writes the audit
 * entry in one immediate transaction, so they succeed or fail together. Deleting runs in the
 * unit's changeCase, which refuses an archived case and gets its audit message from the callback.
 * Rows are handed out through packageRecord, which gives missing values one form.
 */
import type { CasePackage } from '../../shared/cases/case-bundle.ts';
import type { Outcome } from '../../shared/channels/outcome.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { PackageRow } from '../evidence/evidence-statements.ts';
import { createLastGivenNumber } from '../given-numbers.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/**
 * Whatever is left out gets a default on creation: the name 'Package', the actor 'User', size 0,
 * an empty item list, and null for the hash and the purpose.
 */
export interface NewPackage {
  readonly name?: string;
  readonly filePath: string;
  readonly evidenceIds?: readonly number[];
  readonly sizeBytes?: number;
  /** The SHA-256 of a ZIP package; a folder package has none. */
  readonly packageHash?: string | null;
  readonly actor?: string;
  readonly purpose?: string | null;
}

/**
 * Adds the case's id, because a lookup by package id alone doesn't tell the caller which case the
 * package is in.
 */
export interface RecordedPackage extends CasePackage {
  readonly caseId: number;
  readonly classificationCode: string | null;
}

/** The records of the export packages of a case. The files are the caller's business. */
export interface PackageRecords {
  /** Returns the record's id. Its version was never used in the case before. Also works in an archived case. */
  createPackage(caseId: number, published: NewPackage): number;
  /** Newest first. */
  listPackages(caseId: number): CasePackage[];
  /** The package of that id in any case, with its case's marking. */
  getRecordedPackage(packageId: number): RecordedPackage | null;
  /** Also clears the packaging time of the package's items. */
  deletePackage(caseId: number, packageId: number, options?: { readonly actor?: string }): Outcome;
}

export function createPackageRecords(unit: CaseUnit): PackageRecords {
  const { db, statements } = unit;
  const lastGiven = createLastGivenNumber(db);
  // The sequence row outlives deleted packages; older databases have packages but no sequence row.
  const takeVersion = db
    .prepare<[{ caseId: number; lastGiven: number }], number>(`
      INSERT INTO package_version_sequences (case_id, last_version)
      VALUES (:caseId, (SELECT max(:lastGiven, coalesce(max(version), 0)) + 1 FROM packages WHERE case_id = :caseId))
      ON CONFLICT (case_id) DO UPDATE SET last_version = max(last_version + 1, excluded.last_version)
      RETURNING last_version`)
    .pluck();
  // Asks for the case too, so the id of another case's package counts as not found.
  const findPackage = db.prepare<[id: number, caseId: number], PackageRow>(
    'SELECT * FROM packages WHERE id = ? AND case_id = ?',
  );
  // The left join still returns a package whose case row is missing; its marking is then null.
  const findWithMarking = db.prepare<[id: number], PackageRow & { classification_code: string | null }>(
    'SELECT packages.*, classification_code FROM packages LEFT JOIN cases ON cases.id = case_id WHERE packages.id = ?',
  );
  // The case condition leaves an item alone if the package lists it but it belongs to another
  // case.
  const clearPackagedAt = db.prepare<[id: number, caseId: number]>(
    'UPDATE evidence SET packaged_at = NULL WHERE id = ? AND case_id = ?',
  );
  // Has no case condition, so it may run only after findPackage has found the row in the right
  // case.
  const deleteRow = db.prepare<[id: number]>('DELETE FROM packages WHERE id = ?');

  return {
    createPackage: (caseId, published) =>
      unit.runImmediateTransaction(() => {
        // ' A ' is stored as 'A', and a name that reads as empty becomes 'Package'.
        const name = readText(published.name) || 'Package';
        const actor = published.actor || 'User';
        // An empty hash is stored as null, so a missing hash has one form.
        const packageHash = published.packageHash || null;
        const sizeBytes = published.sizeBytes ?? 0;
        // A case without a sequence row gets one more than the larger of its highest stored
        // version and the last given number. Later the row goes up by one, or jumps to that value
        // if it's higher: with last_version 5 and the other two at most 4, max(6, 5) gives 6.
        const version = Number(takeVersion.get({ caseId, lastGiven: lastGiven(caseId, 'package') }));
        const { lastInsertRowid } = statements.stmtInsertPackage.run({
          case_id: caseId,
          name,
          created_at: isoNow(),
          file_path: published.filePath.trim(),
          evidence_ids_json: JSON.stringify(published.evidenceIds ?? []),
          size_bytes: sizeBytes,
          package_hash: packageHash,
          version,
          actor,
          purpose: published.purpose || null,
        });
        // Built from the values after defaults, so the log names the package as it's stored, not
        // as it was passed in.
        const message = `Package created: ${name} (v${version})`;
        const meta = { packageHash, version, sizeBytes };
        unit.addLog({ level: 'Audit', category: 'Export', caseId, actor, message, meta });
        // The driver types this id as a number or a bigint, and callers are promised a number.
        return Number(lastInsertRowid);
      }),

    listPackages: (caseId) => statements.stmtListPackages.all(caseId).map(packageRecord),

    getRecordedPackage(packageId) {
      // Searches all cases, so a caller for whom the case matters has to compare the caseId of the
      // result.
      const row = findWithMarking.get(packageId);
      if (!row) return null;
      return { ...packageRecord(row), caseId: row.case_id, classificationCode: row.classification_code };
    },

    deletePackage(caseId, packageId, { actor } = {}) {
      // Looked up before changeCase starts, so an unknown id returns a failed outcome and writes
      // no audit entry. The row also supplies the item ids.
      const row = findPackage.get(packageId, caseId);
      if (!row) return { ok: false, error: 'Package not found.' };
      return unit.changeCase<Outcome>(caseId, actor || 'User', { category: 'Export' }, () => {
        // An id that matches no item of this case updates nothing and doesn't stop the loop.
        for (const id of readJsonList(row.evidence_ids_json)) clearPackagedAt.run(readId(id), caseId);
        deleteRow.run(packageId);
        return { result: { ok: true }, message: `Package deleted: id=${packageId}`, meta: { packageId } };
      });
    },
  };
}

/**
 * A null name or path becomes an empty string and a null size 0. For the hash, version, actor and
 * purpose, an empty value or a 0 becomes null.
 */
export const packageRecord = (row: PackageRow): CasePackage => ({
  id: row.id,
  name: row.name ?? '',
  createdAt: row.created_at,
  filePath: row.file_path ?? '',
  evidenceIds: readJsonList(row.evidence_ids_json),
  sizeBytes: row.size_bytes ?? 0,
  packageHash: row.package_hash || null,
  version: row.version || null,
  actor: row.actor || null,
  purpose: row.purpose || null,
});
