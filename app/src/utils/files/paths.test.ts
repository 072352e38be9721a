/*
 * Passes the `win32` or `posix` rules to the path helpers explicitly, so both platforms' behaviour
 * is tested on whatever system runs this. The two folder checks share one table, and the name on
 * which they disagree is asserted apart.
 */
import assert from 'node:assert/strict';
import { posix, win32 } from 'node:path';
import { test } from 'node:test';
import { isDescendantPath, isInside, targetPathKey } from './paths.ts';

test('a path lies below a folder by whole names', () => {
  // From `C:\Data`, `C:\Database` is `..\Database` and the path on `D:` stays absolute, so both
  // count as outside.
  const rows: [rules: typeof win32, folder: string, path: string, below: boolean][] = [
    [win32, 'C:\\Data', 'c:\\data\\Cases\\1', true],
    [win32, 'C:\\Data', 'C:\\Database', false],
    [win32, 'C:\\Data', 'D:\\Data\\Cases', false],
    [win32, 'C:\\Data', 'C:\\Data\\Cases\\..\\..\\Windows', false],
    [posix, '/data', '/data/', false],
    [posix, '/data', '/Data/cases', false],
    [posix, '/data', '/data/cases', true],
  ];
  for (const [rules, folder, path, below] of rows) {
    assert.equal(isDescendantPath(folder, path, rules), below, path);
    assert.equal(isInside(folder, path, rules), below, path);
  }
  // A file name may begin with two dots; a managed folder's name never does.
  assert.equal(isDescendantPath('/data', '/data/..old', posix), true);
  assert.equal(isInside('/data', '/data/..old', posix), false);
});

test('one path has one key', () => {
  // Both spellings become `c:\data\case`: normalising drops the `.` and turns the slashes, then
  // the case is folded.
  assert.equal(targetPathKey('C:\\Data\\.\\Case', win32), targetPathKey('c:/data/case', win32));
  assert.notEqual(targetPathKey('/data/Case', posix), targetPathKey('/data/case', posix));
  assert.equal(targetPathKey(' ', win32), '');
});
