/** The audit record that ties an entity's moved photo to its old path. It never creates a baseline. */
import { basename, dirname, sep } from 'node:path';
import { isEntityPhotoType, type PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { isSha256, normalizeSha256 } from '../../shared/values/hash.ts';
import { readId, readList, readRecord } from '../../shared/values/read.ts';
import { targetPathKey } from '../../utils/files/index.ts';
import { ENTITY_PHOTO_FOLDER, managedCaseSegment } from '../../utils/storage/managed-storage.ts';
import { fitsAuditRow } from '../workstream/audit-log.ts';
import { pathKey } from './baseline-records.ts';

export const ENTITY_PHOTO_RELOCATION_MESSAGE = 'Entity photo relocated to the current evidence root';

/** Readers accept it only with exactly these members. */
export interface EntityPhotoRelocationEdge extends PhotoOwner {
  readonly version: 1;
  readonly fromPath: string;
  readonly toPath: string;
  readonly sha256: string;
}

interface CaseIdentity {
  readonly caseId: number;
  readonly caseNo: string | null;
}

type PhotoMove = CaseIdentity &
  Omit<EntityPhotoRelocationEdge, 'version' | 'sha256'> & { readonly sha256: unknown };

/** Returns null for a move that can't carry its recorded history. */
export function createEntityPhotoRelocation(move: PhotoMove): EntityPhotoRelocationEdge | null {
  const { caseId, entityType, entityKey, fromPath, toPath } = move;
  const sha256 = normalizeSha256(move.sha256);
  const edge = { version: 1, caseId, entityType, entityKey, fromPath, toPath, sha256 };
  const fits = fitsAuditRow({ entityPhotoRelocations: [edge] });
  return fits && validEdge(edge, move) ? edge : null;
}

/** Returns null for malformed metadata: the case's entity photo history is then unreadable. */
export function readEntityPhotoRelocations(
  meta: unknown,
  inCase: CaseIdentity,
): EntityPhotoRelocationEdge[] | null {
  const { entityPhotoRelocations, ...others } = readRecord(meta);
  const [edge, ...more] = readList(entityPhotoRelocations);
  return !Object.keys(others).length && !more.length && validEdge(edge, inCase) ? [edge] : null;
}

/** The records to add at the new path. Returns null if the hashes at the old path disagree or are invalid. */
export function relocatedRecords<Entry extends { readonly path: string | null; readonly hash?: unknown }>(
  records: readonly Entry[],
  edge: EntityPhotoRelocationEdge,
  currentHash: unknown,
): Entry[] | null {
  const fromKey = pathKey(edge.fromPath);
  const hashed = records.filter(({ path, hash }) => path === fromKey && hash != null && hash !== '');
  const hashes = new Set(hashed.map(({ hash }) => normalizeSha256(hash)));
  if (hashes.size > 1 || hashes.has(null)) return null;
  if (!hashes.has(edge.sha256) || normalizeSha256(currentHash) !== edge.sha256) return [];
  return hashed.map((record) => ({ ...record, path: pathKey(edge.toPath) }));
}

function validEdge(given: unknown, { caseId, caseNo }: CaseIdentity): given is EntityPhotoRelocationEdge {
  const edge = readRecord(given);
  const { entityType, entityKey, fromPath, toPath } = edge;
  if (!isEntityPhotoType(entityType) || !validEntityKey(entityType, entityKey)) return false;
  return (
    Object.keys(edge).length === 7 &&
    edge.version === 1 &&
    readId(caseId) > 0 &&
    edge.caseId === caseId &&
    isSha256(edge.sha256) &&
    [fromPath, toPath].every((path) => ownedEntityPhotoPath(path, { caseNo, entityType, entityKey })) &&
    pathKey(fromPath) !== pathKey(toPath)
  );
}

export const validEntityKey = (
  type: PhotoOwner['entityType'],
  key: unknown,
): key is PhotoOwner['entityKey'] =>
  type === 'vehicle'
    ? typeof key === 'string' && /^[a-z\d][\w-]{0,159}$/i.test(key)
    : typeof key === 'number' && readId(key) > 0;

/** Whether the path lies in the entity's folder under any root. Only the text is read: an old root may be gone. */
export function ownedEntityPhotoPath(
  path: unknown,
  { caseNo, entityType, entityKey }: Omit<PhotoOwner & CaseIdentity, 'caseId'>,
): boolean {
  const caseFolder = managedCaseSegment(caseNo ?? '');
  if (!caseFolder || typeof path !== 'string' || !pathKey(path) || path.includes('\0')) return false;
  const isDevicePath = sep === '\\' && /^[\\/]{2}[?.][\\/]/.test(path);
  if (isDevicePath || path.split(/[\\/]+/).some((name) => name === '.' || name === '..')) return false;
  let folder = pathKey(path);
  return [String(entityKey), entityType, ENTITY_PHOTO_FOLDER, caseFolder].every((name) => {
    folder = dirname(folder);
    return folder !== dirname(folder) && basename(folder) === targetPathKey(name);
  });
}
