/*
 * Builds the functions that write evidence rows on top of a case's unit of work: adding items,
 * editing, locking, and storing hashes, flags, media and notes. A physical item goes through the
 * same insert as a file before its note and custody audit row are written. The writes other than
 * adding first check that a transaction is open; edits and locks then check that the case is
 * mutable, and flags, media and notes that the item is. The hash and verification writes leave out
 * that second check.
 */
import { QelError } from '../../shared/errors.ts';
import type { CheckResult } from '../../shared/evidence/evidence-results.ts';
import type { EvidenceItemType } from '../../shared/evidence/item-types.ts';
import { readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { EvidenceRow } from './evidence-statements.ts';

/**
 * Everything is optional, as `newRow` supplies the defaults: a size of 0, selected for export, and
 * the original name where no stored name is given.
 */
export interface NewEvidence {
  readonly originalName?: string | undefined;
  readonly storedName?: string | undefined;
  readonly path?: string | null | undefined;
  readonly docType?: string | undefined;
  readonly priorityTag?: string | undefined;
  readonly classificationCode?: string | undefined;
  /** Only 0 and false deselect the item. */
  readonly exportSelected?: number | boolean | undefined;
  readonly sizeBytes?: number | undefined;
  readonly mimeType?: string | undefined;
  readonly importedBy?: string | undefined;
  readonly importedByName?: string | undefined;
  readonly eventAt?: string | undefined;
  readonly sourceMacTimesJson?: string | null | undefined;
  readonly intakeDevice?: string | null | undefined;
  readonly parentId?: number | null | undefined;
  readonly derivedMethod?: string | null | undefined;
  /** Without one, an item with a path is a `file` and any other is `physical`. */
  readonly itemType?: EvidenceItemType | undefined;
}

/**
 * `category` ends up in `doc_type` and `actor` in `imported_by`. There is no path, and the item
 * type is fixed to `physical`.
 */
export interface NewPhysicalEvidence extends Pick<NewEvidence, 'originalName' | 'storedName' | 'eventAt'> {
  readonly category?: string | undefined;
  readonly actor?: string | undefined;
  readonly notes?: string | undefined;
  readonly condition?: string | null | undefined;
}

/**
 * Gives each optional column of the update a parameter, since better-sqlite3 throws when a named
 * parameter is missing. Its keys must match the `keep` columns of `stmtUpdateEvidence`, and they
 * also define which columns `EvidenceColumns` accepts.
 */
const NOTHING_CHANGED = {
  stored_name: null,
  path: null,
  doc_type: null,
  priority_tag: null,
  classification_code: null,
  naming_location_code: null,
  export_selected: null,
  size_bytes: null,
  mime_type: null,
  imported_by: null,
  event_at: null,
  packaged_at: null,
};

/** New values by column. A column that is missing or null keeps its value. */
export type EvidenceColumns = {
  /**
   * Because null means unchanged, an edit can't set a column back to NULL; an empty string is
   * written as given.
   */
  readonly [Column in keyof typeof NOTHING_CHANGED]?: EvidenceRow[Column] | null;
};

/**
 * Without `verifiedAt` the current time is used. A missing hash or result is passed on as null.
 */
export interface RecordedVerification {
  readonly verifiedAt?: string;
  readonly lastVerifiedHash?: string | null;
  readonly lastVerifyResult?: CheckResult;
}

export interface EvidenceMedia {
  readonly imagePath?: string | null;
  readonly attachmentPath?: string | null;
  readonly attachmentName?: string | null;
  readonly attachmentHash?: string | null;
}

/**
 * The writes to evidence rows. Adding an item writes its own audit row. Every other write is one
 * statement, which the caller must put into one transaction with its audit row.
 */
export interface EvidenceRecords {
  /** Returns the new item's id. */
  addEvidence(caseId: number, item: NewEvidence): number;
  addPhysicalEvidence(caseId: number, item: NewPhysicalEvidence): number;
  /** Returns how many rows changed: 0 for an item that is not in the case. */
  updateEvidence(caseId: number, evidenceId: number, columns: EvidenceColumns): number;
  lockEvidence(caseId: number, evidenceId: number): void;
  unlockEvidence(caseId: number, evidenceId: number): void;
  /** Sets the baseline, also in an archived case. The database refuses to change an existing baseline. */
  setEvidenceHash(evidenceId: number, hash: string): void;
  /** Also works in an archived case. */
  setEvidenceVerification(evidenceId: number, verification: RecordedVerification): void;
  setEvidenceFlags(evidenceId: number, flags: readonly unknown[]): void;
  /** A value that is missing keeps the stored one. */
  setEvidenceMedia(evidenceId: number, media: EvidenceMedia): void;
  setEvidenceNote(evidenceId: number, note: string): void;
  /** Refuses an item that has custody events: such an item lasts until its case is purged. */
  assertNoCustodyHistory(evidenceId: number): void;
}

const FILE_CHANGE = { level: 'Info', category: 'File' } as const;

/**
 * Makes messages such as `Physical evidence added: Knife`. That text differs from the `Physical
 * evidence item added:` of the custody row, so the evidence list matches only the latter.
 */
const ADDED_AS: Readonly<Record<EvidenceItemType, string>> = {
  file: 'File',
  evidence_file: 'Evidence file',
  physical: 'Physical evidence',
};

export function createEvidenceRecords(unit: CaseUnit): EvidenceRecords {
  const { statements, addLog, assertCaseMutable, assertEvidenceMutable } = unit;
  const { runImmediateTransaction, assertInTransaction } = unit;

  function addEvidence(caseId: number, item: NewEvidence): number {
    const row = newRow(caseId, item);
    return unit.changeCase(caseId, row.imported_by || 'User', FILE_CHANGE, () => {
      // better-sqlite3 types the row id as number or bigint, so it is converted before it goes
      // into the metadata, as JSON can't hold a bigint.
      const evidenceId = Number(statements.stmtInsertEvidence.run(row).lastInsertRowid);
      const message = `${ADDED_AS[row.item_type]} added: ${row.original_name}`;
      return { result: evidenceId, message, meta: { evidenceId, storedName: row.stored_name } };
    });
  }

  function addPhysicalEvidence(caseId: number, item: NewPhysicalEvidence): number {
    const { originalName, storedName, eventAt, category, actor, notes, condition } = item;
    // The item, its note and the custody row share one transaction, so that no physical item is
    // stored without the row its condition is read from.
    return runImmediateTransaction(() => {
      const evidenceId = addEvidence(caseId, {
        originalName,
        storedName,
        eventAt,
        docType: category,
        importedBy: actor,
        itemType: 'physical',
      });
      if (notes) statements.stmtUpsertEvidenceNote.run(evidenceId, notes, isoNow());
      // The condition has no column: the evidence list reads it back from this row, found by its message.
      addLog({
        level: 'Audit',
        category: 'Custody',
        caseId,
        actor: actor || 'User',
        message: `Physical evidence item added: ${readText(originalName)}`,
        meta: { evidenceId, category: category || null, condition: condition || null },
      });
      return evidenceId;
    });
  }

  // One event is enough, whatever its state, so looking up the latest suffices.
  function assertNoCustodyHistory(evidenceId: number): void {
    if (statements.stmtLatestCustodyEvent.get(evidenceId)) {
      throw new QelError(
        'QEL_CUSTODY_EVIDENCE_APPEND_ONLY',
        'Evidence with Chain of Custody history cannot be removed. Retain the record and use its custody status instead.',
      );
    }
  }

  return {
    addEvidence,
    addPhysicalEvidence,
    assertNoCustodyHistory,

    updateEvidence(caseId, evidenceId, columns) {
      assertInTransaction();
      assertCaseMutable(caseId);
      // The ids and the time come after the given columns, so that nothing in `columns` can
      // redirect the update to another row. For `{ path: '/a' }` the other eleven columns are
      // passed as null and stay as they are.
      const row = { ...NOTHING_CHANGED, ...columns, id: evidenceId, case_id: caseId, updated_at: isoNow() };
      return statements.stmtUpdateEvidence.run(row).changes;
    },

    lockEvidence(caseId, evidenceId) {
      assertInTransaction();
      assertCaseMutable(caseId);
      // The clock is read once, so that the lock and the row's update carry the same time.
      const now = isoNow();
      statements.stmtLockEvidence.run(now, now, evidenceId, caseId);
    },

    unlockEvidence(caseId, evidenceId) {
      assertInTransaction();
      assertCaseMutable(caseId);
      const now = isoNow();
      statements.stmtUnlockEvidence.run(now, now, evidenceId, caseId);
    },

    setEvidenceHash(evidenceId, hash) {
      assertInTransaction();
      // A missing item must fail here: otherwise the caller could commit an audit row for a
      // baseline that was never stored.
      const { changes } = statements.stmtSetEvidenceHash.run(hash, isoNow(), evidenceId);
      if (changes !== 1) throw new Error('Evidence not found while creating its integrity baseline.');
    },

    setEvidenceVerification(evidenceId, { verifiedAt, lastVerifiedHash, lastVerifyResult }) {
      assertInTransaction();
      const now = isoNow();
      const { changes } = statements.stmtSetEvidenceVerification.run({
        id: evidenceId,
        verified_at: verifiedAt || now,
        last_verified_hash: lastVerifiedHash ?? null,
        last_verify_result: lastVerifyResult ?? null,
        updated_at: now,
      });
      if (changes !== 1) throw new Error('Evidence not found while recording its integrity verification.');
    },

    setEvidenceFlags(evidenceId, flags) {
      assertInTransaction();
      assertEvidenceMutable(evidenceId);
      // Replaces the whole list, so the caller must pass the flags to keep as well.
      statements.stmtSetEvidenceFlags.run(JSON.stringify(flags), isoNow(), evidenceId);
    },

    setEvidenceMedia(evidenceId, media) {
      assertInTransaction();
      assertEvidenceMutable(evidenceId);
      statements.stmtSetEvidenceMedia.run({
        id: evidenceId,
        image_path: media.imagePath ?? null,
        attachment_path: media.attachmentPath ?? null,
        attachment_name: media.attachmentName ?? null,
        attachment_hash: media.attachmentHash ?? null,
        updated_at: isoNow(),
      });
    },

    setEvidenceNote(evidenceId, note) {
      assertInTransaction();
      assertEvidenceMutable(evidenceId);
      // An empty note overwrites the text with '' and keeps the row, unlike at intake, where no
      // row is written for it.
      statements.stmtUpsertEvidenceNote.run(evidenceId, note, isoNow());
    },
  };
}

/**
 * Supplies a value for each column that `stmtInsertEvidence` names, so a column added to that
 * statement must be added here too.
 */
function newRow(caseId: number, item: NewEvidence) {
  const now = isoNow();
  // The trimmed path decides the type when none is given: ' /a/b.pdf ' makes a `file`, while '   '
  // becomes '' and, like null, makes a `physical` item.
  const path = item.path == null ? null : item.path.trim();
  return {
    case_id: caseId,
    original_name: readText(item.originalName),
    stored_name: readText(item.storedName || item.originalName),
    path,
    doc_type: readText(item.docType),
    priority_tag: readText(item.priorityTag),
    classification_code: readText(item.classificationCode),
    export_selected: item.exportSelected === 0 || item.exportSelected === false ? 0 : 1,
    size_bytes: item.sizeBytes ?? 0,
    mime_type: readText(item.mimeType),
    imported_by: readText(item.importedBy),
    imported_by_name: readText(item.importedByName),
    event_at: readText(item.eventAt),
    created_at: now,
    updated_at: now,
    source_mac_times_json: item.sourceMacTimesJson || null,
    intake_device: item.intakeDevice || null,
    parent_id: item.parentId || null,
    derived_method: item.derivedMethod || null,
    item_type: item.itemType ?? (path ? 'file' : 'physical'),
  } as const;
}
