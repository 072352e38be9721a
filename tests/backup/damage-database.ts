import { closeSync, openSync, writeSync } from 'node:fs';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';

export interface DamagedPlace {
  /** A table or an index; the first page belongs to the schema. */
  readonly of?: string;
  readonly at?: number;
  readonly bytes?: number;
}

/** Overwrites a part of a page of a closed database. */
export function damageDatabase(
  dbPath: string,
  { of = 'sqlite_schema', at = 0, bytes = 100 }: DamagedPlace,
  key: string | null = null,
): void {
  const db = openSqliteDatabase(dbPath, { key });
  const root = db.prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?').pluck().get(of) ?? 1;
  const offset = (Number(root) - 1) * Number(db.pragma('page_size', { simple: true })) + at;
  db.close();
  const file = openSync(dbPath, 'r+');
  writeSync(file, Buffer.alloc(bytes, 0xa7), 0, bytes, offset);
  closeSync(file);
}
