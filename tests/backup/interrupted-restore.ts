/** Restores backups in child processes that die or run out of disk space at a chosen change. */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { before } from 'node:test';
import { pathToFileURL } from 'node:url';
import { buildProgram } from '../build-program.ts';
import { backdateLock } from '../kill-at-change.ts';
import { newFolder } from '../open-app.ts';
import { damageDatabase } from './damage-database.ts';
import type { Fault } from './fault-in-any-thread.ts';
import { backUp, fillWorkspace, openRestoreHost, writeFile } from './restore-host.ts';
import { readWorkspace } from './workspace-state.ts';

let [preload, program] = ['', ''];
/** A user's folder with the old workspace, and the backup of the new one. */
export let [template, zipPath] = ['', ''];
/** The same, with a database that can only be kept as it is. */
export let damagedTemplate = '';
const states = new Map<string, 'old' | 'new'>();

export const dataDirOf = (home: string) => join(home, 'Kestrune', 'qel-data');

/** The files, and the records that name them. */
function contentOf(home: string): string {
  const { files, rows } = readWorkspace(dataDirOf(home));
  return JSON.stringify([files, rows.cases, rows.evidence, rows.case_statements], (key, value) =>
    key === 'updated_at' ? null : value,
  );
}

/** Which of the two workspaces lies there whole, if any. */
export const stateOf = (home: string): 'old' | 'new' | undefined => states.get(contentOf(home));

before(async () => {
  const source = newFolder('from');
  const full = await openRestoreHost(source);
  await fillWorkspace(full);
  zipPath = await backUp(full);
  await full.close();
  template = newFolder('to');
  const live = await openRestoreHost(template);
  const { caseId } = await live.ask('case:create', { title: 'The old workspace', autoCaseNumber: true });
  live.choose(writeFile(join(newFolder('originals'), 'old.txt'), 'old'));
  await live.ask('evidence:add', { caseId });
  writeFile(join(live.dataDir, 'exports', 'old.csv'), 'old');
  await live.close();
  damagedTemplate = copyOf(template);
  damageDatabase(join(dataDirOf(damagedTemplate), 'qel.sqlite'), { of: 'sqlite_sequence' });
  states.set(contentOf(source), 'new').set(contentOf(template), 'old');
  const bundle = basename(process.argv[1] ?? '', '.test.js'); // Several run at once.
  preload = await buildProgram(`${bundle}-fault`, "import './tests/backup/fault-in-any-thread.ts';");
  program = await buildProgram(`${bundle}-child`, "import './tests/backup/faulty-restore.ts';");
});

/** Instead of a change's number: all that is replaced has gone, and the restored database isn't there yet. */
export const HALFWAY = -1;

/** Returns how the process says that it ended, or '' if it was killed. */
export async function run(home: string, archive: string, fault: Fault, change: number): Promise<string> {
  const temporary = join(home, 'tmp');
  mkdirSync(temporary, { recursive: true });
  // A full disk also stops the unpacking, which a kill in the private folder would not.
  const folder = fault === 'kill' ? dataDirOf(home) : home;
  const child = spawn(
    process.execPath,
    [`--import=${pathToFileURL(preload)}`, program, home, archive, fault, String(change)],
    {
      env: { ...process.env, TMPDIR: temporary, TEMP: temporary, TMP: temporary, FAULT_FOLDER: folder },
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  await once(child, 'close');
  backdateLock(dataDirOf(home));
  const outcome = output.split('\n').at(-1) ?? '';
  if (outcome === 'killed') return '';
  assert.equal(child.exitCode, 0);
  return outcome;
}

export async function startAgain(home: string): Promise<void> {
  await run(home, '', 'kill', 0);
  // A killed restore leaves the whole backup there, with a readable database.
  assert.deepEqual(
    readdirSync(join(home, 'tmp')).filter((name) => name.startsWith('qel-restore-')),
    [],
  );
}

export function copyOf(home: string): string {
  const copy = newFolder('copy');
  cpSync(home, copy, { recursive: true });
  return copy;
}
