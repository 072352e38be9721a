import { QelError } from '../../../shared/errors.ts';
import type { CaseUnit } from '../../unit-of-work.ts';
import { createGraphNodeResolver } from '../graph-node-resolver.ts';

const OF_EVIDENCE = ['evidence_custody_events', 'evidence_notes'];
const OF_SESSIONS = ['recon_events', 'recon_sources', 'recon_clips', 'recon_map_clips'];
/** Order matters: a locked map state must be deleted before its snapshot. Other tables cascade from the case's row. */
const OF_CASE = [
  'evidence',
  'recon_sessions',
  'case_alarms',
  'case_map_items',
  'case_map_workspace_state',
  'case_map_state',
  'case_tags',
  'case_assets',
  'case_people',
  'case_places',
  'packages',
  'tasks',
  'findings',
  'comments',
  'case_notes',
  'logs',
];

interface Link {
  readonly id: string;
  readonly case_id: string;
  readonly source_type: string;
  readonly source_id: string;
  readonly target_type: string;
  readonly target_id: string;
}

export interface PurgeRecords {
  /** Deletes every record of a case, its audit rows too, and returns how many graph links went with it. */
  deleteCaseRecords(caseId: number): number;
}

/** Runs only in a purge transaction; the integrity triggers refuse these deletions elsewhere. */
export function createPurgeRecords({ db }: Pick<CaseUnit, 'db'>): PurgeRecords {
  const deleteFrom = (table: string, condition: string) =>
    db.prepare<[caseId: number]>(`DELETE FROM ${table} WHERE ${condition}`);
  const deleteRest = [
    // Tags that no other case has, before their rows in `case_tags` go.
    deleteFrom(
      'tags',
      'id IN (SELECT tag_id FROM case_tags GROUP BY tag_id HAVING count(*) = 1 AND min(case_id) = ?)',
    ),
    ...OF_EVIDENCE.map((table) =>
      deleteFrom(table, 'evidence_id IN (SELECT id FROM evidence WHERE case_id = ?)'),
    ),
    ...OF_SESSIONS.map((table) =>
      deleteFrom(table, 'session_id IN (SELECT id FROM recon_sessions WHERE case_id = ?)'),
    ),
    ...OF_CASE.map((table) => deleteFrom(table, 'case_id = ?')),
    deleteFrom('cases', 'id = ?'),
  ];
  const links = db.prepare<[], Link>('SELECT * FROM case_entity_links');
  const deleteLink = db.prepare<[id: string]>('DELETE FROM case_entity_links WHERE id = ?');

  const countStatements = db
    .prepare<[caseId: number], number>('SELECT count(*) FROM case_statements WHERE case_id = ?')
    .pluck();
  const foreignRevision = db.prepare<[caseId: number]>(`
    SELECT 1 FROM case_statements newer JOIN case_statements older ON older.id = newer.supersedes_id
    WHERE newer.case_id <> older.case_id AND ? IN (newer.case_id, older.case_id)`);
  const deleteNewestStatements = deleteFrom(
    'case_statements',
    'case_id = ? AND id NOT IN (SELECT supersedes_id FROM case_statements WHERE supersedes_id IS NOT NULL)',
  );

  /** Deletes the case's links, and links that end at a record that only this case has. */
  function deleteLinks(caseId: number): number {
    const resolve = createGraphNodeResolver({ db });
    const isOnlyHere = (type: string, id: string) => {
      const { caseIds } = resolve(type, id);
      return caseIds.length === 1 && caseIds[0] === caseId;
    };
    const removed = links
      .all()
      .filter(
        (link) =>
          Number(link.case_id) === caseId ||
          isOnlyHere(link.source_type, link.source_id) ||
          isOnlyHere(link.target_type, link.target_id),
      );
    for (const { id } of removed) deleteLink.run(id);
    return removed.length;
  }

  /** The newest revisions first, since the database keeps a statement as long as another supersedes it. */
  function deleteStatements(caseId: number): void {
    const initialCount = countStatements.get(caseId) ?? 0;
    const refuse = (reason: string, remainingCount: number) =>
      new QelError(
        'QEL_STATEMENT_REVISION_GRAPH_INVALID',
        'Case purge blocked because the Statement revision graph is invalid.',
        { details: { caseId, reason, initialCount, remainingCount } },
      );
    if (foreignRevision.get(caseId)) throw refuse('cross_case_reference', initialCount);
    while (deleteNewestStatements.run(caseId).changes);
    const remainingCount = countStatements.get(caseId) ?? 0;
    if (remainingCount) throw refuse('cycle_or_unresolved_reference', remainingCount);
  }

  return {
    deleteCaseRecords(caseId) {
      const linkCount = deleteLinks(caseId);
      deleteStatements(caseId);
      for (const statement of deleteRest) statement.run(caseId);
      return linkCount;
    },
  };
}
