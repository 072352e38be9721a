/*
 * Turns database operations into request handlers that differ only in the kind of record. A
 * handler is made in two steps: the outer call fixes which operation to use, the inner one takes a
 * request and its caller. The inner one reads the IDs, opens the database, runs the operation and
 * answers with what changed. The actor comes from the call and not from the request.
 */
import type { QelDb } from '../../db/qel-db.ts';
import type { AddedRecord, DeletedRecord, UpdatedRecord } from '../../shared/cases/case-changes.ts';
import { type MergedFields, mergeWarnings } from '../../shared/cases/note-merge.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { readId, readRecord } from '../../shared/values/read.ts';
import type { Call } from '../access/call.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';

type Given = Readonly<Record<string, unknown>>;

/**
 * Builds the add, update and delete handlers for one kind of record. A `task` sends its id as `taskId`; `choose`
 * picks the database operation.
 */
export function recordHandlers(
  { ensureDb }: Pick<CaseDatabase, 'ensureDb'>,
  entity: string,
  refreshHints: readonly string[],
) {
  const idsIn = (given: Given) => ({ caseId: readId(given.caseId), id: readId(given[`${entity}Id`]) });

  return {
    add:
      (choose: (db: QelDb) => (caseId: number, payload: unknown, actor: string) => number) =>
      (given: Given, { actor }: Call): AddedRecord => {
        const { caseId } = idsIn(given);
        // The database is fetched per request, not when the handler is built. The chosen operation
        // is called without its object, so it must not rely on `this`.
        const id = choose(ensureDb())(caseId, given.payload, actor);
        return mutationResult({ created: [entityRef(entity, id, { caseId })], refreshHints, id });
      },

    update:
      (choose: (db: QelDb) => (caseId: number, id: number, patch: unknown, actor: string) => MergedFields) =>
      (given: Given, { actor }: Call): UpdatedRecord => {
        const { caseId, id } = idsIn(given);
        const patch = readPatch(given.patch);
        // The patch in the audit row names who sent it.
        const outcome = choose(ensureDb())(caseId, id, { ...patch, actor }, actor);
        // Taken from the patch before the host's actor joins it: `{ status, actor }` from the page
        // gives `['status']`.
        const updated = entityRef(entity, id, { caseId, fields: Object.keys(patch) });
        return mutationResult({
          updated: [updated],
          refreshHints,
          warnings: mergeWarnings(outcome),
          merged: outcome.merged,
        });
      },

    delete:
      (choose: (db: QelDb) => (caseId: number, id: number, actor: string, expected?: unknown) => unknown) =>
      (given: Given, { actor }: Call): DeletedRecord => {
        const { caseId, id } = idsIn(given);
        // `expected` is passed on as it came, or as undefined; judging it is up to the operation.
        choose(ensureDb())(caseId, id, actor, given.expected);
        return mutationResult({ deleted: [entityRef(entity, id, { caseId })], refreshHints });
      },
  };
}

/** A patch without its actor, whom only the host names. */
export function readPatch(value: unknown): Given {
  // The rest pattern makes a copy, so the request itself keeps its actor.
  const { actor, ...patch } = readRecord(value);
  return patch;
}
