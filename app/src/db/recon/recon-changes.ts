import { RECON_CHANGE } from '../../shared/recon/recon-records.ts';
import { readList, readRecord } from '../../shared/values/read.ts';
import { wordsOf } from '../concurrent-edits.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { withExcerpts } from '../workstream/audit-log.ts';

/** A field that a patch may change: its column, and how the page's value is read. Null clears the column. */
type PatchField<Row> = {
  readonly [Column in keyof Row]: readonly [column: Column, read: (value: unknown) => Row[Column]];
}[keyof Row];

export type PatchFields<Row> = Readonly<Record<string, PatchField<Row>>>;

/** The fields that a patch gives, in their fixed order, and their columns with the new values. */
export function readReconPatch<Row>(fields: PatchFields<Row>, patch: unknown) {
  const given = readRecord(patch);
  const changedFields = Object.keys(fields).filter((name) => given[name] !== undefined);
  const columns = Object.fromEntries(
    changedFields.map((name) => {
      const [column, read] = fields[name] as PatchField<Row>;
      return [column, read(given[name])];
    }),
  ) as Partial<Row>;
  return { changedFields, columns };
}

/** For the audit row of a patch: the fields that say something else now. `record` names it, as in “Gate”. */
export const describeReconPatch = <Row>(
  record: string,
  fields: PatchFields<Row>,
  before: Row,
  after: Partial<Row>,
) => ({
  changes: Object.entries(fields).flatMap(([name, [column]]) => {
    const textOf = (value: unknown) => (name.startsWith('is') ? Boolean(value) : (value ?? ''));
    const [was, is] = [textOf(before[column]), textOf(after[column])];
    if (after[column] === undefined || was === is) return [];
    return [{ label: `${wordsOf(name)} of ${record}`, before: was, after: is }];
  }),
});

/** For the audit row of a clip that was moved: where it stood, and where it stands now. */
export const movedClip = <Row extends { readonly clip_start_at: string | null }>(
  { clip_start_at: before }: Row,
  { clip_start_at: after }: Partial<Row>,
) => (after === undefined || after === before ? {} : { clipStartAt: { before, after } });

export interface ReconChanges {
  /**
   * Runs the work in one transaction that holds the write lock. A change without a name an auditor would ask for, such
   * as a stored view, needs no audit row.
   */
  change<Result>(isAudited: boolean, work: () => Result): Result;
  /**
   * Throws if the patch would replace a label that another user has given the clip since the page showed `expected`.
   * `idKey` names the clip's id in audit rows.
   */
  assertLabelAsShown(
    caseId: number,
    clip: { readonly id: number; readonly label: string | null },
    idKey: 'clipId' | 'mapClipId',
    patch: unknown,
  ): void;
  /** `what` is the message without its first word, by which a change of a reconstruction is found: "clip removed". */
  audit(caseId: number, actor: string | undefined, what: string, meta: object): void;
}

/** Unlike other changes of a case, those of a reconstruction leave its `updated_at` alone. */
export const reconChanges = ({
  runImmediateTransaction,
  unaudited,
  addLog,
  changedMeanwhile,
}: CaseUnit): ReconChanges => ({
  change: (isAudited, work) =>
    isAudited
      ? runImmediateTransaction(work)
      : unaudited('Only the view or the time of the change is stored.', work),
  assertLabelAsShown(caseId, { id, label }, idKey, patch) {
    const { label: mine, expected } = readRecord(patch);
    const { label: shown } = readRecord(expected);
    if (mine === undefined || shown === undefined || [mine, shown].includes(label ?? '')) return;
    throw changedMeanwhile(
      caseId,
      `The clip's label is now “${label}”`,
      ({ meta }) => meta[idKey] === id && readList(meta.changedFields).includes('label'),
    );
  },
  audit(caseId, actor, what, meta) {
    const row = { caseId, actor: actor || 'User', message: RECON_CHANGE + what, meta: withExcerpts(meta) };
    addLog({ level: 'Audit', category: 'Case', ...row });
  },
});

/** Reads a number of the page; null for anything else. */
export const sentNumber = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null;

export const sentFlag = (value: unknown): 0 | 1 => (value ? 1 : 0);
export const jsonList = (value: unknown): string => JSON.stringify(Array.isArray(value) ? value : []);
export const jsonRecord = (value: unknown): string => JSON.stringify(readRecord(value));
