/*
 * Builds the two backup parts whose files the database records with path, size and hash. Both come
 * from one factory and differ only in the MapFiles given to it. Listing compares just existence
 * and size, and hands the recorded hash on with the file. The checks of an extracted archive and
 * of an installed workspace read each recorded file whole. The archive is also compared the other
 * way round, so that its folder holds nothing that its database doesn't name.
 */
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import {
  listMapPlanFiles,
  listMapSnapshotFiles,
  type RecordedMapFile,
  type RecordedMapFiles,
} from '../../../db/maps/map-files.ts';
import type { StoppingFile } from '../../../shared/backup/readiness.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { hashFilePath } from '../../../utils/files/index.ts';
import { type MapFolder, resolveMapFile } from '../../maps/map-file-path.ts';
import { listFileInventory } from '../file-inventory.ts';
import type { BackupPart } from './backup-part.ts';
import { demandFolder } from './demanded-folder.ts';

interface MapFiles {
  readonly folder: MapFolder;
  readonly label: string;
  /**
   * Runs on the live database for a backup, and on the archive's own database for a check.
   */
  readonly listRecorded: (db: Database) => RecordedMapFiles;
  /** The member of the metadata that has their counts, and the first format that has it. */
  readonly member: string;
  readonly since: number;
  /** Whether an archive must have the folder even if it is empty. */
  readonly isAlwaysThere: boolean;
  readonly refusals: Readonly<
    Record<'lost' | 'changed' | 'unreferenced' | 'miscounted' | 'noFolder' | 'tooOld', string>
  >;
}

/**
 * Doesn't follow links: a symbolic link or a folder at the path counts as changed, whatever size
 * it has.
 */
function problemWith(
  path: string,
  { sizeBytes }: Pick<RecordedMapFile, 'sizeBytes'>,
): 'lost' | 'changed' | null {
  const stats = lstatSync(path, { throwIfNoEntry: false });
  if (!stats) return 'lost';
  return stats.isFile() && stats.size === sizeBytes ? null : 'changed';
}

/** Packs exactly the files that the database names. A restore accepts no others. */
function mapPart({
  folder,
  label,
  listRecorded,
  member,
  since,
  isAlwaysThere,
  refusals,
}: MapFiles): BackupPart {
  /** Reads every file whole, so it runs in a worker. */
  function proveFiles(root: string, files: readonly RecordedMapFile[]): void {
    for (const file of files) {
      const source = resolveMapFile(root, folder, file.path);
      // The size comes first, so a file of the wrong length is refused without being hashed.
      const problem = problemWith(source, file) ?? (hashFilePath(source) === file.sha256 ? null : 'changed');
      if (problem) throw new Error(refusals[problem]);
    }
  }

  return {
    folder,
    install: { to: ({ dataDir }) => join(dataDir, folder), label },

    async list({ db, dataDir }) {
      const { files, counts } = listRecorded(db);
      const stopping: StoppingFile[] = [];
      // The case number and label are split off because they belong to the original that messages
      // name, not to the packed file. A file with a problem yields an empty list, which flatMap
      // drops.
      const toPack = files.flatMap(({ caseNo, label, ...file }) => {
        const source = resolveMapFile(dataDir, folder, file.path);
        const original = { caseNo, label, place: source };
        // Finds a missing file before hours of packing, not after.
        const problem = problemWith(source, file);
        // Collected and not thrown, so that one attempt reports all the files that stop the
        // backup.
        if (problem) stopping.push({ ...original, problem: refusals[problem] });
        const texts = { changed: refusals.changed, unreadable: refusals.lost };
        return problem ? [] : { ...file, source, ...texts, original };
      });
      return { files: toPack, stopping, meta: { [member]: counts } };
    },

    async checkExtracted(backup) {
      const { files, counts } = listRecorded(backup.db);
      // An older archive passes only if its database records no such file. With since at 7, an
      // archive of format 6 that records one plan is refused as too old.
      if (backup.formatVersion < since && files.length) throw new Error(refusals.tooOld);
      // An empty snapshots folder is still demanded, while the plans folder may be absent if no
      // plan is recorded. Formats before since pass inside demandFolder.
      if (files.length || isAlwaysThere) demandFolder(backup, folder, { since, missing: refusals.noFolder });
      proveFiles(backup.folder, files);
      // Recorded paths begin with the folder, but found ones are relative to it, hence the prefix
      // below. Both sides are lowercased, so a difference in case alone doesn't make a file
      // unreferenced.
      const referenced = new Set(files.map(({ path }) => path.toLowerCase()));
      const found = await listFileInventory(join(backup.folder, folder));
      if (found.some(({ path }) => !referenced.has(`${folder}/${path}`.toLowerCase()))) {
        throw new Error(refusals.unreferenced);
      }
      const stated = readRecord(backup.meta[member]);
      // A count that the metadata doesn't state is taken as 0, so it matches only if the database
      // has none either.
      if (Object.entries(counts).some(([name, count]) => (stated[name] ?? 0) !== count)) {
        throw new Error(refusals.miscounted);
      }
    },

    async adaptInstalled({ db, dataDir }) {
      // Proves the files again where they now lie, since the earlier check read them in the
      // extracted folder.
      proveFiles(dataDir, listRecorded(db.db).files);
    },
  };
}

export const mapSnapshotsPart = mapPart({
  folder: 'map-snapshots',
  label: 'Restored Incident Map snapshots',
  listRecorded: listMapSnapshotFiles,
  member: 'maps',
  since: 6,
  isAlwaysThere: true,
  refusals: {
    lost: 'The retained Incident Map snapshot is missing.',
    changed: 'The retained Incident Map snapshot no longer matches its recorded integrity baseline.',
    unreferenced: 'Incident Map snapshot backup contains an unreferenced file.',
    miscounted: 'Incident Map snapshot backup count does not match backup metadata.',
    noFolder:
      'Backup metadata requires retained Incident Map snapshots, but the snapshot directory is missing.',
    tooOld: 'Backup contains retained Incident Map records without required format-6 snapshot metadata.',
  },
});

export const mapPlansPart = mapPart({
  folder: 'map-plans',
  label: 'Restored building-plan sources',
  listRecorded: listMapPlanFiles,
  member: 'mapPlans',
  since: 7,
  isAlwaysThere: false,
  refusals: {
    lost: 'The managed building-plan source is missing.',
    changed: 'The managed building-plan source no longer matches its recorded integrity baseline.',
    unreferenced: 'Building-plan backup contains an unreferenced file.',
    miscounted: 'Building-plan backup counts do not match backup metadata.',
    noFolder:
      'Backup metadata requires managed building-plan sources, but the map-plans directory is missing.',
    tooOld: 'Backup contains building-plan records without required format-7 source metadata.',
  },
});
