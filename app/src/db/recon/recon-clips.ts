/*
 * Keeps the videos of a reconstruction in `recon_clips`. Each write runs in a transaction that
 * first has the unit check that the session or clip may change, then writes the row and its audit
 * entry together. Updates turn the page's patch into columns through `CLIP_FIELDS`, refuse a stale
 * label, merge notes and write the whole row back. A clip has two kinds of start: the one somebody
 * gave, and an assumed one that only places it on the timeline until then.
 */
import { type MergeOutcome, reconcileTexts } from '../../shared/cases/note-merge.ts';
import type { ReconClip } from '../../shared/recon/recon-records.ts';
import { readRecord, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import {
  describeReconPatch,
  movedClip,
  type PatchFields,
  readReconPatch,
  reconChanges,
  sentFlag,
  sentNumber,
} from './recon-changes.ts';
import { mapClip } from './recon-rows.ts';
import type { ReconClipRow } from './recon-statements.ts';
import { REMOVES_ORIGINALS, type RemovedOriginals } from './removed-originals.ts';

/** A video that has just been taken in. */
export interface NewReconClip extends Pick<ReconClip, 'filePath' | 'fileSize' | 'label' | 'durationMs'> {
  readonly originalName: string;
  readonly fileHash: string;
  /** The file that the user selected, for the audit row. */
  readonly importedFrom: string;
}

export interface ReconClips {
  getReconClip(clipId: number): ReconClip | null;
  /** Clips without a place on the timeline come first. */
  listReconClips(sessionId: number): ReconClip[];
  /**
   * Returns the new ids in the order of the clips. The whole selection has one audit row. Until somebody gives their
   * times, the timeline shows them one after the other from `shownFrom`, in milliseconds.
   */
  addReconClips(
    sessionId: number,
    clips: readonly NewReconClip[],
    actor: string,
    shownFrom?: number,
  ): number[];
  /**
   * Fields that the patch lacks stay as they are. The caller has checked the clip's place. `expected` holds the label
   * and the notes being replaced: another user's new label is refused, and their notes are merged in.
   */
  updateReconClip(clipId: number, patch: unknown, actor: string): MergeOutcome;
  /**
   * Deletes the row only: the result hands the caller the path of the file that the row named.
   */
  removeReconClip(clipId: number, actor: string): RemovedOriginals;
}

/**
 * Names that aren't listed here are ignored in a patch, and `changedFields` follows this order,
 * not the patch's. A duration that isn't a finite number becomes 0, while a trim point becomes
 * null.
 */
const CLIP_FIELDS = {
  label: ['label', sentText],
  durationMs: ['duration_ms', (value) => sentNumber(value) ?? 0],
  clipStartAt: ['clip_start_at', sentText],
  clipEndAt: ['clip_end_at', sentText],
  trimInMs: ['trim_in_ms', sentNumber],
  trimOutMs: ['trim_out_ms', sentNumber],
  isPinned: ['is_pinned', sentFlag],
  notes: ['notes', sentText],
} satisfies PatchFields<ReconClipRow>;

export function createReconClips(unit: CaseUnit): ReconClips {
  const {
    db,
    statements,
    assertCaseMutable,
    assertSessionMutable,
    assertClipMutable,
    runImmediateTransaction,
  } = unit;
  const { change, assertLabelAsShown, audit } = reconChanges(unit);
  // Takes all columns, because an update writes the complete row back.
  const getClip = db.prepare<[id: number], ReconClipRow>('SELECT * FROM recon_clips WHERE id = ?');

  function insert(sessionId: number, clip: NewReconClip, shownAt: string | null, now: string): number {
    const { lastInsertRowid } = statements.stmtInsertReconClip.run({
      session_id: sessionId,
      file_path: clip.filePath,
      file_size: clip.fileSize,
      label: clip.label,
      original_name: clip.originalName,
      duration_ms: clip.durationMs,
      clip_start_at: null,
      clip_end_at: null,
      assumed_start_at: shownAt,
      trim_in_ms: 0,
      trim_out_ms: null,
      is_pinned: 0,
      notes: '',
      file_hash: clip.fileHash,
      created_at: now,
      updated_at: now,
    });
    // The driver types the id as a number or a bigint, and the rest of the code compares and
    // stores plain numbers.
    return Number(lastInsertRowid);
  }

  return {
    getReconClip(clipId) {
      const row = getClip.get(clipId);
      return row ? mapClip(row) : null;
    },

    listReconClips: (sessionId) => statements.stmtListReconClips.all(sessionId).map(mapClip),

    // Without `shownFrom` the sum starts as NaN and stays NaN, so each date is invalid and each
    // clip is stored without an assumed start.
    addReconClips: (sessionId, clips, actor, shownFrom = Number.NaN) =>
      runImmediateTransaction(() => {
        const { case_id } = assertSessionMutable(sessionId);
        const now = isoNow();
        let next = shownFrom;
        const clipIds = clips.map((clip) => {
          // The start is taken before the clip's own length is added. From 12:00:00, lengths of 10
          // 000, 0 and 1000 ms give 12:00:00, 12:00:10 and 12:00:10.
          const shownAt = new Date(next);
          next += clip.durationMs;
          return insert(sessionId, clip, Number.isNaN(shownAt.getTime()) ? null : shownAt.toISOString(), now);
        });
        // An empty selection leaves no audit row, but only after the session was checked, so a
        // read-only case refuses it too.
        if (!clips.length) return clipIds;
        const what = `clip${clips.length > 1 ? 's' : ''} added`;
        const details = clips.map(({ label, fileSize, fileHash, durationMs, importedFrom }, index) => ({
          clipId: clipIds[index],
          label,
          fileSize,
          fileHash,
          durationMs,
          importedFrom,
        }));
        audit(case_id, actor, what, { sessionId, clipIds, clips: details });
        return clipIds;
      }),

    updateReconClip(clipId, patch, actor) {
      const { changedFields, columns } = readReconPatch<ReconClipRow>(CLIP_FIELDS, patch);
      // A patch without a known field still passes the check and renews `updated_at`, but as an
      // unaudited change.
      return change(changedFields.length > 0, () => {
        const { case_id } = assertClipMutable(clipId);
        // Read inside the transaction, so the label check and the merge see the row that is about
        // to be replaced. The cast relies on the check above having refused an unknown id.
        const row = getClip.get(clipId) as ReconClipRow;
        assertLabelAsShown(case_id, row, 'clipId', patch);
        // The notes that the page showed are the base of the merge. With “Gate” shown, “Gate open”
        // stored and “Gate shut” sent, both lines are kept and `hasConflict` is true. Without a
        // base, or when the notes are cleared, the sent value is stored unmerged.
        const replaced = sentText(readRecord(readRecord(patch).expected).notes);
        const { text: notes, hasConflict } =
          typeof columns.notes === 'string' && replaced !== null
            ? reconcileTexts(replaced, row.notes ?? '', columns.notes)
            : { text: columns.notes, hasConflict: false };
        // A null start counts as well: once somebody has set or cleared the time, the assumed one
        // is dropped and doesn't come back.
        const isPlaced = columns.clip_start_at !== undefined;
        // The merged notes must follow `columns`, or the text as sent would overwrite them.
        const changed = {
          ...columns,
          ...(notes !== undefined && { notes }),
          ...(isPlaced && { assumed_start_at: null }),
        };
        statements.stmtUpdateReconClip.run({ ...row, ...changed, updated_at: isoNow() });
        // The audit entry uses the label from before the change. `changedFields` lists what was
        // sent, even if equal, while `changes` holds just the values that differ.
        const meta = {
          sessionId: row.session_id,
          clipId,
          changedFields,
          ...movedClip(row, columns),
          ...describeReconPatch(`“${row.label ?? ''}”`, CLIP_FIELDS, row, changed),
        };
        if (changedFields.length) audit(case_id, actor, 'clip updated', meta);
        return { hasConflict };
      });
    },

    removeReconClip: (clipId, actor) =>
      runImmediateTransaction(() => {
        const { case_id } = assertClipMutable(clipId);
        assertCaseMutable(case_id, REMOVES_ORIGINALS);
        // Must be read before the delete, since the audit entry and the returned path come from
        // this row.
        const { session_id, label, original_name, file_hash, file_path } = getClip.get(
          clipId,
        ) as ReconClipRow;
        statements.stmtDeleteReconClip.run(clipId);
        const details = { label: label ?? '', sourceName: original_name ?? '', fileHash: file_hash ?? '' };
        audit(case_id, actor, 'clip removed', { sessionId: session_id, clipId, ...details });
        return { caseId: case_id, paths: [file_path ?? ''] };
      }),
  };
}
