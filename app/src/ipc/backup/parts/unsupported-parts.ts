/**
 * The folders of Incident Maps. This version neither creates nor copies such files: the
 * folders are written empty, and a database that names such files is refused.
 */
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { namesFilesOf } from '../../../db/backup/unsupported-files.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { listFileInventory } from '../file-inventory.ts';
import type { BackupPart } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';

const KINDS = {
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
  meta: Readonly<Record<string, unknown>>,
): BackupPart => ({
  folder,
  async list(backup) {
    refuse(backup.db, kind, 'backup was not created');
    return { files: [], meta };
  },
  async checkExtracted(backup) {
    const { since, missing, member, counts, mismatch } = DEMANDS[kind];
    if (missing) demandFolder(backup, folder, { since, missing });
    refuse(backup.db, kind, NOT_RESTORED);
    if (backup.formatVersion < since) return; // Such an archive's folder is ignored.
    const stated = readRecord(backup.meta[member]);
    if ((await listFileInventory(join(backup.folder, folder))).length) {
      throw new Error(
        `This backup holds ${KINDS[kind]}, which this version of Kestrune can't copy; ${NOT_RESTORED}.`,
      );
    }
    if (counts.some((count) => (stated[count] ?? 0) !== 0)) throw new Error(mismatch);
  },
});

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

export const mapSnapshotsPart = unsupportedPart('map-snapshots', 'maps', { maps: { recordCount: 0 } });

export const mapPlansPart = unsupportedPart('map-plans', 'plans', {
  mapPlans: { recordCount: 0, uniqueSourceCount: 0 },
});
