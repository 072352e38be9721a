/*
 * Tests how logs are taken into a reconstruction session, previewed, parsed into events and
 * corrected, and how the session's summary is exported. A fresh workspace is opened before each
 * test, so fixed ids such as session 1 hold. A test puts a file into the workspace's dialog with
 * choose, sends requests with ask, and checks the answers as well as what the database then holds.
 * Times without a zone depend on the computer's clock, so the expected instants are computed with
 * local, or the test sets the zone itself.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { afterEach, beforeEach, describe, test } from 'node:test';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import { unpackReconEvents } from '../../shared/recon/event-columns.ts';
import type { ReconEvent } from '../../shared/recon/recon-records.ts';
import { openReconWorkspace, type ReconWorkspace } from './test-recon.ts';

/** The instant of a time on this computer's clock. */
const local = (time: string) => new Date(time).toISOString();

let workspace: ReconWorkspace;
beforeEach(async () => {
  workspace = await openReconWorkspace();
});

/**
 * Puts the content into the dialog as the chosen file and takes it in as an access log. The source
 * then exists, but has no events until it is parsed.
 */
async function addLog(content: string | Uint8Array, name = 'doors.csv') {
  workspace.choose(name, content);
  return workspace.ask('sourceAdd', { category: 'access' });
}

/**
 * Takes a log in and parses it. Without a candidateMapping, the mapping stored at the import is
 * used. The events are those of the whole session, so a test that adds several logs has to pick
 * out its own.
 */
async function parse(content: string | Uint8Array, candidateMapping?: object) {
  const { sourceId } = await addLog(content);
  const parsed = await workspace.ask('parseSource', { sourceId, candidateMapping });
  const events = await workspace.db.listReconEvents(1, true);
  return { parsed, events, sourceId };
}

test('a log of an access system becomes events on one clock', async () => {
  // Many oddities in one log: a byte order mark, date and time in separate columns, quotes inside
  // a header, a comma inside a value, an empty row and rows that are too short. The date
  // 15/01/2024 proves that the day comes first, so 03/02/2024 is the third of February.
  const log =
    '\ufeffDate,Time,Door,"Card ""Holder""",1,__proto__\r\n15/01/2024,14:30:00,Lobby; north,"Çelik, Ümit",7,x\r\n,,,,\r\n03/02/2024,9:05 PM,Dock\r\nsoon,,Gate\r\n,,Yard\r\n';
  const { parsed, events } = await parse(log);
  assert.deepEqual(parsed, {
    ok: true,
    eventCount: 4,
    parseFailures: 1,
    firstTime: local('2024-01-15T14:30'),
    lastTime: local('2024-02-03T21:05'),
    notice:
      '⚠ 1 rows had unreadable timestamps. The first is in line 5: "soon". 1 row(s) have no time and will appear without a timeline position. The first is line 6.',
    warnings: [
      '1 row(s) had unparseable timestamps and will appear without a timeline position. The first is in line 5: "soon".',
      '1 row(s) have no time and will appear without a timeline position. The first is line 6.',
    ],
  });
  // Events without a time come first, in the order of the log, and the others follow by time.
  assert.deepEqual(
    events.map(({ originalTs, reconTs, device }) => [originalTs, reconTs, device]),
    [
      ['soon', '', 'Gate'],
      ['', '', 'Yard'],
      ['15/01/2024 14:30:00', local('2024-01-15T14:30'), 'Lobby; north'],
      ['03/02/2024 9:05 PM', local('2024-02-03T21:05'), 'Dock'],
    ],
  );
  // The stored text has to keep every column in the order of the file. A plain object would move
  // the key "1" to the front and ignore a text assigned to __proto__.
  const stored = workspace.db.db.prepare('SELECT raw_payload_json FROM recon_events WHERE device LIKE ?');
  assert.equal(
    stored.pluck().get('Lobby%'),
    '{"Date":"15/01/2024","Time":"14:30:00","Door":"Lobby; north","Card \\"Holder\\"":"Çelik, Ümit","1":"7","__proto__":"x"}',
  );
  // The row count of the source includes the empty row that became no event.
  assert.equal(workspace.db.listReconSources(1)[0]?.rowCount, 5);
});

test('events are listed as records, in columns, or one alone with its row of the log', async () => {
  const { events } = await parse('Time,Door\n2024-01-15 14:30,Lobby\n2024-01-15 14:30,Dock\nsoon,Gate\n');
  assert.deepEqual(await workspace.ask('eventList', {}), events);
  // Gate comes first because its time can't be read.
  const gate = events[0];
  await workspace.ask('eventUpdate', { eventId: gate?.id, patch: { isExcluded: true } });
  // Lobby shares its time with Dock and is listed with the conflict flag set. Asked for alone, it
  // also brings its row of the log.
  assert.deepEqual(
    (await workspace.ask('eventList', { eventId: events[1]?.id })).map(
      ({ rawPayload, conflictFlag }: ReconEvent) => [rawPayload.Door, conflictFlag],
    ),
    [['Lobby', true]],
  );
  // Turns the answer in columns back into one door per row: device holds an index into the texts,
  // which the rows share.
  const rowsOf = async (payload: object) => {
    const { count, texts, device } = await unpackReconEvents(
      await workspace.ask('eventList', { columns: true, ...payload }),
    );
    return Array.from({ length: count }, (_, index) => texts[device[index] ?? -1]);
  };
  // Gate was excluded above, so it is missing unless excluded events are asked for.
  assert.deepEqual(await rowsOf({}), ['Lobby', 'Dock']);
  assert.deepEqual(await rowsOf({ includeExcluded: true, sourceId: 1 }), ['Gate', 'Lobby', 'Dock']);
  // Only one log was added, so no event belongs to source 2.
  assert.deepEqual(await rowsOf({ includeExcluded: true, sourceId: 2 }), []);
});

test('the user is told which rows of a log could not be taken over as they are', async () => {
  const faults = [
    [
      'Time,Note\n2024-01-15 14:30,ok,\n2024-01-15 14:31,Gate open, two persons\n',
      'have more values than the log has columns, and lost the last ones.',
    ],
    [
      Buffer.from('Time,Note\n2024-01-15 14:30,ok\n2024-01-15 14:31,Müller\n', 'latin1'),
      "have letters that can't be read, because the log isn't in UTF-8.",
    ],
    [
      'Date,Time In\n2024-01-15 14:30,\n2024-01-15,14:31\n',
      'have a date without a time of day, and stand at midnight.',
    ],
  ] as const;
  for (const [log, fault] of faults) {
    const { parsed } = await parse(log);
    const told = `1 row(s) ${fault} The first is line 3.`;
    // The notice repeats the single warning behind a sign.
    assert.deepEqual([parsed.warnings, parsed.notice], [[told], `⚠ ${told}`]);
  }
});

test('a log in UTF-16 is read like any other', async () => {
  const log = '\ufeffEvent Time,Person\r\n2024-01-15 14:30,Çelik\r\n';
  const utf16 = Buffer.from(log, 'utf16le');
  // Covers both byte orders. swap16 changes a buffer in place, so it works on a copy and leaves
  // the first one as it is.
  for (const content of [utf16, Buffer.from(utf16).swap16()]) {
    const { sourceId, headers } = await addLog(content);
    await workspace.ask('parseSource', { sourceId });
    assert.deepEqual(headers, ['Event Time', 'Person']);
    // The second round adds its event to the same session, so the last one is looked at.
    assert.equal((await workspace.db.listReconEvents(1, true)).at(-1)?.person, 'Çelik');
  }
});

describe('a log whose times name no zone', () => {
  const LOG = 'Time,Door\n2024-01-15 14:30,Lobby\n';
  // Node takes up a change of process.env.TZ while it runs, so a test can move the computer to
  // another zone halfway through.
  const asIn = (zone: string) => {
    process.env.TZ = zone;
  };
  const ownZone = process.env.TZ;
  afterEach(() => {
    // Assigning undefined would store the text "undefined" as the zone, so a variable that wasn't
    // set has to be deleted.
    if (ownZone === undefined) delete process.env.TZ;
    else process.env.TZ = ownZone;
  });
  // The zone and the number of events of each source, in pairs.
  const sources = () =>
    workspace.db.listReconSources(1).map(({ timeZone, eventCount }) => [timeZone, eventCount]);

  test('keeps the zone in which it was read, also where another one holds', async () => {
    asIn('Europe/Berlin');
    await parse(LOG);
    assert.deepEqual(sources(), [['Europe/Berlin', 1]]);
    const audited =
      "SELECT json_extract(meta_json, '$.timeZone') FROM logs WHERE message LIKE '%events replaced'";
    // The zone is recorded in the audit entry as well as with the source.
    assert.equal(workspace.db.db.prepare(audited).pluck().get(), 'Europe/Berlin');
    asIn('Europe/Paris');
    // Paris has the same time as Berlin on this date, and the second log is parsed without a
    // question.
    assert.equal((await parse(LOG)).parsed.ok, true);

    asIn('America/New_York');
    const { sourceId, timeZones } = await addLog(LOG);
    // The computer's own zone stands first, followed by those in which the session's logs were
    // read.
    assert.deepEqual(timeZones, ['America/New_York', 'Europe/Berlin', 'Europe/Paris']);
    // New York has another time than the two zones in use, so a parse without a chosen zone is
    // refused.
    const { reason } = await workspace.ask('parseSource', { sourceId });
    assert.match(
      reason,
      /read in Europe\/Berlin and Europe\/Paris time, but this computer uses America\/New_York/,
    );
    const mapping = { mappedHeaders: { Time: 'timestamp' }, dateOrder: 'auto' };
    // In January New York is five hours behind UTC and Berlin one hour ahead, so 14:30 becomes
    // 19:30 or 13:30 in UTC.
    for (const [timeZone, firstTime] of [
      ['America/New_York', '2024-01-15T19:30:00.000Z'],
      ['Europe/Berlin', '2024-01-15T13:30:00.000Z'],
    ]) {
      const candidateMapping = { ...mapping, timeZone };
      const preview = await workspace.ask('sourceGetPreview', { sourceId, candidateMapping });
      assert.deepEqual(preview.firstTime, {
        text: '2024-01-15 14:30',
        readAs: firstTime,
        assumedTimeZone: timeZone,
      });
      const parsed = await workspace.ask('parseSource', { sourceId, candidateMapping });
      // The same source is parsed once for each zone. The second parse replaces the first, so the
      // source still has one event.
      assert.deepEqual([parsed.firstTime, sources().at(-1)], [firstTime, [timeZone, 1]]);
    }
    // The column's name says UTC, so the computer's zone plays no part and none is stored.
    const zoned = await parse('UtcTime,Door\n2024-01-15 14:30,Lobby\n');
    assert.deepEqual([zoned.parsed.firstTime, sources().at(-1)], ['2024-01-15T14:30:00.000Z', [null, 1]]);
  });

  test('stays in the zone in which it was read, wherever it is opened again', async () => {
    asIn('America/New_York');
    const { sourceId, parsed } = await parse(LOG);
    asIn('Europe/Berlin');
    // The computer is now in Berlin, but the preview still reads the log in the zone stored with
    // it. Berlin is merely offered as a choice.
    const { timeZones, timeZone, firstTime } = await workspace.ask('sourceGetPreview', { sourceId });
    assert.deepEqual([timeZones, timeZone], [['Europe/Berlin', 'America/New_York'], 'America/New_York']);
    const again = await workspace.ask('parseSource', { sourceId });
    // Parsing again without a mapping gives the same answer as the first parse, down to the
    // instants.
    assert.deepEqual([firstTime.readAs, again], [parsed.firstTime, parsed]);
    assert.deepEqual(sources(), [['America/New_York', 1]]);

    const parseIn = (zone: string) => {
      const candidateMapping = { mappedHeaders: { Time: 'timestamp' }, dateOrder: 'auto', timeZone: zone };
      return workspace.ask('parseSource', { sourceId, candidateMapping });
    };
    // A zone that is chosen expressly does replace the stored one.
    await parseIn('Europe/Berlin');
    assert.deepEqual(sources(), [['Europe/Berlin', 1]]);
    // As a page has it chosen that was opened before.
    assert.deepEqual([(await parseIn('America/New_York')).ok, sources()], [true, [['America/New_York', 1]]]);
    // A name that is no time zone makes the whole mapping invalid.
    assert.match((await parseIn('Mars')).reason, /^Invalid reconstruction source mapping/);
  });

  test('is read in UTC where the time zone is unknown, and says so', async () => {
    asIn('Etc/Unknown');
    const { parsed } = await parse(LOG);
    assert.equal(parsed.firstTime, '2024-01-15T14:30:00.000Z');
    assert.deepEqual(parsed.warnings, [
      "The times were read as UTC, because this computer's time zone is unknown.",
    ]);
    // A time ending in Z names its zone itself, so nothing was assumed and there is nothing to
    // warn of.
    assert.deepEqual((await parse('Time\n2024-01-15 14:30Z\n')).parsed.warnings, []);
  });

  test('says which column may name another zone', async () => {
    asIn('Europe/Berlin');
    // In the first log the zone stands in the cells, in the others in the name of the column. The
    // Dublin log has a date in July, when clocks there are an hour ahead of the offset in its
    // header.
    const logs = {
      'Time Zone': 'Date,Time,Time Zone\n2024-01-15,14:30,Eastern Time (US & Canada)\n',
      'Event Time (UTC-05:00)': 'Event Time (UTC-05:00)\n2024-01-15 14:30\n',
      'Event Time (UTC+00:00 Dublin)': 'Event Time (UTC+00:00 Dublin)\n2024-07-15 14:30\n',
      'Occurred (EST)': 'Occurred (EST)\n2024-01-15 14:30\n',
      'Datetime [US/Eastern]': 'Datetime [US/Eastern]\n2024-01-15 14:30\n',
    };
    for (const [column, log] of Object.entries(logs)) {
      const told = `The times were read as Europe/Berlin. Check that the column "${column}" says the same.`;
      assert.deepEqual((await parse(log)).parsed.warnings, [told]);
    }
    // None of these leaves a doubt: the first time ends in Z, the second column states UTC, and in
    // the third "est" belongs to a duration and not to a time.
    for (const log of [
      'Time,Time Zone\n2024-01-15 14:30Z,UTC\n',
      'Date/Time - UTC+00:00 (M/d/yyyy)\n1/15/2024 2:30:00 PM\n',
      'Time,Duration (est)\n2024-01-15 14:30,5\n',
    ]) {
      assert.deepEqual((await parse(log)).parsed.warnings, [], log);
    }
  });

  test('says which times are in the hour that clocks repeat in autumn', async () => {
    asIn('America/New_York');
    const { parsed } = await parse('Time,Door\n2024-11-03 00:30,Lobby\n2024-11-03 01:30,Lobby\n');
    assert.deepEqual(parsed.warnings, [
      '1 row(s) are in the hour that clocks repeat in autumn, and were read as its first pass. The first is line 3.',
    ]);
  });
});

test('logs as their devices write them', async () => {
  // Each entry has a name, the log, and the expected events as time and description. The first log
  // has six values under five headers and runs backward in time, so its two events of 14:30 must
  // come out in the reverse order of the file. In the second, 02:30 and PM together give 14:30.
  const logs: readonly (readonly [what: string, log: string, events: readonly string[]])[] = [
    [
      'Event Viewer, which names no column for the messages and begins with the last event',
      'Level,Date and Time,Source,Event ID,Task Category\nError,1/15/2024 2:31:00 PM,Disk,7,None,"Bad, block"\nError,1/15/2024 2:30:00 PM,Disk,7,None,Second\nError,1/15/2024 2:30:00 PM,Disk,7,None,First\n',
      ['14:30 First', '14:30 Second', '14:31 Bad, block'],
    ],
    [
      'a till with a column for AM or PM',
      'Sale Date,Sale Time,AM/PM,Details\n01/15/2024,02:30,PM,Void\n',
      ['14:30 Void'],
    ],
    [
      'the export of a phone, with the date in both columns',
      'Timestamp: Date,Timestamp: Time,Body\n15/01/2024,15/01/2024 14:30:15(UTC+0),Hi\n',
      ['14:30 Hi'],
    ],
    ['a file without a column for the time', 'Door,Message\nLobby,Open\n', [' Open']],
  ];
  for (const [what, log, expected] of logs) {
    const { parsed, sourceId } = await parse(log);
    // The session gathers the events of all these logs, so those of the current source are picked
    // out.
    const events = workspace.db.listReconEvents(1, true).filter((event) => event.sourceId === sourceId);
    const told = events.map(({ reconTs, description }) => {
      // For an event without a time this stays an empty text, and its line then begins with a
      // space.
      const time = reconTs && new Date(reconTs).toTimeString().slice(0, 5);
      return `${time} ${description}`;
    });
    assert.deepEqual(told, expected, what);
    // A leading space therefore marks a log without times, whose notice must give the reason. For
    // the others the notice must be empty.
    assert.match(parsed.notice, told[0]?.startsWith(' ') ? /because no column is mapped/ : /^$/);
  }
});

describe('dates that can be read in two ways', () => {
  const log = (...dates: string[]) => ['Date Time,Door', ...dates.map((date) => `${date},x`)].join('\n');
  const QUESTION =
    'Select whether this source uses day/month/year, month/day/year or year/month/day before parsing.';
  const MIXED =
    'This source mixes day-first and month-first numeric dates. Select one date order before parsing.';
  // The answer is either the sentence of a refusal or the times of the events. 04/25/2024 can only
  // have the month first, which makes 03/04/2024 the fourth of March. Read as dmy instead, it has
  // no valid month, so that event has no time and comes first.
  const rows: [what: string, dates: string[], order: string, answer: string | string[]][] = [
    ['are asked about', ['03/04/2024'], 'auto', QUESTION],
    ['are asked about if they contradict each other', ['13/04/2024', '04/13/2024'], 'auto', MIXED],
    [
      'are read as the log proves',
      ['03/04/2024', '04/25/2024'],
      'auto',
      ['2024-03-04T00:00', '2024-04-25T00:00'],
    ],
    ['are read as the user says', ['03/04/2024', '04/25/2024'], 'dmy', ['', '2024-04-03T00:00']],
  ];
  for (const [what, dates, dateOrder, answer] of rows) {
    test(what, async () => {
      const candidate = { mappedHeaders: { 'Date Time': 'timestamp' }, dateOrder };
      const { parsed, events } = await parse(log(...dates), candidate);
      const expected = Array.isArray(answer) ? answer.map((time) => time && local(time)) : answer;
      // A refused parse has a reason, which is compared with the sentence. Otherwise the times of
      // the events are compared.
      assert.deepEqual(parsed.reason ?? events.map(({ reconTs }) => reconTs), expected);
      const [source] = workspace.db.listReconSources(1);
      // After a successful parse the source keeps the order that was asked for, so "auto" stays
      // "auto" even where the dates proved one.
      assert.equal(source?.dateOrder, parsed.ok ? dateOrder : source?.dateOrder);
    });
  }
});

describe('a log is refused, and nothing of it stays', () => {
  // These 20,000 commas make 20,001 columns.
  const wide = `${'a,'.repeat(20_000)}\n`;
  const rows: [what: string, content: string | Uint8Array, reason: RegExp][] = [
    ['without rows', ' \n', /^File appears to be empty\.$/],
    ['with semicolons', 'Time;Door\n1;"Lobby"\n', /separated by semicolons\. .* See line 1\.$/],
    ['below a title', 'Doors,\n\nTime,Door\n', /name all columns, but has only "Doors"\. .* See line 3\.$/],
    ['that is a workbook', Buffer.from('PK\u0003\u0004\u0014\0'), /no text file/],
    ['with an open quote', 'Time,Door\n1,"Lobby', /^Could not parse CSV: CSV contains an unterminated/],
    ['with too many columns', wide, /too many columns/],
  ];
  for (const [what, content, reason] of rows) {
    test(what, async () => {
      assert.match((await addLog(content)).reason, reason);
      // Looks at both places where something could remain, the stored copies and the sources in
      // the database.
      assert.deepEqual([workspace.originals(), workspace.db.listReconSources(1)], [[], []]);
    });
  }

  test('that is larger than the limit', async () => {
    const path = workspace.choose('large.csv', 'Time');
    // Extends the file to one byte more than the limit, without having to write that much content.
    fs.truncateSync(path, 256 * 1024 ** 2 + 1);
    const { reason } = await workspace.ask('sourceAdd', {});
    assert.equal(reason, 'Could not read file: Reconstruction CSV exceeds the 256 MB import limit.');
  });

  test('of an archived case', async () => {
    workspace.db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'");
    // This ends in a thrown error, unlike the logs above, which are answered with a reason.
    await assert.rejects(addLog('Time\n1'), /Archived cases are read-only/);
    assert.deepEqual(workspace.originals(), []);
  });

  test('that is no CSV file', async () => {
    // The content would be a valid log, so it is the ending of the name that is refused.
    await assert.rejects(addLog('Time\n1', 'doors.txt'), /Unsupported reconstruction source type \.txt/);
  });
});

test('only commas, or repeated headers, make a log without times', async () => {
  // Empty headers are not the same as an empty file: the log is accepted and gives no events.
  assert.deepEqual((await parse(',,\n,,\n')).parsed.eventCount, 0);
  const { parsed, events } = await parse('Door,Door\nfirst,last\n');
  // Of two columns with the same name, the value of the last one is kept.
  assert.deepEqual([parsed.eventCount, events[0]?.device], [1, 'last']);
});

test('of a giant cell or column name, the preview shows only the beginning', async () => {
  const giant = 'x'.repeat(2_000_000);
  const added = await addLog(`${giant},Note\n${giant},${giant}\n`);
  const [name = '', note] = added.headers;
  // The long name is shortened already in the answer to the import, while the short one stays
  // whole.
  assert.deepEqual([name.length, note], [1001, 'Note']);
  assert.match(added.preview[0].Note, /^x{200}…$/);
  // The shortened name is the one a page receives, so the mapping has to work with it as the key.
  const mapping = { mappedHeaders: { [name]: 'timestamp', Note: 'description' }, dateOrder: 'auto' };
  const preview = await workspace.ask('sourceGetPreview', {
    sourceId: added.sourceId,
    candidateMapping: mapping,
  });
  // The log holds six million characters, but the three answers together must stay below 20,000.
  assert.ok(JSON.stringify([added, preview, await workspace.ask('sourceList')]).length < 20_000);
  await workspace.ask('parseSource', { sourceId: added.sourceId, candidateMapping: mapping });
  // Only what is shown gets shortened. The event keeps the full text.
  assert.equal(workspace.db.listReconEvents(1)[0]?.description, giant);
});

test('a template that fits every column maps the log without a question', async () => {
  // The template has its names in lower case and the log has them capitalized. It fits all the
  // same, and the mapping uses the log's spelling.
  const mappedHeaders = { when: 'timestamp', where: 'device' };
  await workspace.ask('templateSave', { name: 'Till', category: 'access', mappedHeaders, dateOrder: 'dmy' });
  const log = 'When,Where\n03/04/2024,Till 1\n';
  const { autoParse, autoTemplate, mapping, sourceId } = await addLog(log);
  assert.deepEqual(
    [autoParse, autoTemplate, mapping],
    [true, 'Till', { When: 'timestamp', Where: 'device' }],
  );
  assert.equal((await workspace.ask('parseSource', { sourceId })).eventCount, 1);
  // The date could be read in both ways, and the template's dmy makes it the third of April.
  assert.equal(workspace.db.listReconEvents(1)[0]?.reconTs, local('2024-04-03T00:00'));

  // Another device may write its dates in another order.
  const other = await addLog('When,Where,What\n03/04/2024,Till 1,Sale\n');
  // One more column and the template no longer fits exactly, so its date order isn't taken over
  // and the user is asked.
  assert.deepEqual([other.dateOrder, other.dateOrderRequired], ['auto', true]);

  // There is no month 25, so this date proves mdy against the template's dmy. The log is not
  // parsed by itself, and neither order is stored.
  const contradicting = await addLog('When,Where\n04/25/2024,Till 1\n');
  assert.deepEqual([contradicting.autoParse, contradicting.dateOrderRequired], [false, true]);
  assert.equal(contradicting.dateOrder, 'auto');
});

test('a correction is kept from a new parse', async () => {
  const { sourceId, events } = await parse('Time,Door\n2024-01-15 14:30,Lobby\n');
  await workspace.ask('eventUpdate', { eventId: events[0]?.id, patch: { device: 'Dock' } });
  // A parse replaces the events of its source, and the corrected door would be lost with them.
  const { reason } = await workspace.ask('parseSource', { sourceId });
  assert.match(reason, /blocked because this source contains analyst work/);
  assert.equal(workspace.db.listReconEvents(1)[0]?.device, 'Dock');
});

test('a change of a log that another user has removed is refused', async () => {
  const { sourceId } = await addLog('Time,Door\n2024-01-15 14:30,Lobby\n');
  await workspace.ask('sourceRemove', { sourceId });
  // The id is still the one from before the removal, as a page would have it that hasn't been
  // loaded again.
  for (const patch of [{ timeOffsetSeconds: 5 }, { sourcePrecedence: 1 }]) {
    const answer = await workspace.ask('sourceUpdate', { sourceId, patch });
    assert.deepEqual(answer, { ok: false, reason: 'Source not found' });
  }
});

test('a log whose copy was changed is neither shown nor parsed', async () => {
  const { sourceId } = await addLog('Time,Door\n2024-01-15 14:30,Lobby\n');
  const [source] = workspace.db.listReconSources(1);
  // Shows that the log could be read before its copy is altered, so the refusals below are due to
  // the change.
  assert.equal((await workspace.ask('sourceGetPreview', { sourceId })).preview[0].Door, 'Lobby');
  // The new content also has an open quote. The answer must still speak of the change, so the copy
  // has to be compared before it is parsed.
  alterOriginal(source?.filePath ?? '', 'Time,Door\n2024-01-15 14:30,"Dock\n');
  for (const verb of ['sourceGetPreview', 'parseSource']) {
    assert.match((await workspace.ask(verb, { sourceId })).reason, /has changed since import/);
  }
});

test('a mapping that a colleague has stored meanwhile is not replaced unseen', async () => {
  const { sourceId } = await addLog('Time,Door\n03/04/2024 14:30,Lobby\n');
  const mappedHeaders = { Time: 'timestamp' };
  const [{ mappedHeaders: guessed, dateOrder, timeZone } = {}] = workspace.db.listReconSources(1);
  // What a page saw when it was loaded. The parse compares it with what is stored now.
  const expected = { mappedHeaders: guessed, dateOrder, timeZone };
  const parseAs = (order: string) =>
    workspace.ask('parseSource', {
      sourceId,
      candidateMapping: { mappedHeaders, dateOrder: order, expected },
    });
  assert.equal((await parseAs('dmy')).ok, true);
  // The first parse has stored dmy, but this request still expects the state before it and is
  // refused, so dmy stays.
  await assert.rejects(parseAs('mdy'), /“doors\.csv” is now read in another way \(Ana, .*replaced\)/);
  assert.equal(workspace.db.listReconSources(1)[0]?.dateOrder, 'dmy');
});

test('a user who signs out during a parse leaves the events as they were', async () => {
  const { sourceId } = await parse('Time,Door\n2024-01-15 14:30,Lobby\n');
  // Not awaited, so that the user signs out while the parse is still under way.
  const parsing = workspace.ask('parseSource', { sourceId });
  workspace.state.isSignedIn = false;
  await assert.rejects(parsing, /Not authenticated/);
  // The event of the first parse is still there, neither removed nor doubled.
  assert.equal(workspace.db.listReconEvents(1).length, 1);
});

test('the summary of a session is saved as it is when its place has been chosen', async () => {
  await parse('Time,Door\n2024-01-15 14:30,Lobby\n');
  const saved = await workspace.ask('exportPdf');
  assert.equal(saved.ok, true);
  // The workspace's printer leaves readable text in the file, so the content of the summary can be
  // searched.
  assert.match(
    fs.readFileSync(saved.filePath, 'utf8'),
    /Night.*1 source -\s0 video clips -\s0 map clips -\s1 event included/s,
  );
  assert.match(workspace.dialogs[0]?.defaultPath ?? '', /C-1_Reconstruction_Night\.pdf$/);
  const [row] = workspace.auditRows();
  assert.deepEqual([row?.message, row?.meta.sessionId], ['Timeline Reconstruction PDF exported: Night', 1]);

  // The dialog now gives no path, which counts as canceled and not as a failure.
  workspace.state.chosenPath = '';
  assert.deepEqual(await workspace.ask('exportPdf'), { ok: false, canceled: true });
  workspace.state.chosenPath = saved.filePath;
  const exporting = workspace.ask('exportPdf');
  // Changed right after the request was sent. The note must still appear, because the session is
  // read again once the place is chosen.
  workspace.db.updateReconSession(1, { notes: 'Later' }, 'Bob');
  assert.equal((await exporting).ok, true);
  assert.match(fs.readFileSync(saved.filePath, 'utf8'), /Later/);

  const late = workspace.ask('exportPdf');
  // The session was found when the export began, but is gone when its data are gathered. The error
  // arrives as a reason and isn't thrown.
  workspace.db.deleteReconSession(1, 'Bob');
  assert.match((await late).reason, /The reconstruction changed\. Reload and try again\./);
});
