import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Outcome } from '../../shared/channels/outcome.ts';
import { messageOf } from '../../shared/errors.ts';
import type { StorageSettings } from '../../shared/settings/storage-settings.ts';
import { removeFileSync } from '../../utils/files/index.ts';
import { ensureManagedDirectory } from '../../utils/storage/managed-directories.ts';
import { isInManagedDataFolder } from '../../utils/storage/managed-layout.ts';
import type { EvidenceRootInfo } from '../workspace/settings-resolver.ts';

/** Creates the evidence root that new storage settings name, and returns the settings to store. */
export function prepareEvidenceRoot({
  storage,
  defaultRoot,
  managedStorageBase,
  validation,
}: EvidenceRootInfo): Outcome<{ readonly value: StorageSettings }> {
  if (!storage.useCustomEvidenceRoot) {
    ensureManagedDirectory(defaultRoot);
    return { ok: true, value: storage };
  }
  if (!validation.ok) return { ok: false, error: validation.reason };
  const evidenceRoot = validation.resolvedPath;
  // A purge would leave originals behind in these folders, and a restore deletes some of them whole.
  if (isInManagedDataFolder(managedStorageBase, evidenceRoot)) {
    return {
      ok: false,
      error:
        'QEL keeps other data in that folder. Choose another folder inside the QEL managed data directory.',
    };
  }
  try {
    assertWritable(ensureManagedDirectory(evidenceRoot));
  } catch (error) {
    return { ok: false, error: `Cannot use that path: ${messageOf(error)}` };
  }
  return { ok: true, value: { ...storage, evidenceRoot } };
}

function assertWritable(folder: string): void {
  const probe = join(folder, '.qel_write_test');
  removeFileSync(probe); // Writing through a link of this name would empty another file.
  writeFileSync(probe, '', { flag: 'wx' });
  removeFileSync(probe);
}
