import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { QelDb } from '../../../db/qel-db.ts';
import type { StoppingFile } from '../../../shared/backup/readiness.ts';
import type { FileToPack } from '../../../utils/files/index.ts';
import type { WorkspaceRoots } from '../../workspace/workspace-folders.ts';

/** A backup before anything is packed. Parts read only the copy of the database, never the live one. */
export interface BackupSource extends WorkspaceRoots {
  /** A read-only connection to the copy. */
  readonly db: Database;
  readonly dbPath: string;
  readonly key: string | null;
  /** Private, and removed with the backup: for files that a part has to write itself. */
  readonly staging: string;
  /** Where colleagues leave the files that they rename and remove meanwhile (`findLeft`). Null if nothing is packed. */
  readonly vacated: string | null;
}

export interface BackupContribution {
  readonly files: readonly FileToPack[];
  /** The originals that are missing or can't be proven. With any, no archive is made, but the others are still checked. */
  readonly stopping?: readonly StoppingFile[];
  /** Folders of the part to keep even if they are empty, by their paths in the archive. */
  readonly folders?: readonly string[];
  /** Further members of `backup_meta.json`. */
  readonly meta?: Readonly<Record<string, unknown>>;
}

/** An extracted archive whose inventory is proven, and the database that was rebuilt from it. */
export interface ExtractedBackup {
  readonly folder: string;
  readonly formatVersion: number;
  readonly meta: Readonly<Record<string, unknown>>;
  /** A read-only connection to the rebuilt database. */
  readonly db: Database;
  /** The SHA-256 with which each file was extracted, by its path in the archive. */
  readonly hashes: ReadonlyMap<string, string>;
}

/** The archive once it has been checked. */
export type CheckedArchive = Pick<ExtractedBackup, 'folder' | 'formatVersion'>;

/** The same with the archive's files in their places. The rebuilt database is about to become the live one. */
export interface InstalledBackup extends WorkspaceRoots {
  readonly db: QelDb;
  readonly archive: CheckedArchive;
}

/** A file of the archive that gets a place and a name of its own. */
export interface LaidOutFile {
  readonly source: string;
  readonly destination: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  /** The message when the copy differs. */
  readonly mismatch: string;
}

/**
 * One kind of file that a backup holds. What backup and restore know of it stands here, so that a new kind is one file
 * and one line in `backup-parts.ts`.
 */
export interface BackupPart {
  /** Its folder in the archive. `includes` of the metadata names it too. */
  readonly folder: string;
  /** Lists each original with its recorded hash, since the packing proves the files. */
  list(backup: BackupSource): Promise<BackupContribution>;
  /** Throws, while nothing live has changed, when the archive lacks what its database names. */
  checkExtracted?(backup: ExtractedBackup): Promise<void>;
  /** Points the database's rows to the installed files and proves these again. Runs in the restore's worker. */
  adaptInstalled?(backup: InstalledBackup): Promise<void>;
  /** For files that lie elsewhere than in the archive. Their room is checked before anything live changes. */
  layOut?(archive: CheckedArchive, roots: WorkspaceRoots): readonly LaidOutFile[];
  /** Where the archive's folder goes as it is, and how a failure to copy it begins. */
  readonly install?: { readonly to: (roots: WorkspaceRoots) => string; readonly label: string };
}
