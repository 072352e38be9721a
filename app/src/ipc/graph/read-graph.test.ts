import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../../db/qel-db.ts';
import { findCaseConnections } from './case-connections.ts';

test('what connects the cases is found once, and anew after any change', async () => {
  const db = openQelDb({ dbPath: join(mkdtempSync(join(tmpdir(), 'graph-')), 'qel.sqlite') });
  const addPerson = () => db.db.exec("INSERT INTO case_people (case_id, phone) VALUES (1, '555 0101')");
  db.db.exec("INSERT INTO cases (id, case_no) VALUES (1, 'C-1')");
  addPerson();
  const sharing = async () => (await findCaseConnections(db)).people.get('phone_5550101');
  assert.equal(await sharing(), undefined);
  addPerson();
  assert.deepEqual(await sharing(), [1, 2]);
  assert.equal(findCaseConnections(db), findCaseConnections(db));
  db.db.close();
});
