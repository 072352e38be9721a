import { existsSync, readdirSync } from 'node:fs';
import { join, parse } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { getEvidenceItemType } from '../../../shared/evidence/item-types.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { hashFilePath } from '../../../utils/files/index.ts';
import { caseFolderIn, evidenceFileName } from '../../custody/rewrite-targets.ts';
import type { EvidenceRow } from '../../evidence/evidence-statements.ts';
import type { QelDb } from '../../qel-db.ts';
import { evidenceLabel } from '../readiness/evidence-row.ts';

interface Item
  extends Pick<EvidenceRow, 'id' | 'item_type' | 'stored_name' | 'original_name' | 'sha256_hash'> {
  readonly path: string;
  readonly case_no: string | null;
}

/**
 * After the path rewrite, finds the originals whose name doesn't tell which file is theirs: a backup keeps two with one
 * stored name as "name" and "name_1". Each item gets the restored file that has its hash. So does a physical item that
 * names a file, which the rewrite leaves alone. Reads whole files, so call it only in a worker.
 */
export function matchRestoredOriginals({ db, unaudited }: QelDb, evidenceRoot: string): void {
  const items = db
    .prepare<[], Item>(`
      SELECT evidence.id, case_no, item_type, coalesce(path, '') AS path, stored_name, original_name, sha256_hash
      FROM evidence JOIN cases ON cases.id = case_id ORDER BY evidence.id`)
    .all()
    .filter((item) => item.path || getEvidenceItemType(item) !== 'physical');
  const repoint = db.prepare('UPDATE evidence SET path = :path, updated_at = :now WHERE id = :id');
  unaudited('Only the path changes: the item keeps its original and its hash.', () => {
    for (const [caseNo, ofCase] of Map.groupBy(items, ({ case_no }) => case_no)) {
      const changes = matchByHash(ofCase, caseFolderIn(evidenceRoot, caseNo));
      for (const change of changes) repoint.run({ ...change, now: isoNow() });
    }
  });
}

/** Names the first item whose original is none of the files with these hashes. A physical item needs no file. */
export function findLostOriginal(db: Database, hashes: ReadonlySet<string>): string | null {
  const rows = db.prepare<[], Pick<EvidenceRow, 'id' | 'original_name' | 'stored_name' | 'sha256_hash'>>(`
    SELECT id, original_name, stored_name, sha256_hash FROM evidence
    WHERE item_type COLLATE NOCASE IS NOT 'physical' ORDER BY id`);
  for (const row of rows.iterate()) {
    const hash = normalizeSha256(row.sha256_hash);
    if (hash && !hashes.has(hash)) return evidenceLabel(row);
  }
  return null;
}

/** Returns the items of one case whose path changes. */
function matchByHash(
  items: readonly Item[],
  folder: string,
): { readonly id: number; readonly path: string }[] {
  const files = new Set(listFiles(folder));
  const taken = new Set<string>();
  const open: Item[] = [];
  for (const rivals of Map.groupBy(items, (item) => seriesOf(evidenceFileName(item))).values()) {
    const names = new Set(rivals.map((item) => evidenceFileName(item).toLowerCase()));
    for (const item of rivals) {
      const isNamedAlone = names.size === rivals.length && item.path === join(folder, evidenceFileName(item));
      if (isNamedAlone && files.has(item.path)) taken.add(item.path);
      else open.push(item);
    }
  }
  if (!open.length) return [];

  const unclaimed = [...files].filter((path) => !taken.has(path));
  const byHash = Map.groupBy(unclaimed, hashFilePath);
  const found = new Map<Item, string>();
  for (const item of open) {
    const same = byHash.get(normalizeSha256(item.sha256_hash) ?? '') ?? [];
    // Items with the same content each get a file of their own, as long as there are enough.
    const path = same.length > 1 ? same.shift() : same[0];
    if (path) found.set(item, path);
  }
  for (const path of found.values()) taken.add(path);
  const lost = open.find((item) => !found.has(item) && taken.has(item.path));
  if (!lost)
    return [...found].flatMap(([{ id, path: before }, path]) => (path === before ? [] : [{ id, path }]));
  throw new Error(
    `Restore cannot continue because the file name of evidence ${lost.id} belongs to another item, and no restored file has its stored SHA-256.`,
  );
}

/** What "name.jpg", "Name_1.jpg" and "name_1_1.jpg" have in common. */
function seriesOf(fileName: string): string {
  const { name, ext } = parse(fileName.toLowerCase());
  return name.replace(/(_\d+)+$/, '') + ext;
}

/** A case without restored files has no folder. */
function listFiles(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name }) => join(folder, name));
}
