/*
 * Reads, creates, changes and deletes the reconstruction sessions of a case, and writes an audit
 * row for changes of substance. Each write first asserts that the case or session may be changed,
 * then reads the stored row, compares it with what the user was shown, and writes last. Notes
 * edited by two users are merged, whereas a differing name or content refuses the change. A
 * deletion returns the paths of the files that belonged to the session.
 */
import { isDeepStrictEqual } from 'node:util';
import { type MergeOutcome, reconcileTexts } from '../../shared/cases/note-merge.ts';
import { sessionContent } from '../../shared/recon/recon-answers.ts';
import { RECON_CHANGE, type ReconSession } from '../../shared/recon/recon-records.ts';
import { readList, readRecord, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { describeReconPatch, type PatchFields, readReconPatch, reconChanges } from './recon-changes.ts';
import { mapSession } from './recon-rows.ts';
import type { ReconClipRow, ReconSessionRow, ReconSourceRow } from './recon-statements.ts';
import { REMOVES_ORIGINALS, type RemovedOriginals } from './removed-originals.ts';

/** What a report says of the case. */
export interface ReconCase {
  /**
   * The query coalesces these four columns, so a null in the case arrives as an empty string.
   */
  readonly caseNo: string;
  readonly title: string;
  readonly classificationCode: string;
  readonly investigator: string;
}

export interface ReconSessions {
  /**
   * Undefined if there is no case with this id.
   */
  getReconCase(caseId: number): ReconCase | undefined;
  /** The id of the newest audit row about the case's reconstructions; 0 if there is none. */
  getLatestReconChangeId(caseId: number): number;
  /** The one that was changed last comes first. */
  listReconSessions(caseId: number): ReconSession[];
  getReconSession(sessionId: number): ReconSession | null;
  /** Returns the new session's id. */
  createReconSession(caseId: number, payload: unknown, actor: string): number;
  /**
   * Fields that the patch lacks stay as they are. `expected` holds the notes being replaced, so that another user's
   * changes are merged in. Returns the notes, if the patch has any.
   */
  updateReconSession(
    sessionId: number,
    patch: unknown,
    actor: string,
  ): MergeOutcome & { readonly notes?: string };
  /**
   * Its sources, events and clips go with it. Takes long for many events. Refused if it holds other logs or videos than
   * `expected`, a `ReconSessionContent`.
   */
  deleteReconSession(sessionId: number, actor: string, expected?: unknown): RemovedOriginals;
}

/**
 * Pairs the name of a field in the patch with its column and the function that reads the sent
 * value. A patch that has one of these fields can lead to an audit row.
 */
const AUDITED_FIELDS = {
  title: ['title', sentText],
  notes: ['notes', sentText],
  incidentStart: ['incident_start', sentText],
  incidentEnd: ['incident_end', sentText],
} satisfies PatchFields<ReconSessionRow>;

/**
 * Kept apart from the audited fields so that saving the view alone updates the session without an
 * audit row.
 */
const VIEW_FIELD = { viewStateJson: ['view_state_json', sentText] } satisfies PatchFields<ReconSessionRow>;

/** Names the files that a deleted session takes with it, for its audit row. */
function describeOriginals(sources: readonly ReconSourceRow[], clips: readonly ReconClipRow[]): object {
  // A clip without an original name goes by its label, so the summary can still name it.
  const originals = [
    ...sources.map(({ source_name, file_hash }) => ({ name: source_name, fileHash: file_hash })),
    ...clips.map(({ original_name, label, file_hash }) => ({
      name: original_name || label,
      fileHash: file_hash,
    })),
  ];
  // Spread into the audit details, the empty object adds neither a summary nor a list.
  if (!originals.length) return {};
  const names = originals.map(({ name }) => name).join(', ');
  return { summary: `Deleted with its originals: ${names}`, originals };
}

export function createReconSessions(unit: CaseUnit): ReconSessions {
  const { db, statements, assertCaseMutable, assertSessionMutable, runImmediateTransaction } = unit;
  const { change, audit } = reconChanges(unit);
  const getCase = db.prepare<[caseId: number], ReconCase>(`
    SELECT coalesce(case_no, '') AS caseNo, coalesce(title, '') AS title,
      coalesce(classification_code, '') AS classificationCode, coalesce(investigator, '') AS investigator
    FROM cases WHERE id = ?`);
  // `max(id)` over no rows is null, which `coalesce` turns into 0, and `pluck` returns the bare
  // number instead of a row object. `RECON_CHANGE` is put into the SQL text itself, so it must not
  // contain a single quote, and a `%` or `_` in it would act as a wildcard.
  const latestChange = db
    .prepare<[caseId: number], number>(`
      SELECT coalesce(max(id), 0) FROM logs
      WHERE case_id = ? AND category = 'Case' AND message LIKE '${RECON_CHANGE}%'`)
    .pluck();

  return {
    getReconCase: (caseId) => getCase.get(caseId),
    getLatestReconChangeId: (caseId) => latestChange.get(caseId) ?? 0,
    listReconSessions: (caseId) => statements.stmtListReconSessions.all(caseId).map(mapSession),

    getReconSession(sessionId) {
      const row = statements.stmtGetReconSession.get(sessionId);
      return row ? mapSession(row) : null;
    },

    createReconSession: (caseId, payload, actor) =>
      runImmediateTransaction(() => {
        // Comes before the insert, so a refused case gets neither a session nor an audit row.
        assertCaseMutable(caseId);
        const now = isoNow();
        const given = readRecord(payload);
        // `||` gives an empty title the default name too, not just a missing one.
        const title = sentText(given.title) || 'New Reconstruction';
        const { lastInsertRowid } = statements.stmtInsertReconSession.run({
          case_id: caseId,
          title,
          notes: sentText(given.notes) ?? '',
          incident_start: sentText(given.incidentStart) || null,
          incident_end: sentText(given.incidentEnd) || null,
          created_at: now,
          updated_at: now,
        });
        // The driver types the row id as number or bigint; callers and the audit row get a plain
        // number.
        const sessionId = Number(lastInsertRowid);
        audit(caseId, actor, `session created: ${title}`, { sessionId });
        return sessionId;
      }),

    updateReconSession(sessionId, patch, actor) {
      const { changedFields, columns } = readReconPatch<ReconSessionRow>(AUDITED_FIELDS, patch);
      const view = readReconPatch<ReconSessionRow>(VIEW_FIELD, patch).columns;
      // `expected` travels inside the patch and holds the title and notes that the user saw before
      // editing.
      const { notes: shownNotes, title: shownTitle } = readRecord(readRecord(patch).expected);
      const replaced = sentText(shownNotes);
      return change(changedFields.length > 0, () => {
        const { case_id } = assertSessionMutable(sessionId);
        // The cast relies on the assertion above having turned away an unknown id, so the order
        // matters.
        const row = statements.stmtGetReconSession.get(sessionId) as ReconSessionRow;
        // A name isn't merged. If the user saw “Night” and “Harbour” is stored now, the whole
        // patch is refused, even if it only changes the notes.
        if (shownTitle !== undefined && shownTitle !== (row.title ?? '')) {
          throw unit.changedMeanwhile(
            case_id,
            `The reconstruction's name is now “${row.title}”`,
            ({ meta }) => meta.sessionId === sessionId && readList(meta.changedFields).includes('title'),
          );
        }
        // The merge takes three texts: the notes the user started from, those stored now and those
        // sent. Without notes in the patch `notes` stays undefined, and the stored ones are kept.
        const { text: notes, hasConflict } =
          typeof columns.notes === 'string' && replaced !== null
            ? reconcileTexts(replaced, row.notes ?? '', columns.notes)
            : { text: columns.notes, hasConflict: false };
        // The merged notes have to come after `columns`, or the text as sent would overwrite the
        // other user's changes.
        const changed = { ...columns, ...(notes !== undefined && { notes }), ...view };
        const result = { hasConflict, ...(notes !== undefined && { notes: notes ?? '' }) };
        const { changes } = describeReconPatch(`“${row.title ?? ''}”`, AUDITED_FIELDS, row, changed);
        if (!changes.length && !Object.keys(view).length) return result; // What was typed has been taken back.
        // The statement is given the whole row, so columns that the patch lacks are written back
        // with the values read above.
        statements.stmtUpdateReconSession.run({ ...row, ...changed, updated_at: isoNow() });
        if (changedFields.length) {
          audit(case_id, actor, 'session updated', { sessionId, changedFields, changes });
        }
        return result;
      });
    },

    deleteReconSession: (sessionId, actor, expected) =>
      runImmediateTransaction(() => {
        const { case_id } = assertSessionMutable(sessionId);
        // A second, stricter check than the one for the session, because files are lost: it also
        // refuses a case that is on hold.
        assertCaseMutable(case_id, REMOVES_ORIGINALS);
        const { title } = statements.stmtGetReconSession.get(sessionId) as ReconSessionRow;
        // Both lists have to be read before the deletion, which takes these rows along; the
        // comparison, the audit row and the returned paths need them.
        const sources = statements.stmtListReconSources.all(sessionId);
        const clips = statements.stmtListReconClips.all(sessionId);
        // Without `expected` the deletion goes ahead unchecked. The comparison is strict about
        // value types and the order of lists.
        if (expected && !isDeepStrictEqual(expected, sessionContent(sources, clips))) {
          // Picks the audit rows of this session that carry a file hash or clips, such as those
          // written when a source is added or removed.
          throw unit.changedMeanwhile(
            case_id,
            `“${title || 'Untitled'}” has other logs or videos now`,
            ({ meta }) => meta.sessionId === sessionId && ('fileHash' in meta || 'clips' in meta),
          );
        }
        statements.stmtDeleteReconSession.run(sessionId);
        const details = { title: title || 'Untitled', ...describeOriginals(sources, clips) };
        audit(case_id, actor, 'session deleted', { sessionId, ...details });
        // No file is deleted here; the caller gets the paths, sources first, with an empty string
        // for a missing one.
        return { caseId: case_id, paths: [...sources, ...clips].map(({ file_path }) => file_path ?? '') };
      }),
  };
}
