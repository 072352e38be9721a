import type { Database } from 'better-sqlite3-multiple-ciphers';

/** The tables whose rows name files of an area that isn't built yet. */
const TABLES = {
  maps: ['case_map_artifacts'],
  plans: ['case_map_plan_revisions'],
} as const;

/** Whether the database names files of this kind, none of which a backup or restore can handle yet. */
export const namesFilesOf = (db: Database, kind: keyof typeof TABLES): boolean =>
  TABLES[kind].some((table) => db.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get() !== undefined);
