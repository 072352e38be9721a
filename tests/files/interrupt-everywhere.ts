/*
 * Kills a child program at one disk write after another and gathers what recovery makes of the
 * remains. One prepared workspace is copied for every run, the child works in the copy, and the
 * parent then recovers it and hands the result to the caller's check. The runs end when the chosen
 * moment lies beyond the last write and the child finishes by itself.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { basename, join, relative } from 'node:path';
import { prepareCaseDatabase } from '../../app/src/db/case-database.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { buildProgram } from '../build-program.ts';
import { forEachStep, hasDied } from '../kill-at-change.ts';
import { runStagingRecovery } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

export const SELECTED = Buffer.alloc(4 * 1024 * 1024, 'photo');

/** A workspace with one case, and a file that its user has selected. */
function createWorkspace(): string {
  const root = newFolder('interrupted');
  fs.mkdirSync(join(root, 'output'));
  fs.writeFileSync(join(root, 'selected'), SELECTED);
  const { unit } = prepareCaseDatabase(openSqliteDatabase(join(root, 'qel.sqlite')));
  unit.db.prepare("INSERT INTO cases (case_no, status) VALUES ('CASE-1', 'Active')").run();
  unit.addLog({ category: 'Case', caseId: 1, message: 'Case created: CASE-1' });
  unit.db.close();
  return root;
}

/**
 * What one run has left: the journal's phase from before recovery, everything else from after it.
 */
interface End {
  readonly isKilled: boolean;
  readonly pending: number;
  /** The journal's phase when the program ended. */
  readonly phase: string;
  readonly isAudited: boolean;
  /** The names of the files that recovery has left in staging. */
  readonly staged: readonly string[];
  readonly registered: readonly unknown[];
  readonly outputs: Readonly<Record<string, Buffer>>;
}

const listFiles = (folder: string): string[] =>
  fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((one) => one.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));

function phaseIn(staging: string): string {
  // A run begins a single operation, so the first entry is the one to look at; an empty or absent
  // folder gives 'none' below.
  const [operation = ''] = fs.existsSync(staging) ? fs.readdirSync(staging) : [];
  const journal = join(staging, operation, 'publication.json');
  if (!fs.existsSync(journal)) return 'none';
  const read = (path: string) => JSON.parse(fs.readFileSync(path, 'utf8'));
  // A journal counts only once owner.json refers to a publication; before that the phase is still
  // 'none'.
  return read(join(staging, operation, 'owner.json')).publication ? read(journal).phase : 'none';
}

/** Runs the program until it is killed, then recovers as the next start would. */
async function interrupt(program: string, root: string, ...given: readonly string[]): Promise<End> {
  const child = spawn(process.execPath, [program, root, ...given], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  // Recovery must not start while the child still has the database or the staging folder open.
  await once(child, 'close');
  const folder = join(root, 'staging');
  // Read before recovery, which may remove the journal along with its operation.
  const phase = phaseIn(folder);
  const db = openSqliteDatabase(join(root, 'qel.sqlite'));
  const outcome = await runStagingRecovery(db, folder, root);
  assert.ok('pendingPublications' in outcome);
  const registered = db.prepare('SELECT path FROM evidence').pluck().all();
  const isAudited = !!db.prepare("SELECT 1 FROM logs WHERE category = 'Export'").get();
  db.close();
  // What stays in staging must be the pending publications and nothing else.
  assert.equal(fs.readdirSync(folder).length, outcome.pendingPublications);
  const output = join(root, 'output');
  const paths = listFiles(output);
  return {
    isKilled: hasDied(child),
    pending: outcome.pendingPublications,
    phase,
    isAudited,
    staged: listFiles(folder)
      .map((path) => basename(path))
      .sort(),
    registered,
    outputs: Object.fromEntries(
      paths.map((path) => [relative(output, path).replaceAll('\\', '/'), fs.readFileSync(path)]),
    ),
  };
}

/** Kills the work before each of its disk writes in turn, several runs at a time, until a run finishes. */
export async function interruptEverywhere(
  work: string,
  prepare: (root: string) => void,
  check: (end: End) => void,
): Promise<void> {
  // Named after the work, because several test files run at once.
  const program = await buildProgram(`interrupted-${work}`, "import './tests/files/interrupted-work.ts';");
  const workspace = createWorkspace();
  prepare(workspace);
  const killAt = async (moment: number | 'copying') => {
    const root = newFolder('interrupted');
    // A copy of its own keeps the runs independent, so they can overlap.
    fs.cpSync(workspace, root, { recursive: true });
    const end = await interrupt(program, root, work, String(moment));
    check(end);
    return end;
  };
  // Only an intake watches for 'copying' and dies there. The other kinds of work run to their end,
  // which also checks an undisturbed run.
  assert.equal((await killAt('copying')).isKilled, work === 'intake');
  await forEachStep(async (moment) => (await killAt(moment)).isKilled);
}
