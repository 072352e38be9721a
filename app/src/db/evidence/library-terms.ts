/**
 * The SQL expressions by which the library sorts, filters and counts a row of `evidence`. `idx_evidence_library`
 * stores their values, so a query that spells them exactly as here never computes them. If you change one, give
 * the index a new name.
 */

const TIMESTAMP = "coalesce(nullif(event_at, ''), created_at, '')";
const TRIMMED = `trim(${TIMESTAMP})`;

export const DATE_KEY = `substr(${TIMESTAMP}, 1, 10)`;
export const CREATED_KEY = "coalesce(created_at, '')";

export const LOCAL_DATE = `replace(substr(${TRIMMED}, 1, 10), '/', '-')`;

/** NULL for a time without a zone, and for one that SQLite can't read. Those are filtered by `LOCAL_DATE`. */
export const UTC_INSTANT = `CASE
  WHEN length(${TRIMMED}) <> 10 AND (${TRIMMED} GLOB '*[Zz]' OR ${TRIMMED} GLOB '*[+-][0-9][0-9]:[0-9][0-9]')
  THEN strftime('%Y-%m-%dT%H:%M:%fZ', ${TRIMMED}) END`;

/** LIKE ignores letter case. */
const isNamed = (extensions: string): string =>
  extensions
    .split(' ')
    .map((extension) => `coalesce(stored_name, original_name) LIKE '%.${extension}'`)
    .join(' OR ');
const hasType = (...patterns: string[]): string =>
  patterns.map((pattern) => `mime_type LIKE '${pattern}'`).join(' OR ');

/** The first match wins: an office spreadsheet's type also contains "document". */
export const FILE_KIND = `CASE
  WHEN item_type = 'physical' THEN NULL
  WHEN ${hasType('video/%')} OR ${isNamed('mp4 mov avi mkv wmv webm flv m4v')} THEN 'video'
  WHEN ${hasType('image/%')} OR ${isNamed('jpg jpeg png gif bmp webp tif tiff svg heic')} THEN 'images'
  WHEN ${hasType('%spreadsheet%', '%csv%')} OR ${isNamed('xls xlsx csv ods tsv')} THEN 'spreadsheets'
  WHEN ${hasType('%pdf%', '%msword%', '%document%', 'text/%')}
    OR ${isNamed('pdf doc docx txt rtf odt ppt pptx md')} THEN 'documents'
  ELSE 'other' END`;

export const IS_FLAGGED = "trim(coalesce(flags_json, '')) NOT IN ('', '[]')";
export const IS_IN_CUSTODY = "item_type IN ('evidence_file', 'physical')";

export const LIBRARY_INDEX_COLUMNS = [
  DATE_KEY,
  CREATED_KEY,
  'id',
  'case_id',
  'item_type',
  'size_bytes',
  'flags_json',
  FILE_KIND,
  LOCAL_DATE,
  UTC_INSTANT,
].join(', ');

export const IS_IN_OPEN_CASE = 'case_id IN (SELECT id FROM cases WHERE archived = 0)';

/** SQLite's `trim` removes only spaces unless told otherwise. */
export const HAS_NOTE = `id IN (
  SELECT evidence_id FROM evidence_notes WHERE trim(note, char(9, 10, 11, 12, 13, 32, 160)) <> '')`;
