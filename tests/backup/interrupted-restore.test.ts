import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { before, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { buildProgram } from '../build-program.ts';
import { backdateLock } from '../kill-at-change.ts';
import { newFolder } from '../open-app.ts';
import type { Fault } from './fault-in-any-thread.ts';
import { backUp, fillWorkspace, openRestoreHost, writeFile } from './restore-host.ts';
import { readWorkspace } from './workspace-state.ts';

const AT_ONCE = 6;

let [preload, program, template, zipPath] = ['', '', '', ''];
/** Each workspace by its content. */
const states = new Map<string, 'old' | 'new'>();

const dataDirOf = (home: string) => join(home, 'Kestrune', 'qel-data');

/** The files, and the records that name them. */
function contentOf(home: string): string {
  const { files, rows } = readWorkspace(dataDirOf(home));
  return JSON.stringify([files, rows.cases, rows.evidence, rows.case_statements], (key, value) =>
    key === 'updated_at' ? null : value,
  );
}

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
  states.set(contentOf(source), 'new').set(contentOf(template), 'old');
  preload = await buildProgram('fault-in-any-thread', "import './tests/backup/fault-in-any-thread.ts';");
  program = await buildProgram('faulty-restore', "import './tests/backup/faulty-restore.ts';");
});

/** Returns how the process says that it ended, or '' if it was killed. */
async function run(home: string, archive: string, fault: Fault, change: number): Promise<string> {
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

async function startAgain(home: string): Promise<void> {
  await run(home, '', 'kill', 0);
  // A killed restore leaves the whole backup there, with a readable database.
  assert.deepEqual(
    readdirSync(join(home, 'tmp')).filter((name) => name.startsWith('qel-restore-')),
    [],
  );
}

function copyOf(home: string): string {
  const copy = newFolder('copy');
  cpSync(home, copy, { recursive: true });
  return copy;
}

/** Runs `work` for 1, 2, … until it returns false. */
async function forEachChange(work: (change: number) => Promise<boolean>): Promise<void> {
  for (let first = 1, isOver = false; !isOver; first += AT_ONCE) {
    const changes = Array.from({ length: AT_ONCE }, (_none, index) => first + index);
    isOver = (await Promise.all(changes.map(work))).includes(false);
  }
}

test('a restore killed at any step leaves the old workspace or the new one to the next start', async (t) => {
  const ends = new Set<string | undefined>();
  let halfway = '';
  await forEachChange(async (change) => {
    const home = copyOf(template);
    const outcome = await run(home, zipPath, 'kill', change);
    if (!halfway && !existsSync(join(dataDirOf(home), 'qel.sqlite'))) halfway = copyOf(home);
    await startAgain(home);
    ends.add(states.get(contentOf(home)));
    return outcome === '';
  });
  assert.deepEqual([...ends].sort(), ['new', 'old']);

  await t.test('even if that start is killed too', async () => {
    await forEachChange(async (change) => {
      const home = copyOf(halfway);
      const outcome = await run(home, '', 'kill', change);
      await startAgain(home);
      assert.equal(states.get(contentOf(home)), 'old');
      return outcome === '';
    });
  });
});

test('a restore for which the disk is full at any write is refused, and the workspace is as it was', async () => {
  await forEachChange(async (change) => {
    const home = copyOf(template);
    const outcome = await run(home, zipPath, 'full disk', change);
    assert.equal(states.get(contentOf(home)), outcome === 'restored' ? 'new' : 'old', outcome);
    return outcome !== 'restored';
  });
});
