import type { Database } from 'better-sqlite3-multiple-ciphers';

/** Whether the database names files of Timeline Reconstruction, which no backup or restore can handle yet. */
export const namesReconstructionFiles = (db: Database): boolean =>
  ['recon_sources', 'recon_clips'].some(
    (table) => db.prepare(`SELECT 1 FROM ${table} LIMIT 1`).get() !== undefined,
  );
