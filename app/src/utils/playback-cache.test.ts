/*
 * Runs the cache on real files in a fresh temporary folder for each test, with a budget of 10
 * bytes instead of the usual one. `make` leaves a copy in the work folder, as an unfinished one
 * would be, and `store` moves it to where `find` looks. Ages are set through modification times,
 * because the cache keeps no other record of use.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { noFolderLinks } from '../../../tests/lacking.ts';
import { createPlaybackCache, purgeCasePlaybackCache } from './playback-cache.ts';

const DAY_MS = 24 * 3_600_000;
const VIDEO = { caseId: 1, content: 'aa' };

let root: string;
let cache: ReturnType<typeof createPlaybackCache>;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'playback-'));
  cache = createPlaybackCache(root, 10);
});

/** Writes a copy that is being made. */
function make({ content = 'aa', caseId = 1, bytes = 1 } = {}): string {
  const path = `${cache.workPath(caseId, content)}.mp4`;
  writeFileSync(path, '.'.repeat(bytes));
  return path;
}

const names = () =>
  readdirSync(root, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name }) => name);

test('a copy is found by the content of its video, in its case alone', async () => {
  const path = await cache.store(make(), VIDEO, 'remux');
  assert.equal(cache.find(VIDEO), path);
  assert.equal(cache.find(VIDEO, 'transcode'), null);
  assert.equal(cache.find({ ...VIDEO, caseId: 2 }), null);
  // The name has a hyphen after the content, so `a` doesn't match the copy of `aa`.
  assert.equal(cache.find({ ...VIDEO, content: 'a' }), null);

  const older = join(dirname(dirname(path)), 'recon-v1');
  mkdirSync(older);
  const olderCopy = join(older, 'qel-proxy-recon-v1-bb-remux.mp4');
  writeFileSync(olderCopy, '.');
  // The copy of `aa` lies in the folder of the current profile, which doesn't count as outdated.
  assert.deepEqual([VIDEO, { caseId: 1, content: 'bb' }].map(cache.hasOutdated), [false, true]);

  await cache.removeAllBut([VIDEO]);
  assert.deepEqual([cache.find(VIDEO), existsSync(olderCopy)], [path, false]);
  // Case and content must both match, so neither of these saves the copy of `aa` in case 1.
  await cache.removeAllBut([
    { caseId: 1, content: 'a' },
    { ...VIDEO, caseId: 2 },
  ]);
  assert.equal(cache.find(VIDEO), null);
});

test('a sweep keeps what was used in the last week, within the limits, and removes what a crash left', async () => {
  const unfinished = make();
  function put(name: string, ageInDays: number, bytes = 0, folder = dirname(dirname(unfinished))): void {
    const path = join(folder, `qel-proxy-${name}`);
    writeFileSync(path, '.'.repeat(bytes));
    utimesSync(path, new Date(), new Date(Date.now() - ageInDays * DAY_MS));
  }
  // The budget is 10 bytes: `six` takes 6, `five` would make 11 and goes, `three` makes 9 and
  // stays. The empty files cost nothing, so only their number can exclude them.
  put('six', 0, 6);
  put('five', 1, 5);
  put('three', 2, 3);
  for (let number = 0; number < 38; number++) put(`many-${number}`, 3 + number / 100);
  put('forgotten', 8);
  // Its time lies before this process started, which marks it as left by a crash. The copy from
  // `make` is newer and stays.
  put('left', 1, 0, dirname(unfinished));
  assert.deepEqual(await cache.sweep(), { purged: 4, errors: 0 });
  const left = names();
  // These are `six`, `three`, 37 of the empty files and the unfinished copy. `many-37` is the 41st
  // by last use, one beyond the limit, which is applied before the budget and so counts `five`
  // too.
  assert.equal(left.length, 40);
  for (const name of ['five', 'forgotten', 'left', 'many-37']) assert.ok(!left.includes(`qel-proxy-${name}`));
});

test('clearing the cache leaves a copy that is being made', async () => {
  await cache.store(make(), VIDEO, 'remux');
  const unfinished = make({ caseId: 2 });
  assert.deepEqual(await cache.removeAll(), { purged: 1, errors: 0 });
  assert.deepEqual(names(), [basename(unfinished)]);
});

test("a case's playable copies are removed, and a link in place of their folder is refused", {
  skip: noFolderLinks,
}, () => {
  make();
  const other = make({ caseId: 2 });
  const cases = join(root, 'cases');
  symlinkSync(join(cases, 'case-2'), join(cases, 'case-3'), 'junction');

  purgeCasePlaybackCache(1, root);
  purgeCasePlaybackCache(4, root);
  // The link is refused rather than followed, so the copy in case 2 survives. Case 4 has no
  // folder, which is no error.
  assert.throws(() => purgeCasePlaybackCache(3, root), { code: 'QEL_CASE_PURGE_CACHE_FAILED' });
  assert.deepEqual(readdirSync(cases), ['case-2', 'case-3']);
  assert.ok(existsSync(other));
});
