import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { PublicProcessRecord } from '../../shared/backup/workspace-activity.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { removeTreeSync, renamePathSync } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { ageOf } from './process-record.ts';

const STALE_RECORD_RETENTION_MS = 86_400_000;
const QUARANTINED_NAME = /-(\d+)-[0-9a-f-]{36}\.stale$/;

const log = logFor('workspace-coordination');

interface QuarantineDetail {
  readonly reason: string;
  readonly label?: string;
  readonly evaluation?: PublicProcessRecord;
}

/** Moves a record or folder out of the way and keeps it for a day. Returns whether it has gone. */
export function quarantinePath(
  staleFolder: string,
  sourcePath: string,
  { reason, label = basename(sourcePath), evaluation }: QuarantineDetail,
): boolean {
  if (!existsSync(sourcePath)) return true;
  const safeLabel = label.replace(/[^A-Za-z0-9._-]+/g, '-').slice(0, 80);
  const quarantinedPath = join(staleFolder, `${safeLabel}-${Date.now()}-${randomUUID()}.stale`);
  try {
    mkdirSync(staleFolder, { recursive: true });
    renamePathSync(sourcePath, quarantinedPath);
  } catch (error) {
    // Another instance that judged the same record may have been quicker.
    if (!existsSync(sourcePath)) return true;
    const detail = { sourcePath, reason, errorCode: codeOf(error), error: messageOf(error) };
    log.warn('Workspace coordination quarantine failed.', detail);
    return false;
  }
  log.warn('Workspace coordination record quarantined.', {
    sourcePath,
    quarantinedPath,
    reason,
    evaluation: evaluation ?? null,
  });
  return true;
}

export function pruneStaleRecords(staleFolder: string): void {
  for (const name of namesIn(staleFolder)) {
    const path = join(staleFolder, name);
    const quarantinedAt = QUARANTINED_NAME.exec(name)?.[1];
    const ageMs = quarantinedAt ? Date.now() - Number(quarantinedAt) : (ageOf(path) ?? 0);
    if (ageMs <= STALE_RECORD_RETENTION_MS || !removePath(path)) continue;
    log.info('Workspace coordination quarantine pruned.', {
      path,
      ageMs: Math.round(ageMs),
      retentionMs: STALE_RECORD_RETENTION_MS,
    });
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // Missing until something has been quarantined.
  }
}

/** Deletes a coordination file or folder and returns whether it has gone; waits for a program that holds it. */
export function removePath(path: string): boolean {
  try {
    removeTreeSync(path);
    return true;
  } catch (error) {
    const detail = { path, errorCode: codeOf(error), error: messageOf(error) };
    log.warn('Workspace coordination record could not be deleted.', detail);
    return false;
  }
}
