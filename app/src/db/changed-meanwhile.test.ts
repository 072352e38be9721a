/*
 * Opens one database file twice, as two hosts would, and checks which audit rows each of them
 * reports as made by others. Both sides write in turn, and each list is then compared, newest
 * first. A row is left out only if the asking user wrote it through the asking host.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb, type QelDb } from './qel-db.ts';

test('a host tells the changes of others from its own', (t) => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'hosts-')), 'qel.sqlite');
  const [here, there] = [openQelDb({ dbPath }), openQelDb({ dbPath })];
  t.after(() => [here, there].map(({ db }) => db.close()));
  const [caseId, otherCase] = ['C-1', 'C-2'].map((caseNo) => here.createCase({ caseNo })) as [number, number];
  const write = (db: QelDb, title: string, actor = 'ana', to = caseId) => db.addTask(to, { title }, actor);
  const since = here.getNewestLogId(caseId);
  // Expects the task's title as the last word of a message, which is why the titles are single
  // words.
  const seenBy = (db: QelDb, actor = 'ana', sinceLogId = since) =>
    db
      .getOthersChanges(caseId, { sinceLogId, actor })
      .changes.map(({ message }) => message?.split(' ').at(-1));

  write(here, 'a');
  write(there, 'b', 'ben');
  write(here, 'c');
  // The id of this row goes to the next one that is written, by the other host.
  assert.throws(() =>
    here.runImmediateTransaction(() => {
      write(here, 'lost');
      throw new Error('Full');
    }),
  );
  write(there, 'd'); // The same user, on another computer.
  write(there, 'e', 'ben', otherCase);
  here.addLog({ caseId, actor: 'ana', message: 'f' });
  here.unaudited('test', () => write(here, 'g'));
  here.runTransaction(() => write(here, 'h'));
  write(here, 'i', 'eve'); // Left by the user who worked at this computer before.

  assert.deepEqual(seenBy(here), ['i', 'd', 'b']);
  assert.deepEqual(seenBy(there, 'ben'), ['i', 'h', 'g', 'f', 'd', 'c', 'a']);
  // The limit cuts off d and b, yet newestLogId is that of the case's last row, so asking again
  // from there finds nothing.
  const { changes, newestLogId } = here.getOthersChanges(caseId, {
    sinceLogId: since,
    actor: 'ana',
    limit: 1,
  });
  assert.equal(changes.length, 1);
  assert.deepEqual(seenBy(here, 'ana', newestLogId), []);
});
