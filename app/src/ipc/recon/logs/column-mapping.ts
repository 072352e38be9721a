/** Which column of a log fills which field of its events: guessed by the headers, or taken from a saved template. */
import { createHash } from 'node:crypto';
import type { MappedHeaders, ReconMappingTemplate } from '../../../shared/recon/recon-records.ts';

export type ReconFieldName =
  | 'timestamp'
  /** A time of day in a column of its own, beside the date of `timestamp`. */
  | '_time_part'
  /** AM or PM in a column of its own, beside the time of day. */
  | '_half_day'
  | 'event_type'
  | 'description'
  | 'source_system'
  | 'device'
  | 'person'
  | 'location'
  | 'vehicle'
  | 'organization';

/** By header, in the order in which they were found. Maps, because a record would sort headers such as "1". */
export interface ColumnMapping {
  readonly fields: Map<string, string>;
  /** From 0, unmapped, to 1, set by a template. */
  readonly confidence: Map<string, number>;
}

/** `exact` lists whole headers, `parts` what a header may contain. "_" may be missing, "~" is any character or none. */
interface FieldPattern {
  readonly field: ReconFieldName;
  readonly exact: string;
  readonly parts: string;
}

const FIELD_PATTERNS: readonly FieldPattern[] = [
  {
    field: 'timestamp',
    exact:
      'date_time datetime event_time event_date timestamp log_time occurred_at time_stamp entry_time trans_time alarm_time incident_time access_time created_at recorded_at utc_time local_time time_created time_generated',
    parts:
      'date~time event~time time~stamp occurred log~time alarm~time time~created time~generated time$ time~[([](utc|gmt)[)\\]]',
  },
  {
    field: 'event_type',
    exact:
      'event_type type event_name event_class event_code event_id alarm_type alarm_code activity trans_type transaction_type txn_type txn_code sale_type receipt_type void_type access_type action_type log_type msg_type category class note_type note_category note_tag note_label',
    parts: 'event~type alarm~type event~name trans~type event~code txn~type note~type',
  },
  {
    field: 'description',
    exact:
      'description message msg detail details reason text summary note notes narrative comment info information alarm_desc event_desc trans_desc activity_desc log_message log_msg event_message amount total grand_total sub_total sale_amount trans_amount transaction_amount net_amount items line_items product goods body content remarks annotation entry',
    parts:
      'description message detail reason text summary narrative comment amount total content remark ^column~\\d+$',
  },
  {
    field: 'source_system',
    exact:
      'source system server host controller panel unit node device_name source_system system_name host_name server_name panel_name site_id site_name recorder appliance camera_server payment_method payment_type tender card_type pos_system',
    parts: 'source system server host controller panel recorder payment~method tender',
  },
  {
    field: 'device',
    exact:
      'door device reader reader_name access_point camera sensor input output lock gate turnstile barrier alarm_zone zone_name point_name door_name door_id device_id port terminal terminal_id terminal_no register register_no register_id register_name lane till pos_id pos_terminal workstation',
    parts:
      'door reader access~point camera sensor turnstile barrier alarm~zone zone register terminal lane till',
  },
  {
    field: 'person',
    exact:
      'person name cardholder cardholder_name user username user_name employee employee_name staff badge badge_name badge_id card_holder operator operator_name credential card_no card_number first_name last_name full_name subject account account_name cashier cashier_name cashier_id clerk teller associate author created_by officer investigator recorded_by submitted_by',
    parts:
      'cardholder badge employee person user_name first~name last~name full~name cashier clerk author officer',
  },
  {
    field: 'location',
    exact:
      'location zone area floor floor_name building building_name room room_name site site_name sector wing level partition region store store_id store_name branch outlet',
    parts: 'location floor building room sector partition store branch',
  },
  {
    field: 'vehicle',
    exact:
      'vehicle plate plate_no plate_number license_plate rego registration car lpr lpr_result make model vehicle_id',
    parts: 'vehicle plate license~plate lpr rego',
  },
  {
    field: 'organization',
    exact:
      'organization organisation org company department dept division group team tenant client employer business_unit',
    parts: 'organization organisation department division company',
  },
];

const wholeHeader = (names: string): RegExp =>
  new RegExp(`^(${names.replaceAll(' ', '|').replaceAll('_', '_?')})$`);
const partOfHeader = (parts: string): RegExp =>
  new RegExp(parts.replaceAll(' ', '|').replaceAll('_', '_?').replaceAll('~', '.?'));

const DATE_ONLY = wholeHeader('date event_date log_date alarm_date incident_date trans_date access_date');
const TIME_ONLY = wholeHeader('time event_time log_time alarm_time trans_time access_time clock_time');
const HALF_DAY = wholeHeader('am_pm ampm meridiem');
/**
 * An offset of zero, as in "UTC+00:00", names UTC itself, but not in "(UTC+00:00) Dublin, Edinburgh, Lisbon, London":
 * that is how Windows names a zone with summer time. Older versions leave out the zero.
 */
const OFFSET = /((utc|gmt)[\s/]*)+([+\-\u2212]\s*(?!00?(:?00)?(?![\d:]))\d|[^a-z]*dublin)/g;
const TIME_ZONE = wholeHeader('time_zone tz utc_offset gmt_offset time_zone_offset');
/** "Occurred (EST)", "Time (America/New_York)" */
const NAMED_ZONE =
  /[([]([ecmp][sd]t|[cew]es?t|[bij]st|ae[sd]t|(africa|america|asia|australia|europe|pacific|us)\/\w+)[)\]]/;
/** Beside these, a state is a part of the country. */
const ADDRESS = /(^|_)city|zip|postal|postcode/;
/** Windows names these only in its event logs, whose "Level" is a severity and no floor. */
const WINDOWS_EVENT = wholeHeader('task_category time_created');

const TIERS = [
  {
    confidence: 0.95,
    patterns: FIELD_PATTERNS.map(({ field, exact }) => [field, wholeHeader(exact)] as const),
  },
  {
    confidence: 0.65,
    patterns: FIELD_PATTERNS.map(({ field, parts }) => [field, partOfHeader(parts)] as const),
  },
];

const keyOf = (header: string): string => header.trim().toLowerCase();

/** "Event Date (UTC)" names the same column as "event_date". */
const plainName = (header: string): string =>
  keyOf(header)
    .replace(/\s*[([][^()[\]]*[)\]]$/, '')
    .replace(/\W+/g, '_');

interface SplitTime {
  readonly date: string;
  readonly time: string;
}

/** Finds the columns that only together hold a time, such as "Sale Date" and "Sale Time", and the pair to use. */
function findSplitTimes(headers: readonly string[]) {
  const pairs = headers.flatMap((date): readonly SplitTime[] => {
    const name = plainName(date);
    const timeName = name.replace(/^date|date$/, 'time');
    const time = headers.find((header) => timeName !== name && plainName(header) === timeName);
    return time === undefined ? [] : [{ date, time }];
  });
  const [date, time] = [DATE_ONLY, TIME_ONLY].map((half) =>
    headers.find((header) => half.test(plainName(header))),
  );
  if (date !== undefined && time !== undefined) pairs.push({ date, time });
  return {
    pair: pairs[0],
    isHalf: (header: string) => pairs.some((pair) => pair.date === header || pair.time === header),
  };
}

/** The headers are trimmed. */
export function guessMapping(headers: readonly string[]): ColumnMapping {
  const fields = new Map<string, string>();
  const confidence = new Map(headers.map((header) => [header, 0]));
  const hasField = (field: ReconFieldName) => [...fields.values()].includes(field);
  function assign(header: string | undefined, field: ReconFieldName, certainty: number): void {
    if (header === undefined) return;
    fields.set(header, field);
    confidence.set(header, certainty);
  }

  const { pair, isHalf } = findSplitTimes(headers);
  const isWindowsLog = headers.some((header) => WINDOWS_EVENT.test(plainName(header)));
  const hasOtherMeaning = (header: string) =>
    isHalf(header) || TIME_ZONE.test(plainName(header)) || (isWindowsLog && keyOf(header) === 'level');
  for (const tier of TIERS) {
    for (const [field, pattern] of tier.patterns) {
      if (hasField(field)) continue;
      const header = headers.find(
        (one) => !fields.has(one) && !hasOtherMeaning(one) && pattern.test(keyOf(one)),
      );
      assign(header, field, tier.confidence);
    }
    if (pair && !hasField('timestamp')) {
      assign(pair.date, 'timestamp', 0.8);
      assign(pair.time, '_time_part', 0.8);
    }
  }
  const findFree = (pattern: RegExp) =>
    headers.find((header) => !fields.has(header) && pattern.test(plainName(header)));
  if (!hasField('timestamp')) assign(findFree(DATE_ONLY), 'timestamp', 0.7);
  if (hasField('timestamp')) assign(findFree(HALF_DAY), '_half_day', 0.8);
  return { fields, confidence };
}

/** Whether the column's header says that its times are in UTC. "GMT+1" names another zone, and "Outcome" none. */
export const namesUtc = (header: string): boolean =>
  /(^|_)(date|time|stamp)*(utc|gmt)(date|time|stamp)*(_|$)/.test(
    header
      .replace(/(?<=[a-z])(?=[A-Z])/g, '_')
      .toLowerCase()
      .replace(OFFSET, '')
      .replace(/\W+/g, '_'),
  );

/**
 * Whether the column says in which time zone the log's clock stands: in its cells, or as "Time (GMT+1)". Beside anything
 * but a time, "(est)" means estimated.
 */
export const namesTimeZone = (header: string, isTime: boolean): boolean =>
  TIME_ZONE.test(plainName(header)) ||
  keyOf(header).search(OFFSET) >= 0 ||
  (isTime && NAMED_ZONE.test(keyOf(header)));

const normalized = (headers: readonly string[]): string[] => headers.map(keyOf).filter(Boolean);

/** Whether the template is for a log with exactly these columns. */
function hasExactHeaderSignature(
  { mappedHeaders }: ReconMappingTemplate,
  headers: readonly string[],
): boolean {
  const wanted = normalized(Object.keys(mappedHeaders));
  const found = normalized(headers);
  const isDistinct = new Set(found).size === found.length;
  return wanted.length > 0 && isDistinct && wanted.sort().join('\n') === found.sort().join('\n');
}

const hasTimestampMapping = ({ mappedHeaders }: ReconMappingTemplate): boolean =>
  Object.values(mappedHeaders).some((field) => keyOf(field) === 'timestamp');

const onlyOne = <Item>(items: readonly Item[]): Item | null =>
  items.length === 1 ? (items[0] ?? null) : null;

/** The template that fits the log without a question, or null. */
export const selectReconMappingTemplate = (
  templates: readonly ReconMappingTemplate[],
  headers: readonly string[],
): ReconMappingTemplate | null =>
  onlyOne(templates.filter((one) => hasExactHeaderSignature(one, headers) && hasTimestampMapping(one)));

/** The only template of the log's category, whose mapping the user is shown first. */
export const selectReconMappingTemplatePrefill = (
  templates: readonly ReconMappingTemplate[],
  category: string,
): ReconMappingTemplate | null => onlyOne(templates.filter((one) => keyOf(one.category) === category));

/** Overrides the guess by what the template says of the log's columns. */
export function applyReconMappingTemplate(
  { fields, confidence }: ColumnMapping,
  headers: readonly string[],
  template: ReconMappingTemplate | null,
): void {
  for (const [name, field] of Object.entries(template?.mappedHeaders ?? {})) {
    const header = headers.find((one) => keyOf(one) === keyOf(name));
    if (!field || !header) continue;
    fields.set(header, field);
    confidence.set(header, 1);
  }
}

/**
 * "Event", "State" and "Status" are the type of the events only where neither another header nor the template names one:
 * they may as well mean something else.
 */
export function guessEventType(
  { fields, confidence }: ColumnMapping,
  headers: readonly string[],
  template: ReconMappingTemplate | null,
): void {
  if ([...fields.values()].includes('event_type')) return;
  const decided = new Set(Object.keys(template?.mappedHeaders ?? {}).map(keyOf));
  const free = headers.filter((header) => !fields.has(header) && !decided.has(keyOf(header)));
  const hasAddress = headers.some((header) => ADDRESS.test(plainName(header)));
  const header = ['event', ...(hasAddress ? [] : ['state']), 'status']
    .map((name) => free.find((one) => plainName(one) === name))
    .find((one) => one !== undefined);
  if (header === undefined) return;
  fields.set(header, 'event_type');
  confidence.set(header, 0.7);
}

/** Tells logs of the same columns, whatever their order and letter case. */
export const buildHeaderSignatureHash = (headers: readonly string[]): string =>
  createHash('sha256')
    .update(JSON.stringify([...new Set(normalized(headers))].sort()))
    .digest('hex');

/**
 * The column that fills the field, or -1. If several do, the last one of the mapping; if its header is repeated, the
 * rightmost.
 */
export function columnOf(field: ReconFieldName, headers: readonly string[], mapping: MappedHeaders): number {
  const header = Object.keys(mapping).findLast((one) => mapping[one] === field && headers.includes(one));
  return header === undefined ? -1 : headers.lastIndexOf(header);
}
