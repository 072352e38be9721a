/*
 * Kills an import of two files at its disk changes and checks that recovery leaves no
 * half-imported file. Each run gets its own copy of a template workspace, and startAgain then
 * recovers it and compares the database, the audit log and the case folder with each other. What
 * it returns names the imported contents and the files reported missing, which the test holds
 * against the two permitted endings.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { reconcileEvidenceJournals } from '../../app/src/ipc/evidence/reconcile-journals.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

const databaseIn = (dataDir: string) => openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });

/** Recovers as the next start does. Returns the contents of the items, each of which must be whole, and what is missing. */
async function startAgain(dataDir: string): Promise<string> {
  const db = databaseIn(dataDir);
  // Staged files are recovered before the journals are reconciled, and the checks below look at
  // the state after both.
  await recoverStaging(db.db, dataDir);
  reconcileEvidenceJournals(db, dataDir);
  const missing = db.db
    .prepare("SELECT message FROM logs WHERE message GLOB '* not imported: *'")
    .pluck()
    .all();
  // There is one cut-off outcome for each message about a missing file; when both files are in,
  // both lists are empty.
  assert.deepEqual(
    db.takeEndedWork('User').map(({ outcome }) => outcome),
    missing.map(() => 'Cut off: 1 of 2 files came in.'),
  );
  // Reversed so that a, which was imported first, is printed before b.
  const items = db.listEvidence(1).reverse();
  const audit = db.db.prepare("SELECT count(*) FROM logs WHERE message LIKE 'Original file accepted%'");
  assert.equal(audit.pluck().get(), items.length);
  db.db.close();

  const folder = join(dataDir, 'evidence', 'C-1');
  // The folder may not exist if nothing came in. Comparing it with the stored names finds a stray
  // file as well as a lost one.
  const files = fs.existsSync(folder) ? fs.readdirSync(folder) : [];
  assert.deepEqual(files.sort(), items.map(({ storedName }) => storedName).sort());
  const contents = items.map(({ path, sha256Hash, lockedAt }) => {
    const content = fs.readFileSync(path, 'utf8');
    assert.equal(createHash('sha256').update(content).digest('hex'), sha256Hash);
    assert.ok(lockedAt);
    return content;
  });
  return `[${contents}] ${missing}`;
}

test('an import killed at any step leaves each file wholly in or wholly out', async () => {
  const program = await buildProgram('import-files', "import './tests/evidence/import-files.ts';");
  const template = newFolder('import');
  const db = databaseIn(template);
  db.createCase({ caseNo: 'C-1' });
  db.db.close();
  for (const name of ['a', 'b']) fs.writeFileSync(join(template, name), name);
  // A run changes its workspace, so the template is only copied and each kill starts from the same
  // state.
  function createWorkspace(): string {
    const dataDir = newFolder('import');
    fs.cpSync(template, dataDir, { recursive: true });
    return dataDir;
  }
  // The import program arms the kill when the second file is reported, so a is in either way and
  // just b can be cut off. The first ending closes with a space because no message follows it.
  assert.deepEqual(await killAtEveryChange(program, createWorkspace, startAgain), [
    '[a,b] ',
    '[a] 1 file not imported: b. The import was cut off.',
  ]);
});
