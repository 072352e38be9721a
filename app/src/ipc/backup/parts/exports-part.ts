/*
 * Packs the exports folder of the data directory, and installs it under the same name on restore.
 */
import { join } from 'node:path';
import type { BackupPart } from './backup-part.ts';
import { listManagedFolder } from './list-folder.ts';

export const exportsPart: BackupPart = {
  folder: 'exports',
  install: { to: ({ dataDir }) => join(dataDir, 'exports'), label: 'Restored exports' },
  list: ({ dataDir }) => listManagedFolder(dataDir, 'exports', 'Export workspace'),
};
