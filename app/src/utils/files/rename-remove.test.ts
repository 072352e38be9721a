/*
 * Checks the retries by making the file system refuse a set number of calls before it lets them
 * through. The platform is passed as an option, so the Windows behaviour is tested on other
 * systems too. The last test uses the real functions and watches how removal shares the event
 * loop.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { removeFile, removeTree, renamePathSync } from './rename-remove.ts';

/** A file whose first renames and removals fail with this code. */
function heldFile(t: TestContext, code: string, refusals: number): string {
  const path = join(fs.mkdtempSync(join(tmpdir(), 'held-')), 'file');
  fs.writeFileSync(path, 'x');
  // One count for both mocked functions. With 2, the first two calls throw and the third reaches
  // the real function.
  let left = refusals;
  const held =
    <Args extends unknown[]>(change: (...args: Args) => unknown) =>
    (...args: Args) => {
      if (left-- > 0) throw Object.assign(new Error(code), { code });
      return change(...args);
    };
  t.mock.method(fs, 'renameSync', held(fs.renameSync));
  t.mock.method(fs.promises, 'rm', held(fs.promises.rm));
  // The tested module imports `renameSync` by name, and such an import sees the mock only after
  // this call. It is repeated after the restore, or later tests would keep the mock.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  return path;
}

// There are nine delays, so the tenth refusal finds none left and is thrown: 10 attempts. Another
// error code or platform ends it after the first.
for (const [name, platform, code, refusals, attempts, succeeds] of [
  ['is retried on Windows', 'win32', 'EBUSY', 2, 3, true],
  ['is given up after two seconds', 'win32', 'EPERM', 99, 10, false],
  ['is not retried for another error', 'win32', 'ENOSPC', 1, 1, false],
  ['is not retried elsewhere', 'linux', 'EACCES', 1, 1, false],
] as const) {
  test(`a refused rename ${name}`, (t) => {
    const path = heldFile(t, code, refusals);
    // Returns at once, so the row that gives up doesn't block for two seconds.
    t.mock.method(Atomics, 'wait', () => 'timed-out');
    const verify = t.mock.fn();
    const rename = () => renamePathSync(path, `${path}.new`, { platform, verify });
    if (succeeds) rename();
    else assert.throws(rename, { code });
    // `verify` runs once before each attempt, so its calls count the attempts.
    assert.equal(verify.mock.callCount(), attempts);
    assert.equal(fs.existsSync(path), !succeeds);
  });
}

test('a file that fails its identity check on the retry is kept', async (t) => {
  const path = heldFile(t, 'EPERM', 1);
  // Passes at first, then throws before the second removal, which would have succeeded.
  const verify = (isRetry: boolean) => assert.ok(!isRetry, 'swapped');
  await assert.rejects(removeFile(path, { platform: 'win32', verify }), /swapped/);
  assert.ok(fs.existsSync(path));
});

test('a folder with many files is removed without holding up other work, and what it links to stays', async () => {
  const folder = fs.mkdtempSync(join(tmpdir(), 'tree-'));
  const [tree, kept] = [join(folder, 'tree', 'inner'), join(folder, 'kept')];
  fs.mkdirSync(tree, { recursive: true });
  for (let number = 0; number < 1000; number++) fs.writeFileSync(join(tree, String(number)), '');
  fs.writeFileSync(kept, '');
  // Points back to the folder that holds `kept`, so following it would delete that file.
  fs.symlinkSync(folder, join(tree, 'link'));
  let atOnce = 0;
  await Promise.all([
    removeTree(join(folder, 'tree')),
    (async () => {
      for (let left = 1000; left; ) {
        const before = left;
        // Looks once per turn of the event loop, so a drop between two looks is what was removed
        // meanwhile.
        await new Promise(setImmediate);
        left = fs.existsSync(tree) ? fs.readdirSync(tree).length : 0;
        atOnce = Math.max(atOnce, before - left);
      }
    })(),
  ]);
  // Files go in batches of 64, which leaves room for more than one batch between two looks.
  assert.ok(atOnce < 200, `${atOnce} files in one turn`);
  assert.deepEqual(fs.readdirSync(folder), ['kept']);
});
