/*
 * Fills a temporary parent with folders that lead `removeLeftoverFolders` down its different
 * paths, by name or by age, then compares what one sweep leaves.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmdirSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { noProcessTimes } from '../../../../../tests/lacking.ts';
import { createWorkFolder, removeLeftoverFolders } from './leftover-folders.ts';

test('only the working folders of processes that have ended are removed', async () => {
  const parent = mkdtempSync(join(tmpdir(), 'leftovers-'));
  const own = createWorkFolder(parent, 'qel-work-');
  const reused = createWorkFolder(parent, 'qel-work-');
  const inUse = `qel-work-${Date.now()}`; // As an earlier version names it.
  // Digits that end the name are read as a creation time: 1734800000000 lies before the boot and
  // goes, while the current time stays.
  for (const name of [
    'qel-work-4194999-a',
    'qel-other-4194999-a',
    'qel-work-notes',
    'qel-work-1734800000000',
    inUse,
  ]) {
    mkdirSync(join(parent, name));
    writeFileSync(join(parent, name, 'copy'), '');
  }
  // The first process of a system runs for another user.
  const foreign = join(parent, 'qel-work-1-a');
  mkdirSync(foreign);
  // Time 0 plus the 10 seconds of tolerance still precedes the start of any running process, so
  // both ids count as reused.
  for (const older of [reused, foreign]) {
    if (noProcessTimes()) rmdirSync(older);
    else utimesSync(older, 0, 0); // Older than the process that has its id now.
  }

  await removeLeftoverFolders(parent, 'qel-work-');
  assert.deepEqual(readdirSync(parent).sort(), [
    'qel-other-4194999-a',
    ...[basename(own), inUse].sort(),
    'qel-work-notes',
  ]);
  // A parent that can't be listed counts as empty, so this must not reject.
  await removeLeftoverFolders(join(parent, 'missing'), 'qel-work-');
});
