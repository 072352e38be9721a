/*
 * Runs real folder publications in temporary folders and disturbs them at chosen moments. `stage`
 * builds a package and returns a `publish` whose request each test can override; the tables pair
 * such an override with the expected refusal or receipt. The rename divides the cases: before it a
 * failure must reject and leave the staged folder in place, after it the call must resolve with a
 * receipt. The last test exercises name reservation alone.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { pretendFatVolume } from '../../../../tests/fat-volume.ts';
import { onWindows } from '../../../../tests/lacking.ts';
import { getIntegrityStaging, inspectIntegrityPublicationJournal } from '../../utils/files/index.ts';
import { hashQuietly } from './entries/expected-entries.ts';
import {
  type FolderPublicationRequest,
  type FolderRecord,
  publishExportFolder,
} from './export-folder-publication.ts';
import { publicationLockPath, reservePackageName } from './name-reservation.ts';
import { hashOf } from './originals/test-originals.ts';

const FILES = ['a.txt', 'sub/b.txt'];
/**
 * The system's temporary folder can itself be reached through a link, as on macOS. The tests
 * compare paths as text, so they start from the resolved one.
 */
const newFolder = () => fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'folder-')));

async function stage() {
  const out = newFolder();
  // The two are siblings because a publication refuses a staged folder that contains the desired
  // path or lies within it.
  const [stagedPath, desiredPath] = [join(out, 'payload'), join(out, 'Package')];
  fs.mkdirSync(join(stagedPath, 'sub'), { recursive: true });
  // Each file contains its own name, so the expected hash and size below follow from the name
  // alone: `a.txt` holds 5 bytes.
  for (const name of FILES) fs.writeFileSync(join(stagedPath, name), name);
  const operation = await getIntegrityStaging().begin({ estimatedBytes: 0 });
  const controller = new AbortController();
  const records: FolderRecord[] = [];
  const publish = (given: Partial<FolderPublicationRequest> = {}) =>
    publishExportFolder({
      operation,
      stagedPath,
      desiredPath,
      expectedEntries: FILES.map((name) => ({
        relativePath: name,
        sha256: hashOf(name),
        sizeBytes: name.length,
      })),
      context: { kind: 'full_case_export', workspaceId: out },
      includedScope: [],
      qualifications: [],
      signal: controller.signal,
      async revalidate() {},
      assertCurrent() {},
      // `push` returns the new length, so the first receipt is `package:1`, and `records` shows
      // whether the audit was reached.
      audit: (record) => ({ receiptId: `package:${records.push(record)}` }),
      ...given,
    }).finally(operation.retain);
  /** Runs `act` at the n-th revalidation: 2 follows the staged hashes, 3 the published ones. */
  const atRevalidation = (count: number, act: () => unknown) => ({
    // The countdown passes zero once, so `act` runs a single time however many revalidations
    // follow. If it throws, the revalidation itself rejects.
    revalidate: async () => --count === 0 && act(),
  });
  const phase = () => inspectIntegrityPublicationJournal(operation.directory)?.phase;
  // Dot files are listed too, so a lock left in this folder would break the comparisons.
  const names = () => fs.readdirSync(out).sort();
  const cancel = () => controller.abort();
  return { stagedPath, desiredPath, operation, records, publish, atRevalidation, phase, names, cancel };
}

type Stage = Awaited<ReturnType<typeof stage>>;
type Setup = (stage: Stage) => Partial<FolderPublicationRequest>;

for (const isFat of [false, true]) {
  test(`a folder is published beside an existing one, verified and audited${isFat ? ', on FAT' : ''}`, async (t) => {
    const { desiredPath, publish, records, phase, names, operation } = await stage();
    if (isFat) pretendFatVolume(t);
    // Occupies the desired name before the reservation, which must then move on to `Package_1` and
    // leave this folder alone.
    fs.mkdirSync(desiredPath);
    const receipt = await publish();
    assert.deepEqual(
      [receipt.verificationOutcome, receipt.auditOutcome, receipt.partial],
      ['match', 'recorded', undefined],
    );
    assert.deepEqual([names(), phase()], [['Package', 'Package_1'], 'complete']);
    assert.deepEqual(
      records.map(({ path, inventorySha256, fileCount }) => [path, inventorySha256, fileCount]),
      [[`${desiredPath}_1`, receipt.intendedInventorySha256, 2]],
    );
    await operation.cleanup();
  });
}

test('a failure before the rename publishes nothing and leaves no lock', async () => {
  const rows: [Setup, RegExp][] = [
    [
      (s) => s.atRevalidation(1, () => fs.writeFileSync(join(s.stagedPath, 'a.txt'), 'A.TXT')),
      /did not match for a.txt/,
    ],
    [(s) => s.atRevalidation(2, () => fs.appendFileSync(join(s.stagedPath, 'a.txt'), '!')), /file changed/],
    [(s) => s.atRevalidation(2, () => fs.writeFileSync(join(s.stagedPath, 'extra'), '')), /entry set/],
    [(s) => s.atRevalidation(2, () => fs.rmSync(join(s.stagedPath, 'a.txt'))), /entry set/],
    [(s) => s.atRevalidation(2, s.cancel), /cancel/],
    [(s) => s.atRevalidation(2, () => assert.fail('Signed out')), /Signed out/],
  ];
  for (const [setup, refusal] of rows) {
    const s = await stage();
    await assert.rejects(s.publish(setup(s)), refusal);
    // The staged folder stays where it was, because removing it is the caller's task. No audit row
    // is written, and the journal ends as abandoned.
    assert.deepEqual([s.names(), s.records, s.phase()], [['payload'], [], 'abandoned']);
    fs.rmSync(s.stagedPath, { recursive: true });
    await s.operation.cleanup();
  }
});

// On POSIX systems a rename silently replaces an empty folder, so the rename alone would not
// protect this one. The name is still free when it is reserved, and the explicit check just before
// the rename has to notice the newcomer.
test('a folder that takes the reserved name meanwhile is never replaced, even if it is empty', async () => {
  const s = await stage();
  await assert.rejects(
    s.publish(s.atRevalidation(2, () => fs.mkdirSync(s.desiredPath))),
    /reservation changed/,
  );
  assert.deepEqual(fs.readdirSync(s.desiredPath), []);
});

test('after the rename the folder stays, and the receipt says how far it can be trusted', async () => {
  // Staged files are still hashed truthfully, so the publication gets past the rename and only the
  // reading of the published copy is disturbed.
  const whenPublished = (s: Stage, read: typeof hashQuietly) => ({
    hashFile: (path: string) => (path.startsWith(s.desiredPath) ? read(path) : hashQuietly(path)),
  });
  const rows: [Setup, outcome: string, audit?: string][] = [
    [
      (s) => whenPublished(s, async (path) => ({ ...(await hashQuietly(path)), hash: hashOf('other') })),
      'mismatch',
    ],
    [(s) => whenPublished(s, () => Promise.reject(new Error('EIO'))), 'unavailable'],
    [
      (s) => s.atRevalidation(3, () => fs.appendFileSync(join(s.desiredPath, 'a.txt'), '!')),
      'changed_after_check',
    ],
    [
      (s) => s.atRevalidation(3, () => fs.writeFileSync(join(s.desiredPath, 'extra'), '')),
      'changed_after_check',
    ],
    [(s) => whenPublished(s, (path) => hashQuietly(path).finally(s.cancel)), 'match'],
    [() => ({ audit: () => assert.fail('Database is locked') }), 'match'],
    [(s) => ({ audit: () => s.cancel() ?? { receiptId: 'package:1' } }), 'match', 'recorded'],
  ];
  for (const [setup, outcome, audit = 'unconfirmed'] of rows) {
    const s = await stage();
    const { verificationOutcome, auditOutcome, partial, inventorySha256 } = await s.publish(setup(s));
    assert.deepEqual(
      [verificationOutcome, auditOutcome, partial, !!inventorySha256, s.names(), s.records],
      [outcome, audit, true, outcome === 'match', ['Package'], []],
    );
  }
});

test('a reservation skips names that exist or are locked, and removes only its own lock', async (t) => {
  const out = newFolder();
  fs.writeFileSync(join(out, 'A.B'), '');
  fs.writeFileSync(join(out, '.A_1.B.qel-publish.lock'), '');
  // `A.B` exists and `A_1.B` is locked, so the first call takes `A_2.B`. Its lock is still held
  // during the second call, which gets `A_3.B`.
  const [first, second] = [1, 2].map(() => reservePackageName(join(out, 'A.B'), 'zip'));
  assert.ok(first && second);
  assert.deepEqual([basename(first.finalPath), basename(second.finalPath)], ['A_2.B', 'A_3.B']);
  first.release();
  await t.test('a replaced lock', { skip: onWindows && 'an open file keeps its name there' }, () => {
    const lock = publicationLockPath(second.finalPath, 'zip');
    // Created while the old lock still exists, so the two can't share a file id. The name then
    // looks untouched, and only the file's identity shows that the lock belongs to someone else.
    fs.writeFileSync(`${lock}.new`, '');
    fs.rmSync(lock);
    fs.renameSync(`${lock}.new`, lock);
    assert.throws(second.assertHeld);
    assert.throws(second.release);
    assert.deepEqual(fs.readdirSync(out).sort(), ['.A_1.B.qel-publish.lock', basename(lock), 'A.B']);
  });
});
