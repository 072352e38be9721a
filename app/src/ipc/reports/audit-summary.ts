import { readRecord } from '../../shared/values/read.ts';
import {
  describeAuditChanges,
  describeAuditFields,
  describeFile,
  describeFileNames,
  wordValue,
} from '../../shared/workstream/audit-changes.ts';
import { readAuditMetadata } from '../../shared/workstream/audit-timeline.ts';
import { sanitizeAuditExportValue } from './audit-redaction.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';

type Metadata = Readonly<Record<string, unknown>>;

const MAX_TEXT_LENGTH = 240;
const PROSE_KEYS = ['summary', 'description', 'note', 'details', 'reason', 'purpose'];

/** What is printed about a row's metadata. Unlike the summary on screen, it is redacted. */
export function summarizeAuditMetadata(row: AuditLogEntry): string {
  const meta = readRecord(sanitizeAuditExportValue(readAuditMetadata(row)));
  // A reason doesn't say to whom an item went.
  if (meta.custodyEventId) return describeAuditFields(meta);
  const prose = PROSE_KEYS.map((key) => limitSummary(wordValue(meta[key]))).find(Boolean);
  if (prose) return [prose, describeFileNames(meta)].filter(Boolean).join(' ');
  return describeAuditChanges(meta) || describeNamedFile(meta) || describeAuditFields(meta);
}

export function limitSummary(text: string): string {
  if (text.length <= MAX_TEXT_LENGTH) return text;
  const kept = text.slice(0, MAX_TEXT_LENGTH - 3).replace(/[\ud800-\udbff]$/, ''); // Half an emoji would print as a box.
  return `${kept.trimEnd()}...`;
}

function describeNamedFile({ fileName, filename, originalName, storedName, ...file }: Metadata): string {
  const name = limitSummary(wordValue(fileName || filename || originalName || storedName));
  return describeFile(name, file.sizeBytes, file.sha256);
}
