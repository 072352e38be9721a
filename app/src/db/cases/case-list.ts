import type { CaseSummary } from '../../shared/cases/case-summary.ts';
import { RESOLVED_FINDING_STATUSES } from '../../shared/workstream/case-work.ts';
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

/** How many rows each case has, by its id. A case without any is missing. */
type Counts = Readonly<Record<number, number>>;

export function createCaseList(
  { db }: CaseUnit,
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

  // Counted here, since SQLite takes twice as long to group the rows by their case.
  const countIn = (rows: string) => {
    const caseIds = textOf(`SELECT json_group_array(case_id) FROM ${rows}`);
    return (): Counts => {
      const counts: Record<number, number> = {};
      for (const id of JSON.parse(caseIds.get() as string)) counts[id] = (counts[id] ?? 0) + 1;
      return counts;
    };
  };
  const countEvidence = countIn('evidence');
  // Starts from the custody events, since most evidence has none.
  const countInCustody = countIn(`evidence
    WHERE id IN (SELECT evidence_id FROM evidence_custody_events)
      AND item_type IN ('evidence_file', 'physical') AND 'in_custody' = (
      SELECT resulting_state FROM evidence_custody_events WHERE evidence_id = evidence.id
      ORDER BY id DESC LIMIT 1)`);
  const countOpenTasks = countIn('tasks WHERE completed_at IS NULL');
  const resolved = RESOLVED_FINDING_STATUSES.map((status) => `'${status}'`);
  const countOpenFindings = countIn(
    `findings WHERE coalesce(status, '') COLLATE NOCASE NOT IN (${resolved})`,
  );
  const countPackages = countIn('packages');

  function listCases({ includeArchived }: { readonly includeArchived?: unknown } = {}): CaseSummary[] {
    ensureNormalizedEntitiesReady();
    const ids: readonly number[] = JSON.parse(lastChangedFirst.get() as string);
    const tags = listCaseTagsByCaseIds(ids);
    const closedAt: Readonly<Record<number, string>> = JSON.parse(closingTimes.get() as string);
    const evidence = countEvidence();
    const inCustody = countInCustody();
    const openTasks = countOpenTasks();
    const openFindings = countOpenFindings();
    const packages = countPackages();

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
