/*
 * Prepares the SQL behind cases, their notes and tags, meta values and settings.
 * `prepareCaseStatements` builds the statements for one connection and returns them by name, while
 * the row types say what the selects give back. Writes of cases and tags go through `writesTo`
 * with lists of columns, so `CASE_FIELDS` decides what an ordinary case save can reach. No
 * statement opens a transaction: a step that needs several of them, such as replacing the tags of
 * a case, must be grouped by its caller.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { HAS_FILE_ON_LEGAL_HOLD } from '../evidence/legal-hold.ts';
import { writesTo } from '../table-writes.ts';

/**
 * A column added here is not saved by that alone: it also has to go into `CASE_FIELDS` or get a
 * statement of its own. `closed_at`, `archived` and the due dates are left out of that list, so
 * `stmtUpdateCase` can't touch them.
 */
export interface CaseRow {
  readonly id: number;
  readonly case_no: string | null;
  readonly title: string | null;
  readonly description: string | null;
  readonly type: string | null;
  readonly priority: string | null;
  /**
   * Free text, so compare it through `statusKey`: a case saved as " closed" counts as closed too.
   */
  readonly status: string | null;
  readonly investigator: string | null;
  readonly secondary_investigator: string | null;
  readonly final_reviewer: string | null;
  readonly location_code: string | null;
  readonly classification_code: string | null;
  readonly opened_at: string | null;
  readonly updated_at: string | null;
  /**
   * May hold several references in one text, separated by commas: "P-1, Theirs" is two of them.
   * The same goes for the three reference columns below.
   */
  readonly police_ref: string | null;
  readonly legal_ref: string | null;
  readonly complaint_ref: string | null;
  readonly other_ref: string | null;
  /** Legacy list, like the assets, people and places below; since copied to a table of its own. */
  readonly tags_json: string | null;
  readonly assets_json: string | null;
  readonly people_json: string | null;
  readonly places_json: string | null;
  readonly vehicles_json: string | null;
  readonly orgs_json: string | null;
  readonly archived: 0 | 1;
  readonly incident_start_at: string | null;
  readonly incident_end_at: string | null;
  readonly reported_at: string | null;
  readonly loss_impact_json: string | null;
  /**
   * Set when the status turns to closed and null again when the case is reopened; saving a closed
   * case once more keeps the first time.
   */
  readonly closed_at: string | null;
  readonly archived_at: string | null;
  readonly archived_by: string | null;
  readonly reopened_at: string | null;
  readonly reopened_by: string | null;
  readonly retention_hold: 0 | 1;
  readonly retention_hold_reason: string | null;
  readonly archive_due_at: string | null;
  readonly purge_due_at: string | null;
}

/** A case, with what its page shows of its other records. */
export interface ShownCaseRow extends CaseRow {
  /**
   * Counts distinct statement numbers and not rows, so rows numbered 1, 1 and 2 give 2.
   */
  readonly statement_count: number;
  /** Null without a purge date: only that needs to know, and the search goes through all files of the case. */
  readonly has_file_on_legal_hold: 0 | 1 | null;
}

/** What decides whether a case may change. */
export type CaseLifecycleRow = Pick<
  CaseRow,
  'id' | 'status' | 'archived' | 'closed_at' | 'archived_at' | 'retention_hold'
>;

/**
 * Serves as both the result of `stmtGetNotes` and the input of `stmtUpsertNotes`, where null has a
 * meaning of its own: it keeps the stored text, while an empty text replaces it. With "a" stored,
 * null leaves "a" and "" clears it.
 */
export interface CaseNotesRow {
  readonly case_id: number;
  readonly intake: string | null;
  readonly investigation: string | null;
  readonly conclusion: string | null;
  readonly updated_at: string | null;
}

export interface TagRow {
  readonly id: number;
  readonly name: string;
  /**
   * The key by which spellings meet: "Urgent" and "urgent" find the same row, and `name` holds the
   * spelling that is shown.
   */
  readonly normalized_name: string;
  readonly color: string | null;
  readonly created_at: string | null;
  readonly updated_at: string | null;
}

/** The case's own columns, apart from those of its lifecycle. */
const CASE_FIELDS = [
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
  'police_ref',
  'legal_ref',
  'complaint_ref',
  'other_ref',
  'vehicles_json',
  'orgs_json',
  'incident_start_at',
  'incident_end_at',
  'reported_at',
  'loss_impact_json',
] as const;

/**
 * Preparing a statement compiles it against the schema, so the tables and columns must exist
 * before this is called. The statements belong to this connection and can't run on another one.
 */
export function prepareCaseStatements(db: Database) {
  // In the updates built from these two, a column under `set` is written as given, while one under
  // `keep` holds on to its stored value when null is sent.
  const cases = writesTo<CaseRow>(db, 'cases');
  const tags = writesTo<TagRow>(db, 'tags');
  return {
    stmtGetMeta: db.prepare<[key: string], { value: string | null }>('SELECT value FROM meta WHERE key = ?'),
    stmtSetMeta: db.prepare<[key: string, value: string]>(`
      INSERT INTO meta (key, value) VALUES (?, ?)
      ON CONFLICT (key) DO UPDATE SET value = excluded.value`),
    stmtGetSetting: db.prepare<[key: string], { value: string | null; updated_at: string }>(
      'SELECT value, updated_at FROM settings WHERE key = ?',
    ),
    stmtSetSetting: db.prepare<[key: string, value: string, updated_at: string]>(`
      INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
      ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`),

    stmtInsertCase: cases.insert([...CASE_FIELDS, 'case_no', 'opened_at', 'updated_at']),
    stmtUpdateCase: cases.update({ by: ['id'], set: ['updated_at'], keep: CASE_FIELDS }),
    stmtTouchCase: cases.update({ by: ['id'], set: ['updated_at'] }),
    stmtGetCase: db.prepare<[id: number], ShownCaseRow>(`
      SELECT cases.*,
        CASE WHEN purge_due_at IS NOT NULL THEN ${HAS_FILE_ON_LEGAL_HOLD} END AS has_file_on_legal_hold, (
        SELECT count(DISTINCT statement_number) FROM case_statements WHERE case_id = cases.id
      ) AS statement_count
      FROM cases WHERE id = ?`),
    stmtGetCaseLifecycle: db.prepare<[id: number], CaseLifecycleRow>(
      'SELECT id, status, archived, closed_at, archived_at, retention_hold FROM cases WHERE id = ?',
    ),

    stmtFindTagByNormalized: db.prepare<[normalized_name: string], TagRow>(
      'SELECT * FROM tags WHERE normalized_name = ?',
    ),
    stmtInsertTag: tags.insert(['name', 'normalized_name', 'color', 'created_at', 'updated_at']),
    stmtUpdateTag: tags.update({ by: ['id'], set: ['name', 'updated_at'], keep: ['color'] }),
    stmtListCaseTagRows: db.prepare<[case_id: number], TagRow>(`
      SELECT tags.* FROM tags JOIN case_tags ON case_tags.tag_id = tags.id
      WHERE case_tags.case_id = ? ORDER BY lower(tags.name), tags.id`),
    stmtDeleteCaseTags: db.prepare<[case_id: number]>('DELETE FROM case_tags WHERE case_id = ?'),
    stmtInsertCaseTag: db.prepare<[case_id: number, tag_id: number, created_at: string]>(
      'INSERT OR IGNORE INTO case_tags (case_id, tag_id, created_at) VALUES (?, ?, ?)',
    ),

    stmtUpsertNotes: db.prepare<[CaseNotesRow]>(`
      INSERT INTO case_notes (case_id, intake, investigation, conclusion, updated_at)
      VALUES (:case_id, :intake, :investigation, :conclusion, :updated_at)
      ON CONFLICT (case_id) DO UPDATE SET
        intake = coalesce(excluded.intake, intake),
        investigation = coalesce(excluded.investigation, investigation),
        conclusion = coalesce(excluded.conclusion, conclusion),
        updated_at = excluded.updated_at`),
    stmtGetNotes: db.prepare<[case_id: number], CaseNotesRow>('SELECT * FROM case_notes WHERE case_id = ?'),
  };
}
