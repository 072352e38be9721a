import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { codeOf, QelError } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { isDiskFull, workspaceDiskFull } from '../../utils/disk-full.ts';
import { readJson, writeJsonOnce } from '../../utils/files/index.ts';
import type { CoordinationPaths } from './coordination-paths.ts';
import {
  ageOf,
  evaluateWorkspaceProcessRecord,
  sanitizeRecord,
  thisProcess,
  type WorkspaceProcessRecord,
} from './process-record.ts';
import { pruneStaleRecords, quarantinePath, removePath } from './record-quarantine.ts';

/** A lock gets its owner record at once; one without a record for this long was left by a crash. */
const OWNERLESS_MAINTENANCE_STALE_MS = 30_000;

export const maintenanceActive = (message: string, details: object): QelError =>
  new QelError('QEL_WORKSPACE_MAINTENANCE_ACTIVE', message, { details });

type Maintenance = Pick<WorkspaceProcessRecord, 'token' | 'version'> & { readonly operation: string };

export function takeLock(paths: CoordinationPaths, { token, version, operation }: Maintenance): void {
  const { dataDir, maintenance, maintenanceOwner } = paths;
  const { pid, windowsUser, processStartedAt } = thisProcess;
  const owner: WorkspaceProcessRecord = {
    schemaVersion: 3,
    pid,
    token,
    windowsUser,
    version,
    operation,
    startedAt: isoNow(),
    processStartedAt,
  };
  clearStaleMaintenanceLock(paths);
  let isOurs = false;
  try {
    mkdirSync(dirname(maintenance), { recursive: true });
    mkdirSync(maintenance);
    isOurs = true;
    // Never overwrite an owner record: if the computer slept here, the lock may have changed hands.
    writeJsonOnce(maintenanceOwner, owner);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') {
      throw maintenanceActive('Another QEL workspace maintenance operation is already running.', { dataDir });
    }
    // A lock without an owner would block the workspace until it counts as stale.
    if (isOurs && !existsSync(maintenanceOwner)) removePath(maintenance);
    throw isDiskFull(error) ? workspaceDiskFull(error) : error;
  }
}

/** Releases the lock if this token still owns it: another process may have judged this one dead and taken over. */
export function releaseLock({ maintenance, maintenanceOwner }: CoordinationPaths, token: string): void {
  if (tokenIn(readJson(maintenanceOwner)) === token) removePath(maintenance);
}

/** Clears a stale lock, then returns whether a lock remains. */
export function isMaintenanceActive(paths: CoordinationPaths): boolean {
  clearStaleMaintenanceLock(paths);
  return existsSync(paths.maintenance);
}

function clearStaleMaintenanceLock({ maintenance, maintenanceOwner, stale }: CoordinationPaths): void {
  if (!existsSync(maintenance)) return;
  pruneStaleRecords(stale);
  const owner = readJson(maintenanceOwner);
  const evaluation = existsSync(maintenanceOwner)
    ? evaluateWorkspaceProcessRecord(maintenanceOwner, owner)
    : null;
  const isAbandoned = evaluation
    ? evaluation.stale
    : (ageOf(maintenance) ?? 0) > OWNERLESS_MAINTENANCE_STALE_MS;
  // The verdict can take seconds, in which another instance may have cleared this lock and taken its own.
  if (!isAbandoned || tokenIn(readJson(maintenanceOwner)) !== tokenIn(owner)) return;
  quarantinePath(stale, maintenance, {
    reason: evaluation ? 'stale-maintenance-owner' : 'ownerless-maintenance-marker',
    ...(evaluation && { evaluation: sanitizeRecord(owner, evaluation) }),
  });
}

const tokenIn = (record: unknown): unknown => readRecord(record).token;
