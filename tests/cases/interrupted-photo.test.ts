import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareCaseDatabase } from '../../app/src/db/case-database.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { scanIntegrityStagingReferences } from '../../app/src/db/staging-reference-scan.ts';
import { APP_DATA_FOLDER_NAME } from '../../app/src/shared/app-meta.ts';
import { createIntegrityStaging } from '../../app/src/utils/files/staging/integrity-staging.ts';
import { createIntegrityStagingRecovery } from '../../app/src/utils/files/staging/staging-recovery.ts';
import { buildProgram } from '../build-program.ts';
import { newFolder } from '../open-app.ts';
import { BLUE, bytesOf, RED } from './photos.ts';

const AT_ONCE = 16;

const databaseIn = (dataDir: string) => openSqliteDatabase(join(dataDir, 'qel.sqlite'));
const folderIn = (dataDir: string) => join(dataDir, 'evidence', 'CASE-1', '_entity-photos', 'person', '1');

/** A workspace whose first person has a red photo. */
function createWorkspace(template: string): string {
  const dataDir = newFolder('photo');
  fs.cpSync(template, dataDir, { recursive: true });
  fs.mkdirSync(folderIn(dataDir), { recursive: true });
  const red = join(folderIn(dataDir), 'red.png');
  fs.writeFileSync(red, bytesOf(RED));
  const db = databaseIn(dataDir);
  db.prepare('INSERT INTO case_people (id, case_id, photo_original_path) VALUES (1, 1, ?)').run(red);
  db.close();
  return dataDir;
}

/** What the next start does; then the colour that the person's record shows, and those of all files there are. */
async function startAgain(dataDir: string): Promise<string> {
  const root = join(dataDir, 'tmp', APP_DATA_FOLDER_NAME, 'staging', 'integrity');
  // A folder without a record counts as being made for a minute; the user takes longer to come back.
  for (const name of fs.existsSync(root) ? fs.readdirSync(root) : []) fs.utimesSync(join(root, name), 0, 0);
  const db = databaseIn(dataDir);
  const staging = createIntegrityStaging({ root });
  const { run } = createIntegrityStagingRecovery({
    getContext: () => ({ db, dataDir }),
    scanReferences: scanIntegrityStagingReferences,
    getStaging: () => staging,
    log: { info() {}, warn: (message, detail) => assert.fail(`${message} ${JSON.stringify(detail)}`) },
  });
  await run();
  assert.deepEqual(fs.readdirSync(root), []);
  const original = db.prepare<[], string | null>('SELECT photo_original_path FROM case_people').pluck().get();
  db.close();

  const colorOf = (path: string) => {
    const bytes = fs.readFileSync(path);
    return bytes.equals(bytesOf(RED)) ? 'red' : bytes.equals(bytesOf(BLUE)) ? 'blue' : 'broken';
  };
  const files = fs.readdirSync(folderIn(dataDir)).map((name) => colorOf(join(folderIn(dataDir), name)));
  return `${original ? colorOf(original) : 'none'} of [${files.sort()}]`;
}

test('a photo killed on its way in or out is the old one, the new one or none, and always whole', async () => {
  const program = await buildProgram('change-photo', "import './tests/cases/change-photo.ts';");
  const template = newFolder('photo');
  fs.mkdirSync(join(template, 'tmp', APP_DATA_FOLDER_NAME, 'staging'), { recursive: true });
  const { unit } = prepareCaseDatabase(databaseIn(template));
  unit.db.prepare("INSERT INTO cases (case_no, status) VALUES ('CASE-1', 'Active')").run();
  unit.addLog({ category: 'Case', caseId: 1, message: 'Case created: CASE-1' });
  unit.db.close();

  const ends = new Set<string>();
  async function killAt(moment: number): Promise<boolean> {
    const dataDir = createWorkspace(template);
    const child = spawn(process.execPath, [program, dataDir, String(moment)], {
      env: { ...process.env, XDG_CONFIG_HOME: join(dataDir, 'tmp') },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    await once(child, 'close');
    assert.ok(child.signalCode === 'SIGKILL' || child.exitCode === 0);
    ends.add(await startAgain(dataDir));
    return child.signalCode === 'SIGKILL';
  }
  for (let moment = 1, isOver = false; !isOver; moment += AT_ONCE) {
    const killed = await Promise.all(
      Array.from({ length: AT_ONCE }, (_none, index) => killAt(moment + index)),
    );
    isOver = killed.includes(false);
  }
  // A former original may outlive its record, but no record its original.
  const possible = ['blue of [blue,red]', 'blue of [blue]', 'none of []', 'none of [blue]', 'red of [red]'];
  assert.deepEqual([...ends].sort(), possible);
});
