/*
 * Keeps one JSON file per running process in a shared folder, so that each instance can see which
 * others are at work. Writing a lease first moves aside files that carry this process's id, then
 * adds one under a fresh token. Listing reads the folder, judges each owner by its file and
 * record, and moves the leases of those judged gone to the stale folder. A caller can pass the
 * path it got from writing to leave itself out of the list.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { PublicProcessRecord } from '../../shared/backup/workspace-activity.ts';
import { isoNow } from '../../shared/values/time.ts';
import { readJson, writeJsonAtomically } from '../../utils/files/index.ts';
import type { CoordinationPaths } from './coordination-paths.ts';
import {
  evaluateWorkspaceProcessRecord,
  pidOf,
  sanitizeRecord,
  thisProcess,
  type WorkspaceProcessRecord,
} from './process-record.ts';
import { pruneStaleRecords, quarantinePath } from './record-quarantine.ts';

/** Writes this process's lease and returns its file. */
export function writeLease({ instances, stale }: CoordinationPaths, version: string): string {
  // Must come before the write below: the new lease carries the same pid and would be moved aside
  // as well.
  quarantineOwnLeases(instances, stale);
  const token = randomUUID();
  const { pid, windowsUser, processStartedAt } = thisProcess;
  const lease: WorkspaceProcessRecord = {
    schemaVersion: 3,
    pid,
    token,
    windowsUser,
    startedAt: isoNow(),
    processStartedAt,
    version,
  };
  const file = join(instances, `${pid}-${token}.json`);
  writeJsonAtomically(file, lease);
  return file;
}

/** An existing lease with our pid belongs to an earlier process. */
function quarantineOwnLeases(instances: string, stale: string): void {
  mkdirSync(instances, { recursive: true });
  for (const name of readdirSync(instances)) {
    const file = join(instances, name);
    // A file that names no valid pid gives null here, so it stays for listActiveInstances to judge
    // by its age.
    if (pidOf(readJson(file)) !== thisProcess.pid) continue;
    quarantinePath(stale, file, { label: `replaced-${name}`, reason: 'replaced-current-process-lease' });
  }
}

/** Lists the instances that are or may be alive, and quarantines the leases of the others. */
export function listActiveInstances(
  { instances, stale }: CoordinationPaths,
  exceptLease?: string,
): PublicProcessRecord[] {
  mkdirSync(instances, { recursive: true });
  pruneStaleRecords(stale);
  return readdirSync(instances).flatMap((name) => {
    const file = join(instances, name);
    // Compared as text, so the path must be joined from the same folder, as writeLease does.
    if (file === exceptLease) return [];
    const record = readJson(file);
    const evaluation = evaluateWorkspaceProcessRecord(file, record);
    const instance = sanitizeRecord(record, evaluation);
    const hasGone = evaluation.staleReason
      ? quarantinePath(stale, file, { reason: evaluation.staleReason, evaluation: instance })
      : !existsSync(file); // The instance exited while its lease was being read.
    return hasGone ? [] : [instance];
  });
}
