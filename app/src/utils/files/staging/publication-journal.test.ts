/*
 * Drives a real staging operation and its journal through their phases in a temporary folder, and
 * reads the result back from disk. `folder`, `operation` and `journal` are replaced before each
 * test, and the helpers look them up when called. `goTo` makes the file system changes between the
 * journal's steps itself, because the journal only records and verifies what its caller has done.
 * Refusals are told apart by code or message: bad input leaves the journal usable, while a failure
 * to record an outcome is reported with flags for what has already happened.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { type ArtifactPathIdentity, captureArtifactPathIdentity } from '../artifact-path-identity.ts';
import { describePackageEntryInventory } from './entry-inventory.ts';
import { createIntegrityStaging } from './integrity-staging.ts';
import { createIntegrityPublicationJournal } from './publication-journal.ts';
import { inspectIntegrityPublicationJournal } from './read-journal.ts';
import type { IntegrityStagingOperation, PlannedPublication, PublicationJournal } from './staging-types.ts';

let folder: string;
let operation: IntegrityStagingOperation;
let journal: PublicationJournal;
const at = (name: string) => join(folder, name);
/**
 * Captures what is at the path at the time of the call, so it has to run after the file is written
 * or moved.
 */
const identity = (name: string): ArtifactPathIdentity => captureArtifactPathIdentity(at(name));

// The temporary folder may lie behind a symbolic link, as on macOS, so its real path is taken
// before paths are built on it. The staging root is a subfolder, which leaves candidates and
// outputs beside it.
beforeEach(async () => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'journal-')));
  operation = await createIntegrityStaging({ root: at('integrity') }).begin({ estimatedBytes: 0 });
  journal = createIntegrityPublicationJournal(operation);
});

/**
 * Each entry overrides the defaults, so `{}` is a valid plan to publish `new` as `a`. A second
 * entry needs its own id and paths, or it repeats those of the first.
 */
const declare = (...entries: readonly Partial<PlannedPublication>[]) =>
  journal.declare({
    kind: 'case_report',
    workspaceId: folder,
    entries: entries.map((entry) => ({ id: 'a', candidatePath: at('new'), finalPath: at('a'), ...entry })),
  });

/** Writes the candidate and goes on to the given phase, as a route would. */
function goTo(phase: 'prepared' | 'published' | 'registered'): void {
  // Declaring comes first, since a plan for a file is refused once its candidate exists.
  declare({});
  fs.writeFileSync(at('new'), 'new');
  // The size must be 3, the length of `new`, because `prepare` compares it with the file. The
  // digest is recorded as given.
  journal.prepare([{ id: 'a', candidateIdentity: identity('new'), sha256: '0'.repeat(64), sizeBytes: 3 }]);
  if (phase === 'prepared') return;
  // A rename keeps the item's identity, which `markPublished` compares with the candidate's. A
  // copy under the final name would be refused.
  fs.renameSync(at('new'), at('a'));
  journal.markPublished([{ id: 'a', finalIdentity: identity('a') }]);
  if (phase === 'registered') journal.markRegistered({ receiptId: 'audit:1' });
}

/**
 * Reads from disk through the owner record's pointer, not from the journal object's memory. The
 * result is undefined when the journal isn't accepted.
 */
const phase = () => inspectIntegrityPublicationJournal(operation.directory)?.phase;

describe('a plan is refused', () => {
  const file = (name: string) => fs.writeFileSync(at(name), 'old');
  // The entries are functions because the rows are built before `beforeEach` has set `folder`, and
  // `identity('old')` needs the file that the test writes first.
  const rows: [what: string, entries: () => readonly Partial<PlannedPublication>[], refusal: RegExp][] = [
    ['with a candidate that exists', () => [{ candidatePath: at('old') }], /candidate already exists/],
    ['that would replace a file it doesn’t own', () => [{ finalPath: at('old') }], /recorded ownership/],
    [
      'that would lose the file it replaces',
      () => [{ finalPath: at('old'), expectedDestinationIdentity: identity('old') }],
      /previous-output path/,
    ],
    [
      'for a folder whose name is taken',
      () => [{ entryType: 'directory', candidatePath: at('integrity'), finalPath: at('old') }],
      /absent destination/,
    ],
    ['for a folder and a file', () => [{ entryType: 'directory' }, { id: 'b' }], /input or transition/],
    ['that uses a path twice', () => [{}, { id: 'b', candidatePath: at('a'), finalPath: at('b') }], /input/],
    ['into a folder that isn’t there', () => [{ finalPath: at('none/a') }], /input or transition/],
  ];
  for (const [what, entries, refusal] of rows) {
    test(what, () => {
      file('old');
      assert.throws(() => declare(...entries()), refusal);
      // The same journal must still take a good plan. Refusals come before anything is written, so
      // no record is set and the journal isn't marked uncertain.
      declare({});
      assert.equal(phase(), 'declared');
    });
  }
});

test('a candidate that isn’t what was captured is refused, and the journal stays where it was', () => {
  declare({});
  fs.writeFileSync(at('new'), 'new');
  // The file holds 3 bytes and 4 are claimed. The check fails before the write begins, so the code
  // is the one for invalid input and the corrected value is accepted below.
  const prepared = { id: 'a', candidateIdentity: identity('new'), sha256: '0'.repeat(64), sizeBytes: 4 };
  assert.throws(() => journal.prepare([prepared]), { code: 'QEL_INTEGRITY_PUBLICATION_INVALID' });
  assert.equal(phase(), 'declared');
  journal.prepare([{ ...prepared, sizeBytes: 3 }]);
  assert.equal(phase(), 'prepared');
});

test('a folder is published by its one rename, and only a digest of its files is kept', () => {
  // Unlike a file, a folder has to exist before it is declared, because its identity is recorded
  // then and must be the same at `prepare`.
  fs.mkdirSync(at('new'));
  const file = { relativePath: 'file', sha256: '1'.repeat(64), sizeBytes: 9 };
  const { entries, ...summary } = describePackageEntryInventory([file]);
  declare({ entryType: 'directory' });
  const prepared = { id: 'a', candidateIdentity: identity('new'), entries, ...summary };
  // The first lie claims 2 entries for a list of one; the second changes a hash but keeps the old
  // summary. Both fail because the summary is computed again from the list.
  for (const lie of [{ entryCount: 2 }, { entries: [{ ...file, sha256: '2'.repeat(64) }] }]) {
    assert.throws(() => journal.prepare([{ ...prepared, ...lie }]), /input or transition/);
  }
  assert.equal(phase(), 'declared');
  journal.prepare([prepared]);
  fs.renameSync(at('new'), at('a'));
  journal.markPublished([{ id: 'a', finalIdentity: identity('a') }]);
  const [entry] = inspectIntegrityPublicationJournal(operation.directory)?.entries ?? [];
  // Laying the summary over the entry changes nothing, so the entry already holds each of its
  // fields with the same value.
  assert.deepEqual({ ...entry, ...summary }, entry);
  assert.ok(entry && !('entries' in entry));
});

// Facts depend on the phase reached before the failed step. With no record there are none; from
// `prepared`, a failed `markPublished` still reports `filesystemCommitted`, since the renames may
// be done.
describe('what has already happened is told with the failure to write it down', () => {
  const rows: [what: string, step: () => void, facts: readonly string[], cause: RegExp][] = [
    ['nothing yet', () => journal.markPublished([]), [], /input or transition/],
    [
      'another file at the final name',
      () => {
        goTo('prepared');
        // The candidate stays where it is and a second file with equal content takes the final
        // name, so only identity tells them apart.
        fs.writeFileSync(at('a'), 'new');
        journal.markPublished([{ id: 'a', finalIdentity: identity('a') }]);
      },
      ['filesystemCommitted'],
      /input or transition/,
    ],
    [
      'a candidate that is still there',
      () => {
        goTo('registered');
        fs.writeFileSync(at('new'), 'new');
        journal.markComplete();
      },
      ['filesystemCommitted', 'databaseCommitted', 'receiptPending'],
      /cleanup is incomplete/,
    ],
  ];
  for (const [what, step, facts, cause] of rows) {
    test(what, () => {
      assert.throws(step, (error: Error) => {
        // The order counts in this comparison: the two general flags come first, then the facts as
        // the journal lists them.
        const flags = Object.keys(error).filter((name) => name !== 'code');
        assert.deepEqual(flags, ['cleanupIncomplete', 'retainOutputs', ...facts]);
        return cause.test(String(error.cause));
      });
    });
  }
});

test('after a write that may have landed, the journal is left to recovery', (t) => {
  goTo('prepared');
  // Kept so that the mock can call the real function instead of itself.
  const rename = fs.renameSync;
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    // The journal's own rename succeeds and the owner record's fails, which leaves the journal at
    // `abandoned` and the pointer at `prepared`.
    if (to.endsWith('owner.json')) throw new Error('No power.');
    rename(from, to);
  });
  // Named imports of `node:fs` see the mock only after this call, and the real function again only
  // after the second one.
  syncBuiltinESMExports();
  assert.throws(() => journal.abandon(), { code: 'QEL_INTEGRITY_PUBLICATION_INCOMPLETE' });
  t.mock.restoreAll();
  syncBuiltinESMExports();
  // The disk works again, but the journal stays uncertain after the failed write and refuses the
  // step before it touches anything.
  assert.throws(() => journal.abandon(), /completion is uncertain/);
  // Recovery can still read it, because `abandoned` may directly follow the pointer's `prepared`.
  assert.equal(phase(), 'abandoned');
});

test('an operation has one journal in its life, and goes once nothing of it is pending', async () => {
  goTo('published');
  assert.throws(() => createIntegrityPublicationJournal(operation), /already exists/);
  // At `published` the database record may still be open, so cleanup has to wait for the two steps
  // below.
  await assert.rejects(operation.cleanup(), { code: 'QEL_INTEGRITY_PUBLICATION_PENDING' });
  journal.markRegistered({ receiptId: 'audit:1' });
  journal.markComplete();
  await operation.cleanup();
  assert.deepEqual(fs.readdirSync(at('integrity')), []);
});

test('an abandoned operation goes only together with its candidate', async () => {
  goTo('prepared');
  journal.abandon();
  await assert.rejects(operation.cleanup(), { code: 'QEL_INTEGRITY_PUBLICATION_PENDING' });
  // The candidate lies outside the operation's folder, so abandoning doesn't remove it, and
  // cleanup is refused while it exists.
  fs.rmSync(at('new'));
  await operation.cleanup();
});

test('a journal with one other byte isn’t the one that was written', () => {
  goTo('prepared');
  const file = join(operation.directory, 'publication.json');
  // The replacement keeps the length, the phase and valid JSON, so only the hash in the pointer
  // can reveal it.
  fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace('case_report', 'case_rePort'));
  assert.equal(phase(), undefined);
});
