import type { QelDb } from '../../db/qel-db.ts';
import type { ReconSourceRow } from '../../db/recon/recon-statements.ts';
import { createZoneClock, haveSameTime } from './logs/zone-clock.ts';

/** Such as "Europe/Berlin"; null if this computer's time zone is unknown. */
export function findOwnTimeZone(): string | null {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  return !timeZone || timeZone === 'Etc/Unknown' ? null : timeZone;
}

export const ownTimeZone = (): string => findOwnTimeZone() ?? 'UTC';

/** Any zone will do that the user was offered, even if a colleague has read the only log of that zone anew since. */
export function isTimeZone(name: unknown): boolean {
  try {
    createZoneClock(String(name));
    return true;
  } catch {
    return false;
  }
}

/**
 * The zones among which the user must choose for times that name none: this computer's, and those in which other logs of
 * the reconstruction were read. Empty if they all have the same time.
 */
export function timeZonesToChoose(db: QelDb, sessionId: number): readonly string[] {
  const own = ownTimeZone();
  const others = db.listReconTimeZones(sessionId).filter((zone) => !haveSameTime(own, zone));
  return others.length ? [own, ...others] : [];
}

/**
 * Among these, the one in which the log was read before; undefined for a log that is new or names its own zones. A zone
 * that isn't among them has the same time as this computer's, which comes first.
 */
export function timeZoneOfLog(
  { time_zone }: Pick<ReconSourceRow, 'time_zone'>,
  timeZones: readonly string[],
): string | undefined {
  if (!time_zone) return undefined;
  return timeZones.includes(time_zone) ? time_zone : timeZones[0];
}
