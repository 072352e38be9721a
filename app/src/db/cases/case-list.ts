import type { CaseSummary } from '../../shared/cases/case-summary.ts';
import { RESOLVED_FINDING_STATUSES } from '../../shared/workstream/case-work.ts';
import { prepareLoggedCases } from '../logged-cases.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { closingTime } from './case-rules.ts';
import type { CaseTags } from './case-tags.ts';
import type { LegacyEntities } from './legacy-entities.ts';

export interface CaseList {
  /** Most recently changed first. */
  listCases(options?: { readonly includeArchived?: unknown }): CaseSummary[];
}

interface Needs extends LegacyEntities {
  readonly listCaseTagsByCaseIds: CaseTags['listCaseTagsByCaseIds'];
}

const TEXTS = [
  'case_no',
  'title',
  'description',
  'type',
  'priority',
  'status',
  'investigator',
  'secondary_investigator',
  'final_reviewer',
  'location_code',
  'classification_code',
  'opened_at',
  'updated_at',
] as const;

type TextsOf<Columns extends readonly unknown[]> = { readonly [Index in keyof Columns]: string | null };
type ListedRow = readonly [id: number, archived: 0 | 1, ...TextsOf<typeof TEXTS>];

/** How many rows each case has, by its id. A case without any may be missing. */
type Counts = Record<number, number>;

export function createCaseList(
  { db, runTransaction }: CaseUnit,
  { ensureNormalizedEntitiesReady, listCaseTagsByCaseIds }: Needs,
): CaseList {
  const textOf = (query: string) => db.prepare<[], string>(query).pluck();

  // Sort only the ids: sorting whole rows takes as long as reading them.
  const lastChangedFirst = textOf(
    'SELECT json_group_array(id) FROM (SELECT id FROM cases ORDER BY updated_at DESC, id)',
  );

  // Each row is read as one JSON text, which halves the time for ten thousand rows.
  const everyCase = textOf(`SELECT json_array(id, archived, ${TEXTS}) FROM cases`);
  const unarchivedCases = textOf(`SELECT json_array(id, archived, ${TEXTS}) FROM cases WHERE archived = 0`);

  // Read from an index: in the row, this column comes after the vehicles, whose photos can be hundreds of kilobytes.
  const closingTimes = textOf(
    'SELECT json_group_object(id, closed_at) FROM cases WHERE closed_at IS NOT NULL',
  );

  /** `among` is a condition that only speeds up the count of all cases. */
  const countIn = (table: string, condition = 'TRUE', among = 'TRUE') => {
    const ofAll = textOf(`
      SELECT json_group_object(case_id, number) FROM (
        SELECT case_id, count(*) AS number FROM ${table} WHERE ${among} AND ${condition} GROUP BY case_id)`);
    const ofCase = db
      .prepare<[caseId: number], number>(`SELECT count(*) FROM ${table} WHERE case_id = ? AND ${condition}`)
      .pluck();
    return {
      countAll: (): Counts => JSON.parse(ofAll.get() as string),
      countInCase: (caseId: number) => ofCase.get(caseId) ?? 0,
    };
  };
  const resolved = RESOLVED_FINDING_STATUSES.map((status) => `'${status}'`);
  const counted = [
    countIn('evidence INDEXED BY idx_evidence_case_upd'), // The shortest index in the order of the cases.
    countIn(
      'evidence',
      `item_type IN ('evidence_file', 'physical') AND 'in_custody' = (
        SELECT resulting_state FROM evidence_custody_events WHERE evidence_id = evidence.id
        ORDER BY id DESC LIMIT 1)`,
      'id IN (SELECT evidence_id FROM evidence_custody_events)', // Most evidence has none.
    ),
    countIn('tasks', 'completed_at IS NULL'),
    countIn('findings', `coalesce(status, '') COLLATE NOCASE NOT IN (${resolved})`),
    countIn('packages'),
  ];

  const { readNewestLogId, readLoggedSince } = prepareLoggedCases(db);
  let kept: { readonly logId: number; readonly counts: readonly Counts[] } | undefined;

  /**
   * Counts all rows only once, and then again only in cases with new audit rows, which every change of what is counted
   * has, whoever makes it.
   */
  function readCounts(): readonly Counts[] {
    // What a transaction has written may be rolled back, and others then write under the same ids.
    if (db.inTransaction) return counted.map(({ countAll }) => countAll());
    return runTransaction(() => {
      const logId = readNewestLogId();
      const { counts } = kept ?? { counts: counted.map(({ countAll }) => countAll()) };
      for (const caseId of kept ? readLoggedSince(kept.logId) : []) {
        for (const [index, { countInCase }] of counted.entries()) {
          (counts[index] as Counts)[caseId] = countInCase(caseId);
        }
      }
      kept = { logId, counts };
      return counts;
    });
  }

  function listCases({ includeArchived }: { readonly includeArchived?: unknown } = {}): CaseSummary[] {
    ensureNormalizedEntitiesReady();
    const ids: readonly number[] = JSON.parse(lastChangedFirst.get() as string);
    const tags = listCaseTagsByCaseIds(ids);
    const closedAt: Readonly<Record<number, string>> = JSON.parse(closingTimes.get() as string);
    const [evidence = {}, inCustody = {}, openTasks = {}, openFindings = {}, packages = {}] = readCounts();

    const listed: Record<number, CaseSummary> = {};
    for (const row of (includeArchived ? everyCase : unarchivedCases).all()) {
      const [
        id,
        archived,
        caseNo,
        title,
        description,
        type,
        priority,
        status,
        investigator,
        secondaryInvestigator,
        finalReviewer,
        locationCode,
        classificationCode,
        openedAt,
        updatedAt,
      ]: ListedRow = JSON.parse(row);
      listed[id] = {
        id,
        caseNo: caseNo ?? '',
        title: title ?? '',
        description: description ?? '',
        type: type ?? '',
        priority: priority || 'MED',
        status: archived ? 'Archived' : status || 'Active',
        archived: archived === 1,
        investigator: investigator ?? '',
        secondaryInvestigator: secondaryInvestigator ?? '',
        finalReviewer: finalReviewer ?? '',
        locationCode: locationCode ?? '',
        classificationCode: classificationCode ?? '',
        openedAt: openedAt ?? '',
        updatedAt: updatedAt ?? '',
        closedAt: closingTime(status, closedAt[id] ?? null, updatedAt),
        tags: tags.get(id) ?? [],
        evidenceCount: evidence[id] ?? 0,
        custodyCount: inCustody[id] ?? 0,
        openTasksCount: openTasks[id] ?? 0,
        openFindingsCount: openFindings[id] ?? 0,
        packagesCount: packages[id] ?? 0,
      };
    }
    return ids.map((id) => listed[id]).filter((summary) => summary !== undefined);
  }

  return { listCases };
}
