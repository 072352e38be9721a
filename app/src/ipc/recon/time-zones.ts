import type { QelDb } from '../../db/qel-db.ts';
import { haveSameTime } from './logs/zone-clock.ts';

/** Such as "Europe/Berlin". */
export const ownTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/**
 * The zones among which the user must choose for times that name none: this computer's, and those in which other logs of
 * the reconstruction were read. Empty if they all have the same time.
 */
export function timeZonesToChoose(db: QelDb, sessionId: number): readonly string[] {
  const own = ownTimeZone();
  const others = db.listReconTimeZones(sessionId).filter((zone) => !haveSameTime(own, zone));
  return others.length ? [own, ...others] : [];
}
