/** The photo originals of people, assets, devices and vehicles. */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { EntityPhotoType } from '../../../shared/cases/entity-photo.ts';
import { LIST_OF_TYPE, withNumber } from '../../../shared/cases/namesakes.ts';
import { readRecord, readText, sentText } from '../../../shared/values/read.ts';
import { identityOf } from '../../cases/embedded-records.ts';
import { ENTITY_PHOTO_TABLES } from '../../cases/photo-places.ts';
import { createNumberReader } from '../../cases/record-numbers.ts';
import { readJsonList } from '../../json-columns.ts';
import { type BackupBlocker, type BackupEvidenceItem, type OnlyEntity, PHASE } from './inventory-types.ts';
import { locate } from './original-files.ts';
import { baselineBlocker, block, HASH_MISSING, readBaseline, unreadable } from './original-state.ts';

/**
 * The common shape of photos from two sources: table rows for people, assets and devices, and
 * entries in a case's JSON for vehicles. Both readers drop entries without a path, so `path` is
 * never empty.
 */
interface PhotoRow {
  readonly caseId: number;
  readonly caseNo: string | null;
  readonly entityType: EntityPhotoType;
  /** Null for a vehicle without an identity. */
  readonly entityKey: number | string | null;
  readonly name: string;
  readonly path: string;
  /**
   * As recorded, not yet validated; `readBaseline` judges it later.
   */
  readonly hash: string | null;
}

/**
 * SQL expressions, not column names. In SQL, joining text to NULL gives NULL, so without
 * `coalesce` a person with only a last name would have no name at all. The space left over at the
 * front is trimmed in `describe`.
 */
const NAMES = {
  person: "coalesce(first_name, '') || ' ' || coalesce(last_name, '')",
  asset: "coalesce(name, '')",
  device: "coalesce(device_name, '')",
} as const;
const TITLES = { person: 'Person', asset: 'Asset', device: 'Device', vehicle: 'Vehicle' } as const;

/** `itemCount` is the number of items listed before; it tells vehicles without an identity apart. */
export function listEntityPhotos(db: Database, itemCount: number, only?: OnlyEntity): BackupEvidenceItem[] {
  const tables = (['person', 'asset', 'device'] as const).filter((type) => !only || only.entityType === type);
  const rows = tables.flatMap((type) => readTable(db, type, only));
  const vehicles = !only || only.entityType === 'vehicle' ? readVehicles(db, only) : [];
  const numberOf = createNumberFinder(db);
  // The place continues the earlier count: after 12 items the third row here gets 14, and a
  // vehicle without an identity becomes `entity:vehicle:unidentified-14:photo`.
  return [...rows, ...vehicles].map((row, index) => describe(row, itemCount + index, numberOf(row)));
}

/** Reads each list of a case once. */
function createNumberFinder(db: Database): (row: PhotoRow) => string | undefined {
  const readNumbers = createNumberReader(db);
  const known = new Map<string, ReturnType<typeof readNumbers>>();
  return ({ caseId, entityType, entityKey }) => {
    // Type and case together, since one case has a separate list for each type.
    const list = `${entityType} ${caseId}`;
    const numbers = known.get(list) ?? readNumbers(LIST_OF_TYPE[entityType], caseId);
    known.set(list, numbers);
    // The numbers are keyed by text, so a numeric id 7 is looked up as `7`.
    return numbers.get(String(entityKey));
  };
}

/**
 * The type, name expression and table are spliced in from constants, because SQL can't bind
 * identifiers; the ids of `only` are bound. Both its entity and its case must match. A NULL path
 * fails the `<> ''` test too, and the left join keeps a photo whose case row is gone, with a null
 * `caseNo`.
 */
function readTable(db: Database, type: keyof typeof NAMES, only?: OnlyEntity): PhotoRow[] {
  return db
    .prepare<[object], PhotoRow>(`
      SELECT case_id AS caseId, case_no AS caseNo, '${type}' AS entityType, entity.id AS entityKey,
        ${NAMES[type]} AS name, trim(photo_original_path) AS path, photo_original_hash AS hash
      FROM ${ENTITY_PHOTO_TABLES[type]} AS entity LEFT JOIN cases ON cases.id = case_id
      WHERE trim(photo_original_path) <> '' ${only ? 'AND entity.id = :entityKey AND case_id = :caseId' : ''}
      ORDER BY entity.id`)
    .all(only ?? {});
}

/**
 * `instr` merely spares parsing the lists that never mention a photo path; whether a vehicle has
 * one is decided per entry. SQL can narrow to the case but not to the vehicle, so the entity key
 * is compared in code.
 */
function readVehicles(db: Database, only?: OnlyEntity): PhotoRow[] {
  return db
    .prepare<[object], { caseId: number; caseNo: string | null; json: string }>(`
      SELECT id AS caseId, case_no AS caseNo, vehicles_json AS json FROM cases
      WHERE instr(vehicles_json, 'photoOriginalPath') ${only ? 'AND id = :caseId' : ''} ORDER BY id`)
    .all(only ?? {})
    .flatMap(({ json, ...owner }) =>
      readJsonList(json).flatMap((entry): PhotoRow[] => {
        const vehicle = readRecord(entry);
        // An empty identity becomes null and the vehicle stays in the list, so that `describe` can
        // report it as a blocker.
        const entityKey = identityOf(vehicle) || null;
        const path = readText(vehicle.photoOriginalPath);
        if (!path || (only && only.entityKey !== entityKey)) return [];
        const { year, make, model, plate } = vehicle;
        // Parts without text drop out before joining, so a vehicle with only a year and a plate
        // gets one space between them.
        const name = [year, make, model, plate].map(readText).filter(Boolean).join(' ');
        const hash = sentText(vehicle.photoOriginalHash) || null;
        return [{ ...owner, entityType: 'vehicle', entityKey, name, path, hash }];
      }),
    );
}

function describe(row: PhotoRow, place: number, number: string | undefined): BackupEvidenceItem {
  const { caseId, caseNo, entityType, entityKey } = row;
  const { filePath, file } = locate(row.path);
  const baseline = readBaseline(row.hash);
  const title = TITLES[entityType];
  const name = withNumber(row.name.trim(), number);
  const jobLabel = `${entityType} photo ${entityKey}`;

  // Reports one problem at a time. A missing identity comes first, whatever the state of the file;
  // the recorded hash matters only once the file is neither missing nor unreadable.
  function findBlocker(): BackupBlocker | null {
    if (entityKey === null) {
      const message = `Backup cannot continue because a vehicle photo in case ${caseNo || 'unknown'} has no managed entity ID.`;
      return block('unmanaged_identity', PHASE.vehicleIdentity, message);
    }
    if (file === 'missing') {
      const message = `Backup cannot continue because ${jobLabel} is missing its managed original.`;
      return block('missing_file', PHASE.entityFile, message, 'QEL_BACKUP_ENTITY_PHOTO_MISSING');
    }
    if (file === 'unreadable') return unreadable(jobLabel, PHASE.entityFile);
    const message = `Backup cannot verify ${jobLabel} because its recorded SHA-256 is missing or invalid. Keep the original unchanged and contact support.`;
    return baselineBlocker(baseline, PHASE.storedHash, message, HASH_MISSING);
  }

  // Without a name the label falls back to type and key, such as `Device 7`, but a vehicle is then
  // just `Vehicle`.
  return {
    kind: 'entity_photo',
    itemId: `entity:${entityType}:${entityKey ?? `unidentified-${place}`}:photo`,
    caseId,
    caseNo,
    evidenceId: null,
    entityType,
    entityKey,
    label: name ? `${title}: ${name}` : entityType === 'vehicle' ? title : `${title} ${entityKey}`,
    jobLabel,
    filePath,
    file,
    baseline,
    blocker: findBlocker(),
  };
}
