import { createHash } from 'node:crypto';
import { excerptAt, partsOfChange, shortenPart } from '../../shared/text.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { isStructuredAuditValue } from '../../shared/workstream/audit-timeline.ts';
import type { Statements } from '../prepared-statements.ts';

/** Readers compare levels without regard to case, but `Warn` and `Warning` stay two words. */
export type AuditLevel = 'Audit' | 'Info' | 'Warning' | 'Warn' | 'Error';

/** Readers select rows by these exact words. */
export type AuditCategory =
  | 'Access'
  | 'Authentication'
  | 'Case'
  | 'Comment'
  | 'Custody'
  | 'Evidence'
  | 'Export'
  | 'File'
  | 'Finding'
  | 'Intake'
  | 'Integrity'
  | 'Link Analysis'
  | 'Manual'
  | 'Maps'
  | 'Purge'
  | 'Settings'
  | 'Statement'
  | 'Storage'
  | 'System'
  | 'Task'
  | 'Timeline Reconstruction'
  | 'Trace'
  | 'Workstream';

export interface AuditLogEntry {
  /** Defaults to `Info`. */
  readonly level?: AuditLevel | undefined;
  /** Defaults to `System`. */
  readonly category?: AuditCategory | undefined;
  /** Omitted for events of the whole workspace. */
  readonly caseId?: number | null | undefined;
  /** `System` for work without a user. */
  readonly actor?: string | null | undefined;
  readonly message?: string | undefined;
  readonly meta?: unknown;
}

/** An event that may be reported again after a crash or a retry. */
export interface RepeatableAuditLogEntry extends AuditLogEntry {
  /** With the category, this identifies the event: pass the same keys and values in the same order each time. */
  readonly meta: object;
  readonly timestamp?: string | undefined;
}

export interface AuditLog {
  /** Appends a row and returns its id. Inside a transaction it commits or rolls back with the caller's change. */
  addLog(entry: AuditLogEntry): number;
  /** The same, unless the event is already recorded: `id` is then the first row's. */
  addLogOnce(entry: RepeatableAuditLogEntry): { readonly id: number; readonly inserted: boolean };
}

export function createAuditLog(
  statements: Statements,
  runImmediateTransaction: <Result>(work: () => Result) => Result,
): AuditLog {
  function insert(entry: AuditLogEntry, ts: string, meta_json: string | null): number {
    const row = {
      ts,
      level: entry.level || 'Info',
      category: entry.category || 'System',
      case_id: entry.caseId || null,
      actor: entry.actor || 'System',
      message: entry.message || '',
      meta_json,
    };
    return Number(statements.stmtInsertLog.run(row).lastInsertRowid);
  }

  return {
    addLog: (entry) =>
      runImmediateTransaction(() => insert(entry, isoNow(), serializeAuditMetadata(entry.meta))),

    addLogOnce(entry) {
      const meta = serializeAuditMetadata(entry.meta);
      return runImmediateTransaction(() => {
        const known = statements.stmtFindLog.get(entry.category || 'System', meta);
        if (known) return { id: known.id, inserted: false };
        return { id: insert(entry, entry.timestamp || isoNow(), meta), inserted: true };
      });
    },
  };
}

/**
 * Where a list without an end ends, later than every stored time as texts compare. The current time would hide rows
 * from a computer whose clock runs ahead.
 */
export const END_OF_LOG = '9999';

/** Counted in UTF-8. Writers whose metadata is read back keep it below. */
export const MAX_AUDIT_METADATA_BYTES = 64 * 1024;

/** Whether the metadata is stored whole. */
export const fitsAuditRow = (meta: object): boolean =>
  Buffer.byteLength(JSON.stringify(meta)) <= MAX_AUDIT_METADATA_BYTES;

/** The first one that lets the row fit. A field of one line has at most 1,000 characters. */
const EXCERPT_LENGTHS = [4000, 1000, 100];

/** For a change of long texts, which would cost their row all of its metadata: then it keeps only excerpts of them. */
export function withExcerpts<Meta extends object>(meta: Meta): Meta {
  let kept = meta;
  for (const length of EXCERPT_LENGTHS) {
    if (fitsAuditRow(kept)) break;
    kept = excerptsIn(meta, length);
  }
  return kept;
}

function excerptsIn<Meta extends object>(meta: Meta, length: number): Meta {
  const changed = new Set(['before', 'after', ...Object.keys(readRecord(readRecord(meta).was))]);
  const excerpt = (key: string, value: unknown): unknown => {
    if (typeof value === 'string') {
      if (isStructuredAuditValue(value)) return value;
      return changed.has(key) ? shortenPart(value, length) : excerptAt(value, 0, length);
    }
    const { before, after } = readRecord(value);
    if ([before, after].some((text) => typeof text !== 'string' || isStructuredAuditValue(text)))
      return value;
    const [was, is] = partsOfChange(String(before), String(after));
    return { ...readRecord(value), before: was, after: is };
  };
  return JSON.parse(JSON.stringify(meta, excerpt));
}

/** The metadata of an audit row as it is stored. What is too large leaves only its size and hash. */
export function serializeAuditMetadata(meta: object): string;
export function serializeAuditMetadata(meta: unknown): string | null;
export function serializeAuditMetadata(meta: unknown): string | null {
  if (meta == null) return null;
  const text = JSON.stringify(meta);
  if (text === undefined) throw new TypeError('Audit metadata has no JSON form.');
  const originalBytes = Buffer.byteLength(text);
  if (originalBytes <= MAX_AUDIT_METADATA_BYTES) return text;
  return JSON.stringify({
    metadataOmitted: true,
    reason: 'metadata_exceeds_64_kib',
    originalBytes,
    sha256: createHash('sha256').update(text).digest('hex'),
  });
}
