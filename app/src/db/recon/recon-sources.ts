/*
 * Stores the logs of a session as sources and keeps their events in step with them. A source is
 * first added without events; `bulkInsertReconEvents` then fills it from the parsed log and can be
 * run again to replace them. Changes to the clock offset or the events are followed by a new
 * search for conflicts in the whole session, since they can affect other sources too. Writes check
 * that the source or session may be changed before touching it, and leave an audit row when fields
 * or events change.
 */
import { normalizeDateOrder } from '../../shared/recon/date-order.ts';
import type { ReconCandidateMapping } from '../../shared/recon/recon-answers.ts';
import type { ReconSource } from '../../shared/recon/recon-records.ts';
import { readRecord, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { type ParsedLogFile, withParsedLog } from './parsed-log.ts';
import {
  jsonList,
  jsonRecord,
  type PatchFields,
  readReconPatch,
  reconChanges,
  sentNumber,
} from './recon-changes.ts';
import type { ReconEvents } from './recon-events.ts';
import { mapSource } from './recon-rows.ts';
import type { ReconSourceRow } from './recon-statements.ts';
import { REMOVES_ORIGINALS, type RemovedOriginals } from './removed-originals.ts';
import { createSourceEvents, type SourceEvents } from './source-events.ts';

/** A log that has just been taken in. */
export interface NewReconSource
  extends Pick<
    ReconSource,
    | 'category'
    | 'sourceName'
    | 'filePath'
    | 'fileSize'
    | 'fileHash'
    | 'rowCount'
    | 'originalHeaders'
    | 'mappedHeaders'
    | 'dateOrder'
    | 'templateName'
    | 'mappingConfidence'
  > {
  /** The file that the user selected, for the audit row. */
  readonly importedFrom: string;
}

/**
 * The result of reading a log, apart from the file with its rows. The count of events and of
 * failures go to the audit row, not to the source's columns.
 */
export interface ParsedLog {
  readonly eventCount: number;
  /** How many rows have a time that can't be read. */
  readonly parseFailures: number;
  /**
   * Stored with the source in place of the warnings of an earlier reading.
   */
  readonly warnings: readonly string[];
  /** In which times without a zone were read; null if there were none. */
  readonly timeZone: string | null;
  /**
   * Handed on to `replace` with the other facts about the log; it isn't stored with the source.
   */
  readonly isNewestFirst: boolean;
}

export interface ReconSources extends Pick<SourceEvents, 'assertSourceEventsReplaceable'> {
  /** By precedence, then by age. */
  listReconSources(sessionId: number): ReconSource[];
  /**
   * The raw row, with JSON columns still as text and without the event count that
   * `listReconSources` needs.
   */
  getReconSourceRow(sourceId: number): ReconSourceRow | undefined;
  /** In which the session's logs were read, as far as they name none themselves. */
  listReconTimeZones(sessionId: number): string[];
  /** Returns the new source's id. */
  addReconSource(sessionId: number, source: NewReconSource, actor: string): number;
  /**
   * Fields that the patch lacks stay as they are. A new clock offset moves all of the source's events, which takes long;
   * it is refused if the stored one isn't that in `expected`.
   * Returns false for an unknown source.
   */
  updateReconSource(sourceId: number, patch: unknown, actor: string): boolean;
  /** Its events go with it, which takes long for a large log. */
  removeReconSource(sourceId: number, actor: string): RemovedOriginals;
  /**
   * Replaces every event of the source by those of its log, unless an analyst has worked on it. With `mapping`, that
   * becomes the source's.
   */
  bulkInsertReconEvents(
    sessionId: number,
    sourceId: number,
    log: ParsedLog & { readonly file: ParsedLogFile },
    actor: string,
    mapping?: ReconCandidateMapping,
  ): void;
}

/**
 * Serves both the patches of users and the mapping and warnings of a newly read log, so both pass
 * through the same readers. The time zone has no entry here; `bulkInsertReconEvents` sets that
 * column directly.
 */
const SOURCE_FIELDS = {
  category: ['category', sentText],
  sourceName: ['source_name', sentText],
  originalHeaders: ['original_headers_json', jsonList],
  mappedHeaders: ['mapped_headers_json', jsonRecord],
  dateOrder: ['date_order', normalizeDateOrder],
  templateName: ['template_name', sentText],
  mappingConfidence: ['mapping_confidence', sentNumber],
  parseWarnings: ['parse_warnings_json', jsonList],
  timeOffsetSeconds: ['time_offset_seconds', readOffset],
  activeStart: ['active_start', sentText],
  activeEnd: ['active_end', sentText],
  sourcePrecedence: ['source_precedence', sentNumber],
} satisfies PatchFields<ReconSourceRow>;

/**
 * Null takes the offset back to 0. Text such as “abc” becomes NaN and is refused here, before it
 * can reach the times of the events.
 */
function readOffset(value: unknown): number {
  const offset = value === null ? 0 : Number(sentText(value) ?? Number.NaN);
  if (!Number.isFinite(offset)) throw new Error('Recon source clock offset must be finite.');
  return offset;
}

/** A clock offset moves every event of its log, so the audit log tells it in the words of a change. */
function describeOffset(
  { source_name, time_offset_seconds }: ReconSourceRow,
  { time_offset_seconds: after }: Partial<ReconSourceRow>,
) {
  const before = time_offset_seconds ?? 0;
  // With no offset in the patch, or the same one, the result is undefined and the audit row gets
  // no `changes`. Going from null to 3600 is told as “0 seconds” and “3600 seconds”.
  if (typeof after !== 'number' || after === before) return undefined;
  const label = `Clock offset of “${source_name ?? ''}”`;
  return [{ label, before: `${before} seconds`, after: `${after} seconds` }];
}

/**
 * The conflict search is passed in from the events' own repository, so that has to be created
 * first.
 */
export function createReconSources(
  unit: CaseUnit,
  { recomputeReconConflicts }: Pick<ReconEvents, 'recomputeReconConflicts'>,
): ReconSources {
  const {
    db,
    statements,
    assertCaseMutable,
    assertSessionMutable,
    assertSourceMutable,
    runImmediateTransaction,
  } = unit;
  const { change, audit } = reconChanges(unit);
  const { assertSourceEventsReplaceable, align, replace } = createSourceEvents(unit);
  // `<> ''` also drops sources whose zone is null, since a comparison with null isn't true in SQL.
  // `pluck` returns the bare names.
  const listTimeZones = db
    .prepare<[sessionId: number], string>(
      "SELECT DISTINCT time_zone FROM recon_sources WHERE session_id = ? AND time_zone <> '' ORDER BY time_zone",
    )
    .pluck();

  // Headers and date order decide how the log's rows are read, so a patch that has either must
  // pass the same check as a replacement of the events. The check depends on the field being
  // present, even if its value is the stored one. Other fields, such as the clock offset, skip it.
  function applyPatch(row: ReconSourceRow, columns: Partial<ReconSourceRow>): void {
    if (columns.mapped_headers_json !== undefined || columns.date_order !== undefined) {
      assertSourceEventsReplaceable(row.id);
    }
    statements.stmtUpdateReconSource.run({ ...row, ...columns, updated_at: isoNow() });
  }

  // Builds the error and leaves throwing it to the caller. The condition picks the audit rows of
  // this source whose changed fields include the offset.
  const offsetChanged = (caseId: number, { id, source_name, time_offset_seconds }: ReconSourceRow) =>
    unit.changedMeanwhile(
      caseId,
      `The clock offset of “${source_name}” is now ${time_offset_seconds ?? 0} seconds`,
      ({ meta }) => meta.sourceId === id && String(meta.changedFields).includes('timeOffsetSeconds'),
    );

  return {
    assertSourceEventsReplaceable,
    listReconSources: (sessionId) => statements.stmtListReconSources.all(sessionId).map(mapSource),
    getReconSourceRow: (sourceId) => statements.stmtGetReconSource.get(sourceId),
    listReconTimeZones: (sessionId) => listTimeZones.all(sessionId),

    addReconSource: (sessionId, source, actor) =>
      runImmediateTransaction(() => {
        const { case_id } = assertSessionMutable(sessionId);
        const { category, sourceName, fileSize, fileHash, rowCount, importedFrom } = source;
        const now = isoNow();
        // Offset, warnings, precedence and time zone start out neutral; the zone and warnings are
        // filled in once the events are read. `original_name` starts as a copy of the source's
        // name and has no entry in `SOURCE_FIELDS`, so it keeps the first name when the source is
        // renamed.
        const { lastInsertRowid } = statements.stmtInsertReconSource.run({
          session_id: sessionId,
          category,
          source_name: sourceName,
          original_name: sourceName,
          file_path: source.filePath,
          file_size: fileSize,
          file_hash: fileHash,
          row_count: rowCount,
          original_headers_json: JSON.stringify(source.originalHeaders),
          mapped_headers_json: JSON.stringify(source.mappedHeaders),
          date_order: source.dateOrder,
          template_name: source.templateName,
          mapping_confidence: source.mappingConfidence,
          parse_warnings_json: '[]',
          time_offset_seconds: 0,
          active_start: null,
          active_end: null,
          source_precedence: 0,
          time_zone: null,
          created_at: now,
          updated_at: now,
        });
        // The id is needed as a plain number for the audit row and for the caller, who passes it
        // on to have the events inserted.
        const sourceId = Number(lastInsertRowid);
        const details = { sourceName, category, fileSize, fileHash, rowCount, importedFrom };
        audit(case_id, actor, 'source added', { sessionId, sourceId, ...details });
        return sourceId;
      }),

    updateReconSource(sourceId, patch, actor) {
      const { changedFields, columns } = readReconPatch<ReconSourceRow>(SOURCE_FIELDS, patch);
      return change(changedFields.length > 0, () => {
        const row = statements.stmtGetReconSource.get(sourceId);
        // Comes before the assertion, so an unknown source gives false instead of an error.
        if (!row) return false;
        const { case_id } = assertSourceMutable(sourceId);
        const { timeOffsetSeconds: shown } = readRecord(readRecord(patch).expected);
        // With 60 seconds stored and 0 in `expected`, the patch is refused; a null in the column
        // counts as 0. Without an expected offset there is no comparison.
        if (shown !== undefined && shown !== (row.time_offset_seconds ?? 0))
          throw offsetChanged(case_id, row);
        // `row` isn't altered by this, so it still holds the old offset for `describeOffset`
        // below.
        applyPatch(row, columns);
        const { time_offset_seconds: offset } = columns;
        // A plain truth test would skip an offset of 0, and the events would stay where the old
        // one had put them.
        if (typeof offset === 'number') {
          // Gets the new offset itself, not the difference: going from 60 to 90 seconds passes 90.
          // Conflicts are searched afterwards, so that they rest on the moved times.
          align(sourceId, offset);
          recomputeReconConflicts(row.session_id);
        }
        const changes = describeOffset(row, columns);
        const meta = { sessionId: row.session_id, sourceId, changedFields, ...(changes && { changes }) };
        // A patch without known fields leaves no audit row.
        if (changedFields.length) audit(case_id, actor, 'source updated', meta);
        return true;
      });
    },

    removeReconSource: (sourceId, actor) =>
      runImmediateTransaction(() => {
        const { case_id } = assertSourceMutable(sourceId);
        // The log is an original, so its removal is refused in a case on hold as well.
        assertCaseMutable(case_id, REMOVES_ORIGINALS);
        // Read before the deletion, because the audit row and the returned path need the name,
        // hash and location.
        const { session_id, source_name, file_hash, file_path } = statements.stmtGetReconSource.get(
          sourceId,
        ) as ReconSourceRow;
        statements.stmtDeleteReconSource.run(sourceId);
        const details = { sourceName: source_name ?? '', fileHash: file_hash ?? '' };
        audit(case_id, actor, 'source removed', {
          sessionId: session_id,
          sourceId,
          ...details,
        });
        // The file itself stays in place here; its path is returned to the caller.
        return { caseId: case_id, paths: [file_path ?? ''] };
      }),

    // The transaction runs inside the callback of `withParsedLog`, so it begins and ends while the
    // parsed file is at hand for `replace`.
    bulkInsertReconEvents: (sessionId, sourceId, { file, ...log }, actor, mapping) =>
      withParsedLog(db, file, () =>
        runImmediateTransaction(() => {
          const { case_id } = assertSessionMutable(sessionId);
          const row = statements.stmtGetReconSource.get(sourceId);
          // An unknown source fails here too: `row?.session_id` is then undefined and can't equal
          // the session's id.
          if (row?.session_id !== sessionId) {
            throw new Error('Recon source does not belong to the selected session.');
          }
          // Has to precede `replace`, which would otherwise discard the work of an analyst.
          assertSourceEventsReplaceable(sourceId);
          const { eventCount, parseFailures: parseFailureCount, warnings, timeZone, isNewestFirst } = log;
          const category = row.category || 'access';
          // The stored clock offset is applied to the new events, so reading the log again doesn't
          // lose the correction.
          const offsetSeconds = row.time_offset_seconds ?? 0;
          replace({ sessionId, sourceId, category, offsetSeconds, isNewestFirst });
          // Without `mapping` the spread adds nothing, and the stored headers and date order stay.
          // The warnings come last, so they win over a field of the same name.
          const { columns } = readReconPatch<ReconSourceRow>(SOURCE_FIELDS, {
            ...mapping,
            parseWarnings: warnings,
          });
          // A null zone is written as well, and so clears that of an earlier reading.
          const changed = { ...columns, time_zone: timeZone, updated_at: isoNow() };
          statements.stmtUpdateReconSource.run({ ...row, ...changed });
          // Runs after `replace`, so that it judges the new events, and covers the whole session.
          recomputeReconConflicts(sessionId);
          audit(case_id, actor, 'source events replaced', {
            sessionId,
            sourceId,
            sourceName: row.source_name ?? '',
            eventCount,
            parseFailureCount,
            ...(timeZone && { timeZone }),
            ...(mapping && { mappingUpdated: true }),
          });
        }),
      ),
  };
}
