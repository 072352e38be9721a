import type { Database, Statement } from 'better-sqlite3-multiple-ciphers';

interface Update<By, Set, Keep> {
  /** The columns that find the row. */
  readonly by: readonly By[];
  /** Columns that take what is given, NULL included. */
  readonly set: readonly Set[];
  /** Columns that take what is given, but stay as they are for NULL. */
  readonly keep?: readonly Keep[];
}

/** Compiles writes to one table. Each takes one record whose members are named as the columns. */
export function writesTo<Row>(db: Database, table: string) {
  type Column = keyof Row & string;
  return {
    insert<Given extends Column>(columns: readonly Given[]): Statement<[Pick<Row, Given>]> {
      return db.prepare<[Pick<Row, Given>]>(`
        INSERT INTO ${table} (${columns.join(', ')})
        VALUES (${columns.map((column) => `:${column}`).join(', ')})`);
    },

    update<By extends Column, Set extends Column, Keep extends Column = never>({
      by,
      set,
      keep = [],
    }: Update<By, Set, Keep>) {
      const assignments = [
        ...set.map((column) => `${column} = :${column}`),
        ...keep.map((column) => `${column} = coalesce(:${column}, ${column})`),
      ];
      return db.prepare<[Pick<Row, By | Set> & { readonly [K in Keep]: Row[K] | null }]>(`
        UPDATE ${table} SET ${assignments.join(', ')}
        WHERE ${by.map((column) => `${column} = :${column}`).join(' AND ')}`);
    },
  };
}
