import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { scanIntegrityStagingReferences } from '../app/src/db/staging-reference-scan.ts';
import { APP_DATA_FOLDER_NAME } from '../app/src/shared/app-meta.ts';
import { createIntegrityStaging, createIntegrityStagingRecovery } from '../app/src/utils/files/index.ts';
import { forEachStep, hasDied } from './kill-at-change.ts';

const stagingRootIn = (dataDir: string) => join(dataDir, 'tmp', APP_DATA_FOLDER_NAME, 'staging', 'integrity');

/** Runs `program <dataDir> <argument>`, with its staging inside `dataDir`. Returns false if it ended by itself. */
export async function runUntilKilled(program: string, dataDir: string, argument: string): Promise<boolean> {
  fs.mkdirSync(dirname(stagingRootIn(dataDir)), { recursive: true });
  const child = spawn(process.execPath, [program, dataDir, argument], {
    env: { ...process.env, XDG_CONFIG_HOME: join(dataDir, 'tmp') },
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await once(child, 'close');
  assert.ok(hasDied(child) || child.exitCode === 0);
  return hasDied(child);
}

/**
 * Runs `program <dataDir> <n>` on a new workspace for n = 1, 2, … until it ends by itself instead of being killed.
 * Returns the different states that `inspect` has found afterwards, sorted.
 */
export async function killAtEveryChange(
  program: string,
  createWorkspace: () => string,
  inspect: (dataDir: string) => Promise<string>,
): Promise<string[]> {
  const ends = new Set<string>();
  await forEachStep(async (moment) => {
    const dataDir = createWorkspace();
    const isKilled = await runUntilKilled(program, dataDir, String(moment));
    ends.add(await inspect(dataDir));
    return isKilled;
  });
  return [...ends].sort();
}

/** Runs the staging recovery of the next start on a staging root. It must warn of nothing. */
export function runStagingRecovery(db: Database, root: string, dataDir: string) {
  // A folder without an owner record is left alone for a minute, so backdate it.
  for (const name of fs.existsSync(root) ? fs.readdirSync(root) : []) fs.utimesSync(join(root, name), 0, 0);
  const staging = createIntegrityStaging({ root });
  return createIntegrityStagingRecovery({
    getContext: () => ({ db, dataDir }),
    scanReferences: scanIntegrityStagingReferences,
    // Without its time budget, which a busy computer would use up.
    getStaging: () => ({ ...staging, sweep: (options) => staging.sweep({ ...options, maxMs: Infinity }) }),
    log: { info() {}, warn: (message, detail) => assert.fail(`${message} ${JSON.stringify(detail)}`) },
  }).run();
}

/** Recovers the staging of a program that `killAtEveryChange` ran. Nothing may be left. */
export async function recoverStaging(db: Database, folder: string, dataDir = folder): Promise<void> {
  const root = stagingRootIn(folder);
  await runStagingRecovery(db, root, dataDir);
  assert.deepEqual(fs.readdirSync(root), []);
}
