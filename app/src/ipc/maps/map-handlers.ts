/*
 * Connects the map channels to the case database. The handlers that write pass on the actor of the
 * call and answer with references to what was created, updated or removed, together with the
 * refresh hints for maps. Listing the items of a workspace returns them bare, and the heat map's
 * items come from a database job that gets the case database file. The database is asked for
 * within each call, so registering needs no open one.
 */
import { runDatabaseJob } from '../../db/backup/database-jobs.ts';
import { mapChannels } from '../../shared/channels/maps.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { writtenAnswer } from '../../utils/pack-answer.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { caseDatabaseFile } from '../workspace/encryption/case-db-security.ts';

/** The map workspaces of a case and what is drawn in them, and the items of all cases. */
export function registerMapHandlers({ attach, caseDb }: Pick<IpcHandlerContext, 'attach' | 'caseDb'>): void {
  const refreshHints = REFRESH_HINTS.maps;

  attach(mapChannels, {
    'caseMapWorkspaces:create': (given, { actor }) => {
      const caseId = readId(given.caseId);
      // If the database throws, the handler ends here, so no reference is ever reported for a
      // write that failed.
      const workspace = caseDb.ensureDb().createMapWorkspace(caseId, { name: given.name, actor });
      const created = [entityRef('mapWorkspace', workspace.id, { caseId })];
      return mutationResult({ created, refreshHints, workspace });
    },

    'caseMapWorkspaces:rename': (given, { actor }) => {
      const caseId = readId(given.caseId);
      const workspace = caseDb.ensureDb().renameMapWorkspace(caseId, readText(given.workspaceId), {
        name: given.name,
        expectedName: given.expectedName,
        actor,
      });
      const updated = [entityRef('mapWorkspace', workspace.id, { caseId })];
      return mutationResult({ updated, refreshHints, workspace });
    },

    'caseMapWorkspaces:remove': (given, { actor }) => {
      const caseId = readId(given.caseId);
      const db = caseDb.ensureDb();
      const workspaceId = readText(given.workspaceId);
      // Without given.expected, nothing is compared. With it, the check is handed over as a
      // function, so that removeMapWorkspace decides when it runs instead of it running ahead of
      // the removal.
      const assertSeen = () => given.expected && db.assertMapSeen(caseId, workspaceId, given.expected);
      const removal = db.removeMapWorkspace(caseId, workspaceId, { actor, assertSeen });
      const removed = [entityRef('mapWorkspace', removal.removedWorkspaceId, { caseId })];
      // The removal's own fields are spread last, so one named removed or refreshHints would
      // replace the value before it.
      return mutationResult({ removed, refreshHints, ...removal });
    },

    'caseMapItems:list': ({ caseId, workspaceId }) =>
      caseDb.ensureDb().readMap(readId(caseId), readText(workspaceId)).mapItems,

    'caseMapItems:add': (given, { actor }) => {
      const caseId = readId(given.caseId);
      // The payload goes to the database as it came. Only the case id is read here.
      const id = caseDb.ensureDb().addMapItem(caseId, given.payload, actor);
      return mutationResult({ created: [entityRef('mapItem', id, { caseId })], refreshHints, id });
    },

    'caseMapItems:update': (given, { actor }) => {
      const [caseId, itemId] = [readId(given.caseId), readId(given.itemId)];
      const texts = caseDb.ensureDb().updateMapItem(caseId, itemId, given.patch, actor);
      // Tells the receiver which fields the patch named, without the keys that only accompany the
      // change. A patch with label, expectedLabel and actor gives just label. A field is listed
      // even if its new value equals the old one.
      const fields = Object.keys(readRecord(given.patch)).filter(
        (name) => name !== 'actor' && !name.startsWith('expected'),
      );
      return mutationResult({
        updated: [entityRef('mapItem', itemId, { caseId, fields })],
        refreshHints,
        ...texts,
      });
    },

    'caseMapItems:remove': (given, { actor }) => {
      const [caseId, itemId] = [readId(given.caseId), readId(given.itemId)];
      caseDb.ensureDb().removeMapItem(caseId, itemId, actor, readText(given.workspaceId));
      return mutationResult({ removed: [entityRef('mapItem', itemId, { caseId })], refreshHints });
    },

    'globalHeatMap:items': async () =>
      writtenAnswer(await runDatabaseJob('listHeatItems', caseDatabaseFile(caseDb.ensureDb()))),
  });
}
