/*
 * Checks the rules for required export parts on small files in a temporary folder. A fake copy job
 * really copies the files, but reports a fixed hash and size that a test can distort. So a failure
 * can come from the disk or from the reported results, and the expected messages show which part
 * was blamed.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { CopiedFile, CopyRequest } from '../../utils/files/index.ts';
import {
  assertExportBaselineMatch,
  copyRequiredExportArtifacts,
  writeBundledExportArtifact,
} from './required-artifacts.ts';

/**
 * Has the shape of a SHA-256, 64 hex digits, without being the hash of any fixture.
 */
const HASH = 'a'.repeat(64);

function openFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'artifacts-'));
  for (const [name, content] of Object.entries({ one: '1', two: '2', empty: '' }))
    writeFileSync(join(folder, name), content);
  const artifact = (label: string) => ({
    label,
    sourcePath: join(folder, label),
    destPath: join(folder, `${label}.copy`),
  });
  function copyAll(names: string[], distort = (results: CopiedFile[]) => results, allowEmpty = false) {
    async function copyFilesAndHash(files: readonly CopyRequest[]) {
      for (const { srcPath, destPath } of files) copyFileSync(srcPath, destPath);
      // The size is reported as 1 even for the empty file, so that case passes or fails by what is
      // on disk.
      return { results: distort(files.map(({ destPath }) => ({ destPath, hash: HASH, sizeBytes: 1 }))) };
    }
    return copyRequiredExportArtifacts({ artifacts: names.map(artifact), copyFilesAndHash, allowEmpty });
  }
  return { folder, artifact, copyAll };
}

test('a batch fails under the name of the part at fault, and a missing source before anything is copied', async () => {
  const { folder, copyAll } = openFolder();
  await assert.rejects(
    copyAll(['one', 'gone']),
    /: gone export was requested but failed: Source file is missing at /,
  );
  // Just the three fixtures are there: `one` was valid and came first, yet no `one.copy` exists.
  assert.equal(readdirSync(folder).length, 3);
  await assert.rejects(
    copyAll(['one', 'empty']),
    /: empty export .* Copied artifact was empty or not a file/,
  );
  await assert.rejects(
    copyAll(['one', 'two'], (results) => results.slice(1)),
    /returned 1 results for 2 files/,
  );
  // `one` now gets the result of `two.copy`. Its own copy on disk is fine, so comparing the paths
  // is what finds the swap.
  await assert.rejects(
    copyAll(['one', 'two'], (results) => results.reverse()),
    /: one export .* order did not match/,
  );
  assert.equal((await copyAll(['one', 'empty'], undefined, true)).length, 2);
});

test('a bundled file never replaces another', () => {
  const { artifact } = openFolder();
  const { destPath } = artifact('one');
  writeBundledExportArtifact(artifact('one'));
  assert.throws(
    () => writeBundledExportArtifact({ ...artifact('two'), destPath }),
    /two export was requested but failed/,
  );
  // The failed second write left the bytes of `one` in place.
  assert.equal(readFileSync(destPath, 'utf8'), '1');
});

test('a copy must match a valid baseline', () => {
  assertExportBaselineMatch({ expectedHash: HASH.toUpperCase(), actualHash: HASH });
  // Two empty hashes are equal, but without a baseline that proves nothing.
  assert.throws(
    () => assertExportBaselineMatch({ expectedHash: '', actualHash: '' }),
    /No valid immutable SHA-256/,
  );
  assert.throws(
    () => assertExportBaselineMatch({ expectedHash: HASH, actualHash: 'b'.repeat(64) }),
    /do not match/,
  );
});
