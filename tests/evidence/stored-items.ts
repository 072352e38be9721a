import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import type { EvidenceRow } from '../../app/src/db/evidence/evidence-statements.ts';
import { buildManagedCaseDirectory } from '../../app/src/utils/storage/managed-storage.ts';

export interface StoredItem extends Partial<EvidenceRow> {
  readonly original_name: string;
  /** Written to the stored file, and hashed for its baseline. Without it the item's file is missing. */
  readonly content?: string;
  readonly note?: string;
}

/** Runs SQL on the case database of a running application, as another user's process would. */
export function inDatabase<Result>(workspace: string, work: (db: Database.Database) => Result): Result {
  const db = new Database(join(workspace, 'qel-data', 'qel.sqlite'));
  try {
    return db.transaction(work).immediate(db);
  } finally {
    db.close();
  }
}

/** Where the files of a case lie. */
export function folderOfCase(workspace: string, caseId: number): string {
  const sql = 'SELECT case_no FROM cases WHERE id = ?';
  const caseNo = inDatabase(workspace, (db) => db.prepare<[number], string>(sql).pluck().get(caseId));
  return buildManagedCaseDirectory(join(workspace, 'qel-data', 'evidence'), caseNo ?? '');
}

/** Makes an open page load the case again the next time it looks (`hear`), as after another user's change. */
export function noteOthersChange(workspace: string, caseId: number): void {
  const row = { now: new Date().toISOString(), caseId };
  const sql = `INSERT INTO logs (ts, level, category, case_id, actor, message)
    VALUES (:now, 'Info', 'File', :caseId, 'ben', 'Files changed')`;
  inDatabase(workspace, (db) => db.prepare(sql).run(row));
}

/** Puts items into a case without an import, which is much faster and allows any state. Returns their ids. */
export function storeItems(workspace: string, caseId: number, items: readonly StoredItem[]): number[] {
  const folder = folderOfCase(workspace, caseId);
  mkdirSync(folder, { recursive: true });
  const ids = inDatabase(workspace, (db) =>
    items.map(({ content, note, ...given }) => {
      const storedName = given.stored_name ?? `HO_${given.original_name}`;
      const path = join(folder, storedName);
      if (content) writeFileSync(path, content);
      const row = {
        case_id: caseId,
        item_type: 'file',
        stored_name: storedName,
        path,
        size_bytes: content?.length ?? 0,
        sha256_hash: createHash('sha256')
          .update(content ?? storedName)
          .digest('hex'),
        export_selected: 0,
        created_at: new Date().toISOString(),
        ...given,
      };
      const columns = Object.keys(row);
      const insert = `INSERT INTO evidence (${columns}) VALUES (${columns.map((column) => `:${column}`)})`;
      const id = Number(db.prepare(insert).run(row).lastInsertRowid);
      if (note) db.prepare('INSERT INTO evidence_notes (evidence_id, note) VALUES (?, ?)').run(id, note);
      return id;
    }),
  );
  noteOthersChange(workspace, caseId);
  return ids;
}

export const numberedItems = (count: number): StoredItem[] =>
  Array.from({ length: count }, (_, index) => ({ original_name: `photo-${index + 1}.jpg` }));
