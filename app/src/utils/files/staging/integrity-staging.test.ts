/*
 * Exercises integrity staging against a real temporary folder, with a new folder and a new staging
 * instance for each test. The cases follow an operation through its life: waiting for one of eight
 * slots, reserving disk space, registering build folders, and having its owner record read back.
 * Most assertions look at what lies on the disk or at error codes, and not at internal state.
 * Timers and the free-space call are mocked where a real wait or a full disk would otherwise be
 * needed.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { createIntegrityStaging } from './integrity-staging.ts';
import { readOwner } from './owner-record.ts';
import type { IntegrityStaging, IntegrityStagingOperation } from './staging-types.ts';

let folder: string;
let staging: IntegrityStaging;
/**
 * Zero bytes still have to pass the default 64 MiB margin, because the request names no margin of
 * its own.
 */
const request = { estimatedBytes: 0 };

beforeEach(() => {
  // The system's temp folder can sit behind a symbolic link, as on macOS, so the link is resolved
  // before paths are compared.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'staging-')));
  staging = createIntegrityStaging({ root: join(folder, 'integrity') });
});

function makeFolder(name: string): string {
  fs.mkdirSync(join(folder, name), { recursive: true });
  return join(folder, name);
}

describe('of nine operations', () => {
  let active: IntegrityStagingOperation[];
  beforeEach(async () => {
    active = await Promise.all(Array.from({ length: 8 }, () => staging.begin(request)));
  });

  test('the ninth waits for a slot, in its turn', async () => {
    const order: string[] = [];
    const ninth = staging.begin(request).then(() => order.push('ninth'));
    const tenth = staging.begin(request).then(() => order.push('tenth'));
    // Gives up the slot but keeps the folder, which is enough to let the ninth in while the tenth
    // goes on waiting.
    active[0]?.retain();
    await ninth;
    assert.deepEqual(order, ['ninth']);
    await active[1]?.cleanup();
    await tenth;
    // Ten folders were made in all and only the one passed to cleanup is gone: 8 + 2 - 1 = 9.
    assert.equal(fs.readdirSync(staging.root).length, 9);
  });

  test('the ninth gives up when its caller does, or after 15 s, and those behind it go on', async (t) => {
    // Must come before the waiting calls, or their timeouts would run on the real clock.
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const leaving = new AbortController();
    const canceled = staging.begin({ ...request, signal: leaving.signal });
    const late = staging.begin(request);
    leaving.abort();
    await assert.rejects(canceled, { code: 'FILE_JOB_CANCELED' });
    t.mock.timers.tick(15_000);
    await assert.rejects(late, { code: 'QEL_INTEGRITY_BUSY' });

    // Both earlier waiters have left the queue, so the one slot freed below must reach this
    // request and not be spent on them.
    const next = staging.begin(request);
    active[0]?.retain();
    await next;
  });
});

test('what others still count on isn’t free', async (t) => {
  // With a block size of 1, the number of available blocks is the number of free bytes.
  const free = (bytes: number) =>
    t.mock.method(fs, 'statfsSync', () => ({ bavail: BigInt(bytes), bsize: 1n }) as never);
  free(100);
  // Named imports of a built-in module keep the old function until the exports are synced. The
  // same call after the restore puts the real one back for later tests.
  syncBuiltinESMExports();
  try {
    const need = (estimatedBytes: number) => staging.begin({ estimatedBytes, spaceMarginBytes: 0 });
    const first = await need(60);
    // 60 + 41 = 101 exceeds the 100 free bytes. The 40 that follows makes exactly 100 and passes,
    // which also shows that the refused request reserved nothing.
    await assert.rejects(need(41), { code: 'QEL_INTEGRITY_SPACE' });
    await need(40);
    await assert.rejects(staging.begin(request), { code: 'QEL_INTEGRITY_SPACE' });
    await first.cleanup();
    await need(60);
  } finally {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  }
});

describe('a build folder', () => {
  test('goes into the owner record once, with a mark of its own', async () => {
    const operation = await staging.begin(request);
    const path = join(folder, '.package.partial-x1');
    operation.registerWorkspace(path);
    operation.registerWorkspace(`${path}/`);
    const { workspaces, pid, processStartedAt } = readOwner(operation.directory);
    assert.deepEqual(
      workspaces?.map((workspace) => workspace.path),
      [path],
    );
    const { createdAt: _createdAt, ...mark } = JSON.parse(
      fs.readFileSync(join(path, '.qel-operation.json'), 'utf8'),
    );
    const operationId = operation.id;
    assert.deepEqual(mark, { product: 'kestrune', version: 1, operationId, pid, processStartedAt });
  });

  test('must be a hidden partial folder, one of four, with a path that leaves room for a journal', async () => {
    const operation = await staging.begin(request);
    fs.writeFileSync(join(folder, '.file.partial-x'), '');
    // Each path is over 18 × 201 = 3618 characters long, so three fit into the 15,360 bytes open
    // to build folders, and a fourth does not.
    const deep = `${'d'.repeat(200)}/`.repeat(18);
    const rows: [path: string, refusal: RegExp][] = [
      [makeFolder('package.partial-x'), /Only an existing hidden partial/],
      [makeFolder('.package.partial-'), /Only an existing hidden partial/],
      [join(folder, '.file.partial-x'), /Only an existing hidden partial/],
    ];
    for (const [path, refusal] of rows) {
      assert.throws(() => operation.registerWorkspace(path), refusal, path);
    }
    makeFolder(deep);
    for (const name of ['1', '2', '3']) {
      fs.mkdirSync(join(folder, deep, `.${name}.partial-x`));
      operation.registerWorkspace(join(folder, deep, `.${name}.partial-x`));
    }
    fs.mkdirSync(join(folder, deep, '.4.partial-x'));
    assert.throws(() => operation.registerWorkspace(join(folder, deep, '.4.partial-x')), /too long/);
    // The size check precedes the mark, so a refused folder stays untouched.
    assert.deepEqual(fs.readdirSync(join(folder, deep, '.4.partial-x')), []);
    // The refusal left the owner record as it was, so a short path can still take the fourth
    // place.
    operation.registerWorkspace(makeFolder('.4.partial-x'));
    assert.throws(() => operation.registerWorkspace(makeFolder('.5.partial-x')), /Too many/);
    const pointer = {
      file: 'publication.json',
      sha256: '0'.repeat(64),
      sizeBytes: 1,
      phase: 'declared',
    } as const;
    operation.updatePublicationPointer(pointer);
    assert.deepEqual(readOwner(operation.directory).publication, pointer);
  });
});

test('an owner record counts only for the folder that it was made for', async () => {
  const { directory } = await staging.begin(request);
  const file = join(directory, 'owner.json');
  const owner = JSON.parse(fs.readFileSync(file, 'utf8'));
  // Each row breaks one rule. The changed id is still well formed but no longer equals the
  // folder's name, and the note alone fills the 16 KiB limit.
  const rows: [what: string, record: object][] = [
    ['another product', { ...owner, product: 'other' }],
    [
      'another folder',
      { ...owner, id: owner.id.replace(/^./, (first: string) => (first === 'a' ? 'b' : 'a')) },
    ],
    ['no process', { ...owner, pid: 0 }],
    ['too much', { ...owner, note: 'x'.repeat(16 * 1024) }],
  ];
  for (const [what, record] of rows) {
    fs.writeFileSync(file, JSON.stringify(record));
    assert.throws(() => readOwner(directory), /ownership record is invalid/, what);
  }
  // With a valid record back in place, only the exchanged folder can cause the last refusal: the
  // copy has the same path and content but is a different folder on disk.
  fs.writeFileSync(file, JSON.stringify(owner));
  fs.renameSync(directory, `${directory}-moved`);
  fs.cpSync(`${directory}-moved`, directory, { recursive: true });
  assert.throws(() => readOwner(directory), { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' });
});
