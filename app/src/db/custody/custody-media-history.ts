/**
 * Every recorded version of a case's photos and attachments, by file name: audit rows keep their paths while the files
 * move. For relocation and backup only; a custody check needs the exact path's baseline.
 */
import { dirname, join, resolve, win32 } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { isSha256 } from '../../shared/values/hash.ts';
import { readId, readRecord, readText, sentText } from '../../shared/values/read.ts';
import { readJsonValue } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { type BaselineOrigin, hasVerifiedIntake, isMediaRole, type MediaRole } from './baseline-records.ts';

export interface CustodyMediaReference {
  readonly type: MediaRole;
  /** The latest path recorded under this name. */
  readonly filePath: string;
  /** The first hash recorded under this name, or ''. Its form is not checked. */
  readonly sha256: string;
  /**
   * Null as long as no hash is recorded under the name.
   */
  readonly origin: BaselineOrigin | null;
  /**
   * Once set it stays, even if a later row repeats the first hash.
   */
  readonly conflict?: true;
}

/** One item's versions, by `mediaKey`. */
export type MediaVersions = Map<string, CustodyMediaReference>;
/** By evidence id. */
export type CustodyMediaHistory = ReadonlyMap<number, MediaVersions>;

export interface CustodyMediaHistories {
  /** Two hashes under one name throw, unless `conflicts` is `mark`. */
  loadCustodyMediaHistory(
    caseId: number,
    options?: { readonly conflicts?: 'throw' | 'mark' },
  ): CustodyMediaHistory;
}

/**
 * The win32 `basename` splits at both kinds of slash on any platform, so paths recorded on Windows
 * and elsewhere meet under one key: `D:\x\P.JPG` as a photo gives `photo:p.jpg`.
 */
export const mediaKey = (type: MediaRole, filePath: string | null): string =>
  `${type}:${win32.basename(filePath ?? '').toLowerCase()}`;

export const conflictMessage = (type: MediaRole, evidenceId: number): string =>
  `Custody ${type} for EV-${evidenceId} has conflicting recorded SHA-256 baselines.`;

export const noRecordedBaselineMessage = (type: MediaRole): string =>
  `Custody ${type} has no valid recorded SHA-256 baseline. Retain the original and contact support; current bytes cannot establish its attachment-time baseline.`;

/**
 * An unknown name and a hash of the wrong form throw the same error. A conflict mark is not looked
 * at here, so a caller that loaded with `mark` has to check it.
 */
export function recordedCustodyMediaHash(versions: MediaVersions, type: MediaRole, filePath: string): string {
  const hash = versions.get(mediaKey(type, filePath))?.sha256;
  if (!isSha256(hash)) throw new Error(noRecordedBaselineMessage(type));
  return hash;
}

export function createCustodyMediaHistories({ db }: Pick<CaseUnit, 'db'>): CustodyMediaHistories {
  // The order by id matters: `merge` keeps the first hash and the latest path that it meets.
  const custodyRows = db
    .prepare<[caseId: number], string | null>(
      "SELECT meta_json FROM logs WHERE case_id = ? AND category = 'Custody' ORDER BY id",
    )
    .pluck();

  return {
    loadCustodyMediaHistory(caseId, { conflicts = 'throw' } = {}) {
      const history = new Map<number, MediaVersions>();
      for (const text of custodyRows.all(caseId)) {
        const meta = readRecord(readJsonValue(text));
        const { mediaType: type } = meta;
        const evidenceId = readId(meta.evidenceId);
        // A row without a usable item id or media type can't be filed under a version, so it is
        // passed over and does not fail the load.
        if (!evidenceId || !isMediaRole(type)) continue;
        const versions: MediaVersions = history.get(evidenceId) ?? new Map();
        history.set(evidenceId, versions);

        const add = (filePath: string, hash: unknown, origin: BaselineOrigin) => {
          if (!filePath) return;
          const key = mediaKey(type, filePath);
          const sha256 = readText(hash).toLowerCase();
          // Without a hash there is no origin either, and a later row under the same name can
          // still supply both.
          const merged = merge(versions.get(key), { type, filePath, sha256, origin: sha256 ? origin : null });
          if (merged.conflict && conflicts === 'throw') {
            throw new QelError('CUSTODY_BASELINE_CONFLICT', conflictMessage(type, evidenceId));
          }
          versions.set(key, merged);
        };
        // The predecessor's path counts only if the row says that the previous file was retained.
        const previousPath = meta.retainedPrevious ? sentText(meta.previousFilePath) : null;
        if (previousPath) {
          // This must come before `add`, which stores `previousPath` as the latest path.
          // `followMove` would then see no difference and leave the other versions in the old
          // folder.
          followMove(versions, type, previousPath);
          add(previousPath, meta.previousSha256, 'recorded_origin_unknown');
        }
        add(sentText(meta.filePath) ?? '', meta.sha256, rowOrigin(meta));
      }
      return history;
    },
  };
}

/**
 * An observation is tested first, so it is never reported as a verified intake, whatever else its
 * row holds.
 */
function rowOrigin(meta: Readonly<Record<string, unknown>>): BaselineOrigin {
  if (meta.baselineOrigin === 'first_observed') return 'first_observed';
  return hasVerifiedIntake(meta) ? 'verified_intake' : 'recorded_origin_unknown';
}

function merge(
  known: CustodyMediaReference | undefined,
  later: CustodyMediaReference,
): CustodyMediaReference {
  // A version without a hash has nothing to protect, so the later one replaces it whole.
  if (!known?.sha256) return later;
  // A later row without a hash is no conflict; it just updates the path. Given A, B and A in turn,
  // the result is A with the conflict mark.
  const isConflict = later.sha256 !== '' && later.sha256 !== known.sha256;
  return { ...known, filePath: later.filePath, ...(isConflict && { conflict: true }) };
}

/** A replacement that names its predecessor in another folder shows that all versions of its type have moved there. */
function followMove(versions: MediaVersions, type: MediaRole, previousPath: string): void {
  const recorded = versions.get(mediaKey(type, previousPath));
  // An unknown name gives no old folder to compare with, and an unchanged path shows no move.
  if (!recorded || resolve(recorded.filePath) === resolve(previousPath)) return;
  for (const [key, version] of versions) {
    if (version.type !== type) continue;
    // The file name keeps its recorded spelling and just the folder changes: /old/a.jpg becomes
    // /new/a.jpg when the predecessor is /new/p.jpg. The key depends on the name, so it still
    // fits, and setting a present key does not disturb the loop over the map.
    versions.set(key, {
      ...version,
      filePath: join(dirname(previousPath), win32.basename(version.filePath)),
    });
  }
}
