/*
 * Walks the evidence rows in id order and yields, row by row, the primary file, then the current
 * custody media, then the retained ones. The current media are listed first because the retained
 * listing takes them as input. A primary file is located once, and the result decides both whether
 * it is listed and what blocks it. The rows come from an open better-sqlite3 iterator, so the
 * consumer must not write on the same connection between two items.
 */
import { basename } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { hashFilePath } from '../../../utils/files/index.ts';
import { resolveEvidencePath } from '../../../utils/storage/managed-storage.ts';
import {
  type CustodyMediaHistory,
  createCustodyMediaHistories,
} from '../../custody/custody-media-history.ts';
import { listCurrentMedia } from './custody-media.ts';
import { type EvidenceOriginalsRow, evidenceIdentity, evidenceLabel } from './evidence-row.ts';
import { type BackupBlocker, type BackupEvidenceItem, type OnlyEvidence, PHASE } from './inventory-types.ts';
import { createPlaceCheck, locate } from './original-files.ts';
import {
  baselineBlocker,
  block,
  EVIDENCE_MISSING,
  HASH_MISSING,
  readBaseline,
  unreadable,
} from './original-state.ts';
import { listRetainedMedia } from './retained-media.ts';

/**
 * The left join keeps an evidence row whose case is not found; its `case_no` is then null. `id`
 * carries its table's name because `cases` has one too.
 */
const ROWS = `
  SELECT evidence.id, case_id, item_type, path, image_path, attachment_path, stored_name, original_name, sha256_hash, size_bytes,
    attachment_hash, case_no
  FROM evidence LEFT JOIN cases ON cases.id = case_id`;

/** The files of all evidence rows, or of one. A case's custody history is read once, for all its rows. */
export function* readEvidenceOriginals(
  db: Database,
  {
    evidenceRoot,
    only,
    provesSizes,
  }: {
    readonly evidenceRoot: string;
    readonly only?: OnlyEvidence | undefined;
    readonly provesSizes: boolean;
  },
): Generator<BackupEvidenceItem> {
  // The keys of `only` are the named parameters. Both must match, so an evidence id paired with
  // another case gives no rows.
  const condition = only ? 'evidence.id = :evidenceId AND case_id = :caseId' : 'true';
  const rows = db
    .prepare<[object], EvidenceOriginalsRow>(`${ROWS} WHERE ${condition} ORDER BY evidence.id`)
    .iterate(only ?? {});
  const { loadCustodyMediaHistory } = createCustodyMediaHistories({ db });
  // Rows are ordered by id, not by case, so cases may alternate; a map keeps each history, where
  // remembering just the last one would not do.
  const histories = new Map<number, CustodyMediaHistory>();
  const isSafelyPlaced = createPlaceCheck();
  for (const row of rows) {
    const history = histories.get(row.case_id) ?? loadCustodyMediaHistory(row.case_id, { conflicts: 'mark' });
    histories.set(row.case_id, history);
    const source = { row, versions: history.get(row.id) ?? new Map(), evidenceRoot, isSafelyPlaced };
    const current = listCurrentMedia(source);
    yield* listPrimary(row, provesSizes);
    yield* current;
    yield* listRetainedMedia(source, current);
  }
}

/** A physical item needs no file of its own. */
function listPrimary(row: EvidenceOriginalsRow, provesSizes: boolean): BackupEvidenceItem[] {
  const { filePath, file, sizeBytes } = locate(resolveEvidencePath(row));
  // A physical item whose file is found is listed like any other item.
  if (file === 'missing' && row.item_type?.toLowerCase() === 'physical') return [];
  const jobLabel = `evidence ${row.id}`;
  const baseline = readBaseline(row.sha256_hash);

  function findBlocker(): BackupBlocker | null {
    if (file === 'missing') {
      const message = `Backup cannot continue because ${jobLabel} is missing its managed file.`;
      return block('missing_file', PHASE.evidence, message, EVIDENCE_MISSING);
    }
    if (file === 'unreadable') return unreadable(jobLabel, PHASE.evidence);
    // The size alone proves nothing: an old record may have a wrong one.
    const isResized = provesSizes && row.size_bytes && sizeBytes !== row.size_bytes;
    // Cheapest test first: content is read only if the sizes differ and a valid hash exists to
    // compare with. A recorded size of null or 0 skips the test.
    if (isResized && baseline.hash && hashFilePath(filePath) !== baseline.hash) {
      const message = `Backup cannot continue because ${jobLabel} no longer matches its stored SHA-256.`;
      return block('changed_file', PHASE.evidence, message);
    }
    const fault =
      baseline.status === 'absent'
        ? 'has no stored SHA-256. Open the item in Evidence Library and run Verify, then retry the backup.'
        : 'has an invalid stored SHA-256. Contact support before retrying the backup.';
    const message = `Backup cannot continue because ${jobLabel} ${fault}`;
    return baselineBlocker(baseline, PHASE.storedHash, message, HASH_MISSING);
  }

  // The name falls back with `||`, so an empty string counts as no name.
  return [
    {
      ...evidenceIdentity(row),
      kind: 'evidence_primary',
      itemId: `evidence:${row.id}:primary`,
      label: evidenceLabel(row),
      jobLabel,
      filePath,
      file,
      baseline,
      blocker: findBlocker(),
      backupName: row.stored_name || row.original_name || basename(filePath),
    },
  ];
}
