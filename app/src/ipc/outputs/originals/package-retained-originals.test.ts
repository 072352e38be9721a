/*
 * Checks how files listed by several areas merge into one descriptor per path, using a real
 * temporary file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { collectPackageRetainedOriginals, type RetainedArea } from './package-retained-originals.ts';

test('a file that two areas keep is one original, with one baseline', () => {
  // A link on the way to a file is refused, and the temporary folder may itself lie behind one,
  // hence the resolved path.
  const sourcePath = join(realpathSync(mkdtempSync(join(tmpdir(), 'retained-'))), 'map.png');
  writeFileSync(sourcePath, 'map');
  const keep = (artifactId: string, hash: string): RetainedArea => ({
    readRecords: () => [],
    listFiles: () => [{ artifactId, role: 'map_snapshot', sourcePath, hash, originalName: ' ' }],
  });
  const collect = (other: RetainedArea) =>
    collectPackageRetainedOriginals({
      db: { getChangeStamp: () => '1' },
      caseId: 1,
      areas: { maps: keep('map:1', 'a'), recon: other },
      assertCurrent() {},
    });
  // `maps` is listed first, so `map:1` wins; the blank name falls back to `map.png`.
  const { descriptors, files } = collect(keep('map:2', 'a'));
  assert.deepEqual(
    descriptors.map(({ artifactId, displayName }) => [artifactId, displayName]),
    [['map:1', 'map.png']],
  );
  // Merging affects the descriptors only: each area keeps its own listing.
  assert.equal(files.recon[0]?.artifactId, 'map:2');
  assert.throws(() => collect(keep('map:2', 'b')), /conflicting baselines/);
});
