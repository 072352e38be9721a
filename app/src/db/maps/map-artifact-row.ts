/*
 * Turns a stored row of a locked map into the record used elsewhere, with the scene both as its
 * stored text and as a parsed value.
 */
import type { MapArtifact } from '../../shared/cases/map-records.ts';
import { readJsonValue } from '../json-columns.ts';
import type { MapArtifactRow } from './map-statements.ts';

/**
 * The overloads spare callers that surely have a row the check for null.
 */
export function mapMapArtifactRow(row: MapArtifactRow): MapArtifact;
export function mapMapArtifactRow(row: MapArtifactRow | undefined): MapArtifact | null;
export function mapMapArtifactRow(row: MapArtifactRow | undefined): MapArtifact | null {
  if (!row) return null;
  return {
    id: row.id,
    caseId: row.case_id,
    workspaceId: row.workspace_id ?? '',
    lockSequence: row.lock_sequence,
    predecessorId: row.predecessor_id,
    sceneJson: row.scene_json,
    scene: readJsonValue(row.scene_json),
    pngRelativePath: row.png_relative_path,
    pngSha256: row.png_sha256,
    pngSizeBytes: row.png_size_bytes,
    actor: row.actor,
    createdAt: row.created_at,
  };
}
