/**
 * The folder of Timeline Reconstruction. This version neither creates nor copies such files: the folder is written
 * empty, and a database that names such files is refused.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { namesReconstructionFiles } from '../../../db/backup/unsupported-files.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { listFileInventory } from '../file-inventory.ts';
import type { BackupPart } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';

const KIND = 'Timeline Reconstruction files';
const NOT_RESTORED = 'restore was stopped before changing live data';

function refuse(db: Database, outcome: string): void {
  if (!namesReconstructionFiles(db)) return;
  throw new Error(`The case database names ${KIND}, which this version of Kestrune can't copy; ${outcome}.`);
}

/** For a check before anything else is done. */
export const assertCanBackUp = (db: Database): void => refuse(db, 'backup was not created');

const RECON_MANIFEST = 'recon/recon_assets.json';
const NO_RECORDS = { recordCount: 0, uniqueAssetCount: 0, recoveredRecordCount: 0, opaqueRecordCount: 0 };
/** The first format that has the folder. */
const SINCE = 3;
const MISSING = 'Backup metadata requires Timeline Reconstruction assets, but its Recon manifest is missing.';

export const reconPart: BackupPart = {
  folder: 'recon',

  async list({ db, staging }) {
    assertCanBackUp(db);
    const source = join(staging, 'recon_assets.json');
    const manifest = { formatVersion: 3, createdAt: isoNow(), ...NO_RECORDS, records: [] };
    const text = JSON.stringify(manifest, null, 2);
    writeFileSync(source, text);
    const changed = 'The Timeline Reconstruction manifest changed while it was packed.';
    return {
      folders: ['recon/assets'],
      files: [
        {
          path: RECON_MANIFEST,
          source,
          sizeBytes: Buffer.byteLength(text),
          sha256: null,
          changed,
          unreadable: changed,
        },
      ],
      meta: { recon: { manifest: RECON_MANIFEST, ...NO_RECORDS, derivedHashRecordCount: 0 } },
    };
  },

  async checkExtracted(backup) {
    demandFolder(backup, 'recon', { since: SINCE, missing: MISSING });
    refuse(backup.db, NOT_RESTORED);
    if (backup.formatVersion < SINCE) return; // Such an archive's folder is ignored.
    const stated = readRecord(backup.meta.recon);
    if (stated.manifest !== RECON_MANIFEST) throw new Error(MISSING);
    const files = await listFileInventory(join(backup.folder, 'recon'));
    if (files.some(({ path }) => path !== 'recon_assets.json')) {
      throw new Error(
        `This backup holds ${KIND}, which this version of Kestrune can't copy; ${NOT_RESTORED}.`,
      );
    }
    if (['recordCount', 'uniqueAssetCount'].some((count) => (stated[count] ?? 0) !== 0)) {
      throw new Error('Timeline Reconstruction backup counts do not match backup metadata.');
    }
  },
};
