/*
 * Exercises the path from a log's header row to a mapping of columns to event fields. A guess is
 * made from the headers first, a saved template may then override it, and only after that is a
 * vague header such as "State" considered as the event type. The same mapping object is passed
 * along and changed in place, so the order of these calls matters. Template choice, UTC detection,
 * column lookup and header signatures are checked on their own with plain header lists.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MappedHeaders, ReconMappingTemplate } from '../../../shared/recon/recon-records.ts';
import {
  applyReconMappingTemplate,
  buildHeaderSignatureHash,
  columnOf,
  guessEventType,
  guessMapping,
  namesUtc,
  selectReconMappingTemplate,
  selectReconMappingTemplatePrefill,
} from './column-mapping.ts';

test('columns are guessed by their headers', () => {
  // Each expected string has one entry per header, empty if the column stays unmapped.
  // Whole-header matches give .95, partial ones .65, a date and time pair .8, and a lone date or a
  // late event type .7. In "Date,Time,Timestamp" the pair stays empty because "Timestamp" matches
  // whole and fills the field first.
  const logs: readonly (readonly [headers: string, fields: string])[] = [
    ['Event Time,Event Type,Door,Cardholder', 'timestamp .65,event_type .65,device .95,person .95'],
    ['EventTime,Zone,Alarm Zone', 'timestamp .95,location .95,device .65'],
    ['Date,Time,Event,Door', 'timestamp .8,_time_part .8,event_type .7,device .95'],
    ['Time,Event', 'timestamp .65,event_type .7'],
    ['Time,Status,State,Zone', 'timestamp .65,,event_type .7,location .95'],
    ['Time,Status,Event Type', 'timestamp .65,,event_type .65'],
    ['Time,Store,City,State,Zip Code', 'timestamp .65,location .95,,,'],
    ['Time,Address,State,Postal Code,Status', 'timestamp .65,,,,event_type .7'],
    ['Time,Capacity,State', 'timestamp .65,,event_type .7'],
    ['Date,Card Holder Name', 'timestamp .7,'],
    ['site_name,Store Name,__proto__', 'source_system .95,location .65,'],
    ['Door,Door', 'device .95,device .95'],
    ['event_date,event_time,Door', 'timestamp .8,_time_part .8,device .95'],
    ['Sale Time,AM/PM,Sale Date', '_time_part .8,_half_day .8,timestamp .8'],
    ['Date (UTC),Time (UTC)', 'timestamp .8,_time_part .8'],
    ['Date,Time,Timestamp', ',,timestamp .95'],
    ['Date,Time,Response Time', 'timestamp .8,_time_part .8,'],
    ['Start Date,Start Time,End Date,End Time', 'timestamp .8,_time_part .8,,'],
    ['Level,TimeCreated,Column 3', ',timestamp .95,description .65'],
    ['Level,Date and Time,Task Category', ',timestamp .65,'],
    ['Level,Time', 'location .95,timestamp .65'],
    ['Begin Time (UTC),Lap Time (s)', 'timestamp .65,'],
    ['Date,Time,Time Zone,Alarm Zone', 'timestamp .8,_time_part .8,,device .65'],
    ['TimeGenerated [UTC],Computer', 'timestamp .65,'],
  ];
  for (const [headers, fields] of logs) {
    const mapping = guessMapping(headers.split(','));
    // Must follow the guess: it returns at once if a header already gave the event type, and
    // otherwise picks only from columns still free.
    guessEventType(mapping, headers.split(','), null);
    const found = headers.split(',').map((header) => {
      // Unmapped headers hold 0, which is falsy and gives the empty entry. The maps are keyed by
      // header, so both columns of "Door,Door" read the same entry.
      const certainty = mapping.confidence.get(header);
      return certainty ? `${mapping.fields.get(header)} ${String(certainty).slice(1)}` : '';
    });
    assert.equal(found.join(), fields, headers);
  }
});

test('a header tells that its times are in UTC', () => {
  for (const header of [
    'UtcTime',
    'utc_time',
    'utctime',
    'Timestamp (UTC)',
    'TimeGenerated [UTC]',
    'Created GMT',
    'Time (UTC/GMT)',
    'Date/Time - UTC+00:00 (M/d/yyyy)',
    'Time (GMT+0)',
    'Event Time (UTC+00:00) Monrovia, Reykjavik',
    'Event Time ((UTC) Coordinated Universal Time)',
  ])
    assert.ok(namesUtc(header), header);
  // A non-zero offset is cut out together with its "utc" or "gmt": "Time (GMT+1)" is reduced to
  // "time_", which names no zone. "Outcome" and "Mgmt Time" hold the letters only inside a word.
  for (const header of [
    ...['Time', 'Outcome', 'Mgmt Time', 'Time (GMT+1)', 'Time (UTC +01:00)'],
    ...[
      'Time (UTC+00:30)',
      'Time (GMT+01)',
      'Timestamp (UTC/GMT -05:00)',
      'Time (GMT/UTC+1)',
      'Time (UTC\u221205:00)',
      'Event Time (UTC+00:00 Dublin, Edinburgh, Lisbon, London)',
      '(UTC+00:00) Dublin, Edinburgh, Lisbon, London',
      'Event Time (UTC) Dublin, Edinburgh, Lisbon, London',
    ],
  ])
    assert.ok(!namesUtc(header), header);
});

const template = (mappedHeaders: MappedHeaders, category = 'access'): ReconMappingTemplate => ({
  id: 1,
  name: Object.keys(mappedHeaders).join(),
  category,
  mappedHeaders,
  dateOrder: 'auto',
  createdAt: '',
  updatedAt: '',
});

test('a template is applied without a question only if it alone fits every column', () => {
  // An empty field still counts as a known column, so this template fits "Door" and "Time" in any
  // letter case. The blank header is dropped before comparing.
  const doors = template({ time: 'timestamp', DOOR: '' }, 'pos');
  const headers = ['Door', 'Time', ''];
  assert.equal(selectReconMappingTemplate([doors, template({ Door: 'device' })], headers), doors);
  assert.equal(selectReconMappingTemplate([doors, doors], headers), null);
  assert.equal(selectReconMappingTemplate([doors], ['Door', 'Time', 'door']), null);
  // The columns fit, but without a timestamp the template is not applied unasked.
  assert.equal(selectReconMappingTemplate([template({ time: 'device', door: '' })], headers), null);
  assert.equal(selectReconMappingTemplatePrefill([doors, template({})], 'pos'), doors);
  assert.equal(selectReconMappingTemplatePrefill([doors, doors], 'pos'), null);

  const mapping = guessMapping(headers);
  // "Time" changes from the guessed timestamp to person, the empty "DOOR" leaves the guessed
  // device alone, and "Gone" is skipped for want of a column.
  applyReconMappingTemplate(mapping, headers, template({ time: 'person', DOOR: '', Gone: 'device' }));
  assert.deepEqual(Object.fromEntries(mapping.fields), { Door: 'device', Time: 'person' });
  assert.equal(mapping.confidence.get('Time'), 1);
});

test('a state or status is the event type only if the template says nothing else', () => {
  const headers = ['Time', 'State', 'Message'];
  // "Seen" is no column of this log, so "State" stays undecided and is taken. An empty "STATE"
  // does decide it, and leaves no event type.
  const cases: readonly (readonly [mapped: MappedHeaders, eventType: string | undefined])[] = [
    [{ Seen: 'timestamp' }, 'State'],
    [{ Time: 'timestamp', STATE: '' }, undefined],
    [{ Message: 'event_type' }, 'Message'],
  ];
  for (const [mapped, eventType] of cases) {
    const mapping = guessMapping(headers);
    applyReconMappingTemplate(mapping, headers, template(mapped));
    guessEventType(mapping, headers, template(mapped));
    const [found] = [...mapping.fields].filter(([, field]) => field === 'event_type');
    assert.equal(found?.[0], eventType, JSON.stringify(mapped));
  }
});

test('of several columns for one field, the last of the mapping counts', () => {
  const headers = ['Time', 'Seen', 'Time', 'Door'];
  assert.equal(
    columnOf('timestamp', headers, { Seen: 'timestamp', Time: 'timestamp', Gone: 'timestamp' }),
    2,
  );
  // A "Door" column exists, but only the mapping given counts; nothing is guessed here.
  assert.equal(columnOf('device', headers, { Time: 'timestamp' }), -1);
});

test('the signature ignores order, letter case and repetition', () => {
  // Both lists come down to door, event and time: "door " is trimmed into a duplicate and the
  // empty header is dropped.
  assert.equal(
    buildHeaderSignatureHash(['Time', 'Door', 'Event', 'door ', '']),
    buildHeaderSignatureHash(['event', 'DOOR', 'time']),
  );
});
