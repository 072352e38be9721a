import { PURGE_PAUSE_DAYS } from '../../shared/cases/retention-sweep.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';

const DAY_MS = 86_400_000;
const SUSPICIOUS_GAP_DAYS = 30;

const LAST_SWEEP_KEY = 'retention_last_sweep_at';
const PAUSED_SINCE_KEY = 'retention_purge_paused_at';

/**
 * Keeps a wrong system clock, a restored backup and a new purge period from purging cases at once. A long gap between two
 * sweeps may be a clock that has jumped, and the cases of a backup or of a shorter period may be due since long ago. So
 * automatic purging then pauses long enough for someone to notice.
 */
export interface SweepClock {
  /** Call it at the start of every sweep, also when nothing is due. */
  recordRetentionSweepTime(): void;
  isAutomaticPurgePaused(): boolean;
  /** Starts the pause. Its reason completes the sentence in the log: "a backup was restored". */
  pausePurging(reason: string, entry?: { readonly actor?: string; readonly details?: object }): void;
}

export function createSweepClock({
  statements,
  addLog,
  unaudited,
  runImmediateTransaction,
}: CaseUnit): SweepClock {
  const getMeta = (key: string): string => statements.stmtGetMeta.get(key)?.value ?? '';
  const setMeta = (key: string, time: string) => statements.stmtSetMeta.run(key, time);
  /** NaN when no time is stored, which fails every comparison. */
  const daysSince = (key: string): number => (Date.now() - Date.parse(getMeta(key))) / DAY_MS;

  function recordSweepTime(): void {
    const now = isoNow();
    if (daysSince(LAST_SWEEP_KEY) > SUSPICIOUS_GAP_DAYS) {
      setMeta(PAUSED_SINCE_KEY, now);
      addLog({
        level: 'Warning',
        category: 'System',
        actor: 'System',
        message: `Automatic purging is paused for ${PURGE_PAUSE_DAYS} days: the last retention sweep was more than ${SUSPICIOUS_GAP_DAYS} days ago. Check the date and time of this computer.`,
        meta: { lastSweepAt: getMeta(LAST_SWEEP_KEY), now },
      });
    } else if (daysSince(PAUSED_SINCE_KEY) < 0) {
      setMeta(PAUSED_SINCE_KEY, now); // The clock was put back; otherwise the pause could last for years.
    }
    setMeta(LAST_SWEEP_KEY, now);
  }

  return {
    recordRetentionSweepTime: () => unaudited('Only the time of the sweep is stored.', recordSweepTime),
    isAutomaticPurgePaused: () => daysSince(PAUSED_SINCE_KEY) < PURGE_PAUSE_DAYS,
    pausePurging: (reason, { actor = 'System', details } = {}) =>
      runImmediateTransaction(() => {
        const now = isoNow();
        setMeta(PAUSED_SINCE_KEY, now);
        setMeta(LAST_SWEEP_KEY, now); // The backup's own would look like a clock that has jumped.
        addLog({
          level: 'Warning',
          category: 'System',
          actor,
          message: `Automatic purging is paused for ${PURGE_PAUSE_DAYS} days: ${reason}.`,
          ...(details && { meta: details }),
        });
      }),
  };
}
