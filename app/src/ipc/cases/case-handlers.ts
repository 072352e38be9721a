/*
 * Answers the page's requests about cases: it reads the given values, calls the case database, and
 * returns what changed along with hints on what to refresh. Writes take their `actor` from the
 * call. Cases with more than 1000 evidence items are treated apart: listing them starts the
 * evidence worker, opening one begins to write its graph, and its bundle is put together from two
 * reads. The database is fetched anew in each request rather than kept.
 */
import { withoutPhoto } from '../../db/cases/case-bundle.ts';
import { evidenceReader } from '../../db/evidence/evidence-jobs.ts';
import { writeCaseGraph } from '../../db/graph/graph-jobs.ts';
import type { EvidenceItem } from '../../shared/cases/evidence-item.ts';
import { mergeWarnings } from '../../shared/cases/note-merge.ts';
import { caseChannels } from '../../shared/channels/cases.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { writtenList } from '../../utils/pack-answer.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { caseDatabaseFile } from '../workspace/encryption/case-db-security.ts';
import { createCaseWithGeneratedNumberRetry } from './create-numbered-case.ts';
import { removeManagedEntityPhoto } from './entity-photo-storage.ts';
import { readPatch } from './record-handlers.ts';

/** Longer lists are read in a worker, while the host answers other requests. */
const MAX_EVIDENCE_READ_HERE = 1000;

/** Listing, creating, opening and updating cases. */
export function registerCaseHandlers(
  context: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir' | 'settings'>,
): void {
  const { attach, caseDb, settings } = context;

  attach(caseChannels, {
    'cases:list': (options) => {
      const cases = caseDb.ensureDb().listCases(options);
      // Starts the worker while the user is still choosing, so that `case:getBundle` needn't wait
      // for it. A case with exactly 1000 items is still read here; one with 1001 needs the worker.
      if (cases.some(({ evidenceCount }) => evidenceCount > MAX_EVIDENCE_READ_HERE)) evidenceReader.start();
      return cases;
    },

    'case:create': (given, { actor }) => {
      // `actor` follows the given fields, so a field of that name in the request can't replace it.
      // The settings are passed as a function, which lets the callee read them when it needs a
      // number.
      const created = createCaseWithGeneratedNumberRetry(
        caseDb.ensureDb(),
        { ...given, actor },
        settings.getCaseNumberingSettingsSafe,
      );
      return mutationResult({
        created: [entityRef('case', created.caseId)],
        refreshHints: [...REFRESH_HINTS.cases, ...REFRESH_HINTS.activeCase],
        ...created,
      });
    },

    'case:setActive': (given, { actor }) => {
      // Without a usable id this becomes `null`, which means that no case is open.
      const caseId = readId(given.caseId) || null;
      const db = caseDb.ensureDb();
      // The callback has no wait in it, so no other request of this process can come between the
      // two stamps. The later one also marks the state of the database for which the graph is
      // written.
      const changeStamps = db.unaudited('the open case is no part of any record', () => {
        const before = db.getChangeStamp();
        db.setActiveCase(actor, caseId);
        return [before, db.getChangeStamp()] as const;
      });
      if (caseId && db.countEvidence(caseId) > MAX_EVIDENCE_READ_HERE) {
        // Link Analysis then needn't wait. A failure is told when it asks.
        writeCaseGraph({ ...caseDatabaseFile(db), stamp: changeStamps[1] }, caseId).catch(() => {});
      }
      return mutationResult({
        updated: [entityRef('activeCase', caseId)],
        refreshHints: REFRESH_HINTS.activeCase,
        changeStamps,
      });
    },

    'case:getChangeStamp': () => caseDb.ensureDb().getChangeStamp(),

    'case:getNewestLogId': ({ caseId }) => caseDb.ensureDb().getNewestLogId(readId(caseId)),

    'case:getOthersChanges': ({ caseId, sinceLogId, startingWith, limit }, { actor }) =>
      caseDb.ensureDb().getOthersChanges(readId(caseId), {
        actor,
        sinceLogId: readId(sinceLogId),
        startingWith: readText(startingWith),
        limit: readId(limit) || undefined,
      }),

    'case:getBundle': async (given) => {
      const db = caseDb.ensureDb();
      const caseId = readId(given.caseId);
      // Decided once and used for both the bundle and the worker, so the evidence is read in
      // exactly one of the two places.
      const isReadHere = db.countEvidence(caseId) <= MAX_EVIDENCE_READ_HERE;
      // Being async, it turns a throw into a rejection, which `Promise.all` handles together with
      // the worker's. A direct throw would leave the worker's promise with nobody to handle its
      // failure.
      const readBundle = async () =>
        db.getCaseBundle(caseId, {
          mapWorkspaceId: readText(given.mapWorkspaceId) || null,
          includeEntityPhotos: false,
          includeEvidence: isReadHere,
        });
      if (isReadHere) return readBundle();
      const job = { ...caseDatabaseFile(db), caseId };
      // If the newest entry is 40 and another user's change is logged as 41 during the reads, the
      // page later asks for changes since 40 and gets it. An id taken afterwards would be 41, and
      // a change that one of the reads had missed would never be told.
      const newestLogId = db.getNewestLogId(caseId); // Before either of the reads.
      const [evidence, bundle] = await Promise.all([evidenceReader.run('listEvidence', job), readBundle()]);
      // A bundle that wasn't found is returned as it is. Otherwise the worker's evidence and the
      // earlier log id replace whatever the bundle holds under these names.
      return bundle && { ...bundle, evidence: writtenList<EvidenceItem>(evidence), newestLogId };
    },

    'case:update': (given, { actor }) => {
      const caseId = readId(given.caseId);
      const patch = readPatch(given.patch);
      const db = caseDb.ensureDb();
      // Kept as a function so that the same update can run by itself or inside the durable
      // transaction.
      const update = () => db.updateCase(caseId, { ...patch, actor });
      // The photos of removed vehicles are deleted next, so the commit must survive a power cut.
      const { droppedVehiclePhotos, vehicles, hasConflict, ...stored } =
        patch.removedVehicleIds || readRecord(patch.vehicles).remove
          ? db.runDurableTransaction(update)
          : update();
      // Runs only after the update has returned. If the files went first and the update then
      // failed, the records would point to photos that no longer exist. Trouble with a file
      // becomes a warning, since the update is already stored.
      const photoWarnings = droppedVehiclePhotos.flatMap(({ entityKey, filePath }) =>
        removeManagedEntityPhoto(context, { caseId, entityType: 'vehicle', entityKey }, filePath),
      );
      // The paths of the dropped photos were taken out of `stored` above and so aren't sent along.
      // `vehicles` is added only if the update returned it, and without the photos.
      return mutationResult({
        updated: [entityRef('case', caseId, { fields: Object.keys(patch) })],
        refreshHints: REFRESH_HINTS.activeCase,
        warnings: [...mergeWarnings({ hasConflict }), ...photoWarnings],
        ...stored,
        ...(vehicles && { vehicles: vehicles.map(withoutPhoto) }),
      });
    },

    'caseTags:set': (given, { actor }) => {
      const caseId = readId(given.caseId);
      const db = caseDb.ensureDb();
      db.setCaseTags(caseId, given.tags, actor);
      // The tags are read back after the write, so the page gets what is stored rather than what
      // it sent.
      return mutationResult({
        updated: [entityRef('caseTags', caseId, { caseId })],
        refreshHints: REFRESH_HINTS.activeCase,
        tags: db.listCaseTags(caseId),
      });
    },

    'case:addAnnotation': (given, { actor }) => {
      const caseId = readId(given.caseId);
      const message = readText(given.message);
      // Refused before the database is touched, so an empty annotation leaves no entry.
      if (!message) throw new Error('Annotation message is required');
      caseDb.ensureDb().addManualAnnotation(caseId, message, actor);
      return mutationResult({
        created: [entityRef('annotation', null, { caseId })],
        refreshHints: REFRESH_HINTS.notes,
      });
    },

    'notes:update': (given, { actor }) => {
      const caseId = readId(given.caseId);
      const patch = readPatch(given.patch);
      // As with cases, `actor` comes last and overrides one in the patch.
      const stored = caseDb.ensureDb().updateNotes(caseId, { ...patch, actor });
      return mutationResult({
        updated: [entityRef('notes', caseId, { fields: Object.keys(patch) })],
        refreshHints: REFRESH_HINTS.notes,
        ...stored,
      });
    },
  });
}
