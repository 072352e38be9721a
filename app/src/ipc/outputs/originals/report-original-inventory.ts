/** Which originals a report describes, where they are recorded, and which baselines they must match. Reads no file. */
import { resolve } from 'node:path';
import { createPlaceCheck, type PlaceCheck } from '../../../db/backup/readiness/original-files.ts';
import { sha256 } from '../../../db/cases/embedded-records.ts';
import { resolveCustodyBaseline } from '../../../db/custody/custody-media-baselines.ts';
import type { OriginalAssociation } from '../../../db/outputs/original-associations.ts';
import {
  acceptSelection,
  invalidIdentity,
  type OriginalSelection,
  originalsChanged,
} from '../../../db/outputs/original-selection.ts';
import type { QelDb } from '../../../db/qel-db.ts';
import type { EntityPhotoType } from '../../../shared/cases/entity-photo.ts';
import {
  createIntegrityResult,
  type IntegrityResult,
  type RecordedBaseline,
} from '../../../shared/custody/integrity-result.ts';
import { QelError } from '../../../shared/errors.ts';
import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import {
  type EvidenceRole,
  entityPhotoArtifactId,
  evidenceArtifactId,
} from '../../../shared/outputs/original-check.ts';
import { isId } from '../../../shared/values/read.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import { classifyByFolders } from '../../../utils/storage/managed-evidence-ownership.ts';
import { validateCanonicalManagedPath } from '../../../utils/storage/managed-storage.ts';
import { runSynchronousCheck } from '../export-guard.ts';
import type { ExportOriginalDescriptor } from './capture-types.ts';
import { custodyAssociationIdentity } from './custody-integrity-observation.ts';
import { toDisplayName } from './original-checks.ts';

export interface InventoryRequest {
  readonly db: Pick<QelDb, 'getChangeStamp' | 'readOriginalAssociation'>;
  readonly caseId: number;
  /** Ownership is judged against the data folder, so originals under a former evidence root stay owned. */
  readonly dataRoot: string;
  /** The caller's synchronous check of window, user and database. */
  readonly assertOwner: () => unknown;
  readonly selection: OriginalSelection;
  /** What to do with a path outside managed storage. Such a file is never read. Default: refuse. */
  readonly unmanagedOriginals?: 'refuse' | 'list';
  /** Which later changes `assertCurrent` refuses. Default: any of the rows and histories. */
  readonly refusedChanges?: 'any' | 'originals';
}

interface OriginalIdentity {
  readonly artifactId: string;
  readonly evidenceId?: number;
  readonly entityType?: EntityPhotoType;
  readonly entityKey?: number | string;
  readonly role: EvidenceRole;
}

export interface InventoryEntry extends OriginalIdentity {
  readonly caseId: number;
  readonly revisionId: string;
  /** The item or party first: two people may each have a "photo.jpg". */
  readonly displayName: string;
  readonly originalName: string;
  readonly originalMime: string | null;
  readonly originalSize: number | null;
  /** `missing_path`: an original must exist but has no path. `legacy_derivative`: a party has only a thumbnail. */
  readonly classification: 'original' | 'unmanaged_original' | 'missing_path' | 'legacy_derivative';
  readonly baseline: IntegrityResult['baseline'];
  readonly unmanagedReason?: string;
}

export interface ReportOriginalInventory {
  /** For `captureExportOriginals`: the entries classified `original` or `missing_path`. */
  readonly descriptors: readonly ExportOriginalDescriptor[];
  readonly entries: readonly InventoryEntry[];
  /** A hash of the rows and histories that the inventory was built from. */
  readonly revisionId: string;
  /**
   * Throws if those rows or histories have changed, or only if an original has lost its record, or has another path or
   * baseline. Reads them again only after a write to the database.
   */
  readonly assertCurrent: () => void;
}

/** A place where an item or a party may have an original. */
interface Slot {
  readonly identity: OriginalIdentity;
  readonly path: string | null;
  readonly name: string | null;
  /** The item or party that the file belongs to, unless the file is named after it. */
  readonly owner?: string | null;
  readonly mime?: string | null;
  readonly size?: number | null;
  readonly baseline: RecordedBaseline;
  readonly isRequired: boolean;
  readonly hasThumbnail?: boolean;
}

const MAX_MIME_LENGTH = 160;

export async function buildReportOriginalInventory(
  request: InventoryRequest,
): Promise<ReportOriginalInventory> {
  const { db, caseId } = request;
  if (!isId(caseId)) throw invalidIdentity();
  const assertOwner = () =>
    runSynchronousCheck(request.assertOwner, 'Report owner checks must be synchronous.');
  assertOwner();
  const selection = acceptSelection(request.selection);
  // The stamp is taken first, so that a write during the read leads to another read.
  let acceptedStamp = db.getChangeStamp();
  const association = db.readOriginalAssociation(caseId, selection);
  const revisionId = revisionOf(association);

  const slots = slotsOf(association).filter(
    ({ path, isRequired, hasThumbnail }) => path || isRequired || hasThumbnail,
  );
  if (slots.length > MAX_EXPORT_ORIGINALS) throw exportCapacityError(slots.length, MAX_EXPORT_ORIGINALS);
  const entries: InventoryEntry[] = [];
  const descriptors: ExportOriginalDescriptor[] = [];
  const owner = { ...request, caseNo: association.caseNo, revisionId, isSafelyPlaced: createPlaceCheck() };
  await checkEachInChunks(slots, (slot) => {
    const entry = describeSlot(slot, owner);
    entries.push(entry);
    if (isCaptured(entry)) descriptors.push(descriptorOf(entry, slot));
  });

  const held = new Set(descriptors.map(({ artifactId }) => artifactId));
  /** Of the originals in the inventory, where each is recorded and with which baseline. */
  const recordsOf = (read: OriginalAssociation): string =>
    JSON.stringify(
      slotsOf(read)
        .filter(({ identity }) => held.has(identity.artifactId))
        .map(({ identity, path, baseline }) => [identity.artifactId, path, baseline]),
    );
  const identityOf = request.refusedChanges === 'originals' ? recordsOf : revisionOf;
  const identity = identityOf(association);

  function assertCurrent(): void {
    assertOwner();
    const stamp = db.getChangeStamp();
    if (stamp === acceptedStamp) return;
    if (identityOf(db.readOriginalAssociation(caseId, selection)) !== identity) throw originalsChanged();
    acceptedStamp = stamp;
  }

  assertCurrent();
  return Object.freeze({ descriptors, entries, revisionId, assertCurrent });
}

export const isCaptured = ({ classification }: InventoryEntry): boolean =>
  classification === 'original' || classification === 'missing_path';

const slotsOf = ({ evidence, entities }: OriginalAssociation): Slot[] => [
  ...evidence.flatMap(evidenceSlots),
  ...entities.map(entitySlot),
];

function evidenceSlots({ row, history }: OriginalAssociation['evidence'][number]): Slot[] {
  const slot = (role: EvidenceRole, path: string | null, name: string | null, isRequired: boolean): Slot => ({
    identity: { artifactId: evidenceArtifactId(row.id, role), evidenceId: row.id, role },
    path,
    name,
    baseline: resolveCustodyBaseline(history, row, role, path),
    isRequired,
  });
  // Clearing a pointer must not hide that the item once had this original.
  const isInHistory = (role: 'attachment' | 'photo') =>
    history.records[role].length > 0 || history.unavailable.has(role);
  const hasAttachment = !!(row.attachment_hash || row.attachment_name) || isInHistory('attachment');
  const primary = slot('primary', row.path, row.original_name, row.item_type !== 'physical');
  return [
    { ...primary, mime: row.mime_type, size: row.size_bytes },
    {
      ...slot('attachment', row.attachment_path, row.attachment_name, hasAttachment),
      owner: row.original_name,
    },
    slot('photo', row.image_path, row.original_name, isInHistory('photo')),
  ];
}

const entitySlot = ({ entityType, entityKey, ...stored }: OriginalAssociation['entities'][number]): Slot => ({
  ...stored,
  identity: {
    artifactId: entityPhotoArtifactId(entityType, entityKey),
    entityType,
    entityKey,
    role: 'photo',
  },
  isRequired: !!stored.hash,
  hasThumbnail: !!stored.hasThumbnail,
});

type Owner = InventoryRequest & {
  readonly caseNo: string;
  readonly revisionId: string;
  readonly isSafelyPlaced: PlaceCheck;
};

function describeSlot(slot: Slot, owner: Owner): InventoryEntry {
  const { identity, name, owner: itemOrParty, mime, size } = slot;
  const originalName = toDisplayName(name?.trim() ? name : identity.artifactId);
  const displayName = itemOrParty?.trim()
    ? toDisplayName(`${itemOrParty.trim()}, ${originalName}`)
    : originalName;
  const placement = classify(slot, owner);
  if (placement.unmanagedReason && owner.unmanagedOriginals !== 'list') {
    throw new QelError(
      'REPORT_ORIGINAL_OWNERSHIP_INVALID',
      `${displayName} is not in managed evidence storage, so QEL cannot check it for this export. Review its recorded location.`,
    );
  }
  return {
    ...identity,
    caseId: owner.caseId,
    revisionId: owner.revisionId,
    displayName,
    originalName,
    originalMime: mime?.slice(0, MAX_MIME_LENGTH) || null,
    originalSize: size === 0 || isId(size) ? size : null,
    baseline: createIntegrityResult({ baseline: slot.baseline }).baseline,
    ...placement,
  };
}

function classify(
  { identity: { evidenceId, role }, path, isRequired }: Slot,
  { caseNo, dataRoot, isSafelyPlaced }: Owner,
): Pick<InventoryEntry, 'classification' | 'unmanagedReason'> {
  if (!path) return { classification: isRequired ? 'missing_path' : 'legacy_derivative' };
  const ownership = classifyByFolders({
    filePath: path,
    caseNo,
    managedStorageBase: dataRoot,
    ...(evidenceId ? { evidenceId, role: role === 'primary' ? role : 'custody' } : { role: 'entity' }),
  });
  if (!ownership.ok) return { classification: 'unmanaged_original', unmanagedReason: ownership.reason };
  // The second check is slower, but also passes a file that is missing, which the capture reports.
  const isSafe =
    isSafelyPlaced(dataRoot, path.trim()) || validateCanonicalManagedPath(dataRoot, path.trim()).ok;
  return isSafe
    ? { classification: 'original' }
    : { classification: 'unmanaged_original', unmanagedReason: 'unsafe_path' };
}

const descriptorOf = (entry: InventoryEntry, { path, baseline }: Slot): ExportOriginalDescriptor => ({
  artifactId: entry.artifactId,
  caseId: entry.caseId,
  revisionId: entry.revisionId,
  role: entry.role,
  ownership: entry.evidenceId ? 'case_evidence' : 'case_entity_photo',
  // Trimmed like the path whose ownership was checked.
  sourcePath: path ? resolve(path.trim()) : null,
  baseline,
  displayName: entry.displayName,
});

const revisionOf = ({ caseId, caseNo, evidence, entities }: OriginalAssociation): string =>
  sha256(
    JSON.stringify({
      caseId,
      caseNo,
      evidence: evidence.map(({ row }) => [
        custodyAssociationIdentity(row),
        row.attachment_name,
        row.mime_type,
        row.size_bytes,
      ]),
      associations: entities.map(({ baseline, identity, owner, ...stored }) => Object.values(stored)),
      histories: evidence.map(({ history }) => history.identity),
      entityHistories: entities.map(({ entityType, entityKey, identity }) => [
        `${entityType}:${entityKey}`,
        identity,
      ]),
    }),
  );
