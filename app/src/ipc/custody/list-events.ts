/*
 * Marks each custody event of an item with the originals attached after that event's check. The
 * current baseline hash of each custody role is worked out once per call, and every event is then
 * compared with that one set.
 */
import { resolveCustodyBaseline } from '../../db/custody/custody-media-baselines.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { CustodyEvent } from '../../shared/custody/custody-event.ts';
import { CUSTODY_ROLES, newerOriginals } from '../../shared/custody/custody-observation.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { PATH_COLUMNS } from './custody-media-verifier.ts';

/** An item's events, each with the originals that its check doesn't cover because they were attached later. */
export function listEventsWithNewerOriginals(db: QelDb, evidenceId: number): CustodyEvent[] {
  const events = db.listCustodyEvents(evidenceId);
  // With no events, row becomes 0 and the item isn't looked up; a missing item takes the same
  // early return below.
  const row = events.length && db.getEvidenceAccessRow({ caseId: 0, evidenceId });
  if (!row) return events;
  const history = db.readCustodyBaselineHistory(row);
  const baselines = Object.fromEntries(
    CUSTODY_ROLES.map((role) => {
      const { hash } = resolveCustodyBaseline(history, row, role, row[PATH_COLUMNS[role]]);
      return [role, normalizeSha256(hash)];
    }),
  );
  return events.map((event) => ({ ...event, newerOriginals: newerOriginals(event.integrity, baselines) }));
}
