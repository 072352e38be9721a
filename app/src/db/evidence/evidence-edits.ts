import { applyListChange, readListChange } from '../../shared/cases/list-change.ts';
import { type MergedText, reconcileTexts } from '../../shared/cases/note-merge.ts';
import type { CheckResult, EvidenceVerification } from '../../shared/evidence/evidence-results.ts';
import { HELD, inFlagOrder, LEGAL_HOLD } from '../../shared/evidence/flags.ts';
import { assertListMayGrow } from '../../shared/values/payload-limits.ts';
import { readList, readRecord, readText, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { prepareLinkRemoval } from '../cases/link-removal.ts';
import { readJsonList } from '../json-columns.ts';
import { createMapLinks } from '../maps/map-links.ts';
import { createCodeNames } from '../settings/code-names.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import {
  type EvidenceAccessRow,
  type EvidenceKey,
  type EvidenceLookups,
  evidenceLabel,
} from './evidence-lookups.ts';
import type { EvidenceColumns, EvidenceRecords } from './evidence-records.ts';

export interface EvidenceRename {
  readonly storedName: string;
  readonly path: string;
  readonly previousName: string;
  /** Left out, the stored code stays; '' clears it. */
  readonly namingLocationCode?: string | undefined;
}

/** What a user does to one item. Each operation writes its change and its audit row in one transaction. */
export interface EvidenceEdits {
  editEvidenceMetadata(key: EvidenceKey, patch: EvidenceColumns, actor: string): void;
  /**
   * Stores the note; '' clears it. `expected` is the text being replaced, so that another user's changes are merged
   * in. Returns the stored text, and whether a line that both have changed now stands in it twice.
   */
  editEvidenceNote(key: EvidenceKey, note: unknown, actor: string, expected?: unknown): MergedText;
  /** Takes a whole list, or a `ListChange`, which keeps what others have changed. Returns the stored flags. */
  editEvidenceFlags(key: EvidenceKey, given: unknown, actor: string): string[];
  /** A locked item can be neither renamed nor removed. */
  editEvidenceLock(key: EvidenceKey, isLocked: boolean, actor: string): void;
  /** Points the row at the file's new name. The file itself is the caller's to rename. */
  recordEvidenceRename(key: EvidenceKey, rename: EvidenceRename, actor: string): void;
  /**
   * Deletes the row, its note and its manual links; the files are the caller's to delete. Refused while the case or the item is on hold,
   * for an item with custody events, and for one that isn't as `expected` any more.
   */
  removeEvidenceWithAudit(key: EvidenceKey, actor: string, expected?: unknown): void;
  /** Compares a file's hash with the baseline, or makes it the baseline. Also works in an archived case. */
  recordEvidenceHash(
    key: EvidenceKey,
    file: { readonly path: string; readonly hash: string },
    actor: string,
  ): EvidenceVerification;
  /** Records that a check didn't find the item's file. Also works in an archived case. */
  recordMissingOriginal(key: EvidenceKey, path: string, actor: string): EvidenceVerification;
  /** Records that a user opened the item, and returns the item's case id. */
  recordEvidenceAccess(key: EvidenceKey, action: string, actor: string): number;
}

const FINDINGS: Readonly<Record<CheckResult, string>> = {
  match: 'Integrity verified',
  mismatch: 'Hash mismatch detected',
  missing: 'Original not found',
};
const COLUMN_LABELS: Partial<Record<keyof EvidenceColumns, string>> = {
  doc_type: 'Document type',
  priority_tag: 'Priority',
  classification_code: 'Classification',
  naming_location_code: 'Location',
  export_selected: 'Selected for export',
  event_at: 'Date',
};

const ACCESS_ACTIONS = ['view', 'preview', 'open'];

export function createEvidenceEdits(unit: CaseUnit, rows: EvidenceRecords & EvidenceLookups): EvidenceEdits {
  const { db, addLog, changeCase, changedMeanwhile, runImmediateTransaction } = unit;
  const { keepRecordNames } = createMapLinks(unit);
  const { withCodeNames } = createCodeNames(unit);
  const removeLinks = prepareLinkRemoval(db, ['file', 'evidence']);
  const storedNote = db
    .prepare<[evidenceId: number], string | null>('SELECT note FROM evidence_notes WHERE evidence_id = ?')
    .pluck();

  /** What a patch changes, in the form in which the audit timeline tells it. */
  function changesBy(row: EvidenceAccessRow, patch: EvidenceColumns) {
    const textOf = (value: unknown) => (value === 1 ? 'Yes' : value === 0 ? 'No' : String(value ?? ''));
    return (Object.keys(COLUMN_LABELS) as (keyof EvidenceColumns)[]).flatMap((column) => {
      const [before, after] = [textOf(row[column]), textOf(patch[column])];
      if (patch[column] == null || before === after) return [];
      return [withCodeNames(column, { label: COLUMN_LABELS[column], before, after })];
    });
  }

  function logIntegrity(
    row: EvidenceAccessRow,
    actor: string,
    finding: string,
    meta: object,
    isWarning = false,
  ): void {
    addLog({
      level: isWarning ? 'Warning' : 'Audit',
      category: 'Integrity',
      caseId: row.case_id,
      actor,
      message: `${finding}: ${evidenceLabel(row)}`,
      meta: { evidenceId: row.id, caseNo: row.case_no, ...meta, filePath: row.path },
    });
  }

  function createBaseline(row: EvidenceAccessRow, hash: string, actor: string): EvidenceVerification {
    rows.setEvidenceHash(row.id, hash);
    logIntegrity(row, actor, 'Integrity baseline created', { storedHash: hash });
    return {
      hash,
      storedHash: hash,
      matched: null,
      baselineCreated: true,
      verifyStatus: 'baseline_created',
      verifiedAt: row.verified_at,
    };
  }

  function recordCheck(
    row: EvidenceAccessRow,
    verifyStatus: CheckResult,
    hash: string | null,
    actor: string,
  ): EvidenceVerification {
    const { sha256_hash: storedHash } = row;
    const verifiedAt = isoNow();
    rows.setEvidenceVerification(row.id, {
      verifiedAt,
      lastVerifiedHash: hash,
      lastVerifyResult: verifyStatus,
    });
    const meta = { verifyStatus, verifiedAt, storedHash, currentHash: hash };
    logIntegrity(row, actor, FINDINGS[verifyStatus], meta, verifyStatus !== 'match');
    const matched = hash === null ? null : verifyStatus === 'match';
    return { hash, storedHash, matched, baselineCreated: false, verifyStatus, verifiedAt };
  }

  function requireCheckedItem(key: EvidenceKey, checkedPath: string): EvidenceAccessRow {
    const row = rows.requireEvidence(key);
    if (row.path?.trim() !== checkedPath) {
      throw new Error('Evidence file changed during verification. Retry the integrity check.');
    }
    return row;
  }

  /** The user agreed to the removal of what the page had shown, not of what a colleague has added since. */
  function assertAsShown(
    row: EvidenceAccessRow,
    { updatedAt, note }: Readonly<Record<string, unknown>>,
  ): void {
    if (updatedAt === row.updated_at && note === (storedNote.get(row.id) ?? '')) return;
    throw changedMeanwhile(
      row.case_id,
      `The file “${evidenceLabel(row)}” has changed`,
      ({ category, meta }) => category !== 'Access' && meta.evidenceId === row.id,
    );
  }

  return {
    editEvidenceMetadata(key, patch, actor) {
      changeCase(key.caseId, actor, { category: 'Evidence' }, () => {
        const row = rows.requireEvidence(key);
        rows.updateEvidence(key.caseId, row.id, patch);
        const message = `Evidence metadata updated: ${evidenceLabel(row)}`;
        const changes = changesBy(row, patch);
        const meta = { evidenceId: row.id, fields: Object.keys(patch), values: patch, changes };
        return { result: undefined, message, meta };
      });
    },

    editEvidenceNote(key, given, actor, expected) {
      const row = rows.requireEvidenceInCase(key);
      if (typeof given !== 'string') throw new Error('Evidence note must be text.');
      const before = sentText(expected);
      return changeCase(row.case_id, actor, { category: 'Evidence' }, () => {
        const stored = storedNote.get(row.id) ?? '';
        const merged = reconcileTexts(before ?? stored, stored, given);
        const { text: note } = merged;
        if (note === stored) return { result: merged }; // What was typed has been taken back.
        rows.setEvidenceNote(row.id, note);
        const what = note.trim() ? 'updated' : 'cleared';
        const meta = { evidenceId: row.id, noteLength: note.length };
        return { result: merged, message: `Evidence note ${what}: ${evidenceLabel(row)}`, meta };
      });
    },

    editEvidenceFlags(key, given, actor) {
      const change = readListChange(given);
      if (!change && !Array.isArray(given)) throw new Error('Evidence flags must be a list.');
      return changeCase(key.caseId, actor, { category: 'Evidence' }, () => {
        const row = rows.requireEvidenceInCase(key);
        const before = readJsonList(row.flags_json).map(readText);
        const flags = inFlagOrder(change ? applyListChange(before, change) : readList(given).map(readText));
        assertListMayGrow('flags', before, flags);
        if (flags.join() === before.join()) return { result: flags };
        rows.setEvidenceFlags(row.id, flags);
        const changes = [{ label: 'Flags', before: before.join(', '), after: flags.join(', ') }];
        const message = `Evidence flags updated: ${evidenceLabel(row)}`;
        return { result: flags, message, meta: { evidenceId: row.id, flags, changes } };
      });
    },

    editEvidenceLock(key, isLocked, actor) {
      changeCase(key.caseId, actor, { category: 'Evidence' }, () => {
        const row = rows.requireEvidence(key);
        if (Boolean(row.locked_at) === isLocked) return { result: undefined }; // A colleague was first.
        (isLocked ? rows.lockEvidence : rows.unlockEvidence)(key.caseId, row.id);
        const message = `Evidence ${isLocked ? 'locked' : 'unlocked'}: ${evidenceLabel(row)}`;
        return { result: undefined, message, meta: { evidenceId: row.id } };
      });
    },

    recordEvidenceRename(
      { caseId, evidenceId },
      { storedName, path, previousName, namingLocationCode },
      actor,
    ) {
      changeCase(caseId, actor, { category: 'File' }, () => {
        const columns = { stored_name: storedName, path, naming_location_code: namingLocationCode ?? null };
        if (rows.updateEvidence(caseId, evidenceId, columns) !== 1) {
          throw new Error('Evidence rename did not update exactly one evidence record.');
        }
        const message = `Evidence renamed from ${previousName} to ${storedName}`;
        return { result: undefined, message, meta: { evidenceId } };
      });
    },

    removeEvidenceWithAudit(key, actor, expected) {
      const options = { category: 'File', requireEditable: 'removing files' } as const;
      changeCase(key.caseId, actor, options, () => {
        const row = rows.requireEvidenceInCase(key);
        if (readJsonList(row.flags_json).includes(LEGAL_HOLD)) {
          throw new Error(HELD);
        }
        rows.assertNoCustodyHistory(row.id);
        if (expected) assertAsShown(row, readRecord(expected));
        keepRecordNames(key.caseId);
        unit.statements.stmtDeleteEvidence.run(row.id, key.caseId);
        const removedLinkCount = removeLinks(row.id);
        const meta = {
          evidenceId: row.id,
          originalName: row.original_name,
          storedName: row.stored_name,
          sizeBytes: row.size_bytes,
          sha256: row.sha256_hash,
          ...(removedLinkCount > 0 && { removedLinkCount }),
        };
        return { result: undefined, message: `Evidence removed: ${evidenceLabel(row)}`, meta };
      });
    },

    recordEvidenceHash: (key, { path, hash }, actor) =>
      runImmediateTransaction(() => {
        const row = requireCheckedItem(key, path);
        if (!row.sha256_hash) return createBaseline(row, hash, actor);
        return recordCheck(row, hash === row.sha256_hash ? 'match' : 'mismatch', hash, actor);
      }),

    recordMissingOriginal: (key, path, actor) =>
      runImmediateTransaction(() => recordCheck(requireCheckedItem(key, path), 'missing', null, actor)),

    recordEvidenceAccess(key, action, actor) {
      if (!key.evidenceId) throw new Error('Evidence not found');
      const row = rows.getEvidenceAccessRow(key);
      if (!row) throw new Error('Evidence not found in the requested case');
      const filename = row.original_name || `Evidence #${row.id}`;
      addLog({
        level: 'Audit',
        category: 'Access',
        caseId: row.case_id,
        actor,
        message: `Evidence viewed: ${filename}`,
        meta: { evidenceId: row.id, action: ACCESS_ACTIONS.includes(action) ? action : 'view', filename },
      });
      return row.case_id;
    },
  };
}
