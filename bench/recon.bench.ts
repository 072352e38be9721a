/*
 * Times two steps with a large door log, taking the file in and parsing it, against sqlite3
 * importing the same file into an indexed table. The CSV file and the import script are written
 * first, since both sides need the log on disk. The measurement of parsing takes in a new source
 * per round before its clock starts. Both steps add to longestWaits, whose median is reported
 * before the cleanup functions in ends run.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const ROWS = 500_000;
const START = Date.UTC(2024, 0, 15);
/**
 * Here and in PEOPLE, quoted names hold a comma or doubled quotes, so splitting at commas alone
 * would misplace the columns after them.
 */
const DOORS = ['Lobby North', 'Stair B', 'Loading Dock', '"Archive, basement"'];
const PEOPLE = ['Ann Miller', '"Dana ""DJ"" Jones"', 'Robert Okonkwo'];

const folder = newFolder('logs');
const log = join(folder, 'doors.csv');
const lines = ['Event Time,Event Type,Description,Door,Cardholder,Badge No,Zone,Panel,Seq,Company'];
for (let row = 0; row < ROWS; row++) {
  // Rows lie 700 ms apart and the milliseconds are cut off, so times repeat: rows 0 and 1 both
  // read 00:00:00, row 2 reads 00:00:01.
  const time = new Date(START + row * 700).toISOString().slice(0, 19).replace('T', ' ');
  const what = `Access Granted,Card accepted at reader ${row % 48}`;
  const who = `${DOORS[row % DOORS.length]},${PEOPLE[row % PEOPLE.length]},${100_000 + (row % 9000)}`;
  lines.push(`${time},${what},${who},Zone ${row % 12},Panel-${row % 30},${row},Northwind Ltd`);
}
writeFileSync(log, lines.join('\r\n'));

/**
 * The indexes exist before the import, so each inserted row also updates both; --skip 1 leaves out
 * the header.
 */
const script = `
CREATE TABLE log (time, type, description, door, person, badge, zone, panel, seq, company);
CREATE INDEX by_seq ON log (seq);
CREATE INDEX by_time ON log (time, seq);
.mode csv
.import --skip 1 doors.csv log
`;
writeFileSync(join(folder, 'import.sql'), script);

async function importBySqlite(): Promise<number> {
  const sqlite = () => promisify(execFile)('sqlite3', ['log.sqlite', '.read import.sql'], { cwd: folder });
  const time = await timed(sqlite);
  // Otherwise CREATE TABLE would fail in the next round, as log would exist already.
  rmSync(join(folder, 'log.sqlite'));
  return time;
}

const ends: (() => unknown)[] = [];
const { page, answerDialogs } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const sessionId = await page.evaluate(async () => {
  const { caseId } = await qelApi.caseCreate({ title: 'Logs', autoCaseNumber: true });
  return (await qelApi.reconSessionCreate(caseId, { title: 'Night' })).id;
});
const longestWaits: number[] = [];

async function takeIn(): Promise<number> {
  answerDialogs([log]);
  const { answer, longestWait } = await requestWhileAsking(page, 'reconSourceAdd', sessionId, 'access');
  longestWaits.push(longestWait);
  assert.ok(answer.ok);
  return answer.sourceId;
}

async function parse(sourceId: number): Promise<void> {
  const { answer, longestWait } = await requestWhileAsking(page, 'reconParseSource', sessionId, sourceId);
  longestWaits.push(longestWait);
  assert.ok(answer.ok);
  // A time counts only if the whole log was parsed without a failed row.
  assert.deepEqual([answer.eventCount, answer.parseFailures], [ROWS, 0]);
}

const reference = 'times sqlite3 .import into a table with two indexes';
await measure('a log of 500,000 rows taken in', { reference, limit: 1.5, rounds: 3 }, async () => ({
  ours: await timed(takeIn),
  reference: await importBySqlite(),
}));
await measure('a log of 500,000 rows parsed', { reference, limit: 6, rounds: 3 }, async () => {
  const sourceId = await takeIn();
  const ours = await timed(() => parse(sourceId));
  // Runs after the clock has stopped and keeps half a million events per round from piling up.
  await page.evaluate((id) => qelApi.reconSourceRemove(id), sourceId);
  return { ours, reference: await importBySqlite() };
});
report('the host meanwhile', median(longestWaits), 50, 'ms until it answers, at worst');
for (const end of ends) await end();
