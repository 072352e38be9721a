/*
 * Runs read leases and the staging check against real files, since both depend on what the file
 * system reports. Before each test a new folder with the files `a` and `b` is made, so a test may
 * change them freely. The error codes tell the stages apart: a lease that can't be granted is
 * invalid, and one whose files changed later is lost.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { assertPrivateStagingAccess } from './private-staging-access.ts';
import { acquireFileReadLease } from './read-lease.ts';

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  // Resolved, because the system's temporary folder may itself be reached through a link, as on
  // macOS.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'lease-')));
  for (const name of ['a', 'b']) fs.writeFileSync(at(name), name);
});

describe('a lease is refused', () => {
  // The paths are functions because `folder` is not set until `beforeEach` runs, after this table
  // is built. `b/../a` and `a` share one key, so two paths leave one record and the lease is
  // refused. The last row is one above the limit of 100,000.
  const rows: [what: string, paths: () => readonly string[]][] = [
    ['over nothing', () => []],
    ['over one file twice', () => [at('a'), at('b/../a')]],
    ['over a missing file', () => [at('none')]],
    ['over a folder', () => [folder]],
    ['over a relative path', () => ['a']],
    ['over more files than it can look at', () => Array(100_001).fill(at('a'))],
  ];
  for (const [what, paths] of rows) {
    test(what, () => assert.rejects(acquireFileReadLease(paths()), { code: 'FILE_READ_LEASE_INVALID' }));
  }

  test('over a file with a second name, unless it is allowed', async () => {
    // The link gives `a` itself a second name, so a lease on `a` is refused although `link` is
    // never passed.
    fs.linkSync(at('a'), at('link'));
    await assert.rejects(acquireFileReadLease([at('a')]), { code: 'FILE_READ_LEASE_INVALID' });
    (await acquireFileReadLease([at('a')], { allowHardLinks: true })).assertHeld();
  });
});

describe('a lease is lost', () => {
  const rows: [when: string, change: () => void][] = [
    ['when a file is written to', () => fs.appendFileSync(at('a'), '!')],
    ['when a file is touched', () => fs.utimesSync(at('a'), 0, 0)],
    ['when a file is renamed', () => fs.renameSync(at('a'), at('c'))],
    ['when a file is replaced', () => fs.renameSync(at('b'), at('a'))],
  ];
  for (const [when, change] of rows) {
    test(when, async () => {
      const lease = await acquireFileReadLease([at('a'), at('b')]);
      // Shows that the lease held until the change. Only `a` is changed below, yet the check
      // without a path must fail too, as it covers both files.
      lease.assertHeld();
      change();
      assert.throws(() => lease.assertHeld(at('a')), { code: 'FILE_READ_LEASE_LOST' });
      assert.throws(() => lease.assertHeld(), { code: 'FILE_READ_LEASE_LOST' });
    });
  }

  test('once it is released, and no longer looked at after a cancel', async () => {
    const controller = new AbortController();
    const lease = await acquireFileReadLease([at('a')], { signal: controller.signal });
    // Has to come before the release, which is checked ahead of the path and would give the lost
    // code instead.
    assert.throws(() => lease.assertHeld(at('b')), { code: 'FILE_READ_LEASE_INVALID' });
    lease.release();
    assert.throws(() => lease.assertHeld(), { code: 'FILE_READ_LEASE_LOST' });
    // The signal is checked before the release, so the same call now reports the cancel.
    controller.abort();
    assert.throws(() => lease.assertHeld(), { code: 'FILE_READ_LEASE_CANCELED' });
  });
});

test('staging is private: a folder that others can read is refused, a new one is closed to them', {
  skip: process.platform === 'win32',
}, async () => {
  // Group bits are set: 0o750 & 0o077 is 0o050, which is refused. With `created` the mode becomes
  // 0o700, and the call after it passes without changing anything.
  fs.chmodSync(folder, 0o750);
  await assert.rejects(assertPrivateStagingAccess(folder, { created: false }), /permissions could not be/);
  await assertPrivateStagingAccess(folder, { created: true });
  await assertPrivateStagingAccess(folder, { created: false });
  await assert.rejects(assertPrivateStagingAccess(at('a'), { created: false }), /is unavailable/);
});
