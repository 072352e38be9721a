/*
 * Turns loosely typed party input into column values for the insert and update statements, the
 * opposite direction of party-records.ts. The keys of each result match the field list of its
 * table in party-statements.ts; the caller adds ids and timestamps.
 */
import { readText } from '../../shared/values/read.ts';

/** A party as the page gives it, or as old cases hold it. */
type Given = Readonly<Record<string, unknown>>;

/**
 * A Set compares without conversion, so only these four values count as yes; 'TRUE' or 2 gives 0.
 */
const YES: ReadonlySet<unknown> = new Set([true, 1, '1', 'true']);

export const assetValues = (given: Given) => ({
  name: readText(given.name),
  asset_number: readText(given.assetNumber),
  type: readText(given.type),
  serial: readText(given.serial),
  location: readText(given.location),
  value: readAmount(given.value),
  condition: readText(given.condition),
  is_stolen: YES.has(given.isStolen) ? (1 as const) : (0 as const),
  notes: readText(given.notes),
  photo: readText(given.photo),
});

export const personValues = (given: Given) => ({
  first_name: readText(given.firstName),
  last_name: readText(given.lastName),
  role: readText(given.role),
  phone: readText(given.phone),
  email: readText(given.email),
  notes: readText(given.notes),
  photo: readText(given.photo),
});

export const placeValues = (given: Given) => ({
  street: readText(given.street),
  city: readText(given.city),
  province: readText(given.province),
  country: readText(given.country),
  notes: readText(given.notes),
});

export const alarmValues = (given: Given) => ({
  device_name: readText(given.deviceName),
  device_type: readText(given.deviceType),
  device_identifier: readText(given.deviceIdentifier),
  event_at: readText(given.eventAt),
  response_type: readText(given.responseType),
  notes: readText(given.notes),
  photo: readText(given.photo),
});

/** Returns null for empty or non-numeric input. */
function readAmount(value: unknown): number | null {
  // Number(null) and Number('') are 0, which would record an amount that nobody entered, so both
  // become NaN first. '12.5' gives 12.5 and '0' gives 0, but '12,50' gives NaN and so null.
  const amount = value == null || value === '' ? Number.NaN : Number(value);
  return Number.isFinite(amount) ? amount : null;
}
