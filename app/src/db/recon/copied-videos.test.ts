/*
 * Checks how clips are grouped into copies, using four clips in three sessions of two cases.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCopiedVideos } from './copied-videos.ts';

test('clips of a case with the same content have one copy, and one without a hash has its own', () => {
  const { db, unit } = openTestDatabase({}, {});
  // Sessions 1 and 2 both belong to case 1, so 'AA' and ' aa ' fall together there, while clip 4
  // keeps its own entry under case 2.
  db.exec(`
    INSERT INTO recon_sessions (id, case_id) VALUES (1, 1), (2, 1), (3, 2);
    INSERT INTO recon_clips (id, session_id, file_hash)
    VALUES (1, 1, 'AA'), (2, 2, ' aa '), (3, 1, ''), (4, 3, 'aa');`);
  const videos = createCopiedVideos(unit).listCopiedVideos();
  assert.deepEqual(videos.map(({ caseId, content }) => `${caseId} ${content}`).sort(), [
    '1 aa',
    '1 recon-clip-3',
    '2 aa',
  ]);
});
