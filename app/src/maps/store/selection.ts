import { createHash, randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import {
  flushFolderAsync,
  isNameTaken,
  removeTree,
  renamePath,
  targetPathKey,
  writeJsonAtomicallyAsync,
} from '../../utils/files/index.ts';
import { offlineMapError } from '../offline-map-error.ts';
import { assertPlainPath } from '../plain-path.ts';
import { beforePublishing, readStoreRecord } from './record-files.ts';
import { STATE_FILE } from './records.ts';

export interface OfflineMapMode {
  readonly known: boolean;
  /** True while the mode is unknown, so that no request leaves the computer by mistake. */
  readonly enabled: boolean;
  /** Why the mode is unknown. */
  readonly error?: unknown;
}

export interface OfflineMapSelection {
  /** The folder beside the packages that holds the choice. */
  readonly controlFolder: string;
  mode(): OfflineMapMode;
  write(enabled: boolean): Promise<void>;
  /** Keeps the choice of an earlier version, which stood in the record of the packages. */
  migrate(): Promise<void>;
}

const INVALID = 'Offline map selection is invalid.';

/**
 * The choice between offline and online maps. It has a folder of its own, so that damage among the packages never turns
 * it. `readFormerChoice` is asked only until the first choice is recorded here.
 */
export function createOfflineMapSelection(
  root: string,
  readFormerChoice: () => boolean,
): OfflineMapSelection {
  const controlFolder = `${root}-control`;
  const folder = join(controlFolder, 'choice');
  const file = join(folder, 'selection.json');
  const rootHash = createHash('sha256').update(targetPathKey(root)).digest('hex');

  function readChoice(): boolean {
    const record = readStoreRecord(file, 'map_operation_failed', INVALID);
    if (!record && !assertPlainPath(folder)) return readFormerChoice();
    const { schema, rootHash: owner, enabled } = record ?? {};
    if (schema !== 1 || owner !== rootHash || typeof enabled !== 'boolean' || statSync(file).nlink > 1) {
      throw offlineMapError('map_operation_failed', { detail: INVALID });
    }
    return enabled;
  }

  /** The folder appears together with its first record: a folder without one makes the mode unknown. */
  async function writeFirst(enabled: boolean): Promise<void> {
    const prepared = join(controlFolder, `.choice-${randomUUID()}`);
    try {
      await writeJsonAtomicallyAsync(join(prepared, 'selection.json'), { schema: 1, rootHash, enabled });
      await renamePath(prepared, folder, await beforePublishing(controlFolder));
      await flushFolderAsync(controlFolder);
    } finally {
      await removeTree(prepared);
    }
  }

  return {
    controlFolder,
    mode() {
      try {
        return { known: true, enabled: readChoice() };
      } catch (error) {
        return { known: false, enabled: true, error };
      }
    },
    async write(enabled) {
      if (!assertPlainPath(folder)) return writeFirst(enabled);
      // The rename replaces whatever has this name, a damaged record or a link; only a folder stays.
      await writeJsonAtomicallyAsync(file, { schema: 1, rootHash, enabled }, await beforePublishing(folder));
    },
    async migrate() {
      if (isNameTaken(join(root, STATE_FILE)) && !assertPlainPath(folder))
        await writeFirst(readFormerChoice());
    },
  };
}
