/*
 * Writes a parsed log with and without a passphrase, reads it back through a case database and
 * checks whether the file on disk is plain.
 */
import assert from 'node:assert/strict';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { isPlainDatabase } from '../first-page.ts';
import { openSqliteDatabase } from '../sqlite-driver.ts';
import { withParsedLog, writeParsedLog } from './parsed-log.ts';
import { logEvent, parsedLogOf } from './test-parsed-log.ts';

test('the events of an encrypted case are never written in plain text', () => {
  const event = logEvent({ description: 'Lobby' });
  const { file } = parsedLogOf([event]);
  // The apostrophe checks that the passphrase is escaped where it becomes part of the ATTACH
  // statement.
  for (const key of [null, "it's secret"]) {
    const path = join(dirname(file.path), `${key}.sqlite`);
    const db = openSqliteDatabase(join(dirname(file.path), `case ${key}.sqlite`), { key });
    // The same event twice must give two rows, as repeats in a log are kept.
    writeParsedLog({ path, key }, [event, event]);
    const count = () => db.prepare('SELECT count(*) FROM parsed_log.events').pluck().get();
    assert.equal(withParsedLog(db, { path, key }, count), 2);
    assert.equal(isPlainDatabase(path), key === null);
    db.close();
  }
});
