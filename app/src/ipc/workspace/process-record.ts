import { statSync } from 'node:fs';
import { uptime, userInfo } from 'node:os';
import type { PublicProcessRecord } from '../../shared/backup/workspace-activity.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { type ProcessState, probeProcess, processStartedAt } from '../../utils/process-identity.ts';

/** A heartbeat older than this puts the owner's identity in question. */
export const LEASE_STALE_MS = 600_000;
/** Two start times this close belong to one process. */
const PROCESS_START_TOLERANCE_MS = 10_000;

/** What a process leaves in a shared folder, so that others can tell whether it still works there. */
export interface WorkspaceProcessRecord {
  readonly schemaVersion: 3;
  readonly pid: number;
  /** Proves ownership; it never leaves the coordination files. */
  readonly token: string;
  readonly windowsUser: string;
  readonly version: string;
  readonly operation?: string;
  readonly startedAt: string;
  readonly processStartedAt: string;
}

/** What all records of this process have in common. */
export const thisProcess = Object.freeze({
  pid: process.pid,
  windowsUser: userName(),
  // Uses the clock as it was at the start, so that a later clock change doesn't alter this process's identity.
  processStartedAt: new Date(performance.timeOrigin).toISOString(),
});

function userName(): string {
  try {
    return userInfo().username.trim();
  } catch {
    return ''; // An account without a name, as in some containers.
  }
}

type ProcessIdentityState = 'not-checked' | 'unavailable' | 'match' | 'mismatch';
type StaleReason = 'process-dead' | 'pid-reused' | 'indeterminate-stale-heartbeat';

export interface WorkspaceRecordEvaluation {
  readonly heartbeatAgeMs: number | null;
  readonly processState: ProcessState;
  readonly processIdentityState: ProcessIdentityState;
  readonly observedProcessStartedAt: string | null;
  readonly staleReason: StaleReason | null;
  readonly stale: boolean;
  /** Nothing in the file names a process. */
  readonly unreadable: boolean;
}

/**
 * Decides whether a record's owner is gone. The file's modification time is the owner's heartbeat. In doubt the owner
 * counts as alive: a wrong takeover loses data, waiting loses only time.
 */
export function evaluateWorkspaceProcessRecord(file: string, record: unknown): WorkspaceRecordEvaluation {
  const pid = pidOf(record);
  const heartbeatAgeMs = ageOf(file);
  const isOverdue = heartbeatAgeMs !== null && heartbeatAgeMs > LEASE_STALE_MS;
  const processState = pid === null ? 'indeterminate' : probeProcess(pid);
  const identity = pid === null || processState === 'dead' ? UNQUESTIONED : identify(pid, record, isOverdue);
  const { processIdentityState: state, observedProcessStartedAt: observed } = identity;
  // A clock that was set can shift start times. A fresh heartbeat is outweighed only by a process that is younger.
  const isYounger = Date.parse(observed ?? '') > Date.now() - (heartbeatAgeMs ?? 0);
  const isReused =
    (state === 'mismatch' && (isOverdue || isYounger)) ||
    (state === 'unavailable' && isFromEarlierStart(heartbeatAgeMs ?? 0));
  const staleReason =
    processState === 'dead'
      ? 'process-dead'
      : isReused
        ? 'pid-reused'
        : pid === null && isOverdue
          ? 'indeterminate-stale-heartbeat'
          : null;
  return {
    heartbeatAgeMs,
    processState,
    ...identity,
    staleReason,
    stale: staleReason !== null,
    unreadable: pid === null,
  };
}

/**
 * Whether the computer was started after a heartbeat this old. A clock that is set forward ages every heartbeat: what it
 * gained during this process is taken off, and since a start often sets the clock right, a young one proves nothing.
 */
function isFromEarlierStart(heartbeatAgeMs: number): boolean {
  const upMs = uptime() * 1000;
  const gainedMs = Math.max(0, Date.now() - performance.timeOrigin - performance.now());
  return upMs > LEASE_STALE_MS && heartbeatAgeMs - gainedMs > upMs;
}

type Identity = Pick<WorkspaceRecordEvaluation, 'processIdentityState' | 'observedProcessStartedAt'>;

const UNQUESTIONED: Identity = { processIdentityState: 'not-checked', observedProcessStartedAt: null };

/** The answers about owners with a fresh heartbeat. Windows may take 3 s for one, and requests can't wait each time. */
const identified = new Map<string, Identity>([
  [
    `${thisProcess.pid} ${thisProcess.processStartedAt}`,
    { processIdentityState: 'match', observedProcessStartedAt: thisProcess.processStartedAt },
  ],
]);

function identify(pid: number, record: unknown, isOverdue: boolean): Identity {
  const recorded = readText(readRecord(record).processStartedAt);
  const key = `${pid} ${recorded}`;
  const identity = (!isOverdue && identified.get(key)) || compareStart(pid, recorded);
  identified.set(key, identity);
  return identity;
}

/** Whether the process that now has this id is the one that wrote the record. */
function compareStart(pid: number, recorded: string): Identity {
  const observed = Number.isNaN(Date.parse(recorded)) || wasClockSet() ? null : processStartedAt(pid);
  if (observed === null) return { processIdentityState: 'unavailable', observedProcessStartedAt: null };
  const processIdentityState = isSameStart(observed, recorded) ? 'match' : 'mismatch';
  return { processIdentityState, observedProcessStartedAt: observed };
}

/** Linux derives start times from the current clock, so after a clock change no start time matches its record. */
function wasClockSet(): boolean {
  if (process.platform !== 'linux') return false;
  const observed = processStartedAt(process.pid);
  return observed !== null && !isSameStart(observed, thisProcess.processStartedAt);
}

const isSameStart = (one: string, other: string): boolean =>
  Math.abs(Date.parse(one) - Date.parse(other)) <= PROCESS_START_TOLERANCE_MS;

export function sanitizeRecord(record: unknown, evaluation: WorkspaceRecordEvaluation): PublicProcessRecord {
  const { windowsUser, version, operation, startedAt } = readRecord(record);
  const { heartbeatAgeMs, processState, processIdentityState, staleReason, unreadable } = evaluation;
  return {
    pid: pidOf(record),
    windowsUser: readText(windowsUser),
    version: readText(version),
    operation: readText(operation) || null,
    startedAt: readText(startedAt) || null,
    heartbeatAgeMs: heartbeatAgeMs === null ? null : Math.round(heartbeatAgeMs),
    processState,
    processIdentityState,
    staleReason,
    unreadable,
  };
}

export function pidOf(record: unknown): number | null {
  const { pid } = readRecord(record);
  return typeof pid === 'number' && Number.isSafeInteger(pid) && pid > 0 ? pid : null;
}

/** The time since the last modification; null if unknown, 0 if the clock has been set back. */
export function ageOf(path: string): number | null {
  try {
    return Math.max(0, Date.now() - statSync(path).mtimeMs);
  } catch {
    return null;
  }
}
