/*
 * Kills a child at one step after another of a maintenance job, and lets the next start repair
 * what is left. Two runs give the allowed outcomes: one killed at step 1, and one that isn't
 * killed. Each other run must end in exactly one of these pictures, and both must occur.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { before, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { recoverInterruptedWorkspaceReset } from '../../app/src/ipc/workspace/recovery/workspace-reset.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';
import { buildProgram } from '../build-program.ts';
import { backdateLock, forEachStep, hasDied } from '../kill-at-change.ts';
import { newFolder } from '../open-app.ts';
import { type Maintenance, pictureOf } from './maintained-workspace.ts';

/** Dies right before the n-th change of a file or a transaction's begin or end, or in the middle of a deletion. */
const PROGRAM = `
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { openQelDb } from './app/src/db/qel-db.ts';
import { die } from './tests/kill-at-change.ts';
import { MAINTENANCE, makeWorkspace } from './tests/workspace/maintained-workspace.ts';

const [name, dataDir, fatalStep] = process.argv.slice(2);
let steps = Number.NEGATIVE_INFINITY;
let isReady = false;
const step = () => ++steps === Number(fatalStep) && die();

makeWorkspace(dataDir);
const { renameSync, linkSync, rmSync, rmdirSync, readdirSync } = fs;
for (const [name, change] of Object.entries({ renameSync, linkSync, rmdirSync })) {
  fs[name] = (...args) => {
    step();
    return change(...args);
  };
}
const { rm } = fs.promises;
function stepIntoRemoval(path, options) {
  if (++steps !== Number(fatalStep)) return;
  const [first] = options.recursive && fs.statSync(path).isDirectory() ? readdirSync(path) : [];
  if (first) rmSync(join(path, first), options);
  die();
}
fs.rmSync = (path, options) => {
  stepIntoRemoval(path, options);
  rmSync(path, options);
};
fs.promises.rm = (path, options) => {
  stepIntoRemoval(path, options);
  return rm(path, options);
};
syncBuiltinESMExports();

const dbPath = join(dataDir, 'qel.sqlite');
if (name.startsWith('reset')) steps = 0;
await MAINTENANCE[name](dataDir, () => {
  const verbose = (sql) => isReady && /^(BEGIN|COMMIT)/.test(sql) && step();
  const db = openQelDb({ dbPath, openDatabase: () => new Database(dbPath, { verbose }) });
  isReady = true;
  steps = Math.max(steps, 0);
  return db;
});
process.exit(0);
`;

/**
 * Built once in `before`, since every run of every test starts the same bundle.
 */
let program = '';
before(async () => {
  program = await buildProgram('killed-maintenance', PROGRAM);
});

/** Returns how the work ended, and the workspace as the next start leaves it. */
async function runUntil(maintenance: Maintenance, step: number) {
  // Each run makes its workspace anew, so no step sees what an earlier kill has left.
  const dataDir = newFolder('killed');
  const child = spawn(process.execPath, [program, maintenance, dataDir, String(step)], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  let errors = '';
  child.stderr.on('data', (text) => {
    errors += text;
  });
  await once(child, 'close');
  // An exit with an error is neither a finished job nor a kill, so it fails here with what the
  // child has printed.
  assert.ok(child.exitCode === 0 || hasDied(child), errors);

  backdateLock(dataDir);
  // An interrupted reset is dealt with before the database is opened, as opening first could work
  // on files that the reset has yet to remove or put back.
  await recoverInterruptedWorkspaceReset(dataDir);
  const caseDb = openTestCaseDatabase(dataDir);
  caseDb.ensureDb();
  // Closed before the picture is taken, so that the picture is of a workspace at rest.
  caseDb.closeLiveCaseDb({ strict: true });
  return { isOver: child.exitCode === 0, picture: pictureOf(dataDir) };
}

for (const maintenance of ['purge', 'archive', 'reset', 'resetRequest'] as const) {
  test(`the next start finishes or undoes what was killed at any step: ${maintenance}`, async () => {
    const { picture: untouched } = await runUntil(maintenance, 1);
    // The child gets the text "Infinity", which no count of steps equals, so it runs to its end.
    const { picture: finished } = await runUntil(maintenance, Number.POSITIVE_INFINITY);
    // Holds the two known pictures themselves, not copies. If both were alike, `find` would return
    // the first one each time, the set would keep a single entry, and the last assertion would
    // fail.
    const seen = new Set<string[]>();
    await forEachStep(async (step) => {
      const { isOver, picture } = await runUntil(maintenance, step);
      const outcome = [untouched, finished].find((known) => isDeepStrictEqual(picture, known));
      assert.ok(outcome, `Killed at step ${step}: ${describe(picture, untouched, finished)}`);
      seen.add(outcome);
      // Goes on until a child ends by itself, which means that the step lies past the last one.
      return !isOver;
    });
    assert.deepEqual(seen, new Set([untouched, finished]));
  });
}

/** Returns the entries that neither allowed outcome has, and the missing entries that both have. */
function describe(picture: string[], untouched: string[], finished: string[]): string {
  // With "a" and "b" untouched and "b" and "c" finished, a picture of "a" and "d" has added "d"
  // and lost "b". "a" and "c" aren't reported, because they belong to one outcome only.
  const added = picture.filter((line) => !untouched.includes(line) && !finished.includes(line));
  const lost = untouched.filter((line) => finished.includes(line) && !picture.includes(line));
  return JSON.stringify({ added, lost, files: picture.filter((line) => !line.includes('{')) }, null, 1);
}
