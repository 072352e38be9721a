/*
 * Checks the settings handlers against a real database in a new temporary folder: what is stored
 * for a value that was sent, which other settings change with it, and which changes leave an audit
 * row. `openHost` connects the handlers to a settings resolver and a result service, and `ask`
 * calls one channel as a named user. Where a rule depends on time, the test sets the clock or
 * writes old dates straight into the tables.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, type TestContext, test } from 'node:test';
import { openQelDb } from '../../db/qel-db.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import { createIpcMutationService } from '../ipc-mutation-service.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';
import { createSettingsResolver } from '../workspace/settings-resolver.ts';
import { registerSettingsHandlers } from './settings-handlers.ts';

function openHost(t: TestContext) {
  const dataDir = mkdtempSync(join(tmpdir(), 'settings-'));
  const qelDb = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
  t.after(() => qelDb.db.close());
  const ensureDb = () => qelDb;
  // The channel table is ignored: the handlers land in this record, and `ask` looks them up by
  // channel name.
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  registerSettingsHandlers(
    {
      attach: ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers,
      caseDb: { ensureDb } as CaseDatabase,
      settings: createSettingsResolver({
        ensureDb,
        getDefaultEvidenceRoot: () => join(dataDir, 'evidence'),
        getDataDir: () => dataDir,
      }),
      results: createIpcMutationService({ ensureDb, logger: logFor('test') }),
    },
    { invalidate() {} },
  );
  // Object() makes the answer freely readable. A misspelt channel gives an empty object instead of
  // an error, so it shows up as missing fields.
  const ask = (channel: string, payload = {}, username = 'ann') =>
    Object(handlers[channel]?.(payload, { actor: username, session: { username } } as Call));
  return {
    ...qelDb,
    dataDir,
    ask,
    set: (key: string, value: unknown) => ask('settings:set', { key, value }),
    // One string for each row, oldest first, such as "ann: Setting changed: teams".
    audit: () => qelDb.db.prepare("SELECT actor || ': ' || message FROM logs ORDER BY id").pluck().all(),
  };
}

test('a preference holds for its user alone', (t) => {
  const { ask, set, audit } = openHost(t);
  const prefer = (key: string, value: unknown) => ask('settings:userPrefsSet', { key, value }, 'bob');
  // The shared theme is light. Bob's own choice must change only what he reads, not the shared
  // value.
  set('theme', 'light');
  // The value is trimmed and put in lower case before it is compared with the allowed ones.
  assert.equal(prefer('theme', ' DARK').value, 'dark');
  assert.equal(prefer('theme', 'blue').error, 'Invalid personal preference value.');
  assert.equal(prefer('storage', {}).error, 'That personal preference cannot be changed here.');
  assert.equal(ask('settings:userPrefsGet', {}, 'bob').theme, 'dark');
  assert.equal(ask('settings:get').theme, 'light');
  assert.deepEqual(audit(), []);
});

test('a value is stored by the rule of its key, and audited keys leave a row', (t) => {
  const { set, getSetting, audit } = openHost(t);
  // The key '007' is stored as 7, while the key 0 and a link without fields are dropped. The team
  // id is matched regardless of case: 'OWN' finds the team 'own' and gains its name, and 'none'
  // finds nothing and is removed from the link.
  const link = { displayName: 'Bo', enabled: true, accountActive: true, updatedAt: 'then' };
  // Sent with an empty role, this person comes back as an Investigator, with the initials AR made
  // from "al roe". The entry that has only an email is dropped.
  const person = { firstName: 'al', lastName: 'roe', email: '', role: 'Investigator', addedAt: '2026-01-02' };
  // The order counts: the links are checked against the teams stored one row earlier. Among the
  // teams, 'x!' repeats the name 'X!' and is dropped, while 'x?' is another name with the same id
  // and so becomes 'x-2'. A name without usable characters gets the id 'team'. For retention, '90'
  // becomes a number, an unknown field goes and a missing period is null.
  const rows: [key: string, sent: unknown, stored: unknown][] = [
    ['unknown', { a: [1] }, { a: [1] }],
    ['locations', [' as sent '], [' as sent ']],
    ['investigators', [' Bo', '', 'Al', 'Bo', {}], ['Bo', 'Al']],
    [
      'teams',
      ['X!', 'x!', { name: 'x?' }, { id: ' OWN ', name: 'Beta Team' }, '?', ' '],
      [
        { id: 'x', name: 'X!' },
        { id: 'x-2', name: 'x?' },
        { id: 'own', name: 'Beta Team' },
        { id: 'team', name: '?' },
      ],
    ],
    [
      'user_investigator_links',
      { '007': { ...link, teamId: 'OWN' }, 8: { ...link, teamId: 'none' }, 0: link, 9: {} },
      { 7: { ...link, teamId: 'own', teamName: 'Beta Team' }, 8: link },
    ],
    ['users', [{ ...person, role: '' }, { email: 'x' }], [{ ...person, initials: 'AR' }]],
    [
      'retention',
      { closed_to_archive_days: '90', other: 1 },
      { closed_to_archive_days: 90, archived_to_purge_days: null },
    ],
  ];
  // Compares both the answer and the value read back, so that the two can't drift apart.
  for (const [key, sent, stored] of rows) {
    assert.deepEqual([set(key, sent).value, getSetting(key)], [stored, stored], key);
  }
  const { channel, lastResultState } = set('updates', {
    channel: 'BETA',
    lastResultState: 'available',
  }).value;
  // The channel is put in lower case, but the result state can't be set from outside: 'available'
  // comes back as 'idle'.
  assert.deepEqual([channel, lastResultState], ['beta', 'idle']);
  // Four of the eight keys set above leave a row. The unknown key, the links, the users and the
  // updates don't.
  assert.deepEqual(
    audit(),
    ['locations', 'investigators', 'teams', 'retention'].map((key) => `ann: Setting changed: ${key}`),
  );
});

test('settings that name a team or an investigator follow the change', (t) => {
  const { set, getSetting } = openHost(t);
  const written = (key: string, value: unknown) =>
    set(key, value).updated.map(({ id }: { id: string }) => id);
  set('teams', ['A', 'B']);
  const links = { 1: { displayName: 'Al', teamId: 'a' }, 2: { displayName: 'Bo', teamId: 'b' } };
  set('user_investigator_links', links);
  // A new team touches no link, so only the teams are written. The next change renames one team
  // and drops the other, which alters both links: Al's gets the name Alpha, and Bo's loses its
  // team.
  assert.deepEqual(written('teams', ['A', 'B', 'C']), ['teams']);
  assert.deepEqual(written('teams', [{ id: 'a', name: 'Alpha' }]), ['teams', 'user_investigator_links']);
  const teams = Object.values<Record<string, unknown>>(Object(getSetting('user_investigator_links')));
  assert.deepEqual(
    teams.flatMap(({ teamId, teamName }) => [teamId, teamName]),
    ['a', 'Alpha', undefined, undefined],
  );

  set('current_user', 'Al');
  // A new order leaves the current user alone. Once Al is gone from the list, the setting moves to
  // Bo, who remains.
  assert.deepEqual(written('investigators', ['Bo', 'Al']), ['investigators']);
  assert.deepEqual(written('investigators', ['Bo']), ['investigators', 'current_user']);
  assert.equal(getSetting('current_user'), 'Bo');
});

test('retention periods and due dates change together or not at all', (t) => {
  const { set, db, getSetting } = openHost(t);
  db.exec("INSERT INTO cases (case_no, archived, archived_at) VALUES ('A', 1, '2026-01-01T12:00:00.000Z')");
  const purgeDue = db.prepare('SELECT purge_due_at FROM cases').pluck();
  // The due date is counted from the day of archiving: 1 January plus 30 days is 31 January, at
  // the same time of day.
  const { value } = set('retention', { archived_to_purge_days: 30 });
  assert.equal(purgeDue.get(), '2026-01-31T12:00:00.000Z');

  // 45 is a number but not an offered period. The others must not slip through by conversion, as
  // Number([30]) is 30 and Number(true) is 1.
  for (const days of [45, 0, '', [30], true]) {
    assert.throws(() => set('retention', { closed_to_archive_days: days }), {
      code: 'QEL_RETENTION_DAYS_INVALID',
      message: 'Archive retention must be Unlimited or one of the supported retention periods.',
    });
  }
  // The trigger makes the update of the cases fail. The stored periods must then be the old ones,
  // so both writes have to share one transaction.
  db.exec("CREATE TRIGGER jam BEFORE UPDATE ON cases BEGIN SELECT RAISE(ABORT, 'jammed'); END");
  assert.throws(() => set('retention', {}), /jammed/);
  assert.deepEqual(getSetting('retention'), value);

  db.exec('DROP TRIGGER jam');
  // Without a period nothing falls due, so the date is cleared.
  set('retention', {});
  assert.equal(purgeDue.get(), null);
});

test('the cases that a shorter purge period makes due are named first, and stay for seven days', (t) => {
  // Month 3 is April. Noon keeps each date well away from a change of day.
  const dayOf = (date: number) => new Date(2026, 3, date, 12);
  // The clock is set before the host opens, so that dates taken from then on follow it.
  mock.timers.enable({ apis: ['Date'], now: dayOf(10) });
  t.after(() => mock.timers.reset());
  const { set, db, audit, listCasesToPurge, isRetentionSweepDue } = openHost(t);
  const add = db.prepare(`INSERT INTO cases (case_no, archived, status, archived_at, retention_hold)
    VALUES (?, 1, 'Archived', ?, ?)`);
  add.run('OLD', '2024-01-01T12:00:00Z', 0);
  add.run('HELD', '2024-01-01T12:00:00Z', 1);
  add.run('NEW', '2026-02-01T12:00:00Z', 0);
  add.run('WITH A HELD FILE', '2024-01-01T12:00:00Z', 0);
  // Ids follow the order of the inserts. One held file out of two is enough to keep case 4, while
  // the flag 'Key' on case 1 holds nothing back.
  db.exec(
    `INSERT INTO evidence (case_id, flags_json) VALUES (4, '["Legal Hold"]'), (4, '[]'), (1, '["Key"]')`,
  );
  assert.deepEqual(listCasesToPurge(365, dayOf(17)), ['OLD']);
  // NEW was archived on 1 February, so 60 days end on 2 April, before the 17th. With 365 days it
  // isn't due yet.
  assert.deepEqual(listCasesToPurge(60, dayOf(17)), ['OLD', 'NEW']);
  // The steps build on each other. On day 10 the period makes OLD due and starts a pause of seven
  // days. Clearing it and setting it again on day 18 starts another, which is over by day 26, when
  // the same period is sent and the sweep is due. Changing to 60 days adds NEW and pauses again.
  // Going up to 90 starts no pause, but doesn't end the running one either.
  const steps: [day: number, period: number | null, isDue: boolean][] = [
    [10, 365, false],
    [16, null, false],
    [18, 365, false],
    [26, 365, true],
    [26, 60, false],
    [26, 90, false],
  ];
  for (const [day, archived_to_purge_days, isDue] of steps) {
    mock.timers.setTime(dayOf(day).getTime());
    set('retention', { archived_to_purge_days });
    assert.equal(isRetentionSweepDue(), isDue, `day ${day}: ${archived_to_purge_days}`);
  }
  const pauses = audit().filter((row) => /^System: Automatic purging is paused for 7 days: /.test(`${row}`));
  // Days 10 and 18 and the change to 60 days each start a pause.
  assert.equal(pauses.length, 3);
});

test('a custom evidence root must be a usable folder of its own in the data folder', (t) => {
  const { set, dataDir, getSetting, audit } = openHost(t);
  const setRoot = (evidenceRoot: string) => set('storage', { evidenceRoot, useCustomEvidenceRoot: true });
  const before = getSetting('storage');
  // One case for each rule: outside the data folder, the folder itself, a folder with other data,
  // a path below such a folder, and a file where a folder is needed.
  const refusals: [root: string, reason: RegExp][] = [
    [`${dataDir}-beside`, /must live inside/],
    [dataDir, /itself cannot be used/],
    [join(dataDir, 'exports'), /keeps other data/],
    [join(dataDir, 'db_snapshot', 'deep'), /keeps other data/],
    [join(dataDir, 'qel.sqlite'), /^Cannot use that path: /],
  ];
  for (const [root, reason] of refusals) assert.match(setRoot(root).error, reason);
  assert.deepEqual([getSetting('storage'), audit()], [before, []]);
  // The refusal has to come before any folder is created, or asking for a path would leave traces.
  assert.equal(existsSync(join(dataDir, 'db_snapshot')), false);

  const vault = join(dataDir, 'vault');
  // The path is stored in its resolved form, without the detour through `sub`.
  assert.equal(setRoot(`${vault}/sub/..`).value.evidenceRoot, vault);
  // Only the marker of a managed folder stays, so the file written to test the folder must be gone
  // again.
  assert.deepEqual(readdirSync(vault), ['.qel-managed']);
  // An empty path switches the custom root off instead of being refused.
  assert.equal(setRoot('').value.useCustomEvidenceRoot, false);
});

test('usage counts leave out archived cases, and take a missing priority as MED', (t) => {
  const { ask, db } = openHost(t);
  db.exec(`INSERT INTO cases (case_no, type, priority, archived)
    VALUES ('A', 'Fraud', '', 0), ('B', 'Fraud', 'MED', 0), ('C', 'Fraud', 'MED', 1)`);
  // A has no priority and falls into one group with B. C is archived, which leaves a count of 2.
  assert.deepEqual(ask('settings:caseUsage'), [
    { type: 'Fraud', locationCode: '', priority: 'MED', classificationCode: '', count: 2 },
  ]);
});

test('no stored value keeps the settings from being read', (t) => {
  const { ask, set } = openHost(t);
  // Retention is left out because it throws on a period that isn't supported, as tested above.
  const keys = Object.keys(ask('settings:get')).filter((key) => key !== 'retention');
  // Wrong types, nested leftovers and numbers far beyond any sensible size are sent to every other
  // key. Each must be accepted, and reading must still give usable settings.
  for (const value of [null, 7, 'x', [null, 7, [], { code: {} }], { digits: 1e12, nextSeq: 1e21, 1: null }]) {
    for (const key of keys) assert.equal(set(key, value).ok, true, key);
    assert.ok(ask('settings:get').case_numbering.nextSeq >= 1);
    assert.equal(ask('settings:getResolved').storage.maxFileSize, '25 GB');
  }
  assert.equal(set('', 1).ok, false);
  // Undefined has no JSON form, so there would be nothing to store.
  assert.equal(set('locations', undefined).ok, false);
});

test('a numbering scheme without a next number keeps the one that was chosen', (t) => {
  const { ask, set, db } = openHost(t);
  const next = () => ask('settings:get').case_numbering.nextSeq;
  set('case_numbering', { nextSeq: 40 });
  // Only the prefix is sent here, so the 40 has to be taken over from the scheme stored before.
  set('case_numbering', { prefix: 'INV' });
  assert.equal(next(), 40);

  // Chosen in an earlier year, by a version that stored no year with it.
  set('case_numbering', { nextSeq: 40 });
  // Moving the date of the row to 2020 makes the 40 belong to a past year, so the count starts
  // again at 1.
  db.exec("UPDATE settings SET updated_at = '2020-06-01T00:00:00.000Z'");
  set('case_numbering', { prefix: 'INV' });
  assert.equal(next(), 1);
});
