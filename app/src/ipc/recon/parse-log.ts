import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import { normalizeDateOrder } from '../../shared/recon/date-order.ts';
import type {
  ReconCandidateMapping,
  ReconParseResult,
  ReconRefusal,
  ReconSourcePreview,
} from '../../shared/recon/recon-answers.ts';
import type { MappedHeaders } from '../../shared/recon/recon-records.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { isRecord } from '../../shared/values/read.ts';
import type { Call } from '../access/call.ts';
import { asksForOrder, type LogContext, refusalOf } from './import-log.ts';
import { LOG_REFUSED, logRefused } from './logs/log-refusal.ts';
import type { LogFile } from './logs/read-log.ts';
import { assertLocalReconPath, plainReconFileFailure, reconAuthority } from './recon-originals.ts';

type SourceRow = NonNullable<ReturnType<ReturnType<LogContext['caseDb']['ensureDb']>['getReconSourceRow']>>;

export const SOURCE_NOT_FOUND = refusalOf('Source not found');
/** What must not change of a source while its log is parsed. Its clock offset may. */
const IDENTITY = [
  'session_id',
  'file_path',
  'file_hash',
  'file_size',
  'category',
  'mapped_headers_json',
  'date_order',
] as const;

/** The managed copy of a log, which must still be what came in. */
function storedLog({ file_path, file_hash }: SourceRow): LogFile {
  const path = assertLocalReconPath('source', file_path ?? '');
  const sha256 = normalizeSha256(file_hash);
  if (sha256) return { path, sha256 };
  throw logRefused(
    'Reconstruction source is missing a verified import hash. Re-import the source before parsing.',
  );
}

/** Returns the refusal for a log that can't be read, and throws any other error. */
function refuseLog(error: unknown, sourceId: number): ReconRefusal {
  const isRefusal = [LOG_REFUSED, 'RECON_ANALYST_WORK_PRESERVED'].includes(codeOf(error));
  const reason = isRefusal ? messageOf(error) : plainReconFileFailure(error, { sourceId });
  if (reason) return refusalOf(reason);
  throw error;
}

/** Shows how a stored log is mapped. Nothing is changed. */
export async function previewReconSource(
  { caseDb, workers }: LogContext,
  sourceId: number,
): Promise<ReconSourcePreview | ReconRefusal> {
  const row = caseDb.ensureDb().getReconSourceRow(sourceId);
  if (!row) return SOURCE_NOT_FOUND;
  const stored: MappedHeaders = JSON.parse(row.mapped_headers_json || '{}');
  const dateOrder = normalizeDateOrder(row.date_order);
  try {
    const { headers, preview, mapping, dateOrderInference } = await workers.withWorker((worker) =>
      worker.run('surveyLog', { ...storedLog(row), mappedHeaders: stored }),
    );
    const certainty = (header: string) => (stored[header] ? 1 : (mapping.confidence[header] ?? 0));
    const isProven = dateOrderInference === 'dmy' || dateOrderInference === 'mdy';
    return {
      ok: true,
      headers,
      preview,
      mapping: stored,
      confidence: Object.fromEntries(headers.map((header) => [header, certainty(header)])),
      dateOrderSuggestion: dateOrder === 'auto' && isProven ? dateOrderInference : dateOrder,
      dateOrderInference,
      dateOrderRequired: dateOrder === 'auto' && asksForOrder(dateOrderInference),
    };
  } catch (error) {
    return refuseLog(error, sourceId);
  }
}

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
  const candidate = candidateMapping === undefined ? undefined : readMapping(candidateMapping);
  if (candidate === null) return refusalOf('Invalid reconstruction source mapping or date order.');
  const mapping = candidate ?? {
    mappedHeaders: JSON.parse(row.mapped_headers_json || '{}'),
    dateOrder: normalizeDateOrder(row.date_order),
  };

  /** Throws if the source was changed while this parse waited for another one. */
  function assertUnchanged(): string {
    const { actor } = authority.assertCurrent();
    const current = db.getReconSourceRow(sourceId);
    if (current && IDENTITY.every((column) => current[column] === row?.[column])) return actor;
    throw new QelError(
      'FILE_JOB_RESOURCE_CHANGED',
      'The reconstruction source changed during parsing. Reload it and try again.',
    );
  }

  try {
    db.assertSourceEventsReplaceable(sourceId);
    const isNewMapping = candidate !== undefined;
    const log = { ...storedLog(row), sessionId, sourceId, mapping, isNewMapping };
    const parsed = await context.workers.withWorker((worker, database) =>
      context.longWrites.run(async () =>
        worker.run('parseLog', { ...database, ...log, actor: assertUnchanged() }),
      ),
    );
    return { ok: true, ...parsed };
  } catch (error) {
    return refuseLog(error, sourceId);
  }
}

function readMapping(given: unknown): ReconCandidateMapping | null {
  if (!isRecord(given) || !isRecord(given.mappedHeaders)) return null;
  const { mappedHeaders, dateOrder } = given;
  const isValid =
    Object.values(mappedHeaders).every((field) => typeof field === 'string') &&
    (dateOrder === 'auto' || dateOrder === 'dmy' || dateOrder === 'mdy');
  return isValid ? ({ mappedHeaders, dateOrder } as ReconCandidateMapping) : null;
}
