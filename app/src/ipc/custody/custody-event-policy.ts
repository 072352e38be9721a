/** Which facts a custody event may carry, and how it follows from the item's previous event. */
import {
  CUSTODY_EVENT_STATES,
  type CustodyEvent,
  type CustodyEventType,
  LEAVES_PLACE,
} from '../../shared/custody/custody-event.ts';
import { QelError } from '../../shared/errors.ts';
import { isRecord } from '../../shared/values/read.ts';

const PLACE = ['location', 'outputLocation'];
const REFERENCES = ['reference', 'courtRef', 'authorization'];

const CUSTODY_FACT_FIELDS: Readonly<Record<CustodyEventType, readonly string[]>> = {
  received: ['officer', ...PLACE, 'condition'],
  transfer: ['releasedTo', 'purpose', ...REFERENCES],
  move: ['officer', ...PLACE, 'purpose'],
  examination: ['purpose', 'tools', 'tool', 'version'],
  imaging: ['tool', 'version', ...PLACE],
  extraction: ['itemsRemoved', 'purpose'],
  released: ['releasedTo', 'purpose', ...REFERENCES],
  disposed: ['method', ...REFERENCES, 'witnesses'],
  cannot_locate: PLACE,
  located: ['officer', ...PLACE],
};

/** The states in which someone else has the item by agreement, and those in which nobody of ours has it at all. */
const HANDED_OUT = ['checked_out', 'in_lab', 'in_court'];
const GONE = ['released', 'returned', 'disposed', 'missing'];
/** After one of these states, the event says that the item has come back, to whoever records that. */
const COMES_BACK_FROM: { readonly [Type in CustodyEventType]?: readonly string[] } = {
  received: [...HANDED_OUT, ...GONE],
  located: [...HANDED_OUT, ...GONE],
  move: GONE,
};

const USER_FACTS = ['eventType', 'subType', 'toCustodian', 'toLocation', 'notes', 'details', 'occurredAt'];
/** Only the host decides these. Validation drops them. */
export const HOST_FACTS = ['actor', 'resultingState'];

export interface ValidatedCustodyFacts {
  readonly eventType: CustodyEventType;
  readonly subType: string | null;
  readonly toCustodian: string | null;
  readonly toLocation: string | null;
  readonly notes: string | null;
  readonly details: Readonly<Record<string, string>>;
  readonly occurredAt?: string;
}

export interface NormalizedCustodyEvent
  extends Pick<CustodyEvent, 'eventType' | 'resultingState' | 'toCustodian' | 'toLocation'> {
  /** The user's details, then where the item was before. */
  readonly details: Readonly<Record<'priorState' | 'fromCustodian' | 'fromLocation', string | null>>;
}

const invalid = (message: string) => new QelError('INVALID_CUSTODY_EVENT', message);

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to refuse
const CONTROL_CHARACTER = /[\u0000-\u0008\u000b\u000c\u000e-\u001f]/;

/** The limit counts before trimming. Tabs and line breaks are allowed. */
export const isBoundedText = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit && !CONTROL_CHARACTER.test(value);

/** Returns null for an absent or blank text. */
function boundedText(value: unknown, field: string, limit: number): string | null {
  if (value == null) return null;
  if (!isBoundedText(value, limit)) throw invalid(`Custody ${field} must be bounded text.`);
  return value.trim() || null;
}

const isEventType = (type: string): type is CustodyEventType => Object.hasOwn(CUSTODY_EVENT_STATES, type);

/** Returns a trimmed copy, which passes validation again unchanged. */
export function validateCustodyFacts(facts: unknown = {}): ValidatedCustodyFacts {
  if (!isRecord(facts)) throw invalid('Custody facts must be an object.');
  for (const key of Object.keys(facts)) {
    if (USER_FACTS.includes(key) || HOST_FACTS.includes(key)) continue;
    throw invalid(`Custody field ${key} is not a user fact. QEL owns verification and provenance fields.`);
  }
  const eventType = boundedText(facts.eventType, 'event type', 40)?.toLowerCase() ?? '';
  if (!isEventType(eventType)) throw invalid('Unsupported chain-of-custody event type.');
  const details = readDetails(facts.details ?? {}, eventType);
  const occurredAt = boundedText(facts.occurredAt, 'occurrence time', 40);
  if (occurredAt && !isDateAndTime(occurredAt)) {
    throw invalid('Custody occurrence time must be an explicit valid date and time.');
  }
  return {
    eventType,
    subType: boundedText(facts.subType, 'subtype', 120),
    toCustodian: boundedText(facts.toCustodian, 'custodian', 300),
    toLocation: boundedText(facts.toLocation, 'location', 1000),
    notes: boundedText(facts.notes, 'notes', 8000),
    details,
    ...(occurredAt && { occurredAt }),
  };
}

function readDetails(given: unknown, eventType: CustodyEventType): Record<string, string> {
  if (!isRecord(given)) throw invalid('Custody details must contain bounded user facts.');
  const details: Record<string, string> = {};
  for (const [key, value] of Object.entries(given)) {
    if (!CUSTODY_FACT_FIELDS[eventType].includes(key)) {
      throw invalid(
        `Custody detail ${key} is not permitted for this event. QEL owns result and acknowledgment fields.`,
      );
    }
    const text = boundedText(value, key, 2000);
    if (text) details[key] = text;
  }
  return details;
}

function isDateAndTime(text: string): boolean {
  const date = /^(\d{4}-\d{2}-\d{2})T/.exec(text)?.[1];
  // `Date.parse` reads 30 February as 2 March, so the date is also compared with its parsed form.
  return !!date && !Number.isNaN(Date.parse(text)) && new Date(date).toISOString().startsWith(date);
}

/**
 * The event to write. Custodian and location carry over from the previous event unless the facts name new ones, or the
 * item has left them.
 */
export function normalizeCustodyEvent(
  payload: unknown,
  previousEvent: Pick<CustodyEvent, 'resultingState' | 'toCustodian' | 'toLocation'> | null = null,
  actor = 'User',
): NormalizedCustodyEvent {
  const { eventType, toCustodian, toLocation, details, occurredAt } = validateCustodyFacts(payload);
  if (eventType === 'transfer' && !toCustodian)
    throw new Error('Transfer events require the receiving custodian.');
  if (eventType === 'released' && !toCustodian) throw new Error('Release events require the recipient.');
  if (eventType === 'move' && !toLocation) throw new Error('Move events require the destination location.');

  const fromCustodian = previousEvent?.toCustodian?.trim() || null;
  const fromLocation = previousEvent?.toLocation?.trim() || null;
  const resultingState = CUSTODY_EVENT_STATES[eventType];
  const isBack = COMES_BACK_FROM[eventType]?.includes(previousEvent?.resultingState ?? '') ?? false;
  const recorder = resultingState === 'in_custody' ? actor.trim() || 'User' : null;
  return {
    eventType,
    resultingState,
    toCustodian: toCustodian ?? details.officer ?? (isBack ? null : fromCustodian) ?? recorder,
    toLocation: toLocation ?? (isBack || LEAVES_PLACE.includes(eventType) ? null : fromLocation),
    details: {
      ...details,
      ...(occurredAt && { occurredAt }),
      priorState: previousEvent?.resultingState ?? null,
      fromCustodian,
      fromLocation,
    },
  };
}
