import type { RunResult } from 'better-sqlite3-multiple-ciphers';
import { type NamedList, withNumber } from '../../shared/cases/namesakes.ts';
import type { MergedFields } from '../../shared/cases/note-merge.ts';
import { withFormerName } from '../../shared/text.ts';
import { readRecord } from '../../shared/values/read.ts';
import type { Conflict } from '../changed-meanwhile.ts';
import { asSent, describeEdits, describeFields, isAsShown, reconcileEdits } from '../concurrent-edits.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { withExcerpts } from '../workstream/audit-log.ts';
import { prepareLinkRemoval } from './link-removal.ts';
import { createNumberReader } from './record-numbers.ts';

type Given = Readonly<Record<string, unknown>>;

/** What differs between the kinds of party. Values are keyed by column name. */
export interface PartyKind<Row, Values> {
  readonly noun: string;
  /** The noun in the audit log, where it differs. */
  readonly auditNoun?: string;
  readonly idKey: string;
  readonly list: NamedList;
  /** What manual links call a party of this kind. */
  readonly linkType: string;
  readonly statements: {
    readonly get: { get(id: number, caseId: number): Row | undefined };
    readonly insert: {
      run(row: Values & { case_id: number; created_at: string; updated_at: string }): RunResult;
    };
    readonly update: { run(row: Values & { id: number; case_id: number; updated_at: string }): RunResult };
    readonly remove: { run(id: number, caseId: number): RunResult };
  };
  readonly toRecord: (row: Row) => object;
  readonly toValues: (given: Given) => Values;
  /** Strips the members that a payload or patch may not set, or refuses it. */
  readonly accept?: (given: Given) => Given;
  readonly nameOf: (values: Values) => string;
  /** The name after an update. Defaults to `nameOf` the new values. */
  readonly nameOfUpdated?: (values: Values, before: Values) => string;
  /** Runs before a party is removed. */
  readonly beforeRemoval: (caseId: number) => void;
  /** Runs within each change. */
  readonly afterChange?: (caseId: number) => void;
}

export interface PartyOperations {
  readonly add: (caseId: number, payload: unknown, actor: string) => number;
  /**
   * Members that the patch lacks stay as they are. Its `expected` holds the whole party as the page had shown it, so
   * that another user's changes are kept or the patch is refused.
   */
  readonly update: (caseId: number, id: number, patch: unknown, actor: string) => MergedFields;
  /** Returns false when the case has no such party. Throws if it isn't `expected` any more. */
  readonly remove: (caseId: number, id: number, actor: string, expected?: unknown) => boolean;
}

export function createPartyOperations<Row, Values extends object>(
  { db, changeCase, changedMeanwhile }: CaseUnit,
  {
    noun,
    auditNoun = noun,
    idKey,
    list,
    linkType,
    statements,
    toRecord,
    toValues,
    accept = (given) => given,
    nameOf,
    nameOfUpdated = nameOf,
    beforeRemoval,
    afterChange,
  }: PartyKind<Row, Values>,
): PartyOperations {
  const options = { category: 'Case', requireEditable: true } as const;
  const removeLinks = prepareLinkRemoval(db, [linkType]);
  const readNumbers = createNumberReader(db);

  const nameOfRecord = (record: Given) => nameOf(toValues(record));
  const refusal = (caseId: number, id: number, conflicts: string | readonly Conflict[]) =>
    changedMeanwhile(
      caseId,
      conflicts,
      ({ meta }, field) => meta[idKey] === id && (!field || field in readRecord(meta.patch)),
    );

  /** For the audit log: who no. 16 is today stands only there. */
  const nameApart = (caseId: number, id: number, name: string) =>
    withNumber(name, readNumbers(list, caseId).get(String(id)));
  const describe = (event: string, name: string) => `${auditNoun} ${event}${name && `: ${name}`}`;

  return {
    add(caseId, payload, actor) {
      const values = toValues(accept(readRecord(payload)));
      return changeCase(caseId, actor, options, (now) => {
        const row = { ...values, case_id: caseId, created_at: now, updated_at: now };
        const id = Number(statements.insert.run(row).lastInsertRowid);
        afterChange?.(caseId);
        const name = nameApart(caseId, id, nameOf(values));
        const record = { ...toRecord(statements.get.get(id, caseId) as Row) };
        return {
          result: id,
          message: describe('added', name),
          meta: withExcerpts({ [idKey]: id, ...describeFields(record) }),
        };
      });
    },

    update(caseId, id, given, actor) {
      const { expected, ...edits } = accept(readRecord(given));
      return changeCase(caseId, actor, options, (now) => {
        const stored = statements.get.get(id, caseId);
        if (!stored) throw new Error(`${noun} not found`);
        const before = { ...toRecord(stored) };
        const { edits: patch, ...result } = expected
          ? reconcileEdits({
              stored: before,
              // As it would be stored: right after a save, the page shows an amount or a date as it was typed.
              shown: { ...toRecord({ ...stored, ...toValues(readRecord(expected)) }) },
              edits,
              nameOf: nameOfRecord,
              refusal: (conflicts) => refusal(caseId, id, conflicts),
            })
          : asSent(edits);
        const values = toValues({ ...before, ...patch });
        const formerName = nameApart(caseId, id, nameOfRecord(before));
        statements.update.run({ ...values, id, case_id: caseId, updated_at: now });
        const newName = nameOfUpdated(values, toValues(before));
        // One that is named as before keeps its number, too: its name may have been emptied.
        const name =
          newName === nameOfRecord(before)
            ? formerName
            : withFormerName(nameApart(caseId, id, newName), formerName);
        afterChange?.(caseId);
        const after = { ...toRecord(statements.get.get(id, caseId) as Row) };
        return {
          result,
          message: describe('updated', name),
          meta: withExcerpts({
            [idKey]: id,
            // Where the message names nobody, the row still does.
            ...(!name && formerName && { name: formerName }),
            ...describeEdits(withoutThumbnail(patch), before, after),
          }),
        };
      });
    },

    remove: (caseId, id, actor, expected) =>
      changeCase(caseId, actor, options, () => {
        const stored = statements.get.get(id, caseId);
        if (!stored) return { result: false };
        const record = { ...toRecord(stored) };
        if (expected && !isAsShown(record, readRecord(expected))) {
          throw refusal(caseId, id, `${nameOfRecord(record) || noun} has changed`);
        }
        const name = nameApart(caseId, id, nameOfRecord(record));
        beforeRemoval(caseId);
        statements.remove.run(id, caseId);
        const removedLinkCount = removeLinks(id);
        afterChange?.(caseId);
        return {
          result: true,
          message: describe('removed', name),
          meta: withExcerpts({
            [idKey]: id,
            removedLinkCount,
            ...describeFields(record),
            ...photoOf(record),
          }),
        };
      }),
  };
}

/** The original of the photo goes with its party, and then the log alone tells which one it was. */
function photoOf(record: Given): object {
  if (!record.photo && !record.photoOriginalPath) return {};
  const { photoOriginalName: originalName, photoOriginalSize: sizeBytes, photoOriginalHash: sha256 } = record;
  return { photo: { originalName, sizeBytes, sha256 } };
}

/** A patch as the audit log keeps it: a thumbnail would be larger than all the rest. */
function withoutThumbnail({ hasPhoto, photo, ...patch }: Given): Given {
  return photo === undefined ? patch : { ...patch, photoChanged: true };
}
