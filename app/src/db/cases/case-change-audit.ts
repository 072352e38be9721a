import { isDeepStrictEqual } from 'node:util';
import { type NamedList, numberParties, WHOLE_NAMES, withNumber } from '../../shared/cases/namesakes.ts';
import { LOSS_LABELS } from '../../shared/reports/loss-impact-summary.ts';
import { partsOfChange, shortenPart } from '../../shared/text.ts';
import { isRecord, readRecord, readText } from '../../shared/values/read.ts';
import { wordAuditChange, wordAuditValue } from '../../shared/workstream/audit-timeline.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseRow } from './case-statements.ts';
import { identityOf } from './embedded-records.ts';

type Fields = Readonly<Record<string, unknown>>;

/** One changed field of a case as its audit row keeps it. Views read these members back, also from old rows. */
export interface CaseFieldChange {
  readonly field: string;
  readonly label: string;
  readonly before: unknown;
  readonly after: unknown;
  /** What a code meant when it was changed. */
  readonly beforeName?: string;
  readonly afterName?: string;
}

/** A field's member in a case patch, its column, and its name in the audit log. */
export const CASE_PATCH_FIELDS = [
  ['title', 'title', 'title'],
  ['description', 'description', 'description'],
  ['type', 'type', 'type'],
  ['priority', 'priority', 'priority'],
  ['status', 'status', 'status'],
  ['investigator', 'investigator', 'lead investigator'],
  ['secondaryInvestigator', 'secondary_investigator', 'investigator'],
  ['finalReviewer', 'final_reviewer', 'final reviewer'],
  ['locationCode', 'location_code', 'location'],
  ['classificationCode', 'classification_code', 'classification'],
  ['incidentStartAt', 'incident_start_at', 'incident start'],
  ['incidentEndAt', 'incident_end_at', 'incident end'],
  ['reportedAt', 'reported_at', 'reported time'],
] as const;

export const CASE_PATCH_REFERENCES = [
  ['police', 'police_ref', 'police ref'],
  ['legal', 'legal_ref', 'legal ref'],
  ['complaint', 'complaint_ref', 'complaint ref'],
  ['other', 'other_ref', 'other ref'],
] as const;

/** What a case update is about to store. A member that is absent or null leaves its column as it is. */
export type AuditedCasePatch = { readonly [Member in (typeof CASE_PATCH_FIELDS)[number][0]]?: unknown } & {
  readonly vehicles?: readonly unknown[] | undefined;
  readonly orgs?: readonly unknown[] | undefined;
  readonly lossImpact?: Readonly<Record<string, unknown>> | null | undefined;
  readonly refs?:
    | { readonly [Member in (typeof CASE_PATCH_REFERENCES)[number][0]]?: unknown }
    | null
    | undefined;
};

/** What a patch changes of the stored case, in the order in which the audit log tells it. */
export function collectCasePatchChanges(row: Partial<CaseRow>, patch: AuditedCasePatch): CaseFieldChange[] {
  const changes: CaseFieldChange[] = [];
  const compare = (field: string, label: string, before: unknown, after: unknown) => {
    if (before !== after) changes.push({ field, label, before, after });
  };

  for (const [member, column, label] of CASE_PATCH_FIELDS) {
    if (patch[member] != null) compare(column, label, row[column], scalarText(patch[member]));
  }
  if (patch.vehicles) {
    const stored = readJsonList(row.vehicles_json ?? null);
    if (!isDeepStrictEqual(stored.map(withoutIdentity), patch.vehicles.map(withoutIdentity))) {
      const withNumbers = numbererOf('vehicles', stored, patch.vehicles);
      const before = compactVehicleAuditSnapshot(stored, patch.vehicles).map(withNumbers);
      const after = compactVehicleAuditSnapshot(patch.vehicles, stored).map(withNumbers);
      changes.push({ field: 'vehicles_json', label: 'vehicles', before, after });
    }
  }
  if (patch.orgs) {
    const stored = readJsonList(row.orgs_json ?? null);
    const [before, after] = [stored, patch.orgs].map((orgs) => JSON.stringify(orgs.map(withoutIdentity)));
    if (before !== after) {
      const withNumbers = numbererOf('orgs', stored, patch.orgs);
      changes.push({
        field: 'orgs_json',
        label: 'organisations',
        before: row.orgs_json && JSON.stringify(compactOrganisations(stored, patch.orgs).map(withNumbers)),
        after: JSON.stringify(compactOrganisations(patch.orgs, stored).map(withNumbers)),
      });
    }
  }
  if (patch.lossImpact) {
    const stored = readRecord(JSON.parse(row.loss_impact_json || '{}'));
    for (const [key, name] of Object.entries(LOSS_LABELS)) {
      const [before, after] = [stored[key], patch.lossImpact[key]].map((amount) => Number(amount) || 0);
      compare(`lossImpact.${key}`, `Loss & Impact “${name}”`, before, after);
    }
  }
  for (const [member, column, label] of CASE_PATCH_REFERENCES) {
    const after = patch.refs?.[member];
    if (after != null) compare(column, label, readText(row[column]), readText(after));
  }
  return changes;
}

const scalarText = (value: unknown): string =>
  typeof value === 'object' ? JSON.stringify(value) : String(value);

/** An old record is given its identity at the next save; that doesn't count as a change. */
function withoutIdentity(entry: unknown): unknown {
  if (typeof entry !== 'object' || entry === null) return entry;
  const { _qelEntityId, ...rest } = entry as { readonly _qelEntityId?: unknown };
  return rest;
}

/**
 * Gives the entries that have namesakes before or after the change the number that tells them apart: later, their audit row
 * alone can say who was meant. An entry has the same number in both lists, so that a namesake who comes or goes doesn't
 * change it.
 */
function numbererOf(list: NamedList, ...lists: readonly (readonly unknown[])[]): (entry: unknown) => unknown {
  const known = new Map<string, string>();
  for (const records of lists.map((entries) => entries.filter(isRecord))) {
    for (const [place, number] of numberParties(list, records).entries()) {
      if (number) known.set(identityOf(records[place]), number);
    }
  }
  return (entry) => {
    const number = identityOf(entry) && known.get(identityOf(entry));
    return number ? { ...readRecord(entry), _number: number } : entry;
  };
}

/** Vehicles of the oldest cases may have only a name. */
const VEHICLE_TEXTS = ['_qelEntityId', 'name', 'plate', 'make', 'model', 'year', 'color', 'type', 'notes'];

/**
 * Vehicles for the audit log: with the photo's hash instead of the photo. `others` is the list before or after the change.
 */
function compactVehicleAuditSnapshot(vehicles: readonly unknown[], others: readonly unknown[]): unknown[] {
  const findOther = finderByIdentity(others);
  return vehicles.map((entry) => {
    if (typeof entry !== 'object') return readText(entry);
    const vehicle = readRecord(entry);
    const other = findOther(vehicle);
    const textOf = (key: string) => (other ? changedText(vehicle[key], other[key]) : readText(vehicle[key]));
    const texts = VEHICLE_TEXTS.map((key) => [key, textOf(key)]).filter(([, text]) => text);
    const { photoOriginalName: name, photoOriginalHash: sha256, photoOriginalSize: size } = vehicle;
    const photo = {
      originalName: readText(name).split(/[\\/]/).at(-1) || null,
      sha256: readText(sha256) || null,
      sizeBytes: Number(size) || 0,
    };
    return { ...Object.fromEntries(texts), ...(name || sha256 || size ? { photo } : {}) };
  });
}

function finderByIdentity(entries: readonly unknown[]): (entry: unknown) => Fields | undefined {
  const known = new Map(entries.map((entry) => [identityOf(entry), readRecord(entry)]));
  return (entry) => (identityOf(entry) ? known.get(identityOf(entry)) : undefined);
}

function compactOrganisations(organisations: readonly unknown[], others: readonly unknown[]): unknown[] {
  const findOther = finderByIdentity(others);
  return organisations.map((entry) => {
    if (!isRecord(entry)) return entry;
    const other = findOther(entry);
    const members = Object.entries(entry).map(([key, value]) => [
      key,
      typeof value === 'string' ? changedText(value, other?.[key]) : value,
    ]);
    return Object.fromEntries(members);
  });
}

/** Two pages. */
const MAX_CHANGED_TEXT = 4000;

const changedText = (value: unknown, other: unknown): string =>
  shortenPart(partsOfChange(readText(value), readText(other))[0], MAX_CHANGED_TEXT);

/** The change as its audit row stores it, which has no room for all that hasn't changed. */
export function withoutUnchanged(change: CaseFieldChange): CaseFieldChange {
  const { before, after } = change;
  if (Array.isArray(before) && Array.isArray(after)) {
    return { ...change, before: entriesNotIn(after, before), after: entriesNotIn(before, after) };
  }
  if (typeof before !== 'string' || typeof after !== 'string') return change;
  if (change.field === 'orgs_json') {
    const [was, is] = [readJsonList(before), readJsonList(after)];
    return {
      ...change,
      before: JSON.stringify(entriesNotIn(is, was)),
      after: JSON.stringify(entriesNotIn(was, is)),
    };
  }
  const [part, changedPart] = partsOfChange(before, after);
  return { ...change, before: part, after: changedPart };
}

function entriesNotIn(others: readonly unknown[], list: readonly unknown[]): readonly unknown[] {
  const known = new Set(others.map((entry) => JSON.stringify(entry)));
  return list.filter((entry) => !known.has(JSON.stringify(entry)));
}

/**
 * The audit message of a case update, or null when it has changed nothing. Between two Arabic or Hebrew texts, an arrow
 * would point the wrong way.
 */
export function buildCaseUpdateLogMessage(given: readonly CaseFieldChange[]): string | null {
  const changes = given.map(wordAuditChange);
  const [first] = changes;
  if (!first) return null;
  if (changes.length === 1) return `Case ${describeAlone(first)}`;
  const pieces = changes.slice(0, 3).map(describeAmongOthers).join('; ');
  return `Case updated: ${pieces}${changes.length > 3 ? ` +${changes.length - 3} more` : ''}`;
}

function describeAlone(change: CaseFieldChange): string {
  const { field } = change;
  const [before, after] = [change.before, change.after].map((value) => shortenCaseLogValue(field, value));
  if (field === 'status' || field === 'priority') return `${field} changed from ${before} to ${after}`;
  if (field === 'title') return `title changed: ${after}`;
  if (field === 'description') return 'description updated';
  return `${change.label} updated: ${isList(change) ? nameChanged(change) : after}`;
}

function describeAmongOthers(change: CaseFieldChange): string {
  const { field, label: name } = change;
  if (field === 'description' || field.endsWith('_ref')) return name;
  const [before, after] = [change.before, change.after].map((value) => shortenCaseLogValue(field, value));
  return change.before === null || change.before === ''
    ? `${name} set to ${after}`
    : `${name} from ${before} to ${after}`;
}

function shortenCaseLogValue(field: string, value: unknown): string {
  if (value == null) return '—';
  if (isList({ field })) return shortenList(field, entriesOf(value));
  const text = wordAuditValue(String(value).trim());
  return text.length > 48 ? `${text.slice(0, 45)}…` : text || 'blank';
}

const isList = ({ field }: Pick<CaseFieldChange, 'field'>): boolean =>
  field === 'vehicles_json' || field === 'orgs_json';

const entriesOf = (value: unknown): readonly unknown[] =>
  Array.isArray(value) ? value : readJsonList(readText(value) || null);

/** Names the entries that are new or different, or else those that are gone. */
function nameChanged({ field, before, after }: CaseFieldChange): string {
  const [was, is] = [entriesOf(before), entriesOf(after)];
  const changed = [entriesNotIn(was, is), entriesNotIn(is, was), is].find(({ length }) => length) ?? [];
  return shortenList(field, changed);
}

function shortenList(field: string, entries: readonly unknown[]): string {
  const nameOf = WHOLE_NAMES[field === 'vehicles_json' ? 'vehicles' : 'orgs'];
  const labels = entries.map((entry) => {
    if (typeof entry !== 'object') return readText(entry);
    const record = readRecord(entry);
    return withNumber(nameOf(record).trim() || '(unnamed)', readText(record._number));
  });
  const named = labels.filter(Boolean);
  if (!named.length) return 'none';
  return named.slice(0, 3).join(', ') + (named.length > 3 ? ` +${named.length - 3}` : '');
}
