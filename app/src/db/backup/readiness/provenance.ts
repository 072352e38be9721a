/**
 * Decides for which originals without a baseline an administrator may record a first one: the file must lie in its
 * managed folder, and no history may have a hash for it. Also tells which baselines began that way.
 */
import { basename, dirname } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { classifyByFolders } from '../../../utils/storage/managed-evidence-ownership.ts';
import { createCustodyBaselineHistories } from '../../custody/baseline-history.ts';
import { type CustodyBaselineHistory, pathKey } from '../../custody/baseline-records.ts';
import { createPhotoBaselineReader, type PhotoBaselines, photoOwnerKey } from './entity-photo-baselines.ts';
import type { BackupBlocker, BackupEvidenceItem } from './inventory-types.ts';
import { createPlaceCheck } from './original-files.ts';
import { CONFLICTING } from './original-state.ts';

type Judgement = Partial<Pick<BackupEvidenceItem, 'baseline' | 'blocker'>>;

export function applyProvenance(
  db: Database,
  dataRoot: string,
  items: readonly BackupEvidenceItem[],
): BackupEvidenceItem[] {
  const candidates = new Set(items.filter(isCandidate));
  const isManaged = createManagedCheck(dataRoot);
  const unmanaged = new Set([...candidates].filter((item) => !isManaged(item)));
  const custodyHistories = readCustodyHistories(db, [...candidates]);
  const photoBaselines = readEntityPhotoHistories(db, items, candidates);

  function judge(item: BackupEvidenceItem): Judgement | null {
    const { blocker } = item;
    if (blocker && candidates.has(item)) {
      if (unmanaged.has(item)) return { blocker: { ...blocker, unmanaged: true } };
      return item.kind === 'entity_photo'
        ? judgePhoto(item, blocker, photoBaselines.get(item.caseId))
        : judgeMedium(item, blocker, custodyHistories.get(item.evidenceId));
    }
    const isFirstObserved = item.kind === 'entity_photo' && isObserved(item, photoBaselines.get(item.caseId));
    return isFirstObserved ? { baseline: { ...item.baseline, origin: 'first_observed' } } : null;
  }

  return items.map((item) => {
    const judgement = judge(item);
    return judgement ? { ...item, ...judgement } : item;
  });
}

/** A primary file never gets a later baseline. */
const isCandidate = ({ kind, file, blocker }: BackupEvidenceItem): boolean =>
  blocker?.reason === 'no_baseline' && file === 'present' && kind !== 'evidence_primary';

/**
 * Whether an original lies where the storage keeps the files of its case, item or entity. It is the check of
 * `classifyManagedEvidencePath` for very many files: each folder is judged once. Make a new one for each inventory.
 */
export function createManagedCheck(dataRoot: string): (item: BackupEvidenceItem) => boolean {
  const folders = new Map<string, boolean>();
  const isSafelyPlaced = createPlaceCheck();

  return ({ kind, filePath, caseNo, evidenceId }) => {
    const isPrimary = kind === 'evidence_primary';
    const key = [dirname(filePath), caseNo, isPrimary ? '' : evidenceId].join('\0');
    const isOwnFolder =
      folders.get(key) ??
      classifyByFolders({
        filePath,
        caseNo: caseNo ?? '',
        managedStorageBase: dataRoot,
        ...(evidenceId === null
          ? { role: 'entity' }
          : { role: isPrimary ? 'primary' : 'custody', evidenceId }),
      }).ok;
    folders.set(key, isOwnFolder);
    return isOwnFolder && isSafelyPlaced(dataRoot, filePath);
  };
}

const eligible = (blocker: BackupBlocker): Judgement => ({
  blocker: { ...blocker, firstObservedEligible: true },
});

function judgeMedium(
  { filePath, recordedPath = filePath, mediaRole, evidenceId }: BackupEvidenceItem,
  blocker: BackupBlocker,
  history: CustodyBaselineHistory | undefined,
): Judgement | null {
  // The row must point to the very file whose hash would be recorded.
  if (!history || !mediaRole || recordedPath !== filePath || history.unavailable.has(mediaRole)) return null;
  const records = history.records[mediaRole];
  const name = basename(filePath).toLowerCase();
  const named = records.filter(({ path }) => basename(path).toLowerCase() === name);
  if (named.some(({ hash }) => hash)) return null;
  if (named.length || !records.some(({ hash }) => hash)) return eligible(blocker);
  const message = `Custody ${mediaRole} for EV-${evidenceId} is not named in its custody history, which records a SHA-256 for another file of this item.`;
  return { baseline: CONFLICTING, blocker: { ...blocker, reason: 'unrecorded_current_file', message } };
}

const recordsOf = ({ entityType, entityKey }: BackupEvidenceItem, baselines: PhotoBaselines) =>
  baselines.get(photoOwnerKey(entityType ?? '', entityKey)) ?? [];

function judgePhoto(
  item: BackupEvidenceItem,
  blocker: BackupBlocker,
  baselines: PhotoBaselines | null | undefined,
): Judgement | null {
  if (!baselines) return null;
  const key = pathKey(item.filePath);
  const isRecorded = recordsOf(item, baselines).some(({ path }) => path === null || path === key);
  return isRecorded ? null : eligible(blocker);
}

function isObserved(item: BackupEvidenceItem, baselines: PhotoBaselines | null | undefined): boolean {
  if (!baselines || !item.baseline.hash) return false;
  const key = pathKey(item.filePath);
  return recordsOf(item, baselines).some(
    ({ path, hash, isFirstObserved }) => isFirstObserved && path === key && hash === item.baseline.hash,
  );
}

/** By evidence id; only for the rows of candidates. */
function readCustodyHistories(db: Database, candidates: readonly BackupEvidenceItem[]) {
  const { readCustodyBaselineHistories } = createCustodyBaselineHistories({ db });
  const rows = new Map<number, number>();
  for (const { evidenceId, caseId } of candidates) if (evidenceId) rows.set(evidenceId, caseId);
  const byCase = Map.groupBy(rows, ([, caseId]) => caseId);
  return new Map<number | null, CustodyBaselineHistory>(
    [...byCase].flatMap(([case_id, ofCase]) => [
      ...readCustodyBaselineHistories(ofCase.map(([id]) => ({ id, case_id }))),
    ]),
  );
}

/** By case id; only for cases with a candidate or a valid baseline. Null for a history that can't be read. */
function readEntityPhotoHistories(
  db: Database,
  items: readonly BackupEvidenceItem[],
  candidates: ReadonlySet<BackupEvidenceItem>,
) {
  const photos = items.filter(({ kind }) => kind === 'entity_photo');
  const needed = new Set(
    photos.filter((item) => item.baseline.hash || candidates.has(item)).map(({ caseId }) => caseId),
  );
  const byCase = Map.groupBy(photos, ({ caseId }) => caseId);
  const readPhotoBaselines = createPhotoBaselineReader(db);
  return new Map(
    [...needed].map((caseId) => {
      const ofCase = byCase.get(caseId) ?? [];
      const currentHashes = new Map(
        ofCase.map(({ entityType, entityKey, baseline }) => [
          photoOwnerKey(entityType ?? '', entityKey),
          baseline.hash,
        ]),
      );
      return [caseId, readPhotoBaselines({ caseId, caseNo: ofCase[0]?.caseNo ?? null, currentHashes })];
    }),
  );
}
