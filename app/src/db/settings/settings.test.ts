/*
 * Tests how settings read back through the repositories: defaults for what is missing or broken,
 * the next case number, and a read that fails. Each test opens a database of its own. The second
 * also fixes the clock, since case numbers depend on the current year.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createRepositories } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';

test('settings that are missing or unreadable read as their defaults', () => {
  const { db, unit } = openTestDatabase();
  const settings = createRepositories(unit);
  db.exec(
    "DELETE FROM settings; INSERT INTO settings (key, value) VALUES ('teams', '[broken'), ('storage', '')",
  );
  settings.setSetting('statuses', ['Open']);
  settings.setSetting('theme', 'dark');
  settings.setSetting('compact_cases', null);
  const { storage, teams, statuses, theme, classifications, ...others } = settings.getSettings();
  assert.deepEqual([teams, statuses, theme], [[], ['Open'], 'dark']);
  assert.equal((storage as { maxFileSize: string }).maxFileSize, '25 GB');
  assert.deepEqual(
    classifications.map(({ code }) => code),
    ['PUB', 'INT', 'CONF', 'CLASS', 'LEGAL'],
  );
  // A stored null counts as not stored, so an optional key is left out altogether.
  assert.equal('compact_cases' in others, false);
});

test('the next case number is the one that the next case gets', (t) => {
  t.after(() => mock.timers.reset());
  mock.timers.reset();
  mock.timers.enable({ apis: ['Date'], now: new Date(2026, 5, 1) });
  const { unit } = openTestDatabase({ case_no: 'CASE-2026-0007' }, { case_no: 'CASE_2026_0099' });
  const settings = createRepositories(unit);
  const next = () => settings.getSettings().case_numbering.nextSeq;
  const store = (numbering: object) => settings.setSetting('case_numbering', numbering);

  // The higher of the chosen number and the one after the last used wins: 3 gives 8 because of
  // CASE-2026-0007, while 40 stands. A choice made for 2025 no longer counts in 2026. Another
  // separator or prefix matches other cases, so `_` goes on from 99 to 100 and INV starts at 1.
  const rows: [numbering: object, next: number][] = [
    [{ nextSeq: 3 }, 8],
    [{ nextSeq: 40 }, 40],
    [{ nextSeq: 40, nextSeqYear: 2025 }, 8],
    [{ separator: '_', digits: 2 }, 100],
    [{ prefix: 'INV' }, 1],
  ];
  for (const [numbering, expected] of rows) {
    store(numbering);
    assert.equal(next(), expected, JSON.stringify(numbering));
  }

  // No year is given here, so the time of the stored row supplies it. In 2027 the 40 therefore no
  // longer holds.
  store({ nextSeq: 40 });
  mock.timers.setTime(new Date(2027, 0, 1).getTime());
  assert.equal(next(), 1, 'each year begins again');
});

test('a setting that the database fails to read is an error, not a missing setting', () => {
  const { db, unit } = openTestDatabase();
  const settings = createRepositories(unit);
  db.exec('DROP TABLE settings');
  assert.throws(() => settings.getSetting('retention'), { code: 'SQLITE_ERROR' });
});
