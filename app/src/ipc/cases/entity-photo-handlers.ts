/*
 * Answers the page's calls to show, set or remove an entity's photo. Reading is a plain lookup
 * that returns the stored thumbnail. A change first settles its owner, database and evidence root,
 * then runs as one intake operation that either removes the photo or takes in a new one. The work
 * receives a callback that it calls again at later steps, so that a change of workspace stops it.
 */
import { validEntityKey } from '../../db/custody/entity-photo-relocations.ts';
import { isEntityPhotoType, type PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { caseChannels } from '../../shared/channels/cases.ts';
import { QelError } from '../../shared/errors.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { runIntakeOperation } from '../../utils/files/index.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { photoInvalid } from './decode-photo.ts';
import { intakeEntityPhoto, removeEntityPhoto } from './entity-photo-intake.ts';

type GivenOwner = { readonly [Key in keyof PhotoOwner]?: unknown };

/** The reference photos of a case's people, assets, devices and vehicles. The bundle carries only a flag for each. */
export function registerEntityPhotoHandlers({
  attach,
  dataDir,
  caseDb,
  settings,
}: Pick<IpcHandlerContext, 'attach' | 'dataDir' | 'caseDb' | 'settings'>): void {
  attach(caseChannels, {
    'caseEntityPhoto:get': ({ caseId: givenId, entityType, entityKey, index }) => {
      const caseId = readId(givenId);
      if (!caseId) throw new Error('A valid case is required.');
      if (!isEntityPhotoType(entityType)) throw new Error('Unsupported entity photo type.');
      const isVehicle = entityType === 'vehicle';
      // A vehicle is found by its text key or, without one, by its position. The text "0" is
      // truthy, so the first position stays 0, while an empty index becomes -1. Other entities
      // need a numeric id, which is why only they are refused on a falsy key.
      const key = isVehicle ? readText(entityKey) || Number(readText(index) || -1) : readId(entityKey);
      if (!isVehicle && !key) throw new Error('A valid entity is required.');
      return { dataUri: caseDb.ensureDb().readEntityPhoto(caseId, entityType, key)?.thumbnail ?? '' };
    },

    'caseEntityPhoto:set': async (given, call) => {
      // Taken before anything waits, because `assertCurrent` compares later values with these two.
      // Reading them inside the operation would miss a change made while it was waiting to run.
      const db = caseDb.ensureDb();
      const evidenceRoot = settings.getConfiguredEvidenceRoot();
      const owner = readOwner(given);

      // Returns the actor so that the intake records the change under the caller confirmed at that
      // moment, not the one at the start.
      function assertCurrent(): string {
        const { actor } = call.assertCurrent();
        if (caseDb.ensureDb() === db && settings.getConfiguredEvidenceRoot() === evidenceRoot) return actor;
        throw new QelError(
          'FILE_JOB_RESOURCE_CHANGED',
          'The workspace changed during photo intake. Reload it and try again.',
        );
      }

      const changed = await runIntakeOperation(
        'entityPhotoIntake',
        (operation) => {
          const { revalidate } = call;
          const request = { db, owner, evidenceRoot, dataDir, operation, assertCurrent, revalidate };
          // Only a literal `true` removes. Any other value, such as the text "true", goes to
          // intake and fails there unless an image came along.
          return given.remove === true
            ? removeEntityPhoto(request)
            : intakeEntityPhoto(request, given.originalDataUrl, given.originalName);
        },
        { operationId: readText(given.operationId) },
      );
      const { caseId, entityType, entityKey } = owner;
      // `changed` carries the new vehicles revision when the owner is a vehicle, which the page
      // needs for its next edit of the vehicles.
      return mutationResult({
        updated: [entityRef(entityType, entityKey, { caseId, fields: ['photo'] })],
        refreshHints: REFRESH_HINTS.activeCase,
        ...owner,
        ...changed,
      });
    },
  });
}

function readOwner(given: GivenOwner): PhotoOwner {
  const caseId = readId(given.caseId);
  const entityType = readText(given.entityType).toLowerCase();
  // Vehicles live in the case's JSON under a text identity, the others under row ids, so the key
  // is read by type before `validEntityKey` judges the pair.
  const entityKey = entityType === 'vehicle' ? readText(given.entityKey) : readId(given.entityKey);
  if (caseId && isEntityPhotoType(entityType) && validEntityKey(entityType, entityKey)) {
    return { caseId, entityType, entityKey };
  }
  throw photoInvalid('Verified entity photo intake requires a valid entity and fresh authority.');
}
