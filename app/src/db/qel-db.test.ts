/*
 * Checks how a case database is opened and what happens when that fails, along with the text
 * search function and the refusal of repeated member names.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { mergeMembers } from './merge-members.ts';
import { openQelDb } from './qel-db.ts';
import { openSqliteDatabase } from './sqlite-driver.ts';
import { openTestDatabase } from './test-database.ts';

const newFolder = () => mkdtempSync(join(tmpdir(), 'qel-db-'));

test('a database is made in a folder that is missing, and opens beside itself', () => {
  const dbPath = join(newFolder(), 'new', 'qel.sqlite');
  // Both stay open at once, so the second has to open a file that the first is still using.
  const [one, other] = [openQelDb({ dbPath }), openQelDb({ dbPath })];
  one.addLog({ message: 'seen by both' });
  assert.equal(other.db.prepare('SELECT message FROM logs').pluck().get(), 'seen by both');
  one.db.close();
  other.db.close();
});

test('a file that can not be brought up to date is closed again', () => {
  const dbPath = join(newFolder(), 'qel.sqlite');
  // Kept outside the call, because openQelDb throws and returns nothing to inspect.
  let opened: Database | undefined;
  const openDatabase = (path: string) => {
    opened = openSqliteDatabase(path);
    // A view now has the name of the cases table, so the preparation fails after the connection is
    // open.
    return opened.exec('CREATE VIEW cases AS SELECT 1 AS id');
  };
  assert.throws(() => openQelDb({ dbPath, openDatabase }));
  assert.equal(opened?.open, false);
});

test('text is found however its letters are composed', () => {
  const { db } = openTestDatabase();
  const find = db.prepare('SELECT qel_unicode_includes(?, ?)').pluck();
  // The first pair differs in case and in composition: an e with a separate accent against a
  // single É. A plain e doesn't match é, and an empty search is found even in null.
  const found = [
    ['Cafe\u0301 Nord', 'FÉ n'],
    ['Cafe', 'é'],
    [null, ''],
  ].map((words) => find.get(...words));
  assert.deepEqual(found, [1, 0, 1]);
});

test('a second operation of the same name is refused', () => {
  assert.throws(() => mergeMembers({ addLog: 1, a: 1 }, { b: 1 }, { addLog: 2 }), /two members named addLog/);
});
