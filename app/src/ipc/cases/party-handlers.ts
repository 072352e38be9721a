/*
 * Connects the list, add, update and remove calls for a case's parties to the database. Adding and
 * updating go through shared record handlers, while removal is built here because it may also have
 * a photo file to clean up. That cleanup follows the committed change, and its failure reaches the
 * page as a warning beside a successful result.
 */
import type { PartyOperations } from '../../db/cases/party-operations.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { EntityPhotoType } from '../../shared/cases/entity-photo.ts';
import { caseChannels } from '../../shared/channels/cases.ts';
import { entityRef, type MutationResult, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId } from '../../shared/values/read.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { removeManagedEntityPhoto } from './entity-photo-storage.ts';
import { recordHandlers } from './record-handlers.ts';

/** The assets, people, places and alarms of a case. */
export function registerPartyHandlers(
  context: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir'>,
): void {
  const { attach, caseDb } = context;
  const asset = recordHandlers(caseDb, 'asset', REFRESH_HINTS.activeCase);
  const person = recordHandlers(caseDb, 'person', REFRESH_HINTS.activeCase);
  const place = recordHandlers(caseDb, 'place', REFRESH_HINTS.activeCase);
  const alarm = recordHandlers(caseDb, 'alarm', REFRESH_HINTS.activeCase);

  /** Removes the record first and the original of its photo afterwards: no record may name a missing file. */
  const remove =
    (entity: string, photoType: EntityPhotoType | null, choose: (db: QelDb) => PartyOperations['remove']) =>
    (given: Readonly<Record<string, unknown>>, { actor }: Call): MutationResult => {
      // The entity's name also picks the field with its id: `asset` reads `assetId`. It can differ
      // from the photo type, as an alarm's photo is kept under `device`.
      const [caseId, id] = [readId(given.caseId), readId(given[`${entity}Id`])];
      const db = caseDb.ensureDb();
      // The path has to be read now, since it goes with the record. Places have no photo type, so
      // this stays `null` and no file is touched.
      const original = photoType && db.readEntityPhoto(caseId, photoType, id)?.originalPath;
      // If this throws, for instance on a refused removal, the file has not been touched yet.
      // `choose(db)` yields a bare method that is called without `this`, so these methods must not
      // depend on it.
      db.runDurableTransaction(() => choose(db)(caseId, id, actor, given.expected));
      // The photo's owner is named by its photo type, because the file's folder is built from that
      // and the id. With the entity's own name, an alarm's file would count as lying outside its
      // owner's folder and would be kept.
      const warnings =
        photoType && original
          ? removeManagedEntityPhoto(context, { caseId, entityType: photoType, entityKey: id }, original)
          : [];
      const removed = [entityRef(entity, id, { caseId })];
      return mutationResult({ removed, warnings, refreshHints: REFRESH_HINTS.activeCase });
    };

  // Each callback picks its method from the database it is handed, so no handler holds on to a
  // database from the time of registration.
  attach(caseChannels, {
    'caseAssets:list': ({ caseId }) => caseDb.ensureDb().listCaseAssets(readId(caseId)),
    'caseAssets:add': asset.add((db) => db.addCaseAsset),
    'caseAssets:update': asset.update((db) => db.updateCaseAsset),
    'caseAssets:remove': remove('asset', 'asset', (db) => db.removeCaseAsset),

    'casePeople:list': ({ caseId }) => caseDb.ensureDb().listCasePeople(readId(caseId)),
    'casePeople:add': person.add((db) => db.addCasePerson),
    'casePeople:update': person.update((db) => db.updateCasePerson),
    'casePeople:remove': remove('person', 'person', (db) => db.removeCasePerson),

    'casePlaces:list': ({ caseId }) => caseDb.ensureDb().listCasePlaces(readId(caseId)),
    'casePlaces:add': place.add((db) => db.addCasePlace),
    'casePlaces:update': place.update((db) => db.updateCasePlace),
    'casePlaces:remove': remove('place', null, (db) => db.removeCasePlace),

    'caseAlarms:list': ({ caseId }) => caseDb.ensureDb().listCaseAlarms(readId(caseId)),
    'caseAlarms:add': alarm.add((db) => db.addCaseAlarm),
    'caseAlarms:update': alarm.update((db) => db.updateCaseAlarm),
    'caseAlarms:remove': remove('alarm', 'device', (db) => db.removeCaseAlarm),
  });
}
