import { mergeTexts } from '../../shared/cases/note-merge.ts';
import type { EvidenceVerification } from '../../shared/evidence/evidence-results.ts';
import { sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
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
   * in. Returns the stored note.
   */
  editEvidenceNote(key: EvidenceKey, note: unknown, actor: string, expected?: unknown): string;
  editEvidenceFlags(key: EvidenceKey, flags: unknown, actor: string): void;
  /** A locked item can be neither renamed nor removed. */
  editEvidenceLock(key: EvidenceKey, isLocked: boolean, actor: string): void;
  /** Points the row at the file's new name. The file itself is the caller's to rename. */
  recordEvidenceRename(key: EvidenceKey, rename: EvidenceRename, actor: string): void;
  /** Compares a file's hash with the baseline, or makes it the baseline. Also works in an archived case. */
  recordEvidenceHash(
    key: EvidenceKey,
    file: { readonly path: string; readonly hash: string },
    actor: string,
  ): EvidenceVerification;
  /** Records that a user opened the item, and returns the item's case id. */
  recordEvidenceAccess(key: EvidenceKey, action: string, actor: string): number;
}

const ACCESS_ACTIONS = ['view', 'preview', 'open'];

export function createEvidenceEdits(unit: CaseUnit, rows: EvidenceRecords & EvidenceLookups): EvidenceEdits {
  const { db, addLog, changeCase, runImmediateTransaction } = unit;
  const storedNote = db
    .prepare<[evidenceId: number], string | null>('SELECT note FROM evidence_notes WHERE evidence_id = ?')
    .pluck();

  /** Runs `write` with the audit row "Evidence <what>: <label>". */
  function edit(row: EvidenceAccessRow, actor: string, what: string, meta: object, write: () => void): void {
    changeCase(row.case_id, actor, { category: 'Evidence' }, () => {
      write();
      const message = `Evidence ${what}: ${evidenceLabel(row)}`;
      return { result: undefined, message, meta: { evidenceId: row.id, ...meta } };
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

  function verify(
    row: EvidenceAccessRow,
    storedHash: string,
    hash: string,
    actor: string,
  ): EvidenceVerification {
    const matched = hash === storedHash;
    const verifyStatus = matched ? 'match' : 'mismatch';
    const verifiedAt = isoNow();
    rows.setEvidenceVerification(row.id, {
      verifiedAt,
      lastVerifiedHash: hash,
      lastVerifyResult: verifyStatus,
    });
    const finding = matched ? 'Integrity verified' : 'Hash mismatch detected';
    logIntegrity(row, actor, finding, { verifyStatus, verifiedAt, storedHash, currentHash: hash }, !matched);
    return { hash, storedHash, matched, baselineCreated: false, verifyStatus, verifiedAt };
  }

  return {
    editEvidenceMetadata(key, patch, actor) {
      const row = rows.requireEvidence(key);
      edit(row, actor, 'metadata updated', { fields: Object.keys(patch), values: patch }, () => {
        if (rows.updateEvidence(key.caseId, row.id, patch) !== 1) {
          throw new Error('Evidence not found in the requested case.');
        }
      });
    },

    editEvidenceNote(key, given, actor, expected) {
      const row = rows.requireEvidenceInCase(key);
      if (typeof given !== 'string') throw new Error('Evidence note must be text.');
      const before = sentText(expected);
      return changeCase(row.case_id, actor, { category: 'Evidence' }, () => {
        const note = before === null ? given : mergeTexts(before, storedNote.get(row.id) ?? '', given);
        rows.setEvidenceNote(row.id, note);
        const what = note.trim() ? 'updated' : 'cleared';
        const meta = { evidenceId: row.id, noteLength: note.length };
        return { result: note, message: `Evidence note ${what}: ${evidenceLabel(row)}`, meta };
      });
    },

    editEvidenceFlags(key, flags, actor) {
      const row = rows.requireEvidenceInCase(key);
      if (!Array.isArray(flags)) throw new Error('Evidence flags must be a list.');
      edit(row, actor, 'flags updated', { flags }, () => rows.setEvidenceFlags(row.id, flags));
    },

    editEvidenceLock(key, isLocked, actor) {
      const row = rows.requireEvidence(key);
      const write = isLocked ? rows.lockEvidence : rows.unlockEvidence;
      edit(row, actor, isLocked ? 'locked' : 'unlocked', {}, () => write(key.caseId, row.id));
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
        return { result: undefined, message: `Evidence renamed from ${previousName} to ${storedName}` };
      });
    },

    recordEvidenceHash: (key, { path, hash }, actor) =>
      runImmediateTransaction(() => {
        const row = rows.requireEvidence(key);
        if (row.path?.trim() !== path) {
          throw new Error('Evidence file changed during verification. Retry the integrity check.');
        }
        return row.sha256_hash ? verify(row, row.sha256_hash, hash, actor) : createBaseline(row, hash, actor);
      }),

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
