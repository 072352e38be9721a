/*
 * Records in the audit log what channels change and how it ended. Diagnostic rows go through
 * `writeTraceLog`, which cuts their metadata and can throttle them, while audit rows of settings
 * bypass the throttle. The methods that log a change hand back the same result they were given, so
 * a handler can return the call directly. The only state is the time at which each throttle key
 * was last admitted.
 */
import type { AuditLog, AuditLogEntry } from '../db/workstream/audit-log.ts';
import { messageOf } from '../shared/errors.ts';
import type { MutationResult } from '../shared/mutation-result.ts';
import type { RollingLogger } from '../utils/rolling-log.ts';
import { compactTraceValue, summarizeMutation, summarizeSettingsForTrace } from './trace-summary.ts';

interface Needs {
  readonly ensureDb: () => Pick<AuditLog, 'addLog'>;
  readonly logger: Pick<RollingLogger, 'debug' | 'warn'>;
}

interface Trace extends AuditLogEntry {
  readonly message: string;
  /** Of the rows with one key, at most one is written every two seconds. */
  readonly throttleKey?: string;
}

/**
 * Has no level or message, as `traceMutationResult` derives both from the action and its result.
 */
type MutationTrace = Pick<Trace, 'caseId' | 'actor' | 'category' | 'throttleKey'> & {
  readonly meta?: object;
};

interface SettingsChange extends Pick<MutationTrace, 'actor' | 'meta' | 'throttleKey'> {
  /** The new value, stored or refused. */
  readonly value: unknown;
}

export interface IpcMutationService {
  /** Writes a diagnostic row. Returns whether it did; it never throws. */
  writeTraceLog(trace: Trace): boolean;
  /** Logs the outcome of a change and returns its result. */
  traceMutationResult<Result extends MutationResult>(
    action: string,
    result: Result,
    trace?: MutationTrace,
  ): Result;
  /** Writes the audit row of a settings change and returns its result. */
  logSettingsMutationResult<Result extends MutationResult>(
    key: string,
    result: Result,
    change: SettingsChange,
  ): Result;
}

const TRACE_THROTTLE_MS = 2000;

/**
 * A change to a key outside this set leaves at most a trace row, and that only if it failed, was
 * canceled or brought warnings.
 */
const AUDITED_SETTINGS: ReadonlySet<string> = new Set([
  'evidence_root',
  'export_folder',
  'storage',
  'auth_required',
  'session_timeout',
  'max_login_attempts',
  'case_number_prefix',
  'case_number_format',
  'case_number_start',
  'case_numbering',
  'file_naming',
  'case_types',
  'locations',
  'doc_types',
  'priority_tags',
  'classifications',
  'export_folder_rules',
  'chain',
  'chain_events',
  'investigators',
  'teams',
  'retention',
]);

/** Logs what the channels change. A failure to log never fails the change. */
export function createIpcMutationService({ ensureDb, logger }: Needs): IpcMutationService {
  // From throttle key to the time of the last admitted row, on the clock of `performance.now()`.
  const lastTraces = new Map<string, number>();

  // Not a mere question: an answer of false also claims the key for the next two seconds, even if
  // the write that follows fails.
  function isThrottled(key: string): boolean {
    const now = performance.now();
    // Expired keys go first, so `has` alone gives the answer below and the map does not grow with
    // old keys. A key admitted at 5 is still held at 1005 and is dropped at 2005. A Map allows
    // deletion while it is iterated.
    for (const [known, time] of lastTraces) {
      if (now - time >= TRACE_THROTTLE_MS) lastTraces.delete(known);
    }
    if (lastTraces.has(key)) return true;
    lastTraces.set(key, now);
    return false;
  }

  function writeTraceLog({
    level = 'Info',
    category = 'Trace',
    caseId,
    actor,
    message,
    meta,
    throttleKey,
  }: Trace): boolean {
    // An empty message is turned away before the throttle is asked, so it does not use up the key.
    if (!message || (throttleKey && isThrottled(throttleKey))) return false;
    // `ensureDb` belongs inside the `try`, because it can throw as well, for instance while the
    // database is locked.
    try {
      ensureDb().addLog({
        level,
        category,
        caseId,
        actor,
        message,
        ...(meta ? { meta: compactTraceValue(meta) } : {}),
      });
      return true;
    } catch (error) {
      logger.warn('Trace log write failed.', { message, error: messageOf(error) });
      return false;
    }
  }

  function traceMutationResult<Result extends MutationResult>(
    action: string,
    result: Result,
    { meta, ...trace }: MutationTrace = {},
  ): Result {
    // Level and message follow the spread and cannot be overridden by the trace. In the metadata
    // it is the reverse: the caller's members replace those of the summary.
    writeTraceLog({
      ...trace,
      level: levelOf(result),
      message: `${action} mutation processed`,
      meta: { ...summarizeMutation(result), ...meta },
    });
    return result;
  }

  function logSettingsMutationResult<Result extends MutationResult>(
    key: string,
    result: Result,
    { actor, value, meta, throttleKey = `settings-set-${key}` }: SettingsChange,
  ): Result {
    // The trace row gets `shown` uncut, since `writeTraceLog` cuts the metadata as a whole. The
    // debug line and the audit row get `newValue`, cut here on its own, which keeps one more
    // level.
    const shown = summarizeSettingsForTrace(key, value);
    const newValue = compactTraceValue(shown);
    const summary = { ...summarizeMutation(result), key };
    logger.debug('settings:set mutation processed', { ...summary, value: newValue, ...meta });
    // A plain success needs no trace row, as the audit row tells the same.
    if (!result.ok || result.canceled || result.warnings.length) {
      writeTraceLog({
        level: levelOf(result),
        category: 'Settings',
        actor,
        message: `${settingsOutcome(result)}: ${key}`,
        meta: { ...summary, value: shown, ...meta },
        throttleKey,
      });
    }
    // A refused change is audited too, as a warning. A canceled one is not.
    if (AUDITED_SETTINGS.has(key) && !result.canceled) auditSetting(key, result.ok, newValue, actor);
    return result;
  }

  // Two changes of one setting within two seconds leave two rows here, though at most one trace
  // row. A setting belongs to no case, hence the null.
  function auditSetting(key: string, ok: boolean, newValue: unknown, actor: AuditLogEntry['actor']): void {
    try {
      ensureDb().addLog({
        level: ok ? 'Audit' : 'Warning',
        category: 'Settings',
        caseId: null,
        actor,
        message: `${ok ? 'Setting changed' : 'Setting change failed'}: ${key}`,
        meta: { key, newValue, ok },
      });
    } catch {
      // The setting is stored by now, and that is what the user is told.
    }
  }

  // None of the methods uses `this`, so they can be taken off the object and passed around.
  return Object.freeze({ writeTraceLog, traceMutationResult, logSettingsMutationResult });
}

/**
 * A cancellation is the user's choice and not a problem, so it counts as information even when
 * `ok` is false.
 */
const levelOf = ({ ok, canceled }: MutationResult): 'Info' | 'Warning' =>
  ok || canceled ? 'Info' : 'Warning';

function settingsOutcome({ ok, canceled }: MutationResult): string {
  if (!ok) return 'Setting update failed';
  return canceled ? 'Setting update canceled' : 'Setting updated';
}
