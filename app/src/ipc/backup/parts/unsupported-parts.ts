/**
 * The folders of Timeline Reconstruction and Incident Maps. This version neither creates nor copies such files: the
 * folders are written empty, and a database that names such files is refused.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { namesFilesOf } from '../../../db/backup/unsupported-files.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { listFileInventory } from '../file-inventory.ts';
import type { BackupPart, BackupSource } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';

const KINDS = {
  reconstruction: 'Timeline Reconstruction files',
  maps: 'Incident Map snapshots',
  plans: 'building plans',
} as const;

type Kind = keyof typeof KINDS;

function refuse(db: Database, kind: Kind, outcome: string): void {
  if (!namesFilesOf(db, kind)) return;
  throw new Error(
    `The case database names ${KINDS[kind]}, which this version of Kestrune can't copy; ${outcome}.`,
  );
}

/** For a check before anything else is done. */
export function assertCanBackUp(db: Database): void {
  for (const kind of Object.keys(KINDS) as Kind[]) refuse(db, kind, 'backup was not created');
}

const unsupportedPart = (
  folder: string,
  kind: Kind,
  write: (backup: BackupSource) => Awaited<ReturnType<BackupPart['list']>>,
): BackupPart => ({
  folder,
  async list(backup) {
    refuse(backup.db, kind, 'backup was not created');
    return write(backup);
  },
  async checkExtracted(backup) {
    const { since, missing, member, counts, mismatch } = DEMANDS[kind];
    if (missing) demandFolder(backup, folder, { since, missing });
    refuse(backup.db, kind, NOT_RESTORED);
    if (backup.formatVersion < since) return; // Such an archive's folder is ignored.
    const stated = readRecord(backup.meta[member]);
    if (missing && kind === 'reconstruction' && stated.manifest !== RECON_MANIFEST) throw new Error(missing);
    const files = await listFileInventory(join(backup.folder, folder));
    if (files.some(({ path }) => path !== 'recon_assets.json')) {
      throw new Error(
        `This backup holds ${KINDS[kind]}, which this version of Kestrune can't copy; ${NOT_RESTORED}.`,
      );
    }
    if (counts.some((count) => (stated[count] ?? 0) !== 0)) throw new Error(mismatch);
  },
});

const RECON_MANIFEST = 'recon/recon_assets.json';
const NOT_RESTORED = 'restore was stopped before changing live data';

interface Demand {
  /** The first format that has the folder. */
  readonly since: number;
  /** The refusal when an archive must have the folder. */
  readonly missing?: string;
  /** The member of the metadata that counts the files, the counts in it, and the refusal when one is wrong. */
  readonly member: string;
  readonly counts: readonly string[];
  readonly mismatch: string;
}

const DEMANDS: Readonly<Record<Kind, Demand>> = {
  reconstruction: {
    since: 3,
    missing: 'Backup metadata requires Timeline Reconstruction assets, but its Recon manifest is missing.',
    member: 'recon',
    counts: ['recordCount', 'uniqueAssetCount'],
    mismatch: 'Timeline Reconstruction backup counts do not match backup metadata.',
  },
  maps: {
    since: 6,
    missing:
      'Backup metadata requires retained Incident Map snapshots, but the snapshot directory is missing.',
    member: 'maps',
    counts: ['recordCount'],
    mismatch: 'Incident Map snapshot backup count does not match backup metadata.',
  },
  plans: {
    since: 7,
    member: 'mapPlans',
    counts: ['recordCount', 'uniqueSourceCount'],
    mismatch: 'Building-plan backup counts do not match backup metadata.',
  },
};

const NO_RECORDS = { recordCount: 0, uniqueAssetCount: 0, recoveredRecordCount: 0, opaqueRecordCount: 0 };

export const reconPart = unsupportedPart('recon', 'reconstruction', ({ staging }) => {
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
});

export const mapSnapshotsPart = unsupportedPart('map-snapshots', 'maps', () => ({
  files: [],
  meta: { maps: { recordCount: 0 } },
}));

export const mapPlansPart = unsupportedPart('map-plans', 'plans', () => ({
  files: [],
  meta: { mapPlans: { recordCount: 0, uniqueSourceCount: 0 } },
}));
