import { readText } from '../../shared/values/read.ts';
import {
  contentOf,
  createIdentities,
  type EmbeddedRecord,
  isEmbeddedRecord,
  nameOldTexts,
  revisionOf,
  sha256,
} from './embedded-records.ts';

export interface StoredVehicle extends EmbeddedRecord {
  readonly _qelEntityId: string;
}

/** What a case update says of its vehicles besides the list itself. */
export interface VehicleRemoval {
  readonly expectedVehiclesRevision?: unknown;
  readonly removedVehicleIds?: unknown;
}

export interface ReconciledVehicles {
  /** The stored vehicles, each with its identity. */
  readonly current: readonly StoredVehicle[];
  readonly values: readonly StoredVehicle[];
  readonly removedIds: readonly string[];
}

/** The fields that a save may change. A photo changes only together with its file. */
const EDITABLE = ['plate', 'make', 'model', 'year', 'color', 'type', 'notes'];

/** The page matches this sentence and reloads the case. */
const refuse = (fault: string): never => {
  throw new Error(`${fault} Reload the case before saving.`);
};

/** A derived identity for a vehicle that has none, until the next save stores it. */
export const legacyVehicleId = (vehicle: EmbeddedRecord, position: number): string =>
  `vehicle-legacy-${position}-${sha256(contentOf(vehicle)).slice(0, 24)}`;

export function normalizeVehicleIdentities(vehicles: readonly unknown[]): StoredVehicle[] {
  const seen = new Set<string>();
  return nameOldTexts(vehicles).map((vehicle, position) => {
    if (!isEmbeddedRecord(vehicle)) return refuse('Vehicle details are invalid.');
    const id = readText(vehicle._qelEntityId) || legacyVehicleId(vehicle, position);
    if (seen.has(id)) refuse('Duplicate vehicle identity.');
    seen.add(id);
    return { ...vehicle, _qelEntityId: id };
  });
}

export const vehicleCollectionRevision = (vehicles: readonly unknown[]): string =>
  revisionOf(normalizeVehicleIdentities(vehicles));

/**
 * Returns the vehicles to store for a submitted list, which may be stale: only vehicles named in the patch are
 * removed, and no photo moves to another vehicle.
 */
export function reconcileVehiclePatch(
  submitted: unknown,
  stored: readonly unknown[],
  { expectedVehiclesRevision, removedVehicleIds }: VehicleRemoval,
): ReconciledVehicles {
  if (!Array.isArray(submitted)) return refuse('Vehicle details are invalid.');
  const current = normalizeVehicleIdentities(stored);
  const knowsCurrent = expectedVehiclesRevision === revisionOf(current);
  if (expectedVehiclesRevision !== undefined && !knowsCurrent) refuse('Vehicle details changed.');

  const newId = createIdentities(
    'vehicle',
    current.map(({ _qelEntityId }) => _qelEntityId),
  );
  const remaining = new Map(current.map((vehicle) => [vehicle._qelEntityId, vehicle]));
  const values = submitted.map((entry: unknown): StoredVehicle => {
    if (!isEmbeddedRecord(entry)) return refuse('Vehicle details are invalid.');
    const id = readText(entry._qelEntityId);
    const known = remaining.get(id);
    if (id && !known) refuse('Vehicle identity changed or is duplicated.');
    remaining.delete(id);
    return { ...known, ...editsOf(entry), _qelEntityId: id || newId() };
  });

  const removedIds = [...remaining.keys()];
  const named: unknown = removedVehicleIds ?? [];
  const namesThem =
    Array.isArray(named) &&
    named.length === removedIds.length &&
    removedIds.every((id) => named.includes(id));
  if (!namesThem || (removedIds.length && !knowsCurrent)) {
    refuse('Vehicle removal requires explicit identities and the current revision.');
  }
  return { current, values, removedIds };
}

function editsOf(entry: EmbeddedRecord): EmbeddedRecord {
  const edits = EDITABLE.filter((member) => entry[member] !== undefined).map((member) => [
    member,
    entry[member],
  ]);
  for (const [, value] of edits) {
    if (value !== null && typeof value !== 'string' && typeof value !== 'number') {
      throw new Error('Vehicle text fields must contain text or numbers.');
    }
  }
  return Object.fromEntries(edits);
}
