import type { CaseSummary } from '../../shared/cases/case-summary.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { closingTime } from './case-rules.ts';
import type { CaseTags } from './case-tags.ts';
import type { LegacyEntities } from './legacy-entities.ts';

export interface CaseList {
  /** The last changed case first. */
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

  // Each row comes as one JSON text: ten thousand of them take half the time that their columns would.
  const listRows = (which: string) =>
    textOf(`
      SELECT json_array(id, archived, ${TEXTS})
      FROM cases ${which} ORDER BY updated_at DESC`);
  const everyCase = listRows('');
  const unarchivedCases = listRows('WHERE archived = 0');

  // Found in its index: in a row it stands behind the vehicles, whose photos can be hundreds of kilobytes.
  const closingTimes = textOf(
    'SELECT json_group_object(id, closed_at) FROM cases WHERE closed_at IS NOT NULL',
  );

  const countIn = (rows: string) => {
    const counts = textOf(`
      SELECT json_group_object(case_id, n)
      FROM (SELECT case_id, count(*) AS n FROM ${rows} GROUP BY case_id)`);
    return (): Counts => JSON.parse(counts.get() as string);
  };
  const countEvidence = countIn('evidence');
  // Most evidence has no custody event, so only what has one is looked at.
  const countInCustody = countIn(`evidence
    WHERE id IN (SELECT evidence_id FROM evidence_custody_events)
      AND item_type IN ('evidence_file', 'physical') AND 'in_custody' = (
      SELECT resulting_state FROM evidence_custody_events WHERE evidence_id = evidence.id
      ORDER BY created_at DESC, id DESC LIMIT 1)`);
  const countOpenTasks = countIn('tasks WHERE completed_at IS NULL');
  const countOpenFindings = countIn("findings WHERE lower(coalesce(status, '')) <> 'closed'");
  const countPackages = countIn('packages');

  function listCases({ includeArchived }: { readonly includeArchived?: unknown } = {}): CaseSummary[] {
    ensureNormalizedEntitiesReady();
    const rows = (includeArchived ? everyCase : unarchivedCases)
      .all()
      .map((row): ListedRow => JSON.parse(row));
    const tags = listCaseTagsByCaseIds(rows.map(([id]) => id));
    const closedAt: Readonly<Record<number, string>> = JSON.parse(closingTimes.get() as string);
    const evidence = countEvidence();
    const inCustody = countInCustody();
    const openTasks = countOpenTasks();
    const openFindings = countOpenFindings();
    const packages = countPackages();

    return rows.map(
      ([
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
      ]) => ({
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
      }),
    );
  }

  return { listCases };
}
