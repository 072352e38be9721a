/*
 * Checks the one-time copy of a case's JSON lists into tables, first within one session and then
 * with two sessions on the same file. The first test covers merging with rows that already exist,
 * the second the repeated check of the ready mark once the lock is held.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { prepareCaseDatabase } from '../case-database.ts';
import { openQelDb } from '../qel-db.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import { openTestDatabase } from '../test-database.ts';
import { createLegacyEntities } from './legacy-entities.ts';

test('the lists of old cases are copied as far as the case has no newer rows', () => {
  // 'Fraud' and ' fraud ' share one key and the empty tag is dropped, so two tags remain. The
  // places text isn't a list and adds nothing, without stopping the other kinds.
  const { db, unit, statements } = openTestDatabase({
    tags_json: JSON.stringify(['Fraud', ' fraud ', { label: 'CCTV', color: 'red' }, '']),
    assets_json: JSON.stringify(['Safe', { name: 'Van', value: '1200.5', isStolen: 'true' }]),
    people_json: JSON.stringify([{ firstName: 'Old' }]),
    places_json: 'no list',
  });
  // The tag is found by its normalized name and reused with its own spelling and colour. The
  // person makes the copy skip the whole people list, so 'Old' never appears.
  db.exec(`
    INSERT INTO tags (name, normalized_name, color) VALUES ('FRAUD', 'fraud', 'blue');
    INSERT INTO case_people (case_id, first_name) VALUES (1, 'New');`);
  const { ensureNormalizedEntitiesReady } = createLegacyEntities(unit);

  assert.equal(ensureNormalizedEntitiesReady(), true);
  assert.deepEqual(
    statements.stmtListCaseTagRows.all(1).map((tag) => [tag.name, tag.color]),
    [
      ['CCTV', 'red'],
      ['FRAUD', 'blue'],
    ],
  );
  assert.deepEqual(
    statements.stmtListCaseAssets
      .all(1)
      .map((asset) => [asset.name, asset.value, asset.is_stolen, asset.serial]),
    [
      ['Safe', null, 0, ''],
      ['Van', 1200.5, 1, ''],
    ],
  );
  assert.deepEqual(
    statements.stmtListCasePeople.all(1).map((person) => person.first_name),
    ['New'],
  );
  // The first call has stored the ready mark, so this one returns before it looks at any case.
  assert.equal(ensureNormalizedEntitiesReady(), false);
});

test('two sessions that open an old database together copy its people once', () => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'legacy-')), 'qel.sqlite');
  const other = openQelDb({ dbPath });
  other.db.exec(`INSERT INTO cases (case_no, people_json) VALUES ('CASE-1', '["Ana"]')`);
  const { unit } = prepareCaseDatabase(openSqliteDatabase(dbPath));
  const late = createLegacyEntities({
    ...unit,
    // Wrapping this step puts the other session's work after the first ready check and before the
    // second, which runs inside `work`.
    unaudited(reason, work) {
      // Between this session's check and its lock, the other session copies the person and deletes her.
      assert.equal(other.ensureNormalizedEntitiesReady(), true);
      other.db.exec('DELETE FROM case_people');
      return unit.unaudited(reason, work);
    },
  });
  assert.equal(late.ensureNormalizedEntitiesReady(), false);
  // The case's list still names Ana and the table is empty again, so without the second check she
  // would be copied back after her deletion.
  assert.deepEqual(unit.statements.stmtListCasePeople.all(1), []);
  unit.db.close();
  other.db.close();
});
