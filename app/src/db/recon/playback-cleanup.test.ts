/*
 * Deletes clips one after another and checks at which point their cached copies are purged, with a
 * cache that only notes the requests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createPlaybackCleanup, type PlaybackCache } from './playback-cleanup.ts';

/** Clips 1 and 2 of a case show the same file, clip 3 has no hash; clip 4 of another case shows the file, too. */
function openClips() {
  const { db, unit } = openTestDatabase({}, {});
  db.exec(`
    INSERT INTO recon_sessions (id, case_id) VALUES (1, 1), (2, 2);
    INSERT INTO recon_clips (id, session_id, file_hash) VALUES (1, 1, 'AA'), (2, 1, ' aa '), (3, 1, ''), (4, 2, 'aa');`);
  const removed: string[] = [];
  // The key is the token itself, so the notes show which content was purged. As push returns the
  // new length, each purge also reports a number above zero.
  const cache: PlaybackCache = {
    purgeCacheEntry: () => undefined,
    buildCacheKey: (token) => token,
    purgeCacheKey: (key, { caseId }) => ({ purged: removed.push(`${key} of ${caseId}`), errors: 0 }),
  };
  const cleanup = createPlaybackCleanup(unit, cache);
  const deleteClip = (clipId: number) => {
    // The entries are collected first, because the deleted row could no longer tell its session or
    // hash.
    const entries = cleanup.collectClipCacheEntries({ clipId });
    db.prepare('DELETE FROM recon_clips WHERE id = ?').run(clipId);
    cleanup.cleanupPlaybackCacheEntries(entries);
  };
  return { deleteClip, removed };
}

test('the copies of a file stay until the last clip of the case that uses them is gone', () => {
  const { deleteClip, removed } = openClips();
  deleteClip(1);
  assert.deepEqual(removed, []);
  deleteClip(2);
  deleteClip(3);
  // Clip 4 has the same content but belongs to case 2, so it doesn't hold back the copy of case 1.
  assert.deepEqual(removed, ['aa of 1', 'recon-clip-3 of 1']);
});
