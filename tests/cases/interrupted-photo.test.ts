/*
 * Interrupts a program that changes a person's photo, lets a new start recover the workspace, and
 * compares all the ends this leads to with a fixed list. Each run gets its own copy of a template
 * workspace, and its outcome is boiled down to one line: the colour that the record points to, and
 * the colours of the files in the person's folder.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareCaseDatabase } from '../../app/src/db/case-database.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';
import { BLUE, bytesOf, RED } from './photos.ts';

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
  // The path is absolute and leads into this copy, so the record can't be part of the template.
  db.prepare('INSERT INTO case_people (id, case_id, photo_original_path) VALUES (1, 1, ?)').run(red);
  db.close();
  return dataDir;
}

/** Recovers as the next start would. Returns the colour in the person's record and the colours of all stored files. */
async function startAgain(dataDir: string): Promise<string> {
  const db = databaseIn(dataDir);
  await recoverStaging(db, dataDir);
  const original = db.prepare<[], string | null>('SELECT photo_original_path FROM case_people').pluck().get();
  db.close();

  const colorOf = (path: string) => {
    const bytes = fs.readFileSync(path);
    // Compares all bytes, so a half-written file is "broken", which no permitted end contains.
    return bytes.equals(bytesOf(RED)) ? 'red' : bytes.equals(bytesOf(BLUE)) ? 'blue' : 'broken';
  };
  const files = fs.readdirSync(folderIn(dataDir)).map((name) => colorOf(join(folderIn(dataDir), name)));
  // Sorted, because the order in which a folder lists its files must not make two equal ends
  // differ.
  return `${original ? colorOf(original) : 'none'} of [${files.sort()}]`;
}

test('a photo killed on its way in or out is the old one, the new one or none, and always whole', async () => {
  const program = await buildProgram('change-photo', "import './tests/cases/change-photo.ts';");
  const template = newFolder('photo');
  const { unit } = prepareCaseDatabase(databaseIn(template));
  unit.db.prepare("INSERT INTO cases (case_no, status) VALUES ('CASE-1', 'Active')").run();
  unit.addLog({ category: 'Case', caseId: 1, message: 'Case created: CASE-1' });
  unit.db.close();

  const ends = await killAtEveryChange(program, () => createWorkspace(template), startAgain);
  // A replaced original may be left over, but a record's original must exist.
  const possible = ['blue of [blue,red]', 'blue of [blue]', 'none of []', 'none of [blue]', 'red of [red]'];
  // Each listed end must also occur. "red of [blue,red]" is not among them: a new photo that the
  // record doesn't name yet has to be gone after the recovery.
  assert.deepEqual(ends, possible);
});
