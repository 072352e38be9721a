/*
 * Drives the page's case loading against a host made in memory, with each bundle answered by hand.
 * A call such as `setActiveCase` puts a request into `requests`, `nextRequest` takes it out, and
 * the test answers or refuses it, which fixes the order in which reads end. The tests share one
 * page state and the variables inside `open-case.ts`, so case 1 is opened afresh before each of
 * them. The last test adds the case watch and moves its clock by hand.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import type { ChangesWanted } from '../../src/shared/cases/case-bundle.ts';
import type { QelApi } from '../../src/shared/channels/bridge.ts';
import { QelError } from '../../src/shared/errors.ts';
import { mutationResult } from '../../src/shared/mutation-result.ts';
import { qelCaseWatch } from './case-watch.ts';
import type { PageContext } from './context.ts';
import {
  chooseMapWorkspace,
  followCase,
  loadActiveCaseBundle,
  onCaseSections,
  qelOpenCase,
  redrawCase,
  setActiveCase,
  storeInCase,
} from './open-case.ts';
import { onSettleEdits } from './pending-edits.ts';
import { createPageState } from './state.ts';
import { qelWorkspaceState } from './workspace.ts';

/**
 * Imports are evaluated before this line, so these globals exist from the `init` calls on, but not
 * while the imported modules load.
 */
const document = { activeElement: null, querySelector: () => null, addEventListener() {} };
Object.assign(globalThis, { document, getSelection: () => null });

interface BundleRequest {
  readonly caseId: number;
  readonly mapSheet: string | undefined;
  answer(title: string | null): void;
  refuse(code?: string): void;
}

let requests: BundleRequest[] = [];
/**
 * The case that the page last told the host to hold, kept apart from the page's state so that
 * `shown` can compare the two.
 */
let activeOnHost: number | null = null;
let canSave = true;
/** Null while the database changes all the time. */
let stamp: string | null = null;
/** The case's audit rows: whether somebody else has written each. Ids count from 1. */
const log = [false];
/** For each question about others' changes: after which row, and how many rows the host has looked at. */
const asked: (readonly [since: number, rows: number])[] = [];

const state = createPageState();
const api = {
  casesList: async () => [],
  settingsGet: async () => state.settings,
  caseCountArchived: async () => 0,
  tasksOverdue: async () => [],
  tasksOverdueCount: async () => 0,
  caseSetActive: async (caseId: number | null) => {
    activeOnHost = caseId;
    return { changeStamps: [stamp, stamp] };
  },
  // With a null `stamp`, two questions practically never get the same answer, so a load can't take
  // the bundle it has for current and has to request it again.
  caseGetChangeStamp: async () => stamp ?? String(Math.random()),
  caseGetBundle: (caseId: number, mapSheet?: string) =>
    new Promise((resolve, reject) => {
      requests.push({
        caseId,
        mapSheet,
        // A null title resolves to null instead of a bundle, which is how a purged case looks to
        // the page. Each answer builds a new `tasks` array with equal content, and `newestLogId`
        // is counted when the answer is given, not when the request was made.
        answer: (title) =>
          resolve(
            title && {
              case: { id: caseId, title },
              mapWorkspace: { id: 'sheet' },
              tasks: [{ id: 1 }],
              newestLogId: log.length,
            },
          ),
        refuse: (code = 'BUSY') => reject(new QelError(code, 'Refused')),
      });
    }),
  async caseGetOthersChanges(_caseId: number, { sinceLogId }: ChangesWanted) {
    // Since ids count from 1, slicing at an id leaves the rows after it: with three rows and
    // `sinceLogId` 1, rows 2 and 3 remain and `asked` gets [1, 2].
    const rows = log.slice(sinceLogId);
    asked.push([sinceLogId, rows.length]);
    return { newestLogId: log.length, changes: rows.filter(Boolean) };
  },
} as unknown as QelApi;

/** The titles of the user's own long work. */
let running: string[] = [];
/**
 * A function rather than the array itself, because the last test assigns a new array to `running`.
 */
const operations = { listActive: () => running } as PageContext['operations'];
const context = { api, state, operations, showToast() {} };
qelWorkspaceState.init(context);
qelOpenCase.init(context);
onSettleEdits(async () => canSave);

/** The page's next request for a bundle. */
async function nextRequest(): Promise<BundleRequest> {
  // Several awaits come before `caseGetBundle` is called, so the queue is given up to 20 microtask
  // turns to fill. No timer is involved, so this also works while `setTimeout` is mocked.
  for (let turns = 0; turns < 20 && !requests.length; turns += 1) await null;
  const next = requests.shift();
  assert.ok(next, 'The page asks for no bundle.');
  return next;
}

async function open(caseId: number): Promise<void> {
  // Not awaited yet: the opening can't end before its request is answered on the next line.
  const opening = setActiveCase(caseId);
  (await nextRequest()).answer(`Case ${caseId}`);
  assert.equal(await opening, true);
}

const shown = () => [activeOnHost, state.activeCaseId, state.bundle?.case.id, state.bundle?.case.title];

beforeEach(async () => {
  requests = [];
  // Has to come before `open`: if the previous test left another case open, `openCase` settles
  // edits first and would return false.
  canSave = true;
  await open(1);
});

test('a case that cannot be opened leaves the other one open', async () => {
  const isCurrent = followCase();
  const opening = setActiveCase(2);
  (await nextRequest()).refuse();
  assert.equal(await opening, false);
  assert.deepEqual(shown(), [1, 1, 1, 'Case 1']);
  // The visit is counted up only when a case is left, and a refused read never gets as far as
  // `holdCase`.
  assert.equal(isCurrent(), true);
});

test('what cannot be saved keeps its case open', async () => {
  canSave = false;
  assert.equal(await setActiveCase(2), false);
  // The empty request list shows that edits are settled before anything is read.
  assert.deepEqual([requests, ...shown()], [[], 1, 1, 1, 'Case 1']);
});

test('of two cases that are chosen, the later one opens', async () => {
  const isCurrent = followCase();
  const openings = [setActiveCase(2), setActiveCase(3)];
  // The requests arrive in the order of the calls, so the first belongs to case 2.
  const [two, three] = [await nextRequest(), await nextRequest()];
  three.answer('Case 3');
  assert.equal(await openings[1], true);
  // Case 2 was opening number n and case 3 is n + 1, so this late bundle is dropped before
  // `caseSetActive`, and the host stays on case 3 too.
  two.answer('Case 2');
  assert.equal(await openings[0], false);
  assert.deepEqual(shown(), [3, 3, 3, 'Case 3']);
  assert.equal(isCurrent(), false);
});

test('a load that began before a change was stored does not bring the older state back', async () => {
  const load = loadActiveCaseBundle();
  const old = await nextRequest();
  await storeInCase(1, Promise.resolve(mutationResult({})), (bundle) => ({
    ...bundle,
    case: { ...bundle.case, title: 'Changed' },
  }));
  assert.equal(state.bundle?.case.title, 'Changed');
  // The stored change has raised `changes` since this read began, so `readUntilCurrent` throws the
  // answer away and asks again, hence the second request.
  old.answer('Case 1');
  (await nextRequest()).answer('Changed');
  assert.equal((await load)?.case.title, 'Changed');
});

test('a stored change is drawn at once, and only by the listeners of its section', async () => {
  const drawn: string[] = [];
  onCaseSections(
    ({ case: { title } }) => [title],
    () => drawn.push('title'),
  );
  onCaseSections(
    ({ tasks }) => [tasks],
    () => drawn.push('tasks'),
  );
  await open(2);
  // `splice(0)` empties the list as it returns it, so that each check sees only what was drawn
  // since the one before.
  assert.deepEqual(drawn.splice(0), ['title', 'tasks']);

  // The copy keeps the same `tasks` array, so the `===` comparison finds a change in the title
  // alone.
  await storeInCase(2, Promise.resolve(mutationResult({})), (bundle) => ({
    ...bundle,
    case: { ...bundle.case, title: 'Changed' },
  }));
  assert.deepEqual(drawn.splice(0), ['title']);
  const load = loadActiveCaseBundle();
  // This answer has a new but equal `tasks` array; `keepUnchanged` puts the old one back, so
  // nothing is drawn.
  (await nextRequest()).answer('Changed');
  await load;
  assert.deepEqual(drawn, []);

  redrawCase();
  assert.deepEqual(drawn.splice(0), ['title', 'tasks']);
  await open(3); // Equal tasks, but another case.
  assert.deepEqual(drawn, ['title', 'tasks']);
});

test('a case is read again only after a change in the database', async () => {
  stamp = 'one';
  await open(2);
  const load = loadActiveCaseBundle();
  assert.equal((await load)?.case.title, 'Case 2');
  // The stamp is still the one stored with the bundle, so the load returns the bundle in hand
  // without a request.
  assert.deepEqual(requests, []);
  stamp = 'two';
  const next = loadActiveCaseBundle();
  (await nextRequest()).answer('Changed');
  assert.equal((await next)?.case.title, 'Changed');
  // Later tests expect every load to send a request, which a fixed stamp would prevent.
  stamp = null;
});

test('all who ask during a load get what one further read brings', async () => {
  const loads = [loadActiveCaseBundle(), loadActiveCaseBundle(), loadActiveCaseBundle()];
  // The two later calls have raised `changes`, so this refusal is swallowed and one further read
  // serves all three. Without them it would reject the load.
  (await nextRequest()).refuse();
  (await nextRequest()).answer('Newest');
  assert.deepEqual(
    (await Promise.all(loads)).map((bundle) => bundle?.case.title),
    ['Newest', 'Newest', 'Newest'],
  );
  assert.deepEqual(requests, []);
});

test('a map sheet that another user has deleted does not keep the case closed', async () => {
  const load = loadActiveCaseBundle();
  const first = await nextRequest();
  // The sheet's id came with the bundle that `beforeEach` opened; `holdCase` remembers it for each
  // case.
  assert.equal(first.mapSheet, 'sheet');
  first.refuse('QEL_MAP_WORKSPACE_NOT_FOUND');
  const second = await nextRequest();
  assert.equal(second.mapSheet, undefined);
  second.answer('Case 1');
  await load;
});

test('a failed load does not change the map sheet', async () => {
  chooseMapWorkspace(1, 'other');
  const load = loadActiveCaseBundle();
  (await nextRequest()).refuse();
  // Nothing was stored or asked for meanwhile, so the refusal reaches the caller. `holdCase` has
  // not run, which leaves the chosen sheet in place for the next load.
  await assert.rejects(load, /Refused/);
  const next = loadActiveCaseBundle();
  const request = await nextRequest();
  assert.equal(request.mapSheet, 'other');
  request.answer('Case 1');
  await next;
});

test('a case that someone has purged is open no longer', async () => {
  const load = loadActiveCaseBundle();
  (await nextRequest()).answer(null);
  assert.equal(await load, null);
  assert.deepEqual([state.activeCaseId, state.bundle], [null, null]);
});

test("the case is loaded again only after others' changes, and no audit row is looked at twice", async (t) => {
  // Enabled before the watch starts, so that its timers run on the mocked clock.
  mock.timers.enable({ apis: ['setTimeout'] });
  t.after(() => mock.timers.reset());
  qelCaseWatch.init(context);
  await open(1);
  async function isLoadedAfter(...rows: readonly boolean[]): Promise<boolean> {
    log.push(...rows);
    mock.timers.tick(5000);
    for (let turns = 0; turns < 20; turns += 1) await null;
    const [request] = requests.splice(0);
    request?.answer('Case 1');
    // Lets the load finish, so that the bundle and its `newestLogId` are in place before the next
    // rows are added.
    for (let turns = 0; turns < 20; turns += 1) await null;
    return request !== undefined;
  }
  assert.equal(await isLoadedAfter(false, false), false);
  assert.equal(await isLoadedAfter(false), false);
  assert.equal(await isLoadedAfter(false, true, false), true);
  assert.equal(await isLoadedAfter(), false);
  // The log starts with one row, so the first question is after row 1 and finds two. The next
  // starts at 3 although no load came between, so the watch goes on from the host's last answer,
  // not only from the bundle.
  assert.deepEqual(asked, [
    [1, 2],
    [3, 1],
    [4, 3],
    [7, 0],
  ]);
  // What the user's own import brings in shows as it comes, and so does its last file.
  running = ['Importing files'];
  assert.equal(await isLoadedAfter(false), true);
  assert.equal(await isLoadedAfter(), false);
  running = [];
  // No work is listed any more, yet this row may still come from the import, so one more load
  // follows. The same kind of row after that brings none.
  assert.equal(await isLoadedAfter(false), true);
  assert.equal(await isLoadedAfter(false), false);
});
