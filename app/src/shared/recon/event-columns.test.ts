/*
 * Tests the column form of events: joining and splitting it, marking events that share a time, and
 * replacing the events of one log. The tests build events as records, turn them into columns, and
 * compare ids or whole records afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { deflateRawSync } from 'node:zlib';
import {
  findEventConflicts,
  joinEventColumns,
  type ReconEventValues,
  replaceEvents,
  splitEventColumns,
  unpackReconEvents,
} from './event-columns.ts';

/**
 * The source id needs more than 32 bits and the manual order is negative, so a narrower or
 * unsigned column would spoil them.
 */
const event = (id: number, time: number, device: string, isExcluded = false): ReconEventValues => ({
  id,
  sourceId: 2 ** 40,
  time,
  manualOrder: -1,
  category: 'access',
  eventType: '',
  title: '',
  description: '',
  device,
  person: 'Çelik',
  location: '',
  isExcluded,
});

test('events survive the way to the page in columns', async () => {
  // NaN stands for an event without a time. It survives because times travel as raw floats; JSON
  // would make it null.
  const events = [event(1, Number.NaN, 'Dock'), event(2, 5, 'Lobby'), event(3, 5, 'Dock', true)];
  const packed = Buffer.from(deflateRawSync(joinEventColumns(events.length, events))).toString('base64');
  const { count, texts, ...columns } = await unpackReconEvents({ packed });
  const read = Array.from({ length: count }, (_, index) => ({
    ...event(columns.id[index] ?? 0, columns.time[index] ?? 0, texts[columns.device[index] ?? 0] ?? ''),
    sourceId: columns.sourceId[index],
    manualOrder: columns.manualOrder[index],
    person: texts[columns.person[index] ?? 0],
    isExcluded: columns.isExcluded[index] === 1,
  }));
  assert.deepEqual(read, events);
  assert.equal(texts.length, new Set(texts).size);
});

test('events at one time conflict, unless they are excluded or have no time', () => {
  const conflicts = (times: number[], excluded: number[]) => [
    ...findEventConflicts({ time: Float64Array.from(times), isExcluded: Uint8Array.from(excluded) }),
  ];
  assert.deepEqual(conflicts([Number.NaN, Number.NaN, 5, 7, 7], [0, 0, 0, 0, 0]), [0, 0, 0, 1, 1]);
  // The excluded event between two others at 7 is skipped, so those two still meet and are marked.
  assert.deepEqual(conflicts([5, 5, 7, 7, 7], [1, 0, 0, 1, 0]), [0, 0, 1, 0, 1]);
});

test('a log read again takes its place among the others', () => {
  const columnsOf = (events: ReconEventValues[]) =>
    splitEventColumns(joinEventColumns(events.length, events).buffer);
  const ofSource = (sourceId: number, values: ReconEventValues) => ({ ...values, sourceId });
  const { NaN: none } = Number;
  const events = columnsOf([
    ofSource(1, event(1, none, 'Dock')),
    ofSource(2, event(2, 5, 'Lobby')),
    ofSource(1, event(3, 5, 'Dock')),
    ofSource(2, event(4, 9, 'Lobby')),
  ]);
  const changed = columnsOf([
    ofSource(2, event(5, none, 'Roof')),
    ofSource(2, event(6, 5, 'Dock')),
    ofSource(2, event(7, 10, 'Lobby', true)),
  ]);
  const replaced = replaceEvents(events, {
    changed,
    isReplaced: (row) => events.sourceId[row] === 2,
    // Lower comes first, so source 2 (-2) precedes source 1 (-1) at equal times.
    precedenceOf: (sourceId) => -sourceId,
  });
  // Events without a time sort before all others, hence 5 and 1. At time 5, event 6 precedes 3 by
  // its source. Events 2 and 4 are gone.
  assert.deepEqual([...replaced.id], [5, 1, 6, 3, 7]);
  assert.deepEqual([...replaced.isExcluded], [0, 0, 0, 0, 1]);
  // Places in the changed columns pointed into their own texts, so they are looked up in the
  // merged ones.
  const devices = Array.from(replaced.device, (place) => replaced.texts[place]);
  assert.deepEqual(devices, ['Roof', 'Dock', 'Dock', 'Dock', 'Lobby']);
});
