/*
 * Ends searches at different moments and checks after each that the database file is free again. A
 * search that is cut off must reject with a code, and the one after it must work as usual.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { openQelDb } from '../qel-db.ts';
import { forceDeleteJournalMode } from '../sqlite-driver.ts';
import { endSearch, readSearchTexts, searchInWorker } from './search-jobs.ts';

test('the database can be replaced as soon as the search has ended, whatever the search was doing', async () => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'search-')), 'qel.sqlite');
  const file = { dbPath, key: null };
  const { db } = openQelDb({ dbPath });
  db.exec(`WITH RECURSIVE numbers (id) AS (SELECT 1 UNION ALL SELECT id + 1 FROM numbers WHERE id < 10000)
    INSERT INTO cases (title) SELECT 'Harbour ' || id FROM numbers`);
  let ended = 0;
  // The more turns of the event loop pass, the further the reading has got when it is ended. With
  // 0 it has hardly begun.
  for (const turns of [0, 1, 100, 10_000]) {
    const reading = readSearchTexts(file).catch(() => ended++);
    for (let turn = 0; turn < turns; turn++) await setImmediate();
    endSearch();
    forceDeleteJournalMode(db); // Fails while anyone else has the database open.
    db.pragma('journal_mode = WAL');
    await reading;
  }
  assert.ok(ended > 0);
  const search = searchInWorker(file, 'harbour');
  endSearch();
  await assert.rejects(search, { code: 'QEL_DB_CLOSED' });
  const { answer } = JSON.parse(await searchInWorker(file, 'harbour 7'));
  // The numbers up to 10000 that begin with 7: 1 of one digit, 10 of two, 100 of three and 1000 of
  // four.
  assert.equal(answer.counts.total, 1111);
  endSearch();
  db.close();
});
