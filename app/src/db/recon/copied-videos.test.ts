import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCopiedVideos } from './copied-videos.ts';

test('a video loses its copies with the last clip of the case that shows it', () => {
  const { db, unit } = openTestDatabase({}, {});
  db.exec(`
    INSERT INTO recon_sessions (id, case_id) VALUES (1, 1), (2, 1), (3, 2);
    INSERT INTO recon_clips (id, session_id, file_hash)
    VALUES (1, 1, 'AA'), (2, 1, ' aa '), (3, 1, ''), (4, 2, 'bb'), (5, 1, 'bb'), (6, 3, 'aa');`);
  const { listVideosOnlyIn } = createCopiedVideos(unit);
  const contents = (scope: Parameters<typeof listVideosOnlyIn>[0]) =>
    listVideosOnlyIn(scope).map(({ content }) => content);
  assert.deepEqual(
    [1, 3, 6].map((clipId) => contents({ clipId })),
    [[], ['recon-clip-3'], ['aa']],
  );
  assert.deepEqual(contents({ sessionId: 1 }).sort(), ['aa', 'recon-clip-3']);
});
