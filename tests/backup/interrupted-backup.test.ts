/*
 * Backs up a small workspace in child processes that are killed at one change after another, and
 * runs the recovery on what each of them leaves. The template is made once and copied for each
 * run, and startAgain reduces the result to a short text that can be compared.
 */
import assert from 'node:assert/strict';
import { cpSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';
import { openRestoreHost, writeFile } from './restore-host.ts';

test('after a kill at any step of a backup, recovery leaves a whole archive or nothing', async () => {
  const template = newFolder('workspace');
  const host = await openRestoreHost(join(template, 'tmp'));
  await host.ask('case:create', { title: 'Night round', autoCaseNumber: true });
  writeFile(join(host.dataDir, 'exports/list.csv'), 'van');
  await host.close();

  function copyWorkspace(): string {
    const copy = newFolder('killed-backup');
    cpSync(template, copy, { recursive: true });
    return copy;
  }
  async function startAgain(root: string): Promise<string> {
    const dataDir = join(root, 'tmp/Kestrune/qel-data');
    const { db } = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
    await recoverStaging(db, root, dataDir);
    const recorded = db.prepare("SELECT 1 FROM logs WHERE message = 'Database backup created'").all();
    db.close();
    // All that lies beside the workspace folder counts, so a partial archive under another name
    // would show up as well. 'backup.zip 1' means an archive with one audit row, ' 0' means
    // neither.
    const left = readdirSync(root).filter((name) => name !== 'tmp');
    return `${left.join()} ${recorded.length}`;
  }
  const program = await buildProgram('killed-backup', "import './tests/backup/killed-backup.ts';");
  assert.deepEqual(await killAtEveryChange(program, copyWorkspace, startAgain), [
    ' 0',
    'backup.zip 0', // Its name was there before its audit row was committed.
    'backup.zip 1',
  ]);
});
