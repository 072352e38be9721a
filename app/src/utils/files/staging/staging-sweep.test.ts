/*
 * Checks on real files what a sweep removes, keeps and reports after an operation has ended.
 * Before each test a new root gets one operation and its journal, held in variables that the
 * helpers share. A test then brings the disk to the point at which a process might have been
 * killed, by journal calls in phase order mixed with plain file operations. A second staging
 * object on the same root sweeps it with a faked owner state and database answer. The assertions
 * compare the sweep's counts and failure reasons with the names that are left.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { noProcessTimes, onWindows } from '../../../../../tests/lacking.ts';
import { captureArtifactPathIdentity } from '../artifact-path-identity.ts';
import { candidatePathFor } from '../capture/candidates.ts';
import { describePackageEntryInventory } from './entry-inventory.ts';
import { createIntegrityStaging } from './integrity-staging.ts';
import { type OwnerState, probeOwner } from './probe-owner.ts';
import { createIntegrityPublicationJournal } from './publication-journal.ts';
import type { IntegrityStagingOperation, PublicationJournal, StagingAnswer } from './staging-types.ts';

let folder: string;
let operation: IntegrityStagingOperation;
let journal: PublicationJournal;
let candidatePath: string;
/**
 * Reads `folder` at each call, so paths follow the root that `beforeEach` has just made.
 */
const at = (name: string) => join(folder, name);
/**
 * Each call makes its own staging object, so a sweep by another object doesn't take the operation
 * for one that is still running.
 */
const begin = () => createIntegrityStaging({ root: at('integrity') }).begin({ estimatedBytes: 0 });

beforeEach(async () => {
  // The temporary directory may itself be reached through a link, so the path is resolved before
  // other paths are built from it.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'sweep-')));
  // This is a hidden name beside `a`, so both names share a folder and can be renamed or
  // hard-linked to each other.
  candidatePath = candidatePathFor(at('a'), randomUUID(), 0);
  operation = await begin();
  journal = createIntegrityPublicationJournal(operation);
});

/**
 * The answer that permits the most removal: nothing names the folder, and an intake counts as not
 * registered, so even its published file may go.
 */
const UNREFERENCED: StagingAnswer = { isReferenced: false, registration: 'missing', isCurrent: () => true };

/** What a later process does: by then the owner has ended, unless told otherwise. */
const sweepAs = (state: OwnerState = 'dead', answer: Partial<StagingAnswer> = {}) => {
  // Sweeping with the object that began the operation would keep the folder whatever the probe
  // says.
  const staging = createIntegrityStaging({ root: at('integrity'), probe: () => state });
  return staging.sweep({ askDatabase: async () => ({ ...UNREFERENCED, ...answer }) });
};

/**
 * The default kind is an export. For `file-intake` the sweep can settle the outcome by the
 * database's registration answer.
 */
function declare(kind = 'case_report'): void {
  journal.declare({ kind, workspaceId: folder, entries: [{ id: 'a', candidatePath, finalPath: at('a') }] });
}

/**
 * Leaves a prepared publication with nothing moved yet. The identity is captured after the write,
 * because the sweep later compares the file on disk with it; `sizeBytes` is 3 for the text `new`.
 */
function prepare(kind?: string): void {
  declare(kind);
  fs.writeFileSync(candidatePath, 'new');
  const candidateIdentity = captureArtifactPathIdentity(candidatePath);
  journal.prepare([{ id: 'a', candidateIdentity, sha256: '0'.repeat(64), sizeBytes: 3 }]);
}

/** The names beside the staging folder, with the random ones cut short. */
const left = () =>
  fs
    .readdirSync(folder)
    .filter((name) => name !== 'integrity')
    .map((name) => name.replace(/[0-9a-f]{8}-[0-9a-f-]{27}/, '*'));

// The first two rows end at the probe, before the database is asked. A reference keeps the folder
// without a failure, while a stale answer throws inside the sweep, which turns the error code into
// the reason.
describe('an operation folder stays', () => {
  const rows: [why: string, owner: OwnerState, answer: Partial<StagingAnswer>, reasons: readonly string[]][] =
    [
      ['while its owner lives', 'alive', {}, []],
      ['while nobody can tell', 'indeterminate', {}, []],
      ['when a record names it', 'dead', { isReferenced: true }, []],
      ['when the database changed meanwhile', 'dead', { isCurrent: () => false }, ['reference_check_stale']],
    ];
  for (const [why, owner, answer, reasons] of rows) {
    test(why, async () => {
      declare();
      fs.writeFileSync(candidatePath, 'new');
      const { preserved, failures } = await sweepAs(owner, answer);
      assert.deepEqual([preserved, failures.map(({ reason }) => reason)], [1, reasons]);
      assert.deepEqual(left(), ['.qel-copy-*-0.partial']);
    });
  }

  // Two folders exist here: the one from `beforeEach`, which this object didn't begin, is removed,
  // and its own is preserved although the probe calls both owners dead.
  test('while this process is at it, whatever the probe says', async () => {
    const staging = createIntegrityStaging({ root: at('integrity'), probe: () => 'dead' });
    await staging.begin({ estimatedBytes: 0 });
    const { removed, preserved } = await staging.sweep({ askDatabase: async () => UNREFERENCED });
    assert.deepEqual([removed, preserved], [1, 1]);
  });
});

test('an owner is known by its start time, too', { skip: noProcessTimes() }, async () => {
  const { pid } = process;
  // Gives a start time that lies the given number of seconds before this process's real one.
  const startedAgo = (seconds: number) => new Date(performance.timeOrigin - seconds * 1000).toISOString();
  // A difference of 5 s still counts as the same process, but one of 20 s means that the pid now
  // belongs to another.
  assert.equal(await probeOwner({ pid, processStartedAt: startedAgo(5) }), 'alive');
  assert.equal(await probeOwner({ pid, processStartedAt: startedAgo(20) }), 'reused');
  const parent = await probeOwner({ pid: process.ppid, processStartedAt: startedAgo(99) });
  assert.equal(parent, onWindows ? 'reused' : 'indeterminate');
});

describe('what an ended operation has left', () => {
  // Puts a file that isn't this operation's under the final name.
  const registered = () => fs.writeFileSync(at('a'), 'other');
  // Moves the copy before its final identity is captured, since the journal must describe the file
  // under its new name.
  const publish = () => {
    fs.renameSync(candidatePath, at('a'));
    journal.markPublished([{ id: 'a', finalIdentity: captureArtifactPathIdentity(at('a')) }]);
  };
  // `after` lists what must remain beside the staging folder. An outcome other than `removed` or
  // `pending` is the reason of the first failure.
  const rows: [
    what: string,
    work: () => void,
    after: readonly string[],
    outcome: 'removed' | 'pending' | string,
    registration?: StagingAnswer['registration'],
  ][] = [
    [
      'a copy that was never published',
      () => {
        // The copy is cut short and the journal holds no identity for it yet. It still goes, while
        // the unrelated file under the final name stays.
        declare();
        fs.writeFileSync(candidatePath, 'ne');
        registered();
      },
      ['a'],
      'removed',
    ],
    [
      'a copy that somebody has linked',
      () => {
        // With a second hard link the file is no longer the operation's alone, so the removal is
        // refused and both names stay.
        declare();
        fs.writeFileSync(candidatePath, 'new');
        fs.linkSync(candidatePath, at('link'));
      },
      ['.qel-copy-*-0.partial', 'link'],
      'QEL_CASE_PURGE_ARTIFACT_FAILED',
    ],
    [
      'another file in place of its copy',
      () => {
        // Abandoning rules out a publication; a merely prepared export would end as `pending`. The
        // sweep then tries to remove the copy and finds that its identity differs from the
        // recorded one.
        prepare();
        journal.abandon();
        fs.renameSync(candidatePath, at('copy'));
        fs.writeFileSync(candidatePath, 'other');
      },
      ['.qel-copy-*-0.partial', 'copy'],
      'QEL_INTEGRITY_CANDIDATE_CHANGED',
    ],
    ['an export that may be published', () => prepare(), [], 'pending'],
    [
      'an export between its two names',
      () => {
        // One file has two names here, as after a kill between linking the final name and
        // unlinking the copy. The hidden name goes and the output stays.
        prepare();
        fs.linkSync(candidatePath, at('a'));
      },
      ['a'],
      'pending',
    ],
    [
      'an export with another file in place of its copy',
      () => {
        prepare();
        publish();
        fs.writeFileSync(candidatePath, 'other');
      },
      ['.qel-copy-*-0.partial', 'a'],
      'pending',
    ],
    [
      'a published export',
      () => {
        // The answer `missing` doesn't settle an export as it does an intake, so the output and
        // its journal are kept.
        prepare();
        publish();
      },
      ['a'],
      'pending',
    ],
    [
      'an intake between its two names',
      () => {
        prepare('file-intake');
        fs.linkSync(candidatePath, at('a'));
      },
      [],
      'removed',
    ],
    [
      'an intake that was never registered',
      () => {
        // Here `missing` proves that no record was made, so the published file is removed together
        // with the folder.
        prepare('file-intake');
        publish();
      },
      [],
      'removed',
    ],
    [
      'a registered intake',
      () => {
        // The record vouches for the file, so the staging folder alone is cleared.
        prepare('file-intake');
        publish();
      },
      ['a'],
      'removed',
      'found',
    ],
    [
      'an intake that another database would know',
      () => {
        // Without a definite answer neither the file nor the journal may go, because the right
        // database might still know the intake.
        prepare('file-intake');
        publish();
      },
      ['a'],
      'pending',
      'unknown',
    ],
    [
      'an intake whose name a later one has taken',
      () => {
        prepare('file-intake');
        registered();
      },
      ['a'],
      'removed',
    ],
    [
      'an intake whose file was replaced',
      () => {
        // In the row before, the copy was still under its hidden name. Here it was published and
        // then moved to `old`, so the file at `a` isn't the one in the journal and both are kept.
        prepare('file-intake');
        publish();
        fs.renameSync(at('a'), at('old'));
        registered();
      },
      ['a', 'old'],
      'pending',
    ],
  ];
  for (const [what, work, after, expected, registration = 'missing'] of rows) {
    test(`${what}: ${expected}`, async () => {
      work();
      const { removed, pendingPublications, failures } = await sweepAs('dead', { registration });
      // `removed` is tested first, then `pending`, so a failure reason shows up just for a folder
      // that was kept for neither cause.
      const outcome = removed ? 'removed' : pendingPublications ? 'pending' : failures[0]?.reason;
      assert.deepEqual([outcome, left()], [expected, after]);
      assert.equal(fs.existsSync(operation.directory), expected !== 'removed');
    });
  }
});

describe('the build folder of an ended export', () => {
  const build = () => {
    const path = at('drive/.package.partial-x');
    fs.mkdirSync(path, { recursive: true });
    // Records the folder in the owner record, which is how a later sweep finds it outside the
    // staging root.
    operation.registerWorkspace(path);
    fs.writeFileSync(join(path, 'manifest.json'), '{}');
    return path;
  };

  test('goes with it, and so does a copy that was killed between its two names', async () => {
    const path = build();
    // Both folders get a file with two names. Unlike a linked copy beside the destination, this
    // doesn't stop the removal, since both links lie inside the folder being cleared.
    for (const folder of [path, operation.directory]) {
      fs.writeFileSync(join(folder, '.qel-copy-a.partial'), 'evidence');
      fs.linkSync(join(folder, '.qel-copy-a.partial'), join(folder, 'a'));
    }
    assert.equal((await sweepAs()).removed, 1);
    assert.deepEqual([fs.existsSync(path), fs.existsSync(operation.directory)], [false, false]);
  });

  test('goes even if the output may be published, which is kept', async () => {
    const path = build();
    prepare();
    const { pendingPublications, failures } = await sweepAs();
    assert.deepEqual([pendingPublications, failures, fs.existsSync(path)], [1, [], false]);
    // `left()` runs before the second sweep. That sweep finds the owner record and the journal
    // still there, so it reports `pending` again instead of finishing a removal.
    assert.deepEqual([left(), (await sweepAs()).pendingPublications], [['drive'], 1]);
  });

  test('goes even if the process was killed before the owner record named the last phase', async () => {
    const path = build();
    declare();
    const file = join(operation.directory, 'owner.json');
    // This version points to the declared journal. Writing it back after `prepare` leaves the
    // journal one phase ahead of its owner record, and the sweep must still accept the pair.
    const before = fs.readFileSync(file);
    fs.writeFileSync(candidatePath, 'new');
    const candidateIdentity = captureArtifactPathIdentity(candidatePath);
    journal.prepare([{ id: 'a', candidateIdentity, sha256: '0'.repeat(64), sizeBytes: 3 }]);
    fs.writeFileSync(file, before);
    assert.deepEqual([(await sweepAs()).pendingPublications, fs.existsSync(path)], [1, false]);
  });

  test('stays while it holds a folder that may be about to be published', async () => {
    const path = build();
    const staged = join(path, 'payload');
    fs.mkdirSync(staged);
    const inventory = describePackageEntryInventory([
      { relativePath: 'a', sha256: '0'.repeat(64), sizeBytes: 0 },
    ]);
    const entry = { id: 'a', entryType: 'directory', candidatePath: staged, finalPath: at('a') } as const;
    journal.declare({ kind: 'full_case_export', workspaceId: folder, entries: [entry] });
    journal.prepare([{ id: 'a', candidateIdentity: captureArtifactPathIdentity(staged), ...inventory }]);
    // The candidate's name now holds a different, empty folder. The sweep spares a build folder as
    // soon as the candidate name inside it is taken, without comparing identities.
    fs.renameSync(staged, join(path, 'moved'));
    fs.mkdirSync(staged);
    assert.equal((await sweepAs()).pendingPublications, 1);
    assert.ok(fs.existsSync(staged));
  });

  test('goes when the process was killed while it marked the folder', async () => {
    const path = build();
    // Clears the mark and the contents, so that the half-written temporary file below is all that
    // the build folder holds.
    for (const name of fs.readdirSync(path)) fs.rmSync(join(path, name));
    fs.writeFileSync(join(path, `..qel-operation.json.${process.pid}.${randomUUID()}.tmp`), '{"pro');
    assert.deepEqual([(await sweepAs()).failures, fs.existsSync(path)], [[], false]);
  });

  test('stays when its mark names another operation', async () => {
    const path = build();
    fs.writeFileSync(join(path, '.qel-operation.json'), '{}');
    const { removed, failures } = await sweepAs();
    // An unverified build folder is reported but doesn't hold up the operation folder, which is
    // removed in the same sweep.
    assert.deepEqual([removed, failures[0]?.reason], [1, 'workspace_unverified']);
    assert.ok(fs.existsSync(path));
  });

  test('is waited for while its drive is away, but not for ever', async (t) => {
    const path = build();
    fs.renameSync(at('drive'), at('away'));
    assert.deepEqual((await sweepAs()).failures, [
      { operationId: operation.id, reason: 'workspace_unreachable' },
    ]);
    // The limit is 30 days, or 2,592,000,000 ms, since the owner record's `createdAt`; 31 days are
    // 2,678,400,000 ms. Past it the operation folder goes, and the failure carries the path for a
    // person to clear.
    t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 31 * 24 * 60 * 60 * 1000 });
    const { removed, failures } = await sweepAs();
    assert.equal(removed, 1);
    assert.deepEqual(failures, [{ operationId: operation.id, reason: 'workspace_abandoned', path }]);
  });
});

for (const [kind, kept] of [
  ['case_report', []],
  ['file-intake', ['original']],
] as const) {
  test(`the private copies of a ${kind} that may be published ${kept.length ? 'stay' : 'go'}`, async () => {
    prepare(kind);
    // The file is moved without `markPublished`, as if the process was killed in between, so the
    // journal still says `prepared`.
    fs.renameSync(candidatePath, at('a'));
    fs.writeFileSync(join(operation.directory, 'original'), 'private');
    // The second sweep must come to the same result from what the first one left.
    for (let sweeps = 0; sweeps < 2; sweeps++) {
      assert.equal((await sweepAs('dead', { registration: 'unknown' })).pendingPublications, 1);
      assert.deepEqual(fs.readdirSync(operation.directory).sort(), [
        ...kept,
        'owner.json',
        'publication.json',
      ]);
    }
  });
}

test('much is removed in several sweeps', async () => {
  for (let index = 0; index < 50; index++) fs.writeFileSync(join(operation.directory, `${index}`), '');
  for (let count = 0; count < 10; count++) await begin();
  // One object does all the sweeps, because the name after which to resume is kept in it. An
  // unfinished folder doesn't advance that name, so the next sweep starts with it again.
  const staging = createIntegrityStaging({ root: at('integrity'), probe: () => 'dead' });
  let sweeps = 0;
  let removed = 0;
  for (let more = true; more; sweeps++) {
    const sweep = await staging.sweep({ askDatabase: async () => UNREFERENCED, maxEntries: 20 });
    // 8 is the default limit of folders for one sweep.
    assert.ok(sweep.inspected <= 8);
    assert.deepEqual(sweep.failures, []);
    removed += sweep.removed;
    more = sweep.more;
  }
  // The 11 folders are the first operation and the 10 begun here, each counted in the sweep that
  // finishes it. The folder limit alone would need 2 sweeps (8 and 3), so more than 2 shows that
  // the limit of 20 entries also splits the work.
  assert.deepEqual([removed, sweeps > 2, fs.readdirSync(at('integrity'))], [11, true, []]);
});
