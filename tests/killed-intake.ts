import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { scanIntegrityStagingReferences } from '../app/src/db/staging-reference-scan.ts';
import { APP_DATA_FOLDER_NAME } from '../app/src/shared/app-meta.ts';
import { createIntegrityStaging, createIntegrityStagingRecovery } from '../app/src/utils/files/index.ts';

const AT_ONCE = 16;

const stagingRootIn = (dataDir: string) => join(dataDir, 'tmp', APP_DATA_FOLDER_NAME, 'staging', 'integrity');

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
  async function killAt(moment: number): Promise<boolean> {
    const dataDir = createWorkspace();
    fs.mkdirSync(dirname(stagingRootIn(dataDir)), { recursive: true });
    const child = spawn(process.execPath, [program, dataDir, String(moment)], {
      env: { ...process.env, XDG_CONFIG_HOME: join(dataDir, 'tmp') },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    await once(child, 'close');
    assert.ok(child.signalCode === 'SIGKILL' || child.exitCode === 0);
    ends.add(await inspect(dataDir));
    return child.signalCode === 'SIGKILL';
  }
  for (let moment = 1, isOver = false; !isOver; moment += AT_ONCE) {
    const killed = await Promise.all(
      Array.from({ length: AT_ONCE }, (_none, index) => killAt(moment + index)),
    );
    isOver = killed.includes(false);
  }
  return [...ends].sort();
}

/** Runs the staging recovery of the next start, which must leave nothing and warn of nothing. */
export async function recoverStaging(db: Database, folder: string, dataDir = folder): Promise<void> {
  const root = stagingRootIn(folder);
  // A folder without a record counts as being made for a minute; the user takes longer to come back.
  for (const name of fs.existsSync(root) ? fs.readdirSync(root) : []) fs.utimesSync(join(root, name), 0, 0);
  const staging = createIntegrityStaging({ root });
  const { run } = createIntegrityStagingRecovery({
    getContext: () => ({ db, dataDir }),
    scanReferences: scanIntegrityStagingReferences,
    getStaging: () => staging,
    log: { info() {}, warn: (message, detail) => assert.fail(`${message} ${JSON.stringify(detail)}`) },
  });
  await run();
  assert.deepEqual(fs.readdirSync(root), []);
}
