/*
 * Answers requests about evidence items that are already stored. A handler reads the ids and texts
 * out of the untrusted payload, lets the database or the rename and removal functions do the work,
 * and answers a change with the items and columns that the page has to refresh. The database is
 * fetched anew for each request instead of being kept from registration. The handlers that change
 * something run synchronously, except for hashing, which waits for the file and so has to check
 * its call again afterwards.
 */
import { existsSync } from 'node:fs';
import { evidenceReader } from '../../db/evidence/evidence-jobs.ts';
import type { EvidenceKey } from '../../db/evidence/evidence-lookups.ts';
import type { Untrusted } from '../../shared/channels/define.ts';
import { evidenceChannels } from '../../shared/channels/evidence.ts';
import type { EvidenceLibraryItem, LocatedLibraryItem } from '../../shared/evidence/library.ts';
import { type EntityRef, entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { hashFileWithWorker, isNameTaken } from '../../utils/files/index.ts';
import { assertManagedOriginal } from '../../utils/storage/managed-evidence-ownership.ts';
import { resolveEvidencePath } from '../../utils/storage/managed-storage.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { caseDatabaseFile } from '../workspace/encryption/runtime-passphrase.ts';
import { sanitizeEvidencePatchForRenderer } from './evidence-patch.ts';
import { removeEvidence } from './evidence-removal.ts';
import { renameEvidence } from './evidence-rename.ts';

const refreshHints = REFRESH_HINTS.evidence;

/** Listing, editing, checking, renaming and removing the items that are already in a case. */
export function registerEvidenceHandlers(
  context: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir' | 'settings'>,
): void {
  const { attach, caseDb, dataDir, settings } = context;

  // Lock and unlock differ only in the value that is fixed at registration; the item and the actor
  // come with the request.
  const setLock =
    (isLocked: boolean) =>
    (given: Untrusted<EvidenceKey>, { actor }: Call) => {
      const key = readKey(given);
      caseDb.ensureDb().editEvidenceLock(key, isLocked, actor);
      return updated(key, ['locked_at']);
    };

  attach(evidenceChannels, {
    'evidence:list': ({ caseId }) => caseDb.ensureDb().listEvidence(readId(caseId)),

    'evidence:usageCounts': () => {
      const db = caseDb.ensureDb();
      // A large library is read through evidenceReader, which is given the database file instead
      // of the open connection. Both ways have to return the same shape.
      return db.hasLargeLibrary()
        ? evidenceReader.run('countUsage', caseDatabaseFile(db))
        : db.getEvidenceUsageCounts();
    },

    'evidence:library': async (options) => {
      const db = caseDb.ensureDb();
      const page = db.hasLargeLibrary()
        ? await evidenceReader.run('readLibrary', {
            ...caseDatabaseFile(db),
            stamp: db.getChangeStamp(),
            options,
          })
        : db.listEvidenceLibrary(options);
      // Paths and existence are worked out after either kind of read, so they reflect the disk at
      // the time of this request.
      return { ...page, items: page.items.map(locate) };
    },

    'evidence:logAccess': (given, { actor }) => {
      const action = readText(given.action).toLowerCase();
      // The case in the answer comes from the database, since a request may come without one.
      return { ok: true, caseId: caseDb.ensureDb().recordEvidenceAccess(readKey(given), action, actor) };
    },

    'evidence:update': (given, { actor }) => {
      // Checked once before the loop, so a patch with a forbidden field or value changes none of
      // the items.
      const patch = sanitizeEvidencePatchForRenderer(given.patch);
      const db = caseDb.ensureDb();
      const changed: EntityRef[] = [];
      // Accepts one id or a list of them. An empty list edits nothing and returns an empty result.
      for (const evidenceId of [given.evidenceId].flat()) {
        const key = readKey({ ...given, evidenceId });
        try {
          // Items are edited one by one, and an edit that succeeded stays. For the ids 4, 5 and 6
          // with a fault at 5, the answer names only 4, and 6 isn't tried. A fault at 4 is thrown,
          // as nothing has changed yet.
          db.editEvidenceMetadata(key, patch, actor);
        } catch (error) {
          if (changed.length) break; // The page asks again for the rest, and is then told the reason.
          throw error;
        }
        changed.push(refTo(key, Object.keys(patch)));
      }
      return mutationResult({ updated: changed, refreshHints });
    },

    'evidence:noteSet': (given, { actor }) => {
      const key = readNumericKey(given);
      // The text that comes back is the stored one. It can be longer than the text sent: if the
      // stored note isn't the expected one, both are kept.
      const { text: note, hasConflict } = caseDb
        .ensureDb()
        .editEvidenceNote(key, given.note, actor, given.expected);
      // Hides the function of the same name within this handler. The reference is to the note, not
      // to the item, and lists no columns.
      const updated = entityRef('evidenceNote', key.evidenceId, { caseId: key.caseId });
      return mutationResult({ updated: [updated], refreshHints, note, hasConflict });
    },

    'evidence:setFlags': (given, { actor }) => {
      const key = readNumericKey(given);
      const flags = caseDb.ensureDb().editEvidenceFlags(key, given.flags, actor);
      return { ...updated(key, ['flags']), flags };
    },

    'evidence:lock': setLock(true),
    'evidence:unlock': setLock(false),

    'evidence:rename': (given, { actor }) => {
      const key = readKey(given);
      // Asks for the key, not for a value: a missing key keeps the stored code, while an empty
      // text clears it.
      const hasLocation = 'namingLocationCode' in given;
      const { storedName, path } = renameEvidence({
        ...key,
        db: caseDb.ensureDb(),
        dataDir,
        actor,
        newName: readText(given.newName),
        namingLocationCode: hasLocation ? readText(given.namingLocationCode) : undefined,
        expectedName: 'expectedName' in given ? readText(given.expectedName) : undefined,
      });
      const fields = ['stored_name', 'path', ...(hasLocation ? ['naming_location_code'] : [])];
      return { ...updated(key, fields), storedName, path };
    },

    'evidence:remove': (given, { actor }) => {
      const key = readKey(given);
      const db = caseDb.ensureDb();
      const { root, defaultRoot } = settings.getConfiguredEvidenceRootInfo();
      const { expected } = given;
      // A warning doesn't mean that the removal failed. The record is gone by then, so the item is
      // reported as removed either way.
      const cleanupWarning = removeEvidence({ ...key, db, dataDir, root, defaultRoot, actor, expected });
      const removed = [entityRef('evidence', key.evidenceId, { caseId: key.caseId })];
      return mutationResult({ removed, refreshHints, cleanupWarning });
    },

    'evidence:hash': async (given, call) => {
      const key = readKey(given);
      const row = caseDb.ensureDb().getCustodyEvidenceRow(key);
      if (!row) throw new Error('Evidence not found');
      const path = resolveEvidencePath(row);
      // An item without any path is an error, while a path whose file is gone goes on and is
      // recorded as a missing original.
      if (!path) throw new Error('File not found on disk');
      const isThere = isNameTaken(path);
      // Has to come before the hashing, so that a file outside managed storage is neither read nor
      // has its hash stored.
      if (isThere) assertManagedOriginal(row, dataDir, { subject: 'This file', what: 'verify it' });
      const hash = isThere ? await hashFileWithWorker(path) : null;
      // Other requests can run while the file is hashed. The call is therefore checked again, and
      // the actor and the database are taken afresh instead of from before the wait.
      const { actor } = call.assertCurrent();
      const db = caseDb.ensureDb();
      const verification =
        hash === null
          ? db.recordMissingOriginal(key, path, actor)
          : db.recordEvidenceHash(key, { path, hash }, actor);
      // The first hash becomes the baseline. A later check leaves the baseline alone and reports
      // the columns of its own result.
      const fields = verification.baselineCreated
        ? ['sha256_hash']
        : ['verified_at', 'last_verified_hash', 'last_verify_result'];
      return { ...updated(key, fields), ...verification };
    },
  });
}

const readKey = ({ caseId, evidenceId }: Untrusted<EvidenceKey>): EvidenceKey => ({
  caseId: readId(caseId),
  evidenceId: readId(evidenceId),
});

/** For the channels that don't accept an id sent as text: such a key finds no item. */
export const readNumericKey = (given: Untrusted<EvidenceKey>): EvidenceKey =>
  readKey(typeof given.caseId === 'number' && typeof given.evidenceId === 'number' ? given : {});

const refTo = ({ caseId, evidenceId }: EvidenceKey, fields: readonly string[]): EntityRef =>
  entityRef('evidence', evidenceId, { caseId, fields });

const updated = (key: EvidenceKey, fields: readonly string[]) =>
  mutationResult({ updated: [refTo(key, fields)], refreshHints });

/** Synchronous: a page's 250 checks take about a millisecond, and many times that through the thread pool. */
function locate(item: EvidenceLibraryItem): LocatedLibraryItem {
  const path = resolveEvidencePath(item);
  // existsSync returns false rather than throwing, so one item without a usable path can't make
  // the whole page fail.
  return { ...item, path, fileExists: existsSync(path) };
}
