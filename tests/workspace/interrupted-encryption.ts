/**
 * Changes a workspace's encryption in child processes that die, run out of disk space, or copy the workspace as a crash
 * would leave it, at chosen steps.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { buildProgram } from '../build-program.ts';
import { backdateLock, hasDied } from '../kill-at-change.ts';
import { newFolder } from '../open-app.ts';
import type { EncryptionJob } from './encryption-child.ts';

/** Runs in every thread of the child, and counts their steps together. */
const PRELOAD = `
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { getEnvironmentData, isMainThread, setEnvironmentData } from 'node:worker_threads';
if (isMainThread) setEnvironmentData('steps', new Int32Array(new SharedArrayBuffer(8)));
/** The steps taken, and from which one on the disk is full. */
const steps = getEnvironmentData('steps');

const RENAMES = ['renameSync', 'linkSync', 'rmSync', 'rmdirSync'];
/** These need space. */
const WRITES = ['mkdirSync', 'copyFileSync', 'writeFileSync', 'writeSync'];
const { existsSync } = fs;
let isCopying = false;
for (const name of [...RENAMES, ...WRITES]) {
  const change = fs[name];
  fs[name] = (...args) => {
    const changesNothing = existsSync(args[0]) ? name === 'mkdirSync' : name === 'rmSync';
    // What holds the maintenance lock has tests of its own.
    const isOfLock = String(args[0]).includes('.qel-coordination');
    const full = Atomics.load(steps, 1);
    // A crash before a new file is written leaves the same as one before it gets its name.
    const isStep = full ? WRITES.includes(name) : name !== 'writeFileSync';
    if (isStep && !changesNothing && !isOfLock && !isCopying) {
      const step = Atomics.add(steps, 0, 1) + 1;
      if (full && step >= full) {
        throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
      }
      const copies = getEnvironmentData('copies');
      if (copies) {
        isCopying = true;
        fs.cpSync(copies.from, copies.to + '/' + step, { recursive: true });
        isCopying = false;
      }
    }
    return change(...args);
  };
}
syncBuiltinESMExports();
`;

/** Named after the test bundle, because several run at once. */
const PROGRAM_NAME = `${basename(process.argv[1] ?? '', '.test.js')}-child`;

let program: Promise<string> | undefined;

type Told = Readonly<Record<string, unknown>>;

/** Does the jobs one after another in a child. Returns what it told of each, or null if it was killed. */
async function runInChild(jobs: readonly EncryptionJob[]): Promise<Told[] | null> {
  program ??= buildProgram(PROGRAM_NAME, "import './tests/workspace/encryption-child.ts';");
  const folder = newFolder('child');
  const preload = join(folder, 'preload.mjs');
  writeFileSync(preload, PRELOAD);
  const list = join(folder, 'jobs.json');
  writeFileSync(list, JSON.stringify(jobs));
  const args = [`--import=${pathToFileURL(preload)}`, await program, list];
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'ignore', 'pipe'] });
  let errors = '';
  child.stderr.on('data', (text) => {
    errors += text;
  });
  await once(child, 'close');
  if (hasDied(child)) return null;
  const told = Array.from(errors.matchAll(/^TOLD (.*)$/gm), ([, json = '']): Told => JSON.parse(json));
  if (child.exitCode !== 0) {
    throw new Error(`${JSON.stringify(jobs[told.length])}: ${errors.slice(-3000)}`);
  }
  return told;
}

export async function run(job: EncryptionJob): Promise<Told | null> {
  const told = await runInChild([job]);
  return told && (told[0] ?? {});
}

/** Does many jobs that don't kill their process, in a few processes. */
export async function runEach(jobs: readonly EncryptionJob[]): Promise<Told[]> {
  const share = Math.ceil(jobs.length / 4);
  const shares = Array.from({ length: 4 }, (_, index) => jobs.slice(index * share, (index + 1) * share));
  const told = await Promise.all(shares.map((part) => (part.length ? runInChild(part) : [])));
  return told.flatMap((part) => part ?? []);
}

/**
 * Does the job, and returns with what it told the data folders that a crash before each of its steps would leave. The
 * folder of step 1 comes first.
 */
export async function crashAtEachStep(
  job: EncryptionJob,
): Promise<{ readonly told: Told; readonly crashed: readonly string[] }> {
  const copiesTo = newFolder('crashed');
  const told = (await run({ ...job, copiesTo })) ?? {};
  const crashed = Array.from({ length: Number(told.steps) }, (_, index) =>
    join(copiesTo, String(index + 1), 'qel-data'),
  );
  return { told, crashed };
}

/** The data folders of a closed workspace with so many rows of 1,000 characters, plain and encrypted. */
export async function makeWorkspaces(rows: number) {
  const plain = join(newFolder('plain'), 'qel-data');
  mkdirSync(plain);
  await run({ task: 'make', dataDir: plain, rows });
  const encrypted = copyOf(plain);
  await run({ task: 'enable', dataDir: encrypted });
  return { plain, encrypted };
}

/** Copies a data folder, and the user's own folder beside it. */
export function copyOf(dataDir: string): string {
  const folder = newFolder('copy');
  cpSync(dirname(dataDir), folder, { recursive: true });
  return join(folder, 'qel-data');
}

/** The start after a crash. */
export function startOf(dataDir: string): EncryptionJob {
  backdateLock(dataDir);
  return { task: 'start', dataDir };
}

export const PLAIN = { enabled: false, remembered: false, readable: ['qel.sqlite'] };
export const ENCRYPTED = { enabled: true, remembered: true, readable: [] };

export interface Interrupted {
  readonly dataDir: string;
  /** When it was interrupted, for the failure's message. */
  readonly moment: string;
  /** What the next start may find. */
  readonly forms?: readonly object[];
}

/** Asserts that the next start of each gives a whole workspace. Returns which forms they had: whether encrypted. */
export async function assertWhole(rows: number, interrupted: readonly Interrupted[]): Promise<Set<boolean>> {
  assert.ok(interrupted.length);
  const started = await runEach(interrupted.map(({ dataDir }) => startOf(dataDir)));
  const whole = { rows: [rows, rows * 1000], damage: 'ok', recoveryPending: false, left: [] };
  return new Set(
    interrupted.map(({ moment, forms = [PLAIN, ENCRYPTED] }, index) => {
      const { steps, ...found } = started[index] ?? {};
      const isKnown = forms.some((form) => isDeepStrictEqual(found, { ...whole, ...form }));
      assert.ok(isKnown, `${moment}: ${JSON.stringify(found)}`);
      return found.enabled === true;
    }),
  );
}
