/*
 * Builds a temporary cache with two real case folders and a link, then checks that purging one
 * case leaves the other's copies alone and that a linked folder raises an error.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import { purgeCasePlaybackCache } from './case-playback-cache.ts';

test("a case's playable copies are removed, and a link in place of their folder is refused", {
  skip: noFolderLinks,
}, () => {
  const root = mkdtempSync(join(tmpdir(), 'playback-'));
  const cases = join(root, 'cases');
  for (const name of ['case-1', 'case-2']) {
    mkdirSync(join(cases, name), { recursive: true });
    writeFileSync(join(cases, name, 'qel-proxy-a.mp4'), '');
  }
  // A purge that followed this link would empty the folder of case 2. On Windows a junction needs
  // no special rights, unlike a symbolic link.
  symlinkSync(join(cases, 'case-2'), join(cases, 'case-3'), 'junction');

  purgeCasePlaybackCache(1, root);
  // Case 4 has no folder, which counts as done and must not throw.
  purgeCasePlaybackCache(4, root);
  assert.throws(() => purgeCasePlaybackCache(3, root), { code: 'QEL_CASE_PURGE_CACHE_FAILED' });
  assert.deepEqual(readdirSync(cases), ['case-2', 'case-3']);
  assert.deepEqual(readdirSync(join(cases, 'case-2')), ['qel-proxy-a.mp4']);
});
