/*
 * A backup folder left by a killed process stops refusing other work, and is deleted by the same
 * check, once its time shows that it is older than the process that now has its id.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noProcessTimes } from '../../../../tests/lacking.ts';
import { RUNNING_BACKUP_PREFIX } from '../../utils/files/index.ts';
import { createWorkFolder } from './recovery/leftover-folders.ts';
import { refuseDuringBackup } from './running-backup.ts';

test('a killed backup holds nothing up when its process id belongs to another program', async (t) => {
  if (noProcessTimes()) return t.skip('This system tells no start times.');
  const dataDir = mkdtempSync(join(tmpdir(), 'backup-'));
  const folder = createWorkFolder(dataDir, RUNNING_BACKUP_PREFIX);
  // Fresh and made by this live process, the folder counts as a running backup.
  await assert.rejects(refuseDuringBackup(dataDir, 'Restore'), { code: 'QEL_BACKUP_RUNNING' });
  utimesSync(folder, 0, 0); // Older than this process.
  await refuseDuringBackup(dataDir, 'Restore');
  assert.deepEqual(readdirSync(dataDir), []);
});
