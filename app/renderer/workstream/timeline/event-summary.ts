import { readList, readRecord, readText } from '../../../src/shared/values/read.ts';
import {
  isStructuredAuditValue,
  type LogRow,
  readAuditMetadata,
  wordAuditValue,
} from '../../../src/shared/workstream/audit-timeline.ts';

type Row = Pick<LogRow, 'meta_json'>;

const PROSE_KEYS = ['summary', 'description', 'note', 'details', 'reason', 'purpose'];
const FILE_NAME_KEYS = ['fileName', 'filename', 'originalName', 'storedName', 'sourceName'];

/** The recorded metadata, indented. Text that isn't JSON is returned as it is. */
export function getMetadataText({ meta_json }: Row): string {
  try {
    return meta_json ? JSON.stringify(JSON.parse(meta_json), null, 2) : '';
  } catch {
    return meta_json ?? '';
  }
}

/** One line about a row's metadata, or ''. */
export function getEventSummary(row: Row): string {
  const meta = readAuditMetadata(row);
  const firstText = (keys: readonly string[]) => keys.map((key) => readText(meta[key])).find(Boolean) ?? '';
  const prose = firstText(PROSE_KEYS);
  if (prose) return prose.replace(/\s+/g, ' ');
  const changes = readList(meta.changes).slice(0, 2);
  return changes.length ? changes.map(describeChange).filter(Boolean).join(' ') : firstText(FILE_NAME_KEYS);
}

function describeChange(entry: unknown): string {
  const change = readRecord(entry);
  const field = readText(change.label) || readText(change.field) || 'Value';
  const [before, after] = [change.before ?? change.from, change.after ?? change.to].map((value) =>
    isStructuredAuditValue(value) ? '' : wordAuditValue(readText(value)),
  );
  if (!after) return before ? `${field} cleared (was ${before}).` : '';
  return `${field} changed ${before && `from ${before} `}to ${after}.`;
}
