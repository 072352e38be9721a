/**
 * Loaded with `--import`, also by each worker. Once armed, the n-th change that the process makes below `FAULT_FOLDER`,
 * from whatever thread, kills the process or fails as on a full disk.
 */
import fs, { type PathLike } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { sep } from 'node:path';
import { getEnvironmentData, isMainThread, setEnvironmentData } from 'node:worker_threads';

export type Fault = 'kill' | 'full disk';

const CHANGES: Readonly<Record<Fault, readonly string[]>> = {
  kill: ['linkSync', 'openSync', 'renameSync', 'rmSync'],
  'full disk': ['linkSync', 'openSync', 'writeFileSync'],
};
const FAULTS = Object.keys(CHANGES) as Fault[];
/** What every process writes, whatever it does. */
const USUAL = /\.qel-coordination|app\.log/;

/** Instead of a change's number: when the restored database is about to take its place. */
const HALFWAY = -1;

/** The fault's number plus one, the change to cause it at, the number of changes so far, and whether the last was none. */
const KEY = 'fault-in-any-thread';
if (isMainThread) setEnvironmentData(KEY, new Int32Array(new SharedArrayBuffer(16)) as never);
const state = getEnvironmentData(KEY) as unknown as Int32Array;
const folder = process.env.FAULT_FOLDER ?? '';

function count(name: string, given: readonly unknown[]): void {
  const fault = FAULTS[Number(state[0]) - 1];
  const [path, second] = given.map(String);
  const isOurs = [path, second].some((one) => one?.startsWith(folder) && !USUAL.test(one));
  const isRead = name === 'openSync' && (given.length < 2 || second === 'r');
  if (!fault || isRead || !isOurs || !CHANGES[fault].includes(name)) return;
  // Before each of several removals of nothing, the same files lie there: one of them is enough.
  const isIdle = name === 'rmSync' && !fs.existsSync(String(path));
  if (Atomics.exchange(state, 3, Number(isIdle)) && isIdle) return;
  const isHalfway = name === 'openSync' && path === `${folder}${sep}qel.sqlite`;
  if (state[1] === HALFWAY ? !isHalfway : Atomics.add(state, 2, 1) + 1 !== state[1]) return;
  if (fault === 'kill') {
    fs.writeSync(1, '\nkilled'); // On Windows a killed process ends like a failed one.
    process.kill(process.pid, 'SIGKILL');
  }
  throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
}

for (const name of ['linkSync', 'openSync', 'renameSync', 'rmSync', 'writeFileSync'] as const) {
  const change = fs[name] as (...given: unknown[]) => unknown;
  Object.assign(fs, {
    [name]: (...given: unknown[]) => {
      count(name, given);
      return change(...given);
    },
  });
}
const { rename } = fs.promises;
fs.promises.rename = async (from: PathLike, to: PathLike) => {
  count('renameSync', [from, to]);
  return rename(from, to);
};
syncBuiltinESMExports();

Object.assign(globalThis, {
  causeFault(fault: Fault, change: number): void {
    state[1] = change;
    Atomics.store(state, 0, FAULTS.indexOf(fault) + 1);
  },
});
