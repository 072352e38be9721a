/*
 * Derives the readable texts of an audit row from its JSON metadata. The summary tries prose
 * first, then recorded changes, then a file name and last a set of edited fields, and stops at the
 * first that applies.
 */
import { readList, readText } from '../../../src/shared/values/read.ts';
import {
  describeAuditChanges,
  describeAuditFields,
  describeFileNames,
} from '../../../src/shared/workstream/audit-changes.ts';
import { type LogRow, readAuditMetadata } from '../../../src/shared/workstream/audit-timeline.ts';

type Row = Pick<LogRow, 'meta_json'>;

/**
 * The order is the priority: the first key with text wins.
 */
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

/** What a row's metadata says, or ''. */
export function getEventSummary(row: Row): string {
  const meta = readAuditMetadata(row);
  const firstText = (keys: readonly string[]) => keys.map((key) => readText(meta[key])).find(Boolean) ?? '';
  const prose = firstText(PROSE_KEYS);
  if (prose) return [prose.replace(/\s+/g, ' '), describeFileNames(meta)].filter(Boolean).join(' ');
  const changes = describeAuditChanges(meta);
  // A list of changes that yields no text still ends the search with '', so a file name doesn't
  // pass for the summary of a change.
  if (changes || readList(meta.changes).length) return changes;
  const { name, patch, values, was, cleared } = meta;
  return firstText(FILE_NAME_KEYS) || describeAuditFields({ name, patch, values, was, cleared });
}
