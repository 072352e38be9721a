/*
 * Tests the operations against a fake host and a mocked clock, without a page. `startOperations`
 * keeps the last state handed to `draw`, so the assertions look at what a user would see rather
 * than at internals. Time passes only through `mock.timers.tick`, which makes the retention,
 * collapse and quiet limits testable to the millisecond. A table covers the events of file jobs,
 * and the last test covers the formatting of times and job labels.
 */
import assert from 'node:assert/strict';
import { afterEach, beforeEach, describe, mock, test } from 'node:test';
import type { FileJobProgressEvent } from '../../../src/shared/channels/events.ts';
import { labelForFileJob } from './file-job-label.ts';
import { formatElapsed, type Operation } from './operation.ts';
import { createOperations, type ShownOperations } from './operations.ts';

/** The operations and their drawn state. The fake host cancels the jobs in `cancellable`. */
function startOperations({ cancellable = [] as readonly string[], answersCancel = true } = {}) {
  // Replaced by each draw; this value stands only until the first one.
  let shown: ShownOperations = { operations: [], selected: undefined, isOpen: true };
  let isSignedIn = true;
  const operations = createOperations({
    draw(now) {
      shown = now;
    },
    isWatched: () => isSignedIn,
    async cancelFileJob(jobId) {
      // A rejected request, as opposed to one answered with `ok: false`. Both have to count as not
      // reached.
      if (jobId === 'refused') throw new Error('Unauthorized');
      return { ok: cancellable.includes(jobId) };
    },
    confirmCancel: async () => answersCancel,
  });
  // The methods are closures that don't use `this`, so tests can pick them out by destructuring.
  return {
    ...operations,
    shown: () => shown,
    // Signing out changes nothing in the operations themselves, so a refresh is needed to draw the
    // empty state.
    signOut() {
      isSignedIn = false;
      operations.refresh();
    },
    signIn() {
      isSignedIn = true;
      operations.showAfterReturn();
    },
    // Reads what is drawn, so it is empty while signed out, when `listActive` still has titles.
    titles: () => shown.operations.map(({ title }) => title),
    /** Sends a progress event from the host. */
    tell: (event: Partial<FileJobProgressEvent>) =>
      operations.onFileJobProgress({
        jobId: 'job',
        type: 'copyFileAndHash',
        operationId: '',
        kind: 'progress',
        ...event,
      }),
  };
}

const FAILED = 'Background file processing could not be completed.';
/**
 * In `begun`, null stands for a job that no operation claims, and an object holds the options of
 * the operation that its events name. The events are sent in order, and `outcome` lists only the
 * fields that the row is about.
 */
const ends: [
  what: string,
  begun: { kind?: string; waitForResult?: boolean } | null,
  events: Partial<FileJobProgressEvent>[],
  outcome: Partial<Operation>,
][] = [
  ['copied, but not yet read back', null, [{ progress: 100 }], { status: 'active', percent: 100 }],
  [
    'the tenth file of an import, copied',
    {},
    [{ type: 'evidenceIntake', fileIndex: 10, fileCount: 200, progress: 100 }],
    { percent: 5 },
  ],
  [
    'a failure after all bytes are copied',
    null,
    [{ progress: 100 }, { kind: 'error', error: FAILED }],
    { status: 'error', currentStep: FAILED, percent: null },
  ],
  [
    'the end of a job that nobody follows',
    null,
    [{ progress: 100 }, { kind: 'done', progress: null }],
    { status: 'success', currentStep: 'File processing complete.' },
  ],
  [
    'the end of a job whose caller goes on',
    {},
    [{ progress: 100 }, { kind: 'done' }],
    { status: 'active', percent: null, jobIds: [] },
  ],
  [
    'progress without a percentage',
    {},
    [{ progress: 140 }, { currentStep: 'Hashing', progress: null }],
    { percent: 100, currentStep: 'Hashing' },
  ],
  [
    'a timeout, and the cancel that follows it',
    {},
    [{ kind: 'timeout' }, { kind: 'cancelled' }],
    { status: 'error', currentStep: 'File processing failed.' },
  ],
  [
    'a cancel',
    {},
    [{ kind: 'cancelled' }],
    { status: 'cancelled', currentStep: 'File processing cancelled.' },
  ],
  [
    'a cancel of work that may have saved something already',
    { waitForResult: true },
    [{ progress: 7 }, { kind: 'cancelled' }],
    {
      status: 'active',
      currentStep: 'Stopping file work. Waiting for the saved result.',
      percent: null,
    },
  ],
];

describe('operations', () => {
  beforeEach(() => {
    mock.timers.reset(); // The hooks run for a table's rows too.
    // `Date` is mocked together with the timers, because expiry compares finish times with the
    // current time. Moving only one of them would break the retention tests.
    mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'] });
  });
  afterEach(() => mock.timers.reset());

  test('a quiet operation opens the drawer only when it takes long or fails', () => {
    const { begin, complete, fail, shown } = startOperations();
    // Ends before the two seconds are over, so the timer finds it finished and leaves the drawer
    // closed.
    complete(begin({ quiet: true }));
    mock.timers.tick(2000);
    assert.equal(shown().isOpen, false);
    fail(begin({ quiet: true }));
    assert.equal(shown().isOpen, true);

    // A fresh instance, because the failure above has already opened the first one's drawer.
    const slow = startOperations();
    slow.begin({ quiet: true });
    mock.timers.tick(2000);
    assert.equal(slow.shown().isOpen, true);
  });

  test('the three newest outcomes stay, each for its time', () => {
    const { begin, complete, titles } = startOperations();
    // The four finish at 0, 1000, 2000 and 3000 ms. The end of "d" makes "a" the fourth newest,
    // which is over the limit of three.
    for (const title of ['a', 'b', 'c', 'd']) {
      complete(begin({ title }));
      mock.timers.tick(1000);
    }
    assert.deepEqual(titles(), ['b', 'c', 'd']);
    // The clock goes from 4000 to 21,000 ms, exactly 20 seconds after "b" finished. "c" and "d"
    // follow at 22,000 and 23,000.
    mock.timers.tick(17_000);
    assert.deepEqual(titles(), ['c', 'd']);
    mock.timers.tick(2000);
    assert.deepEqual(titles(), []);
  });

  test('a failure can be read for two minutes, unless newer outcomes push it out', () => {
    const { begin, complete, fail, titles } = startOperations();
    fail(begin({ title: 'failed' }));
    // One millisecond before the limit, to show that the failure goes at 120,000 ms and not
    // earlier.
    mock.timers.tick(119_999);
    assert.deepEqual(titles(), ['failed']);
    mock.timers.tick(1);
    assert.deepEqual(titles(), []);

    fail(begin({ title: 'failed' }));
    // All four finish at the same mocked time, so only the order in which they began can decide
    // that the failure is the oldest.
    for (const title of ['a', 'b', 'c']) complete(begin({ title }));
    assert.deepEqual(titles(), ['a', 'b', 'c']);
  });

  test('a file name in a failure can not turn the rest of its text around', () => {
    const { begin, fail, shown } = startOperations();
    // U+202E makes the text after it run from right to left, so "gpj.exe" would be displayed as
    // "exe.jpg". The drawn text must show the character's code instead.
    fail(begin(), new Error('Import failed: photo\u202egpj.exe'));
    assert.equal(shown().selected?.currentStep, 'Import failed: photo[U+202E]gpj.exe');
  });

  test('what ends while nobody is signed in waits for the user, who closes it', () => {
    const { begin, complete, fail, close, shown, titles, listActive, signIn, signOut } = startOperations();
    // Five operations, so that the four that end unseen exceed the limit of three and prove that
    // it doesn't apply to them.
    const ids = ['a', 'b', 'c', 'd', 'e'].map((title) => begin({ title }));
    signOut();
    assert.deepEqual([titles(), listActive()], [[], ['a', 'b', 'c', 'd', 'e']]);
    for (const id of ids.slice(0, 3)) complete(id, 'Saved');
    fail(ids[3] ?? '');
    // An hour is far beyond both retention times, which would have removed outcomes that had been
    // seen.
    mock.timers.tick(3_600_000);
    signIn();
    assert.deepEqual([titles(), listActive(), shown().isOpen], [['a', 'b', 'c', 'd', 'e'], ['e'], true]);
    // This one ends while the user is signed in, so it expires as usual and the four unseen ones
    // remain.
    complete(ids[4] ?? '');
    mock.timers.tick(3_600_000);
    assert.deepEqual([titles(), shown().isOpen], [['a', 'b', 'c', 'd'], true]);
    close(ids[0] ?? '');
    assert.deepEqual(titles(), ['b', 'c', 'd']);
  });

  test('what its user has not seen is kept by the host, and shown once, wherever they return', () => {
    const here = startOperations();
    const [importing = '', exporting = '', printing = ''] = ['Import', 'Export', 'Print'].map((title) =>
      here.begin({ title }),
    );
    // Ends before the sign-out and has no details, so it counts as seen and is missing from both
    // lists below.
    here.complete(printing, 'Saved');
    here.signOut();
    here.step(importing, { currentStep: 'Copying files (6 of 40)' });
    here.fail(exporting, 'Disk full', { details: ['D:'] });
    const failed = {
      operationId: exporting,
      title: 'Export',
      hasFailed: true,
      outcome: 'Disk full',
      details: ['D:'],
    };
    // Without a reason, work that still runs is left out: the import is not listed yet.
    assert.deepEqual(here.listUnseen(), [failed]);
    // With a reason, the running import is reported as failed. The reason becomes its outcome, and
    // its last step moves into the details.
    const ended = here.listUnseen('Ben signed in.');
    const cutOff = { ...failed, operationId: importing, title: 'Import', outcome: 'Ben signed in.' };
    assert.deepEqual(ended, [{ ...cutOff, details: ['Last step: Copying files (6 of 40)'] }, failed]);

    here.signIn();
    // Both ids are still known on this page, so nothing is added. The instance below knows neither
    // and has to create both.
    here.showEndedWork(ended);
    assert.deepEqual(here.titles(), ['Import', 'Export', 'Print']);
    const there = startOperations();
    there.showEndedWork(ended);
    // Restored work has to outlast the usual two minutes of a failure.
    mock.timers.tick(3_600_000);
    assert.deepEqual(
      there.shown().operations.map(({ title, status, currentStep }) => [title, status, currentStep]),
      [
        ['Import', 'error', 'Ben signed in.'],
        ['Export', 'error', 'Disk full'],
      ],
    );
  });

  test('deferred work shows when something happens, and leaves no trace if nothing does', () => {
    const { beginDeferred, cancel, complete, tell, shown, titles } = startOperations();
    // Cancelled before it was ever visible, so it is deleted and leaves no "cancelled" row.
    cancel(beginDeferred({ title: 'dialog closed' }));
    const exporting = beginDeferred({ title: 'export' });
    mock.timers.tick(60_000);
    assert.deepEqual(titles(), []);

    // The clock is at 60,000 ms now. The start time has to move there, or the minute spent waiting
    // would count as elapsed work.
    tell({ operationId: exporting, currentStep: 'Writing' });
    assert.deepEqual(
      [shown().selected?.currentStep, shown().selected?.startedAt, shown().isOpen],
      ['Writing', Date.now(), true],
    );
    // Ends without any progress. Its outcome must still appear, so finishing has to make it
    // visible first.
    complete(beginDeferred({ title: 'done at once' }), 'Saved');
    assert.deepEqual([shown().selected?.status, shown().selected?.currentStep], ['success', 'Saved']);
  });

  test('what the host tells of its file jobs', async (t) => {
    for (const [what, begun, events, outcome] of ends) {
      await t.test(what, () => {
        const { begin, tell, shown } = startOperations();
        // An empty id makes the job unclaimed, and its first event then opens a row for it.
        const operationId = begun ? begin(begun) : '';
        for (const event of events) tell({ operationId, ...event });
        const [operation] = shown().operations;
        assert.equal(shown().operations.length, 1);
        // A subset check: laying the expected fields over the operation must change nothing.
        // Fields that the table doesn't name are not tested.
        assert.deepEqual({ ...operation, ...outcome }, operation);
      });
    }
  });

  test('a job whose row is gone gets no new one', () => {
    const { begin, close, tell, shown, titles } = startOperations();
    const id = begin();
    close(id);
    // Names an operation that was closed. It has to be ignored, not treated as an unclaimed job.
    tell({ operationId: id });
    // Without an operation id the same job may open a row, which the cancel then ends and the user
    // closes.
    tell({});
    tell({ kind: 'cancelled' });
    close(shown().selected?.id ?? '');
    tell({ kind: 'cancelled' }); // The worker has stopped: the second notice of the same cancel.
    assert.deepEqual(titles(), []);
  });

  test('an unclaimed job leaves the selection where the user has it', () => {
    const { begin, tell, shown, titles } = startOperations();
    begin({ title: 'import' });
    tell({});
    // Finds the row by its job id, so the second event adds no third title.
    tell({ progress: 5 });
    assert.deepEqual([titles(), shown().selected?.title], [['import', 'Processing files'], 'import']);
  });

  test('cancelling asks for every job, and says what it has reached', async () => {
    for (const [cancellable, text] of [
      [['one', 'two'], 'Cancellation requested. Waiting for the file worker to stop.'],
      [['two'], 'Cancellation reached 1 of 2 file jobs. Remaining work is still active.'],
      [[], 'Cancellation could not be confirmed. The file operation is still active.'],
    ] as const) {
      const { begin, attachFileJob, requestCancel, shown } = startOperations({ cancellable });
      const id = begin();
      // The case with one cancellable job uses the id whose request throws, so a rejection is
      // covered beside the `ok: false` answers of the last case.
      attachFileJob(id, cancellable.length === 1 ? 'refused' : 'one');
      attachFileJob(id, 'two');
      await requestCancel(id);
      const { status, currentStep, jobIds } = shown().selected ?? {};
      // Both job ids stay attached whatever the answers are, since only the host's own events end
      // a job.
      assert.deepEqual([status, currentStep, jobIds?.length], ['active', text, 2]);
    }
  });

  test('work that has run for a minute is cancelled only after a question', async () => {
    for (const [runsFor, answersCancel, isCancelled] of [
      [59_999, false, true],
      [60_000, false, false],
      [60_000, true, true],
    ] as const) {
      const { begin, attachFileJob, requestCancel, shown } = startOperations({ answersCancel });
      const id = begin({ currentStep: 'Copying' });
      attachFileJob(id, 'job');
      mock.timers.tick(runsFor);
      await requestCancel(id);
      // The fake host accepts no job here, but even an unconfirmed request replaces the step. An
      // unchanged "Copying" therefore means that the question stopped it.
      assert.equal(shown().selected?.currentStep !== 'Copying', isCancelled, `${runsFor} ${answersCancel}`);
    }
  });

  test('the steps that work has passed are ticked', () => {
    const { begin, step, shown } = startOperations();
    // "Chosen" is not a step of its own, but it marks the beginning of "Copying".
    const id = begin({ steps: ['Choosing', { label: 'Copying', begunBy: ['Chosen'] }, 'Packing'] });
    const statesAfter = (currentStep: string) => {
      step(id, { currentStep });
      return shown().selected?.steps.map(({ state }) => state);
    };
    // "Copying: 2 of 3" matches no label, so the ticks of the call before it must stay. The last
    // step has no state until it is reached.
    assert.deepEqual(['Chosen', 'Copying: 2 of 3', 'Packing'].map(statesAfter), [
      ['done', 'active', undefined],
      ['done', 'active', undefined],
      ['done', 'done', 'active'],
    ]);
  });

  test('an idle drawer makes place, one with something to watch or to read stays', () => {
    const { begin, beginDeferred, cancel, complete, fail, shown } = startOperations();
    const isOpenLater = () => {
      // Exactly the delay after which an idle drawer collapses.
      mock.timers.tick(3000);
      return shown().isOpen;
    };
    complete(begin());
    assert.equal(isOpenLater(), false);
    // Opens the drawer again and keeps running, so the end of the next operation must not collapse
    // it.
    const other = begin();
    complete(begin());
    assert.equal(isOpenLater(), true);
    // Hidden work doesn't stop the collapse from being scheduled, but it is still active when the
    // timer fires, and that keeps the drawer open.
    const waiting = beginDeferred();
    complete(other);
    assert.equal(isOpenLater(), true);
    cancel(waiting);
    // The failure alone holds the drawer open here, even though a later operation succeeds.
    fail(begin());
    complete(begin());
    assert.equal(isOpenLater(), true);
  });
});

test('times and steps as people read them', () => {
  // Negative times become zero, and rounding comes before the split into minutes: 59.5 seconds
  // round to 60, which reads "1m 00s" and not "60s".
  for (const [ms, text] of [
    [-5, '0s'],
    [59_400, '59s'],
    [59_500, '1m 00s'],
    [3_725_000, '62m 05s'],
  ] as const) {
    assert.equal(formatElapsed(ms), text);
  }
  const copying = { jobId: '', type: 'copyFiles', operationId: '', kind: 'progress' } as const;
  // The later cases add one field at a time. A file name follows the file count, and a step named
  // by the host replaces the whole text.
  for (const [event, text] of [
    [{}, 'Copying files'],
    [{ transferred: 1280, totalBytes: 10_240 }, 'Copying files: 1.3 KB of 10 KB'],
    [{ fileIndex: 2, fileCount: 3 }, 'Copying files: 2 of 3'],
    [{ fileIndex: 2, fileCount: 3, currentPath: 'C:\\Cases\\a.jpg' }, 'Copying files: 2 of 3 - a.jpg'],
    [
      { fileIndex: 2, fileCount: 3, currentStep: 'Checking selected originals' },
      'Checking selected originals',
    ],
  ] as const) {
    assert.equal(labelForFileJob({ ...copying, ...event }), text);
  }
});
