import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { createIntegrityStaging, type StagingRequest } from '../../../utils/files/index.ts';
import type { CaptureOptions, ExportOriginalDescriptor, SelectionPolicy } from './capture-types.ts';
import { captureExportOriginals } from './export-original-snapshots.ts';

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

function openStore() {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'originals-')));
  const folder = join(root, 'case');
  fs.mkdirSync(folder);
  const staging = createIntegrityStaging({ root: join(root, 'staging') });
  const estimates: number[] = [];
  function begin(request: StagingRequest) {
    estimates.push(request.estimatedBytes);
    return staging.begin(request);
  }
  return {
    folder,
    estimates,
    staged: () => fs.readdirSync(staging.root),
    /** A file whose content is its name. */
    original(name: string, hash: string | null = sha256(name)): ExportOriginalDescriptor {
      const sourcePath = join(folder, name);
      fs.writeFileSync(sourcePath, name);
      return {
        artifactId: name,
        caseId: 1,
        role: 'primary',
        ownership: 'case_evidence',
        sourcePath,
        baseline: { hash },
      };
    },
    capture: (descriptors: ExportOriginalDescriptor[], options: Partial<CaptureOptions> = {}) =>
      captureExportOriginals(
        { descriptors, estimatedOutputBytes: 100, async revalidate() {}, assertCurrent() {}, ...options },
        { begin },
      ),
  };
}

const select = (artifactId: string, policy: SelectionPolicy = 'strict_match') => ({
  selections: [{ artifactId, policy }],
});

test('each policy admits only the originals that it names', async () => {
  const { original, capture, staged } = openStore();
  const { results, use, dispose } = await capture([
    { ...original('same'), displayName: 'line\nbreak' },
    original('absent', null),
    original('other', sha256('x')),
    original('invalid', 'not a hash'),
    { ...original('missing'), sourcePath: null },
  ]);
  assert.deepEqual(
    results.map(({ comparison }) => comparison),
    ['match', 'baseline_absent', 'mismatch', 'baseline_invalid', 'not_checked'],
  );
  assert.equal(results[0]?.displayName, 'line break');
  for (const [policy, count] of [
    ['strict_match', 1],
    ['qualified_baseline_absent', 2],
    ['review_copy', 3],
  ] as const) {
    for (const [index, { artifactId }] of results.entries()) {
      const used = use(select(String(artifactId), policy), async () => 'used');
      if (index < count) assert.equal(await used, 'used');
      else await assert.rejects(used, { code: 'EXPORT_ORIGINAL_POLICY_REFUSED' });
    }
  }
  assert.deepEqual([await dispose(), staged()], [{ cleanupIncomplete: false, retained: false }, []]);
});

test('a consumer reads the checked bytes, and only private copies take staging space', async () => {
  const { original, capture, estimates, folder } = openStore();
  const { use, dispose } = await capture([original('a-long-video'), original('a.JPEG'), original('b')], {
    privateCopy: ({ artifactId }) => artifactId !== 'a-long-video',
  });
  assert.deepEqual(estimates, [6 + 1 + 6 + 100 + 16 * 1024 * 1024]);
  fs.writeFileSync(join(folder, 'a.JPEG'), 'forged');
  const path = await use(select('a.JPEG'), async ({ snapshots }) => snapshots[0]?.privatePath ?? '');
  assert.deepEqual([basename(path), fs.readFileSync(path, 'utf8')], ['original-1.JPEG', 'a.JPEG']);
  assert.equal(await use(select('a-long-video'), async ({ snapshots }) => snapshots[0]?.privatePath), null);
  await dispose();
});

test('a private copy that changes under its consumer fails the use', async () => {
  const { original, capture } = openStore();
  const { use, dispose } = await capture([original('a')]);
  const forging = use(select('a'), async ({ snapshots }) =>
    fs.appendFileSync(snapshots[0]?.privatePath ?? '', '!'),
  );
  await assert.rejects(forging, { code: 'FILE_READ_LEASE_LOST' });
  await dispose();
});

test('one consumer runs at a time, and disposal waits for it', async () => {
  const { original, capture, staged } = openStore();
  const { use, dispose, assertCurrent } = await capture([original('a')]);
  const using = use(select('a'), async ({ snapshots }) =>
    fs.promises.readFile(snapshots[0]?.privatePath ?? '', 'utf8'),
  );
  await assert.rejects(use(select('a'), assert.fail as never), { code: 'EXPORT_ORIGINAL_BUSY' });
  const disposing = dispose({ keepOperation: true });
  assert.throws(assertCurrent, { code: 'EXPORT_ORIGINAL_CLOSED' });
  assert.equal(await using, 'a');
  assert.deepEqual([await disposing, staged().length], [{ cleanupIncomplete: true, retained: true }, 1]);
});

for (const isCopied of [true, false]) {
  test(`a source that changes before it is ${isCopied ? 'copied' : 'hashed'} is recorded, or stops a strict capture`, async () => {
    const { original, capture, staged, folder } = openStore();
    function captureWhile(change: () => void, captureFailurePolicy: 'strict' | 'inventory_source_failures') {
      let checks = 0;
      // The second check comes after all sources were inspected, and before the first is read.
      const revalidate = async () => ++checks === 2 && change();
      return capture([original('a'), original('b')], {
        captureFailurePolicy,
        revalidate,
        privateCopy: () => isCopied,
      });
    }
    const append = () => fs.appendFileSync(join(folder, 'a'), '!');
    const { results, dispose } = await captureWhile(append, 'inventory_source_failures');
    assert.deepEqual(
      results.map(({ readOutcome }) => readOutcome),
      ['changed_during_read', 'read'],
    );
    await dispose();
    await assert.rejects(captureWhile(append, 'strict'), { code: 'FILE_JOB_IDENTITY_CHANGED' });

    function swapFolder(): void {
      fs.renameSync(folder, `${folder}-old`);
      fs.cpSync(`${folder}-old`, folder, { recursive: true });
    }
    await assert.rejects(captureWhile(swapFolder, 'inventory_source_failures'), /ownership/);
    assert.deepEqual(staged(), []);
  });
}

test('an inventory that is too large or ambiguous is refused before any staging', async () => {
  const { original, capture, estimates, folder } = openStore();
  const one = original('a');
  await assert.rejects(capture(Array(50_001).fill(one)), { code: 'QEL_EXPORT_CAPACITY' });
  await assert.rejects(capture([one, one]), /must be unique/);
  await assert.rejects(capture([{ ...one, sourcePath: 'relative' }]), /main-owned/);
  await assert.rejects(capture([{ ...one, sourcePath: folder }]), /not a regular file/);
  assert.deepEqual(estimates, []);
});
