/*
 * Runs the synchronous and the chunked publication against real files in a fresh temporary folder
 * and compares the whole folder with what should be left. Each test first writes any old
 * destinations, then builds descriptors whose candidates really exist on disk, and then publishes.
 * Failures are provoked by a duplicate name, a patched `fs` function or a throwing `beforeChunk`,
 * and the thrown error is read for its publication outcome. The main group runs twice, with hard
 * links and on a pretended FAT volume, because placing and undoing take different branches there.
 */
import assert from 'node:assert/strict';
import { createHash, randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, type TestContext, test } from 'node:test';
import { pretendFatVolume } from '../../../../../tests/fat-volume.ts';
import { onWindows } from '../../../../../tests/lacking.ts';
import { flagsOf, publicationOf } from '../failure-flags.ts';
import { candidatePathFor } from './candidates.ts';
import type { CaptureDescriptor } from './captures.ts';
import { assertFileIdentity, inspectFileIdentity } from './file-identity.ts';
import { publishCapturedFiles, publishCapturedFilesInChunks } from './publish-captured-files.ts';

let folder: string;
const at = (name: string) => join(folder, name);
const captureId = randomUUID();

// The real path matters because identities cover the parent folders too, and a system's temporary
// folder can itself be reached through a link.
beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'publication-')));
  fs.writeFileSync(at('source'), 'new');
});

/** A verified copy of `source` that waits beside its final name; replaces the file there, if any. */
function captured(name: string, index = 0): CaptureDescriptor {
  // Call this after writing any old destination: `overwrite` and `destinationIdentity` record what
  // is there now. Two captures of one name need different indexes, or they would share a
  // candidate.
  const [srcPath, destPath] = [at('source'), at(name)];
  const candidatePath = candidatePathFor(destPath, captureId, index);
  fs.copyFileSync(srcPath, candidatePath);
  return {
    srcPath,
    destPath,
    candidatePath,
    candidateIdentity: inspectFileIdentity(candidatePath),
    sourceIdentity: inspectFileIdentity(srcPath),
    destinationIdentity: inspectFileIdentity(destPath),
    hash: createHash('sha256').update('new').digest('hex'),
    sizeBytes: 3,
    overwrite: fs.existsSync(destPath),
  };
}

/**
 * Reads the whole folder, so a forgotten candidate or backup shows up as an extra key in the
 * comparison.
 */
const contents = () =>
  Object.fromEntries(
    fs
      .readdirSync(folder)
      .sort()
      .map((name) => [name, fs.readFileSync(at(name), 'utf8')]),
  );

function fail(t: TestContext, name: 'rmSync' | 'fsyncSync', isConcerned: (target: unknown) => boolean) {
  // Taken before the patch, so that calls that are not concerned still reach the real function.
  const real = fs[name] as (...given: unknown[]) => void;
  t.mock.method(fs, name, (...given: unknown[]) => {
    if (isConcerned(given[0])) throw Object.assign(new Error('EIO'), { code: 'EIO' });
    return real(...given);
  });
  // Named imports from `node:fs` don't follow a patched default export until they are
  // synchronized; the same holds after restoring.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

const thrownBy = (work: () => unknown): unknown => {
  try {
    work();
  } catch (error) {
    return error;
  }
  // Stands outside the `try`, or its own error would be caught and returned as the expected one.
  return assert.fail('It did not throw.');
};

for (const volume of ['a volume with hard links', 'a FAT volume']) {
  const isFat = volume === 'a FAT volume';
  describe(`on ${volume}`, () => {
    beforeEach((t) => {
      if (isFat) pretendFatVolume(t as TestContext);
    });

    test('new and replaced files stand alone at their final names, with the identity that was reported', () => {
      fs.writeFileSync(at('b'), 'old');
      const published = publishCapturedFiles([captured('a'), captured('b', 1)]);
      assert.deepEqual(contents(), { a: 'new', b: 'new', source: 'new' });
      for (const { publishedIdentity, unstableFileIds } of published) {
        const { contentStamp, ...identity } = publishedIdentity;
        // With hard links refused, this also shows that the candidate's name is gone and the
        // output has a single link.
        assertFileIdentity({ identity, stamp: contentStamp, allowHardLinks: false });
        assert.equal(unstableFileIds, isFat);
      }
      // The identity and the file id flag are hidden properties: readable by name, but not
      // enumerated.
      assert.deepEqual(Object.keys(published[0] ?? {}), ['destPath', 'hash', 'sizeBytes']);
    });

    test('a replaced file is kept for whoever asks for it', () => {
      fs.writeFileSync(at('a'), 'old');
      const capture = captured('a');
      const { previousOutputs = [] } = publishCapturedFiles([capture], { retainPrevious: true });
      const [previous] = previousOutputs;
      assert.ok(previous);
      assert.equal(previous.path, `${capture.candidatePath}.previous`);
      assertFileIdentity(previous.identity);
      assert.equal(fs.readFileSync(previous.path, 'utf8'), 'old');
    });

    test('a name that somebody else has taken stops them all, and everything is as before', () => {
      fs.writeFileSync(at('b'), 'old');
      // Both captures of `c` see a free name when they are built, so the identity checks pass and
      // only the second placement of `c` collides. By then `a`, `b` and the first `c` are in
      // place, and all three must be undone.
      const captures = [captured('a'), captured('b', 1), captured('c', 2), captured('c', 3)];
      const error = thrownBy(() => publishCapturedFiles(captures));
      assert.equal((error as NodeJS.ErrnoException).code, 'EEXIST');
      const outcome = publicationOf(error);
      assert.deepEqual(outcome?.attemptedPaths, [at('a'), at('b'), at('c')]);
      assert.deepEqual([outcome.publishedPaths, outcome.cleanupIncomplete], [[], false]);
      for (const path of outcome.remainingCandidates) fs.rmSync(path);
      assert.deepEqual(contents(), { b: 'old', source: 'new' });
    });

    test('once all are in place, a backup that can’t be removed takes none of them back', (t) => {
      fs.writeFileSync(at('a'), 'old');
      const captures = [captured('a'), captured('b', 1)];
      // Backups are removed only after every output is proven, so this failure comes too late for
      // a rollback.
      fail(t as TestContext, 'rmSync', (path) => String(path).endsWith('.previous'));
      const error = thrownBy(() => publishCapturedFiles(captures));
      assert.equal((error as NodeJS.ErrnoException).code, 'FILE_JOB_PUBLICATION_PARTIAL');
      assert.equal(flagsOf(error).cleanupIncomplete, true);
      assert.deepEqual(publicationOf(error)?.publishedPaths, [at('a'), at('b')]);
      const { a, b } = contents();
      assert.deepEqual([a, b], ['new', 'new']);
    });

    test('an output that somebody wrote to is never reported as verified', async () => {
      // With a single capture, `beforeChunk` runs just once: after the output is placed and before
      // its identity is taken.
      const write = () => fs.appendFileSync(at('a'), '!');
      const publication = publishCapturedFilesInChunks([captured('a')], { beforeChunk: write });
      await assert.rejects(publication, (error) => {
        assert.match(String(error), /The published output changed before completion/);
        // Only a lasting file id proves that a changed file is still ours to remove.
        assert.deepEqual(publicationOf(error)?.publishedPaths, isFat ? [at('a')] : []);
        assert.equal(flagsOf(error).cleanupIncomplete, isFat || undefined);
        return true;
      });
      assert.equal(fs.existsSync(at('a')), isFat);
    });
  });
}

test('names that the disk can’t keep are taken back', { skip: onWindows && 'it flushes no folder' }, (t) => {
  fs.writeFileSync(at('b'), 'old');
  const captures = [captured('a'), captured('b', 1)];
  // Flushing the folder fails after both files are placed; the error is thrown back into the
  // paused publication, which then rolls back.
  fail(t as TestContext, 'fsyncSync', () => true);
  assert.throws(() => publishCapturedFiles(captures), { code: 'EIO' });
  assert.deepEqual(contents(), { b: 'old', source: 'new' });
});

describe('in chunks, others run meanwhile, and a stop takes back every chunk', () => {
  const COUNT = 38;
  // Chunks hold 16 files, so 38 make 16, 16 and 6. Placing calls `beforeChunk` before the second
  // and third chunks (calls 1 and 2), call 3 follows the flush, and proving adds calls 4 and 5. A
  // stop at call 2 leaves 38 - 32 = 6 candidates unplaced.
  const moments: [when: string, call: number, remaining: number][] = [
    ['before the last chunk', 2, COUNT - 32],
    ['when all are in place', 3, 0],
    ['before the last one is proven', 5, 0],
  ];
  for (const [when, call, remaining] of moments) {
    test(when, async () => {
      fs.writeFileSync(at('0'), 'old');
      const captures = Array.from({ length: COUNT }, (_none, index) => captured(String(index), index));
      let hasYielded = false;
      let calls = 0;
      setImmediate(() => {
        hasYielded = true;
      });
      const beforeChunk = () => {
        if (++calls === call) throw new Error('Stopped.');
      };
      await assert.rejects(publishCapturedFilesInChunks(captures, { beforeChunk }), (error) => {
        assert.equal(publicationOf(error)?.remainingCandidates.length, remaining);
        return /Stopped/.test(String(error));
      });
      // Candidates that were placed no longer exist, hence `force`.
      for (const { candidatePath } of captures) fs.rmSync(candidatePath, { force: true });
      assert.deepEqual(contents(), { 0: 'old', source: 'new' });
      assert.ok(hasYielded);
    });
  }
});
