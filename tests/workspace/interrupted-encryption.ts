/** Changes a workspace's encryption in a child process that dies, or runs out of disk space, at a chosen step. */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isDeepStrictEqual } from 'node:util';
import { buildProgram } from '../build-program.ts';
import { newFolder } from '../open-app.ts';

/** Runs in every thread of the child, and counts their steps together. */
const PRELOAD = `
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { getEnvironmentData, isMainThread, setEnvironmentData } from 'node:worker_threads';
if (isMainThread) setEnvironmentData('steps', new Int32Array(new SharedArrayBuffer(12)));
/** The steps taken, the fatal one, and whether it only fills the disk. */
const steps = getEnvironmentData('steps');
const isFilling = () => Atomics.load(steps, 2) === 1;

const RENAMES = ['renameSync', 'linkSync', 'rmSync', 'rmdirSync'];
/** These need space. */
const WRITES = ['mkdirSync', 'copyFileSync', 'writeFileSync', 'writeSync'];
const { existsSync } = fs;
for (const name of [...RENAMES, ...WRITES]) {
  const change = fs[name];
  fs[name] = (...args) => {
    const changesNothing = existsSync(args[0]) ? name === 'mkdirSync' : name === 'rmSync';
    // What holds the maintenance lock has tests of its own.
    const isOfLock = String(args[0]).includes('.qel-coordination');
    // A crash before a new file is written leaves the same as one before it gets its name.
    const isStep = isFilling() ? WRITES.includes(name) : name !== 'writeFileSync';
    if (isStep && !changesNothing && !isOfLock) {
      const step = Atomics.add(steps, 0, 1) + 1;
      const fatal = Atomics.load(steps, 1);
      if (isFilling() && step >= fatal) {
        throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
      }
      if (step === fatal) process.kill(process.pid, 'SIGKILL');
    }
    return change(...args);
  };
}
syncBuiltinESMExports();
`;

export type EncryptionTask = 'make' | 'start' | 'enable' | 'disable' | 'enable failing' | 'disable failing';

/** Named after the test bundle, because several run at once. */
const PROGRAM_NAME = `${basename(process.argv[1] ?? '', '.test.js')}-child`;

let program: Promise<string> | undefined;

/** Returns what the child told, or null if it was killed. */
export async function run(
  task: EncryptionTask,
  dataDir: string,
  { number = 0, isFull = false, killInRekey = '' } = {},
): Promise<Record<string, unknown> | null> {
  program ??= buildProgram(PROGRAM_NAME, "import './tests/workspace/encryption-child.ts';");
  const args = [await program, task, dataDir, String(number), ...(isFull ? ['full'] : [])];
  const preload = join(dirname(dataDir), 'preload.mjs');
  writeFileSync(preload, PRELOAD);
  const child = spawn(process.execPath, [`--import=${pathToFileURL(preload)}`, ...args], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: { ...process.env, XDG_CONFIG_HOME: join(dirname(dataDir), 'local'), KILL_IN_REKEY: killInRekey },
  });
  let errors = '';
  child.stderr.on('data', (text) => {
    errors += text;
  });
  await once(child, 'close');
  if (child.signalCode === 'SIGKILL') return null;
  if (child.exitCode !== 0) throw new Error(`${task}: ${errors.slice(-3000)}`);
  return JSON.parse(errors.split('TOLD ')[1] ?? '{}');
}

/** The data folders of a closed workspace with so many rows of 1,000 characters, plain and encrypted. */
export async function makeWorkspaces(rows: number) {
  const plain = join(newFolder('plain'), 'qel-data');
  mkdirSync(plain);
  await run('make', plain, { number: rows });
  const encrypted = copyOf(plain);
  await run('enable', encrypted);
  return { plain, encrypted };
}

/** Copies a data folder, and the user's own folder beside it. */
export function copyOf(dataDir: string): string {
  const folder = newFolder('copy');
  cpSync(dirname(dataDir), folder, { recursive: true });
  return join(folder, 'qel-data');
}

/** Does the work for each step from the first to the last, several at a time. */
export async function forEachStep(
  first: number,
  last: number,
  work: (step: number) => Promise<void>,
): Promise<void> {
  let next = first;
  async function takeSteps(): Promise<void> {
    while (next <= last) await work(next++);
  }
  await Promise.all(Array.from({ length: 6 }, takeSteps));
}

/** Starts after a crash, and may crash again. */
export function start(dataDir: string, fatalStep = 0): ReturnType<typeof run> {
  // A lock without an owner record is respected for 30 seconds, so backdate it.
  const lock = join(dataDir, '.qel-coordination/maintenance.lock');
  if (existsSync(lock)) utimesSync(lock, 0, 0);
  return run('start', dataDir, { number: fatalStep });
}

export const PLAIN = { enabled: false, remembered: false, readable: ['qel.sqlite'] };
export const ENCRYPTED = { enabled: true, remembered: true, readable: [] };

/** Asserts that the next start gives a whole workspace in one of the forms. Returns whether it is encrypted. */
export async function assertWhole(
  dataDir: string,
  { rows, moment, forms = [PLAIN, ENCRYPTED] }: { rows: number; moment: string; forms?: readonly object[] },
): Promise<boolean> {
  const { steps, ...found } = (await start(dataDir)) ?? {};
  const whole = { rows: [rows, rows * 1000], damage: 'ok', recoveryPending: false, left: [] };
  const isKnown = forms.some((form) => isDeepStrictEqual(found, { ...whole, ...form }));
  assert.ok(isKnown, `${moment}: ${JSON.stringify(found)}`);
  return found.enabled === true;
}
