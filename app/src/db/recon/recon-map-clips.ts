/*
 * Places locked maps as clips on the timeline of a reconstruction. A clip is added without a start
 * and gets one by an update, which brings the time to UTC, checks that no other map clip of the
 * session covers it, and then writes the row. Adding, updating and removing each check first that
 * the record may change, and share a transaction with their audit row.
 */
import type { ReconMapClip } from '../../shared/recon/recon-records.ts';
import { readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import {
  describeReconPatch,
  movedClip,
  type PatchFields,
  readReconPatch,
  reconChanges,
  sentFlag,
} from './recon-changes.ts';
import { mapMapClip } from './recon-rows.ts';
import type { ReconMapClipRow } from './recon-statements.ts';

/** A locked map that joins a timeline, without a place there yet. The caller has checked the map. */
export type NewReconMapClip = Pick<ReconMapClip, 'mapArtifactId' | 'durationMs' | 'label'>;

export interface ReconMapClips {
  getReconMapClip(mapClipId: number): ReconMapClip | null;
  /** Clips without a place on the timeline come first. */
  listReconMapClips(sessionId: number): ReconMapClip[];
  /** Returns the new id. */
  addReconMapClip(sessionId: number, clip: NewReconMapClip, actor: string): number;
  /** Fields that the patch lacks stay as they are. Throws if the clip would overlap another one. */
  updateReconMapClip(mapClipId: number, patch: unknown, actor: string): void;
  /**
   * Takes the clip off the timeline; the audit row still names the map it showed.
   */
  removeReconMapClip(mapClipId: number, actor: string): void;
}

const MAX_LABEL_LENGTH = 160;
/**
 * A longer label is cut, not refused. The limit counts UTF-16 units, so an emoji may take two or
 * more.
 */
const readLabel = (value: unknown): string => readText(value).slice(0, MAX_LABEL_LENGTH);

/**
 * `normalizeMapClipStart` can be named before its definition because function declarations are
 * hoisted; `INSTANT`, which it uses, is set by the time a patch is read.
 */
const MAP_CLIP_FIELDS = {
  label: ['label', readLabel],
  clipStartAt: ['clip_start_at', normalizeMapClipStart],
  isPinned: ['is_pinned', sentFlag],
} satisfies PatchFields<ReconMapClipRow>;

/**
 * Seconds and a zone are required: without a zone, JavaScript would read the time in the
 * computer's own. The first group is the date, which is checked on its own below.
 */
const INSTANT = /^(\d{4}-\d\d-\d\d)T([01]\d|2[0-3]):[0-5]\d:[0-5]\d(\.\d+)?(Z|[+-]([01]\d|2[0-3]):[0-5]\d)$/;

/** Returns the start as a UTC instant, or null for a clip without a place on the timeline. */
function normalizeMapClipStart(value: unknown): string | null {
  // Both values take the clip off its place. A patch without the field never gets here, since
  // `readReconPatch` skips undefined.
  if (value === null || value === '') return null;
  const text = typeof value === 'string' ? value : '';
  // Text that doesn't match leaves `date` empty, which gives an invalid day and so ends in the
  // error below.
  const [, date = ''] = INSTANT.exec(text) ?? [];
  // The day is parsed without its time and zone, because the zone may move the instant to another
  // date: 2024-01-01T01:00:00+02:00 is a real date, though its UTC form is
  // 2023-12-31T23:00:00.000Z.
  const [day, start] = [new Date(date), new Date(text)];
  // JavaScript takes 30 February for 1 March.
  const isReal = !Number.isNaN(day.getTime()) && day.toISOString().startsWith(date);
  if (!isReal || Number.isNaN(start.getTime())) {
    throw new Error('Map clip start must be a valid date and time.');
  }
  return start.toISOString();
}

export function createReconMapClips(unit: CaseUnit): ReconMapClips {
  const { db, statements, assertSessionMutable, assertMapClipMutable, runImmediateTransaction } = unit;
  const { change, assertLabelAsShown, audit } = reconChanges(unit);
  const getRow = db.prepare<[id: number], ReconMapClipRow>('SELECT * FROM recon_map_clips WHERE id = ?');

  /** The map pane shows one map at a time. Clips that only touch don't overlap. */
  function assertPlaceIsFree({ id, session_id, clip_start_at, duration_ms }: ReconMapClipRow): void {
    // A clip without a start takes up no time, so it can't be in the way of another.
    if (!clip_start_at) return;
    const start = Date.parse(clip_start_at);
    const isTaken = statements.stmtListReconMapClips.all(session_id).some((other) => {
      // The list still holds the stored state of this very clip, which would otherwise block a
      // small move of it.
      if (other.id === id || !other.clip_start_at) return false;
      const otherStart = Date.parse(other.clip_start_at);
      // Both comparisons are strict. A clip of 60 000 ms at 12:00:00 ends at 12:01:00, so one that
      // starts at 12:01:00 is free to stay; one at 12:00:59 is refused.
      return start < otherStart + other.duration_ms && otherStart < start + duration_ms;
    });
    if (isTaken) throw new Error('Timeline Recon map clips cannot overlap.');
  }

  return {
    getReconMapClip(mapClipId) {
      const row = getRow.get(mapClipId);
      return row ? mapMapClip(row) : null;
    },

    listReconMapClips: (sessionId) => statements.stmtListReconMapClips.all(sessionId).map(mapMapClip),

    // Needs no check for overlaps, since the new clip has no start yet.
    addReconMapClip: (sessionId, { mapArtifactId, durationMs, label }, actor) =>
      runImmediateTransaction(() => {
        const { case_id } = assertSessionMutable(sessionId);
        const now = isoNow();
        const { lastInsertRowid } = statements.stmtInsertReconMapClip.run({
          session_id: sessionId,
          map_artifact_id: mapArtifactId,
          label: readLabel(label),
          duration_ms: durationMs,
          clip_start_at: null,
          is_pinned: 0,
          created_at: now,
          updated_at: now,
        });
        const mapClipId = Number(lastInsertRowid);
        const meta = { sessionId, mapClipId, mapArtifactId, durationMs, clipStartAt: null };
        audit(case_id, actor, 'map clip added', meta);
        return mapClipId;
      }),

    updateReconMapClip(mapClipId, patch, actor) {
      // The patch is read before the transaction begins, so an invalid start throws without taking
      // the write lock.
      const { changedFields, columns } = readReconPatch<ReconMapClipRow>(MAP_CLIP_FIELDS, patch);
      change(changedFields.length > 0, () => {
        const { case_id } = assertMapClipMutable(mapClipId);
        const before = getRow.get(mapClipId) as ReconMapClipRow;
        assertLabelAsShown(case_id, before, 'mapClipId', patch);
        const row = { ...before, ...columns, updated_at: isoNow() };
        // Checks the merged row, so that a new start is measured with the stored duration, and
        // does so before the write.
        assertPlaceIsFree(row);
        statements.stmtUpdateReconMapClip.run(row);
        const { session_id: sessionId, map_artifact_id: mapArtifactId } = row;
        const moved = movedClip(before, columns);
        const changes = describeReconPatch(`“${before.label ?? ''}”`, MAP_CLIP_FIELDS, before, columns);
        const meta = { sessionId, mapClipId, mapArtifactId, changedFields, ...moved, ...changes };
        if (changedFields.length) audit(case_id, actor, 'map clip updated', meta);
      });
    },

    removeReconMapClip: (mapClipId, actor) =>
      runImmediateTransaction(() => {
        const { case_id } = assertMapClipMutable(mapClipId);
        // Read before the delete, because the audit row needs the session and the map.
        const { session_id, map_artifact_id } = getRow.get(mapClipId) as ReconMapClipRow;
        statements.stmtDeleteReconMapClip.run(mapClipId);
        const meta = { sessionId: session_id, mapClipId, mapArtifactId: map_artifact_id };
        audit(case_id, actor, 'map clip removed', meta);
      }),
  };
}
