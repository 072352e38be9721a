/** Rewrites the stored messages of case updates and setting changes into readable text. */
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import { countOf } from '../../src/shared/text.ts';
import { readList, readRecord, readText } from '../../src/shared/values/read.ts';
import {
  isStructuredAuditValue,
  type LogRow,
  readAuditMetadata,
  wordAuditValue,
} from '../../src/shared/workstream/audit-timeline.ts';

type Metadata = Readonly<Record<string, unknown>>;
type Log = Pick<LogRow, 'category' | 'message' | 'meta_json'>;

/**
 * Names whose label isn't simply the name with spaces. The same wording stands in
 * `LEGACY_FIELD_LABELS` under other keys, so a change here belongs there too.
 */
const FIELD_LABELS: ReadonlyMap<string, string> = new Map([
  ['investigator', 'lead investigator'],
  ['secondary_investigator', 'investigator'],
  ['location_code', 'location'],
  ['classification_code', 'classification'],
]);

/** Older rows have no list of changes; each changed field is a key of their metadata. */
const LEGACY_FIELD_LABELS = {
  status: 'status',
  priority: 'priority',
  title: 'title',
  type: 'type',
  investigator: 'lead investigator',
  secondaryInvestigator: 'investigator',
  finalReviewer: 'final reviewer',
  locationCode: 'location',
  classificationCode: 'classification',
};

/**
 * The derive functions return '' when the metadata tells nothing, and the stored message is then
 * shown.
 */
export function getLogDisplayMessage(log: Log): string {
  // Makes invisible characters readable: U+202E, which would reverse the text after it, appears as
  // "[U+202E]".
  const message = showHiddenControls(readText(log.message));
  const lowerCase = message.toLowerCase();
  if (lowerCase === 'case updated') return deriveCaseUpdateMessageFromMeta(readAuditMetadata(log)) || message;
  const isSetting =
    log.category.toLowerCase() === 'settings' || lowerCase === 'settings:set mutation processed';
  // An empty message stays empty, even in a settings row.
  return (message && isSetting && deriveSettingsMessageFromMeta(readAuditMetadata(log))) || message;
}

/** What the display message leaves out: the stored message, the setting's key and the changed values. */
export function getLogSecondaryDetail(log: Log, displayMessage: string): string {
  const stored = showHiddenControls(readText(log.message));
  const { key, changes } = readAuditMetadata(log);
  // Cuts at 40 characters without dots; empty and missing values both become "-".
  const cut = (value: unknown) => valueText(value).slice(0, 40) || '-';
  const describe = ({ label, field, before, after }: Metadata) =>
    `${readText(label) || readText(field) || '?'} from ${cut(before)} to ${cut(after)}`;
  // Structured values are removed before counting, so "+1 more" never refers to them. Null entries
  // stay in the count and are skipped only when the first five are worded.
  const entries = readList(changes).filter((entry) => !isStructured(readRecord(entry)));
  return [
    stored !== displayMessage && `Raw: ${stored}`,
    readText(key) && `Key: ${humanizeLogField(key)}`,
    entries.slice(0, 5).filter(Boolean).map(readRecord).map(describe).join(' - ') + moreThan(5, entries),
  ]
    .filter(Boolean)
    .join(' - ');
}

function deriveCaseUpdateMessageFromMeta(meta: Metadata): string {
  // Entries that aren't records keep their place in the list, so they count as changes.
  const changes = readList(meta.changes).map(readRecord);
  if (changes.length > 1) {
    return `Case updated: ${changes.slice(0, 3).map(describeAmongOthers).join('; ')}${moreThan(3, changes)}`;
  }
  if (changes[0]) return describeOnlyChange(changes[0]);
  // Tests whether the key is present, not its value, so a field that was cleared is listed too. A
  // key `police` in `refs` becomes "police ref".
  const labels = [
    ...Object.entries(LEGACY_FIELD_LABELS).flatMap(([key, label]) => (key in meta ? label : [])),
    ...Object.keys(readRecord(meta.refs)).map((key) => humanizeLogField(`${key}_ref`)),
  ];
  return labels.length ? `Case updated: ${labels.join(', ')}` : '';
}

/**
 * `change` keeps `before` and `after` together for `isStructured`, which decides whether the new
 * value can be shown in the message.
 */
function describeOnlyChange({ field, ...change }: Metadata): string {
  const [before, after] = [change.before, change.after].map(shortenLogValue);
  if (field === 'status' || field === 'priority') return `Case ${field} changed from ${before} to ${after}`;
  if (field === 'title') return `Case title changed: ${after}`;
  if (field === 'description') return 'Case description updated';
  const name = `Case ${humanizeLogField(field)} updated`;
  return isStructured(change) ? name : `${name}: ${after}`;
}

/**
 * The short form for a list of changes: a structured value leaves just the field's name, so
 * `vehicles_json` reads "vehicles".
 */
function describeAmongOthers({ field, before, after }: Metadata): string {
  if (field === 'description') return 'description';
  if (isStructured({ before, after })) return humanizeLogField(field);
  // Only null, undefined and '' count as no earlier value. A single space doesn't, and reads "from
  // blank to".
  const from = before == null || before === '' ? 'set to' : `from ${shortenLogValue(before)} to`;
  return `${humanizeLogField(field)} ${from} ${shortenLogValue(after)}`;
}

/**
 * `newValue` falls back to `value` only when it is undefined; an explicit null stays and gives no
 * detail.
 */
function deriveSettingsMessageFromMeta({ key, value, newValue = value, ok, canceled }: Metadata): string {
  if (!readText(key)) return '';
  // A missing `ok` counts as success, and a failure takes precedence over a cancellation.
  const outcome =
    ok === false ? 'Setting update failed' : canceled ? 'Setting update canceled' : 'Setting updated';
  const detail = summarizeSettingLogValue(readText(key), newValue);
  return `${outcome}: ${humanizeLogField(key)}${detail && ` (${detail})`}`;
}

/**
 * The order of the checks matters: null and arrays are objects to `typeof`, so both are handled
 * before the members are read.
 */
function summarizeSettingLogValue(key: string, value: unknown): string {
  if (value == null) return '';
  if (typeof value === 'boolean') return value ? 'enabled' : 'disabled';
  if (typeof value !== 'object') return shortenLogValue(value);
  if (Array.isArray(value)) return countOf(value.length, 'item');
  const { currentUser, count } = readRecord(value);
  if (key === 'current_user' && currentUser) return shortenLogValue(currentUser);
  if (typeof count === 'number') return countOf(count, 'item');
  // Members without text are removed before the first three are taken, so empty ones don't use up
  // a place.
  return Object.entries(value)
    .filter(([, member]) => valueText(member))
    .slice(0, 3)
    .map(([field, member]) => `${humanizeLogField(field)}=${shortenLogValue(member)}`)
    .join(', ');
}

const isStructured = ({ before, after }: Metadata): boolean => [before, after].some(isStructuredAuditValue);

/**
 * Special labels are looked up by the full name, before `_json` is removed and underscores become
 * spaces.
 */
const humanizeLogField = (field: unknown): string =>
  FIELD_LABELS.get(readText(field)) ??
  readText(field)
    .replace(/_json$/, '')
    .replaceAll('_', ' ');

const valueText = (value: unknown): string =>
  showHiddenControls(
    value && typeof value === 'object' ? JSON.stringify(value) : wordAuditValue(readText(value)),
  );

/**
 * Tells a missing value, "-", from an empty one, "blank". Text of up to 48 characters stays whole;
 * longer text is cut to 45 plus three dots, so the result is never longer than 48.
 */
function shortenLogValue(value: unknown): string {
  if (value == null) return '-';
  const text = valueText(value) || 'blank';
  return text.length > 48 ? `${text.slice(0, 45)}...` : text;
}

/**
 * Starts with a space so that it can be appended directly: three shown of five gives " +2 more".
 */
const moreThan = (shown: number, { length }: readonly unknown[]): string =>
  length > shown ? ` +${length - shown} more` : '';
