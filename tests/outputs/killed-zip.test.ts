/*
 * Builds a program that is killed in the middle of a ZIP export, runs it once for each export
 * route, and checks that recovery empties the output folder. Each route gets a fresh root, so
 * leftovers of one can't affect the other.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { buildProgram } from '../build-program.ts';
import { recoverStaging, runUntilKilled } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

test('the next start removes the hidden ZIP and the copies of an export that was killed', async () => {
  const program = await buildProgram('killed-zip', "import './tests/outputs/killed-zip.ts';");
  for (const route of ['compressed', 'selected']) {
    const root = newFolder('killed-zip');
    const [dataDir, output] = [join(root, 'data'), join(root, 'out')];
    assert.ok(await runUntilKilled(program, root, route), route);
    // Proves that the killed run left a ZIP behind; without it, the last check would also pass if
    // nothing had been written.
    assert.match(fs.readdirSync(output, { recursive: true }).join(), /\.zip/, route);
    const db = openSqliteDatabase(join(dataDir, 'qel.sqlite'));
    await recoverStaging(db, root, dataDir);
    db.close();
    assert.deepEqual(fs.readdirSync(output), [], route);
  }
});
