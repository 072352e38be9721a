/*
 * Reads the managed copy of a reconstruction log in a worker, either to show how a mapping would
 * read it or to replace the events of its source. Both ways load the source's row, settle on a
 * mapping and a time zone, and send the worker the path and hash of the copy. A parse takes two
 * jobs on one worker: `readLog` writes the events to a file in a temporary folder, then `storeLog`
 * puts them into the case database, after the row has been compared with the one read at the
 * start. Failures that have a wording for the user come back as refusals, and others are thrown.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { QelDb } from '../../db/qel-db.ts';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import { normalizeDateOrder, provenDateOrder } from '../../shared/recon/date-order.ts';
import type {
  ReconCandidateMapping,
  ReconParseResult,
  ReconRefusal,
  ReconSourcePreview,
} from '../../shared/recon/recon-answers.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { isRecord } from '../../shared/values/read.ts';
import { removeDirIfExists } from '../../utils/files/index.ts';
import { getQelTempRoot } from '../../utils/qel-temp-root.ts';
import type { Call } from '../access/call.ts';
import { createWorkFolder, READ_LOG_PREFIX } from '../workspace/recovery/leftover-folders.ts';
import { asksForOrder, type LogContext, refusalOf } from './import-log.ts';
import { LOG_REFUSED, logRefused } from './logs/log-refusal.ts';
import type { LogFile } from './logs/read-log.ts';
import { assertLocalReconPath, plainReconFileFailure, reconAuthority } from './recon-originals.ts';
import { findOwnTimeZone, isTimeZone, ownTimeZone, timeZoneOfLog, timeZonesToChoose } from './time-zones.ts';

type SourceRow = NonNullable<ReturnType<ReturnType<LogContext['caseDb']['ensureDb']>['getReconSourceRow']>>;

export const SOURCE_NOT_FOUND = refusalOf('Source not found');
const INVALID_MAPPING = refusalOf('Invalid reconstruction source mapping or date order.');
/** What must not change of a source while its log is parsed. Its clock offset may. */
const IDENTITY = [
  'session_id',
  'file_path',
  'file_hash',
  'file_size',
  'category',
  'mapped_headers_json',
  'date_order',
  'time_zone',
] as const;

/** The managed copy of a log, which must still be what came in. */
function storedLog({ file_path, file_hash }: SourceRow): LogFile {
  const path = assertLocalReconPath('source', file_path ?? '');
  const sha256 = normalizeSha256(file_hash);
  // A hash that can't be normalized stops here, before a job is sent to the worker. Call this
  // inside the `try` that leads to `refuseLog`, so that the page gets the reason as an answer.
  if (sha256) return { path, sha256 };
  throw logRefused(
    'Reconstruction source is missing a verified import hash. Re-import the source before parsing.',
  );
}

/** Returns the refusal for a log that can't be read, and throws any other error. */
function refuseLog(error: unknown, sourceId: number): ReconRefusal {
  // Errors with these two codes pass their own message on. Others are put into words by
  // `plainReconFileFailure`, and only one for which it finds none is rethrown.
  const isRefusal = [LOG_REFUSED, 'RECON_ANALYST_WORK_PRESERVED'].includes(codeOf(error));
  const reason = isRefusal ? messageOf(error) : plainReconFileFailure(error, { sourceId });
  if (reason) return refusalOf(reason);
  throw error;
}

/** Shows how a stored log is read with a mapping: the page's, or its own. Nothing is changed. */
export async function previewReconSource(
  { caseDb, workers }: LogContext,
  sourceId: number,
  candidateMapping: unknown,
): Promise<ReconSourcePreview | ReconRefusal> {
  const db = caseDb.ensureDb();
  const row = db.getReconSourceRow(sourceId);
  if (!row) return SOURCE_NOT_FOUND;
  // Only `undefined` stands for the stored mapping. A null from the page goes through
  // `readMapping` and is refused.
  const given = candidateMapping === undefined ? storedMapping(row) : readMapping(candidateMapping);
  const timeZones = timeZonesToChoose(db, row.session_id);
  if (!given) return INVALID_MAPPING;
  const { mappedHeaders, dateOrder } = given;
  const ofLog = timeZoneOfLog(row, timeZones);
  // The page's zone comes first, then the one known for the log, then this computer's. Only the
  // second is returned as `timeZone`, so a null tells the page that none is settled for this log.
  const timeZone = given.timeZone ?? ofLog ?? ownTimeZone();
  try {
    const mapping = { mappedHeaders, dateOrder };
    const survey = await workers.withWorker((worker) =>
      worker.run('surveyLog', { ...storedLog(row), mapping, timeZone }),
    );
    const { headers, preview, dateOrderInference, firstTime } = survey;
    // A column that is mapped counts as certain, whatever the guess was. An unmapped one with a
    // guess of 0.6 shows 0.6, and one without a guess shows 0.
    const certainty = (header: string) =>
      mappedHeaders[header] ? 1 : (survey.mapping.confidence[header] ?? 0);
    return {
      ok: true,
      headers,
      preview,
      mapping: mappedHeaders,
      confidence: Object.fromEntries(headers.map((header) => [header, certainty(header)])),
      dateOrderSuggestion: provenDateOrder(dateOrder, dateOrderInference),
      dateOrderInference,
      dateOrderRequired: dateOrder === 'auto' && asksForOrder(dateOrderInference),
      firstTime,
      timeZones,
      timeZone: ofLog ?? null,
    };
  } catch (error) {
    return refuseLog(error, sourceId);
  }
}

/**
 * Carries no time zone and no `expected`, so a parse with the stored mapping takes the log's own
 * zone and skips `assertReadAsShown`.
 */
const storedMapping = (row: SourceRow): ReconCandidateMapping => ({
  mappedHeaders: JSON.parse(row.mapped_headers_json || '{}'),
  dateOrder: normalizeDateOrder(row.date_order),
});

interface Parse {
  readonly sessionId: number;
  readonly sourceId: number;
  /** The page's mapping, which becomes the source's own; undefined for the stored one. */
  readonly candidateMapping: unknown;
}

/** Replaces the source's events by those of its log. */
export async function parseReconSource(
  context: LogContext,
  call: Call,
  { sessionId, sourceId, candidateMapping }: Parse,
): Promise<ReconParseResult | ReconRefusal> {
  const authority = reconAuthority(context, call, sessionId);
  const { db } = authority;
  const row = db.getReconSourceRow(sourceId);
  if (!row) return SOURCE_NOT_FOUND;
  if (row.session_id !== sessionId) {
    return refusalOf('Source does not belong to the active reconstruction session.');
  }
  // Undefined means that the stored mapping is used, null that the page's could not be read. The
  // two must stay apart, or a malformed mapping would silently give way to the stored one.
  const candidate = candidateMapping === undefined ? undefined : readMapping(candidateMapping);
  if (candidate === null) return INVALID_MAPPING;
  if (candidate) assertReadAsShown(db, row, candidate);
  const timeZones = timeZonesToChoose(db, sessionId);
  const { mappedHeaders, dateOrder } = candidate ?? storedMapping(row);
  // Kept apart from `timeZone`, which falls back to this computer's zone: the question further
  // down is asked only while nobody has chosen.
  const chosenZone = candidate?.timeZone ?? timeZoneOfLog(row, timeZones);
  const timeZone = chosenZone ?? ownTimeZone();
  const isZoneUnknown = !chosenZone && findOwnTimeZone() === null;

  /** Throws if the source was changed while this parse waited for another one. */
  function assertUnchanged(): string {
    const { actor } = authority.assertCurrent();
    const current = db.getReconSourceRow(sourceId);
    // A source that was deleted meanwhile fails like a changed one. The actor is returned so that
    // the write is recorded under the user who is current at that moment.
    if (current && IDENTITY.every((column) => current[column] === row?.[column])) return actor;
    throw new QelError(
      'FILE_JOB_RESOURCE_CHANGED',
      'The reconstruction source changed during parsing. Reload it and try again.',
    );
  }

  let folder = '';
  try {
    // Comes before the worker is used, so that a log isn't read in vain, and inside the `try`, so
    // that its error passes through `refuseLog`.
    db.assertSourceEventsReplaceable(sourceId);
    // The `await` is needed: without it a failure in the worker would bypass the `catch`, and
    // `finally` would delete the folder while the jobs still use it.
    return await context.workers.withWorker(async (worker, database) => {
      folder = createWorkFolder(getQelTempRoot(), READ_LOG_PREFIX);
      const file = { path: join(folder, 'events.sqlite'), key: database.key };
      const reading = { mappedHeaders, dateOrder, timeZone, isZoneUnknown, events: file };
      const read = await worker.run('readLog', { ...storedLog(row), ...reading });
      const { isZoneAssumed, isNewestFirst, ...parsed } = read;
      // Only the reading shows whether a time lacks a zone, so the question can't come earlier.
      // Nothing has been stored by then.
      if (isZoneAssumed && timeZones.length && !chosenZone) throw zoneQuestion(timeZones);
      // The zone is null if each time names its own, since the assumed one then had no effect.
      const log = { ...parsed, isNewestFirst, timeZone: isZoneAssumed ? timeZone : null, file };
      const mapping = candidate && { mappedHeaders, dateOrder };
      // `assertUnchanged` runs while the payload is built, inside the callback of `runWrite`.
      // Called any earlier, it would miss changes made while this write waits.
      await context.workers.runWrite(async () =>
        worker.run('storeLog', { ...database, sessionId, sourceId, log, mapping, actor: assertUnchanged() }),
      );
      return { ok: true, ...parsed };
    });
  } catch (error) {
    return refuseLog(error, sourceId);
  } finally {
    if (folder) await removeDirIfExists(folder);
  }
}

/** Another user may have chosen the columns, the date order or the time zone with care. */
function assertReadAsShown(db: QelDb, row: SourceRow, { expected }: ReconCandidateMapping): void {
  const stored: object = db.listReconSources(row.session_id).find(({ id }) => id === row.id) ?? {};
  // Lays the expected fields over the stored ones and looks for a difference. With `{ a: 1, b: 2
  // }` stored, `{ a: 1 }` passes and `{ a: 3 }` doesn't; without `expected` nothing can differ.
  if (isDeepStrictEqual({ ...stored, ...expected }, stored)) return;
  throw db.changedMeanwhile(
    db.getReconSession(row.session_id)?.caseId ?? null,
    `“${row.source_name}” is now read in another way`,
    ({ meta }) => meta.sourceId === row.id && meta.eventCount !== undefined,
  );
}

/**
 * Relies on the order of the list: this computer's zone comes first, the zones of the other logs
 * after it.
 */
const zoneQuestion = ([own, ...others]: readonly string[]) =>
  logRefused(
    `Other logs of this reconstruction were read in ${others.join(' and ')} time, but this computer uses ${own}. Select the time zone of this source before parsing.`,
  );

function readMapping(given: unknown): ReconCandidateMapping | null {
  if (!isRecord(given) || !isRecord(given.mappedHeaders)) return null;
  const { mappedHeaders, dateOrder, timeZone, expected } = given;
  // A date order that `normalizeDateOrder` would have to alter is refused, not corrected, so the
  // page learns that its choice was not understood.
  const isValid =
    Object.values(mappedHeaders).every((field) => typeof field === 'string') &&
    normalizeDateOrder(dateOrder) === dateOrder &&
    (timeZone === undefined || isTimeZone(timeZone)) &&
    (expected === undefined || isRecord(expected));
  return isValid ? ({ mappedHeaders, dateOrder, timeZone, expected } as ReconCandidateMapping) : null;
}
