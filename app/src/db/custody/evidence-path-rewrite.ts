/**
 * Points recorded paths at their files under another evidence root, after a restore or a change of the root. It runs at
 * every sign-in, so it writes only what changes. It hashes nothing and never creates a baseline.
 */
import { existsSync } from 'node:fs';
import { join, sep, win32 } from 'node:path';
import { getEvidenceItemType } from '../../shared/evidence/item-types.ts';
import { isoNow } from '../../shared/values/time.ts';
import { ensureDir, targetPathKey } from '../../utils/files/index.ts';
import { getPhysicalEvidenceDir, validateCanonicalManagedPath } from '../../utils/storage/managed-storage.ts';
import type { EvidenceRow } from '../evidence/evidence-statements.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { RELOCATION_MESSAGE } from './baseline-records.ts';
import { createEntityPhotoPaths, type EntityPhotoOriginal } from './entity-photo-paths.ts';
import type { CustodyMediaPointers, CustodyMediaRow } from './media-pointers.ts';
import { caseFolderIn, evidenceFileName, FILE_FOLDER, findTargetFile, HAS_FILE } from './rewrite-targets.ts';

export interface RewriteOptions {
  /** Defaults to true. The sign-in leaves photos and attachments to the migration, which checks their hashes. */
  readonly rewriteCustodyMedia?: boolean;
}

export interface EvidencePathRewrite {
  /**
   * Files are handled first, then photos and attachments if asked for, then entity photos.
   */
  rewriteEvidencePaths(evidenceRoot: string, options?: RewriteOptions): void;
  listEntityPhotoOriginals(): EntityPhotoOriginal[];
}

type FileRow = Pick<
  EvidenceRow,
  'id' | 'item_type' | 'path' | 'stored_name' | 'original_name' | 'size_bytes'
>;

interface FileMove {
  readonly id: number;
  /**
   * The path as it was read; the update applies only while the row still has it.
   */
  readonly path: string | null;
  readonly target: string;
}

export function createEvidencePathRewrite(unit: CaseUnit, media: CustodyMediaPointers): EvidencePathRewrite {
  const { db } = unit;
  const { listEntityPhotoOriginals, rewriteEntityPhotoPaths } = createEntityPhotoPaths(unit);
  const cases = db.prepare<[], { id: number; case_no: string | null }>('SELECT id, case_no FROM cases');
  // One row per case and distinct folder is enough to see that a case is in place, without reading
  // its items.
  const folders = db.prepare<[], { caseId: number; folder: string }>(
    `SELECT DISTINCT ${FILE_FOLDER} AS folder, case_id AS caseId FROM evidence WHERE ${HAS_FILE}`,
  );
  // `||` binds tighter than `IS NOT`, so the path is compared with the whole of folder and stored
  // name. A null stored name makes that side null, and the item is then selected too.
  const filesElsewhere = db.prepare<[caseId: number, folderPrefix: string], FileRow>(`
    SELECT id, item_type, path, stored_name, original_name, size_bytes FROM evidence
    WHERE case_id = ? AND coalesce(path, '') IS NOT ? || stored_name AND ${HAS_FILE}`);
  const recordedPaths = db
    .prepare<[], (string | null)[]>('SELECT path, image_path, attachment_path FROM evidence')
    .raw();
  // `IS` lets a null path match as well. An item whose path has changed since it was read is left
  // alone.
  const repoint = db.prepare<FileMove & { now: string }>(
    'UPDATE evidence SET path = :target, updated_at = :now WHERE id = :id AND path IS :path',
  );

  function rewriteFiles(evidenceRoot: string, now: string): void {
    const foldersByCase = Map.groupBy(folders.all(), ({ caseId }) => caseId);
    const moves = cases.all().flatMap(({ id, case_no }) => {
      const folder = caseFolderIn(evidenceRoot, case_no);
      const recorded = foldersByCase.get(id) ?? [];
      // The recorded folders end in a separator, so one is added here. A case without files counts
      // as in place, because `every` holds for an empty list.
      const isInPlace = recorded.every((one) => one.folder === folder + sep);
      // This spares a case whose folder isn't under the new root a lookup for each of its items.
      if (isInPlace || !existsSync(folder)) return [];
      return filesElsewhere.all(id, folder + sep).flatMap((row) => planMove(evidenceRoot, folder, row) ?? []);
    });
    if (!moves.length) return;
    unit.unaudited('Only the folder changes: the item keeps its file and its hash.', () => {
      // A name proves nothing: two items on one file would let the removal of one delete the other's original.
      const taken = new Set(
        recordedPaths.all().flatMap((paths) => paths.map((path) => targetPathKey(path ?? ''))),
      );
      // A target is used only if one item wants it and no path in the evidence table, photo or
      // attachment included, already names it. If two items both lead to the same file, neither is
      // moved. Keys from `targetPathKey` are compared on both sides, not the raw text.
      for (const [key, [move, rival]] of Map.groupBy(moves, ({ target }) => targetPathKey(target))) {
        if (move && !rival && !taken.has(key)) repoint.run({ ...move, now });
      }
    });
  }

  function rewriteMedia(evidenceRoot: string, row: CustodyMediaRow, now: string): void {
    const next = {
      image_path: placeOfMedia(evidenceRoot, row.id, row.image_path),
      attachment_path: placeOfMedia(evidenceRoot, row.id, row.attachment_path),
    };
    // Unchanged rows end here, so a repeated run writes nothing for them.
    if (next.image_path === row.image_path && next.attachment_path === row.attachment_path) return;
    const isMoved = media.moveCustodyMedia(row, {
      next,
      updatedAt: now,
      // Without an edge there is no baseline to carry, and no relocation message is given for the
      // move.
      describe: (edges) =>
        edges.length
          ? { message: RELOCATION_MESSAGE, meta: { evidenceId: row.id, custodyMediaRelocations: edges } }
          : null,
    });
    // The row no longer matched what was read. The error ends the run, so the cases' entity photos
    // are not reached, and a later run starts again from the current rows.
    if (!isMoved) {
      throw new Error(
        'Custody media changed during path relocation. Retry after the current edit completes.',
      );
    }
  }

  return {
    listEntityPhotoOriginals,

    rewriteEvidencePaths(evidenceRoot, { rewriteCustodyMedia = true } = {}) {
      // The root has to exist before the lookups below it.
      ensureDir(evidenceRoot);
      // One time for the whole run, so all items it moves get the same `updated_at`.
      const now = isoNow();
      rewriteFiles(evidenceRoot, now);
      if (rewriteCustodyMedia)
        for (const row of media.listCustodyMediaRows()) rewriteMedia(evidenceRoot, row, now);
      rewriteEntityPhotoPaths(evidenceRoot);
    },
  };
}

/**
 * Returns null if the item is to keep its path: it is there already, is physical, or has no
 * matching file at the target.
 */
function planMove(evidenceRoot: string, caseFolder: string, row: FileRow): FileMove | null {
  const { id, path, size_bytes } = row;
  const target = join(caseFolder, evidenceFileName(row));
  if (target === path || getEvidenceItemType(row) === 'physical') return null;
  // The size is the only check on the content: a recorded 500 bytes rejects a file of 400, while a
  // size of 0 or null accepts any.
  const file = findTargetFile(evidenceRoot, target);
  // A size of 0 is also what an item has whose size was never recorded.
  return file && (!size_bytes || size_bytes === file.size) ? { id, path, target } : null;
}

/** The file of that name in the item's folder under the root, or else the recorded path. */
function placeOfMedia(evidenceRoot: string, evidenceId: number, path: string | null): string | null {
  if (!path) return path;
  const target = join(getPhysicalEvidenceDir(evidenceRoot, evidenceId), win32.basename(path));
  // A missing file keeps the old path, so a partly restored root does not lose what is recorded.
  if (target === path || !existsSync(target)) return path;
  // A file that exists but fails the path check throws instead of keeping the old path, which
  // stops the run before this row is written.
  if (validateCanonicalManagedPath(evidenceRoot, target).ok) return target;
  throw new Error('Custody media relocation destination is unsafe.');
}
