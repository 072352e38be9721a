import { fmtBytes } from '../../shared/text.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { readList, readRecord } from '../../shared/values/read.ts';
import {
  isStructuredAuditValue,
  readAuditMetadata,
  wordAuditValue,
} from '../../shared/workstream/audit-timeline.ts';
import { sanitizeAuditExportValue } from './audit-redaction.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';

type Metadata = Readonly<Record<string, unknown>>;

const MAX_SUMMARY_LENGTH = 240;
const PROSE_KEYS = ['summary', 'description', 'note', 'details', 'reason', 'purpose'];
const PRIVATE_KEY = /path|root|password|passphrase|token|secret|key|url/i;

/** One printed line about a row's metadata. Unlike the summary on screen, it is redacted and cut. */
export function summarizeAuditMetadata(row: AuditLogEntry): string {
  const meta = readRecord(sanitizeAuditExportValue(readAuditMetadata(row)));
  const prose = PROSE_KEYS.map((key) => formatSummaryValue(meta[key])).find(Boolean);
  return prose || describeChanges(meta) || describeFile(meta) || describeEntries(meta);
}

export function limitSummary(text: string, limit = MAX_SUMMARY_LENGTH): string {
  if (text.length <= limit) return text;
  const kept = text.slice(0, limit - 3).replace(/[\ud800-\udbff]$/, ''); // Half an emoji would print as a box.
  return `${kept.trimEnd()}...`;
}

function formatSummaryValue(value: unknown, limit?: number): string {
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : '';
  return typeof value === 'string' && !isStructuredAuditValue(value)
    ? limitSummary(wordAuditValue(value.replace(/\s+/g, ' ').trim()), limit)
    : '';
}

const describeChanges = ({ changes }: Metadata): string =>
  limitSummary(readList(changes).slice(0, 2).map(readRecord).map(describeChange).filter(Boolean).join(' '));

function describeChange(change: Metadata): string {
  const name = formatSummaryValue(change.label || change.field || 'Value', 60);
  const before = formatSummaryValue(change.before ?? change.from, 80);
  const after = formatSummaryValue(change.after ?? change.to, 80);
  if (!name || !(before || after)) return '';
  if (!after) return `${name} cleared (was ${before}).`;
  return before ? `${name} changed from ${before} to ${after}.` : `${name} changed to ${after}.`;
}

function describeFile({ fileName, filename, originalName, storedName, sizeBytes, sha256 }: Metadata): string {
  const name = formatSummaryValue(fileName || filename || originalName || storedName || '');
  const bytes = typeof sizeBytes === 'object' ? Number.NaN : Number(sizeBytes);
  if (!name || !Number.isFinite(bytes) || bytes < 0) return name;
  const hash = normalizeSha256(sha256);
  return `${name} (${fmtBytes(bytes)})${hash ? `, SHA-256 ${hash}` : ''}`;
}

/** The members of a patch count like the row's own. Ids are told only where nothing else is. */
function describeEntries({ patch, values, ...meta }: Metadata): string {
  const entries = Object.entries({ ...readRecord(patch), ...readRecord(values), ...meta }).flatMap(
    ([key, value]) => {
      // On a map without ground, coordinates mean nothing.
      if (/^(?:lat|lng)2?$/.test(key)) return key === 'lat' ? [{ isId: false, text: 'position' }] : [];
      const text = PRIVATE_KEY.test(key) || key === 'actor' ? '' : formatEntry(value);
      return text ? [{ isId: /(?:^|_)ids?$|Ids?$/.test(key), text: `${wordsOf(key)}: ${text}` }] : [];
    },
  );
  const facts = entries.filter(({ isId }) => !isId);
  return limitSummary((facts.length ? facts : entries).map(({ text }) => text).join(' · '));
}

/** "firstName" and "first_name" as "first name". */
const wordsOf = (key: string): string =>
  key.replaceAll('_', ' ').replace(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);

/** A short list is told whole. */
const formatEntry = (value: unknown): string =>
  Array.isArray(value) && value.length <= 5
    ? value
        .map((one) => formatSummaryValue(one))
        .filter(Boolean)
        .join(', ')
    : formatSummaryValue(value);
