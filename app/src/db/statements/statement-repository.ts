/**
 * The one writer of `case_statements`. A revision begins as a draft and ends finalized or voided; after that only a
 * wet-signed copy may be added. Every change holds the write lock from its first read, so no number is given twice.
 */
import { QelError } from '../../shared/errors.ts';
import {
  DRAFT_CONTENT_FIELDS,
  type DraftContent,
  type StatementRecord,
} from '../../shared/statements/statement-record.ts';
import { readId, readText, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { createLastGivenNumber } from '../given-numbers.ts';
import type { CaseChange, CaseUnit } from '../unit-of-work.ts';
import {
  columnOf,
  mapStatement,
  NEW_DRAFT_FIELDS,
  type StatementField,
  type StatementRow,
  type StatementValues,
  storedValues,
} from './statement-rows.ts';
import {
  assertAwaitsWetSignature,
  assertReadyToFinalize,
  deriveFinalSignatureState,
  mergeDraftContent,
  normalizeOffsetTimestamp,
  requireSha256,
} from './statement-rules.ts';

/** Without an actor, the change is the System's. */
type Acted<Fields = unknown> = Fields & { readonly actor?: string };
/**
 * Values arrive unchecked. `mergeDraftContent` takes only texts from them, so a missing field or a
 * number keeps the stored value in a save and becomes '' in a new draft.
 */
type DraftInput = { readonly [Field in keyof DraftContent]?: unknown };
/**
 * The edit version that the caller last saw. `assertDraftAtVersion` compares it with the stored
 * one, so a draft that has moved on since is refused instead of overwritten.
 */
type Versioned = { readonly expectedEditVersion?: unknown };

/**
 * A closing window can't wait for the edit version that its running save returns, so its last save names that save
 * instead. It is accepted only if nobody has written to the draft since.
 */
type Chained = { readonly saveId?: unknown; readonly followsSaveId?: unknown };

interface AttachedOriginal {
  readonly originalRelativePath: string;
  readonly originalName: string;
  readonly originalMime: string;
  readonly originalSizeBytes: number;
  readonly originalSha256: string;
}

interface FinalPdf {
  readonly pdfRelativePath: string;
  readonly pdfSizeBytes: number;
  readonly pdfSha256: string;
  /** The instant that the PDF prints. Defaults to now. */
  readonly finalizedAt?: string;
}

interface WetSignedCopy {
  readonly relativePath: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  readonly signedAt: unknown;
}

/** What a statement's PDF prints of its case. */
export interface StatementCase {
  readonly id: number;
  readonly caseNo: string;
  readonly title: string;
  readonly classificationCode: string;
}

/** Every change returns the revision as it is stored afterwards. */
export interface StatementRepository {
  /** Every revision of the case, highest statement number and revision first. */
  listStatements(caseId: number): StatementRecord[];
  getStatement(id: number): StatementRecord | null;
  /** As `getStatement`, but throws for an unknown id. */
  requireStatement(id: number): StatementRecord;
  /**
   * Null for an unknown case. In a known one, NULL texts read as ''.
   */
  getStatementCase(caseId: number): StatementCase | null;
  countDraftStatements(caseId: number): number;
  createStatementDraft(caseId: number, payload: Acted<DraftInput>): StatementRecord;
  createAttachedStatementDraft(
    caseId: number,
    payload: Acted<DraftInput & AttachedOriginal>,
  ): StatementRecord;
  /** Fields that the patch lacks stay as they are. A save writes no audit row. */
  updateStatementDraft(id: number, patch: Acted<DraftInput & Versioned & Chained>): StatementRecord;
  voidStatementDraft(id: number, payload: Acted<Versioned & { readonly reason?: unknown }>): StatementRecord;
  finalizeStatementRevision(id: number, payload: Acted<Versioned & FinalPdf>): StatementRecord;
  appendStatementWetSignedCopy(id: number, payload: Acted<WetSignedCopy>): StatementRecord;
  /** Opens the next revision as a draft with the finalized content. It has to be taken and signed anew. */
  createStatementAmendment(id: number, payload?: Acted): StatementRecord;
}

const SYSTEM = 'System';

export function createStatementRepository(unit: CaseUnit): StatementRepository {
  const { db, changeCase, runImmediateTransaction, unaudited } = unit;
  const selectOne = db.prepare<[id: number], StatementRow>('SELECT * FROM case_statements WHERE id = ?');
  const selectOfCase = db.prepare<[caseId: number], StatementRow>(
    'SELECT * FROM case_statements WHERE case_id = ? ORDER BY statement_number DESC, revision_number DESC',
  );
  const selectCase = db.prepare<[id: number], StatementCase>(`
    SELECT id, coalesce(case_no, '') AS caseNo, coalesce(title, '') AS title,
      coalesce(classification_code, '') AS classificationCode
    FROM cases WHERE id = ?`);
  // Compiles a query for a single number. `max` over no rows yields NULL and a lookup without a
  // match yields no row at all; both become 0, so callers can add 1 to the result or test it for
  // truth.
  const numberOf = (sql: string) => {
    const query = db.prepare<number[], number | null>(sql).pluck();
    return (...values: number[]) => query.get(...values) ?? 0;
  };
  const ofCase = 'FROM case_statements WHERE case_id = ?';
  const ofStatement = `${ofCase} AND statement_number = ?`;
  const countDrafts = numberOf(`SELECT count(*) ${ofCase} AND status = 'draft'`);
  // Voided statements count as well, so their numbers aren't given to another statement.
  const highestNumber = numberOf(`SELECT max(statement_number) ${ofCase}`);
  const highestRevision = numberOf(`SELECT max(revision_number) ${ofStatement}`);
  const lastGiven = createLastGivenNumber(db);
  // Unlike `highestRevision`, this passes over voided revisions. With revision 1 finalized and 2
  // voided it yields 1, while `highestRevision` yields 2.
  const activeRevision = numberOf(`SELECT max(revision_number) ${ofStatement} AND status <> 'voided'`);
  const personOfCase = numberOf('SELECT id FROM case_people WHERE case_id = ? AND id = ?');
  // Both lists are arrays inside a template string, which joins them with commas. Columns and
  // placeholders come from the same field list, so they can't get out of step.
  const insert = db.prepare(`
    INSERT INTO case_statements (${NEW_DRAFT_FIELDS.map(columnOf)}) VALUES (${NEW_DRAFT_FIELDS.map(() => '?')})`);

  /** The last save of each draft that this process has stored. */
  const lastSaves = new Map<number, { readonly saveId: string; readonly editVersion: number }>();

  function getStatement(id: number): StatementRecord | null {
    const row = selectOne.get(id);
    return row ? mapStatement(row) : null;
  }

  function requireStatement(id: number): StatementRecord {
    const statement = getStatement(id);
    // Only a purge removes a statement, so its case is gone, too.
    if (!statement) throw new QelError('QEL_CASE_NOT_FOUND', 'Statement not found.');
    return statement;
  }

  /** Compiles an update of these fields, and of who changed the revision when. */
  function writerOf<Field extends StatementField>(own: readonly Field[]) {
    const fields = [...own, 'updatedBy', 'updatedAt'] as const;
    const assignments = fields.map((field) => `${columnOf(field)} = ?`);
    const update = db.prepare(`UPDATE case_statements SET ${assignments} WHERE id = ?`);
    return (id: number, values: Pick<StatementRecord, (typeof fields)[number]>) => {
      update.run(...storedValues(fields, values), id);
      return requireStatement(id);
    };
  }
  // Of the four writers only this one moves the edit version. The others need no new version to
  // stop a late save: the revision is then no longer a draft, and `assertDraftAtVersion` refuses
  // it for that alone.
  const writeContent = writerOf([...DRAFT_CONTENT_FIELDS, 'editVersion']);
  const writeVoided = writerOf(['status', 'voidedAt', 'voidReason']);
  const writeFinalized = writerOf([
    'status',
    'pdfRelativePath',
    'pdfSizeBytes',
    'pdfSha256',
    'signatureStatus',
    'signedAt',
    'finalizedBy',
    'finalizedAt',
  ]);
  const writeSignedCopy = writerOf([
    'signatureStatus',
    'signedAt',
    'signedCopyRelativePath',
    'signedCopyMime',
    'signedCopySizeBytes',
    'signedCopySha256',
  ]);

  // Stores only NEW_DRAFT_FIELDS, whatever else `values` holds, and NULL for those it lacks.
  // Status and edit version aren't among them, so they come from the table's defaults. The times
  // and actors in `made` are spread last, because an amendment passes in a whole older record
  // whose own would otherwise be kept.
  function insertDraft(values: StatementValues, actor: string, now: string): StatementRecord {
    const made = { recordedAt: now, createdAt: now, updatedAt: now, createdBy: actor, updatedBy: actor };
    const { lastInsertRowid } = insert.run(...storedValues(NEW_DRAFT_FIELDS, { ...values, ...made }));
    return requireStatement(Number(lastInsertRowid));
  }

  // Runs a change of one existing revision. The statement is read inside the immediate
  // transaction, so what `work` checks can't be altered by another connection before it writes.
  // The case comes from the stored row, not from the caller. An error thrown by `work` undoes the
  // whole change.
  const changeStatement = (
    id: number,
    actor: string,
    work: (statement: StatementRecord, now: string) => CaseChange<StatementRecord>,
  ) =>
    runImmediateTransaction(() => {
      const statement = requireStatement(id);
      return changeCase(statement.caseId, actor, { category: 'Statement' }, (now) => work(statement, now));
    });

  /** Returns the content with a link that names a person of this case, or with none. */
  function resolveProviderLink(caseId: number, content: DraftContent): DraftContent {
    const { providerEntityType: type, providerEntityId: id } = content;
    if (!type && !id) return content;
    const refusal = (message: string) => new QelError('QEL_STATEMENT_PROVIDER_LINK_INVALID', message);
    if (type !== 'person') throw refusal('A Statement can only be linked to a person in this case.');
    if (!id) throw refusal('Choose a person from this case, or choose Not linked.');
    // The pattern keeps anything but digits away from `readId`. The query needs both case and
    // person to match, so a person of another case yields 0 and ends in the refusal below.
    const personId = /^\d+$/.test(id) && personOfCase(caseId, readId(id));
    if (personId) return { ...content, providerEntityId: String(personId) };
    throw refusal('The selected person is not in this case. Reload the Statement and choose again.');
  }

  // Starts a new statement at revision 1, shared by authored and attached drafts. `source` is
  // spread after the content and tells the two kinds apart.
  function createDraft(caseId: number, payload: Acted<DraftInput>, source: StatementValues): StatementRecord {
    // An empty actor also counts as the System, which `??` would let through.
    const actor = payload.actor || SYSTEM;
    return changeCase(caseId, actor, { category: 'Statement' }, (now) => {
      // The higher of the stored and the last given number counts. If the highest stored statement
      // is 3 but 5 was the last given, the new one is 6. Reading both inside the change keeps two
      // drafts from getting the same number.
      const numbers = {
        statementNumber: Math.max(highestNumber(caseId), lastGiven(caseId, 'statement')) + 1,
        revisionNumber: 1,
      };
      const content = resolveProviderLink(caseId, mergeDraftContent(payload));
      const result = insertDraft({ caseId, ...numbers, ...content, ...source }, actor, now);
      const meta = { statementId: result.id, ...numbers };
      return { result, message: `Statement ${result.statementLabel} created`, meta };
    });
  }

  return Object.freeze({
    listStatements: (caseId) => selectOfCase.all(caseId).map(mapStatement),
    getStatement,
    requireStatement,
    getStatementCase: (caseId) => selectCase.get(caseId) ?? null,
    countDraftStatements: (caseId) => countDrafts(caseId),

    createStatementDraft: (caseId, payload) => createDraft(caseId, payload, { sourceKind: 'authored' }),

    createAttachedStatementDraft(caseId, payload) {
      // Checked before any transaction opens, so a bad hash or an empty path uses up no statement
      // number.
      const original = {
        originalSha256: requireSha256(payload.originalSha256, 'Original statement hash'),
        originalRelativePath: payload.originalRelativePath.trim(),
        originalName: payload.originalName.trim(),
        originalMime: payload.originalMime.trim(),
        originalSizeBytes: payload.originalSizeBytes,
      };
      // An original of 0 bytes is accepted here, while the PDF and the signed copy need at least
      // 1. Paths and names were trimmed above, so blanks alone count as missing.
      if (
        !original.originalRelativePath ||
        !original.originalName ||
        !isSize(original.originalSizeBytes, 0)
      ) {
        throw new Error('Attached Statement original identity is incomplete.');
      }
      return createDraft(caseId, payload, { sourceKind: 'attached', ...original });
    },

    updateStatementDraft(id, patch) {
      const last = lastSaves.get(id);
      // Say save 'a' was sent at version 4 and stored as version 5. A last save that follows 'a'
      // is then checked against 5, though its window only knows 4. If another save came between,
      // the ids differ, and the patch's own version decides. An empty save id never matches, so a
      // save sent without one can't be followed.
      const expected =
        last?.saveId && last.saveId === patch.followsSaveId
          ? { expectedEditVersion: last.editVersion }
          : patch;
      // A transaction that writes without an audit row is undone; `unaudited` exempts this one. It
      // also goes past `changeCase`, so the case has to be checked for being mutable by hand.
      const saved = unaudited('A draft saves itself at each pause in the typing.', () => {
        const draft = requireStatement(id);
        unit.assertCaseMutable(draft.caseId);
        const merged = mergeDraftContent(patch, draft);
        // An unchanged link isn't checked again: its person may have been removed, which must not block a save.
        const isLinkKept =
          merged.providerEntityType === draft.providerEntityType &&
          merged.providerEntityId === draft.providerEntityId;
        const content = isLinkKept ? merged : resolveProviderLink(draft.caseId, merged);
        assertDraftAtVersion(draft, expected, 'saving again');
        const updated = { updatedBy: patch.actor || SYSTEM, updatedAt: isoNow() };
        // The version goes up even if the content is the same, so a second window holding the old
        // version is refused either way.
        return writeContent(id, { ...content, editVersion: draft.editVersion + 1, ...updated });
      });
      // Noted only once the save has succeeded; a refused save leaves the earlier entry. A save
      // without an id replaces the entry too, so nothing can follow the one before it.
      lastSaves.set(id, { saveId: readText(patch.saveId), editVersion: saved.editVersion });
      return saved;
    },

    voidStatementDraft(id, payload) {
      const actor = payload.actor || SYSTEM;
      const reason = sentText(payload.reason) ?? '';
      return changeStatement(id, actor, (draft, now) => {
        // Refuses a finalized or already voided revision as well as an outdated draft, so a
        // revision is voided at most once.
        assertDraftAtVersion(draft, payload, 'voiding');
        const voided = { status: 'voided', voidedAt: now, voidReason: reason.trim() } as const;
        return {
          result: writeVoided(id, { ...voided, updatedBy: actor, updatedAt: now }),
          message: `Statement draft ${nameOf(draft)} voided`,
          meta: { statementId: id, reason },
        };
      });
    },

    finalizeStatementRevision(id, payload) {
      const actor = payload.actor || SYSTEM;
      return changeStatement(id, actor, (draft, now) => {
        const finalizedAt = normalizeOffsetTimestamp(payload.finalizedAt, 'Statement finalized_at') ?? now;
        // Judges the stored draft, since the payload carries no content. Text still unsaved in a
        // window has to be saved before this call.
        assertReadyToFinalize(draft);
        const pdfSha256 = requireSha256(payload.pdfSha256, 'Statement PDF hash');
        const pdfRelativePath = payload.pdfRelativePath.trim();
        if (!pdfRelativePath) throw new Error('Statement PDF path is required.');
        if (!isSize(payload.pdfSizeBytes, 1)) throw new Error('Statement PDF size is invalid.');
        // The PDF was made before this call. Only if the draft is still at the version that the
        // caller names does the stored content match what the caller knew.
        assertDraftAtVersion(draft, payload, 'finalizing');
        const { signatureStatus, signedAt } = deriveFinalSignatureState(draft.signatureMethod, finalizedAt);
        // `signedAt` stays empty, and so NULL, for a method that isn't signed at finalization.
        // `updatedAt` takes the finalization time and not `now`, so the two agree even when the
        // caller gives the instant.
        const result = writeFinalized(id, {
          status: 'finalized',
          pdfRelativePath,
          pdfSizeBytes: payload.pdfSizeBytes,
          pdfSha256,
          signatureStatus,
          signedAt: signedAt ?? '',
          finalizedBy: actor,
          finalizedAt,
          updatedBy: actor,
          updatedAt: finalizedAt,
        });
        const message = `Statement ${nameOf(draft)} finalized`;
        return { result, message, meta: { statementId: id, pdfSha256 } };
      });
    },

    appendStatementWetSignedCopy(id, copy) {
      const actor = copy.actor || SYSTEM;
      return changeStatement(id, actor, (statement, now) => {
        // This takes the place of a version check: a finalized revision has no more edits to
        // conflict with, and a second copy is refused because the first one is already stored.
        assertAwaitsWetSignature(statement);
        const signedCopyRelativePath = copy.relativePath.trim();
        const signedCopyMime = copy.mimeType.trim().toLowerCase();
        if (!signedCopyRelativePath) throw new Error('Signed statement path is required.');
        if (signedCopyMime !== 'application/pdf')
          throw new Error('The wet-signed statement copy must be a PDF.');
        if (!isSize(copy.sizeBytes, 1)) throw new Error('Signed statement size is invalid.');
        const signedCopySha256 = requireSha256(copy.sha256, 'Signed statement hash');
        // Called only for its refusal of an empty or malformed time. The text itself is stored
        // below with the offset it was entered with.
        normalizeOffsetTimestamp(copy.signedAt, 'Statement signed_at', { required: true });
        // Status and PDF fields aren't written, so the finalized PDF stays on record beside the
        // signed copy.
        const result = writeSignedCopy(id, {
          signatureStatus: 'signed_wet',
          signedAt: readText(copy.signedAt),
          signedCopyRelativePath,
          signedCopyMime,
          signedCopySizeBytes: copy.sizeBytes,
          signedCopySha256,
          updatedBy: actor,
          updatedAt: now,
        });
        const message = `Wet-signed copy attached to ${nameOf(statement)}`;
        return { result, message, meta: { statementId: id, signedCopySha256 } };
      });
    },

    createStatementAmendment(id, payload) {
      const actor = payload?.actor || SYSTEM;
      return changeStatement(id, actor, (amended, now) => {
        const { caseId, statementNumber } = amended;
        if (amended.status !== 'finalized' || !amended.pdfSha256) {
          throw new Error('Only a finalized statement can be amended.');
        }
        // An open amendment is the active revision itself, so revision 1 can't be amended again
        // while draft 2 exists. Once 2 is voided, 1 is the latest again and may be amended, as
        // revision 3.
        if (activeRevision(caseId, statementNumber) !== amended.revisionNumber) {
          throw new Error('Only the latest finalized Statement revision can be amended.');
        }
        const previousPdfSha256 = requireSha256(amended.pdfSha256, 'Previous statement PDF hash');
        // Ties the new revision to the one it replaces, by id and by the hash of its PDF. Both
        // also go into the audit row.
        const chain = { supersedesId: id, previousPdfSha256 };
        const lost = lastGiven(caseId, `revision of statement ${statementNumber}`);
        const revisionNumber = Math.max(highestRevision(caseId, statementNumber), lost) + 1;
        const unsigned = { takenAt: '', signatureMethod: '', signerName: '' };
        // The order of the spreads matters: the chain, the blanked signing fields and the new
        // number must override those of the amended revision. Body, provider and original file
        // carry over.
        const result = insertDraft({ ...amended, ...chain, ...unsigned, revisionNumber }, actor, now);
        return {
          result,
          message: `Amendment ${nameOf(result)} created`,
          meta: { statementId: result.id, ...chain },
        };
      });
    },
  } satisfies StatementRepository);
}

const nameOf = ({ statementLabel, revisionNumber }: StatementRecord): string =>
  `${statementLabel} revision ${revisionNumber}`;

/**
 * Also refuses NaN, fractions and numbers too large to be exact.
 */
const isSize = (bytes: number, least: number): boolean => Number.isSafeInteger(bytes) && bytes >= least;

/**
 * One error covers both cases, a revision that is no longer a draft and a draft saved since,
 * because the remedy is the same: reload.
 */
function assertDraftAtVersion(
  statement: StatementRecord,
  { expectedEditVersion }: Versioned,
  action: string,
): void {
  if (statement.status === 'draft' && statement.editVersion === readId(expectedEditVersion)) return;
  const message = `Statement changed in another window. Reload it before ${action}.`;
  throw new QelError('QEL_STATEMENT_EDIT_CONFLICT', message);
}
