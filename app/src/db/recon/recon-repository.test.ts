/*
 * Runs the reconstruction repository against a real test database. Before each test, a new session
 * with one log is made in case 1; most tests then store events, clips or corrections and look at
 * the lists, the `logs` table or the error. Where two users matter, “Ben” makes the change that
 * “Ann” hasn't seen yet. Some tests write by SQL to set up a state, such as an archived case or an
 * unreadable payload.
 */
import assert from 'node:assert/strict';
import { beforeEach, describe, test } from 'node:test';
import { findEventConflicts, unpackReconEvents } from '../../shared/recon/event-columns.ts';
import { openTestDatabase } from '../test-database.ts';
import { createEventLists } from './event-lists.ts';
import { fillLogValues } from './log-values.ts';
import type { ReconLogEvent } from './parsed-log.ts';
import { createReconRepository } from './recon-repository.ts';
import type { NewReconSource } from './recon-sources.ts';
import { logEvent, parsedLogOf } from './test-parsed-log.ts';

const ANN = 'Ann';
/**
 * The tests choose their own events, so `rowCount` here needn't match how many are stored.
 */
const LOG: NewReconSource = {
  category: 'access',
  sourceName: 'doors.csv',
  filePath: 'doors.csv',
  fileSize: 5,
  fileHash: 'a'.repeat(64),
  rowCount: 3,
  originalHeaders: ['1', 'Door'],
  mappedHeaders: { 1: 'timestamp' },
  dateOrder: 'auto',
  templateName: null,
  mappingConfidence: 0.5,
  importedFrom: 'C:\\doors.csv',
};

let database: ReturnType<typeof openTestDatabase>;
let recon: ReturnType<typeof createReconRepository>;
let sessionId: number;
let sourceId: number;

// The order matters: the log needs the id of the session, and both need the new database.
beforeEach(() => {
  database = openTestDatabase({}, { status: 'Archived', archived: 1 });
  recon = createReconRepository(database.unit);
  sessionId = recon.createReconSession(1, { title: 'Night' }, ANN);
  sourceId = recon.addReconSource(sessionId, LOG, ANN);
});

/**
 * `JSON.parse` makes `__proto__` an ordinary key, but assigning it to a plain object would set the
 * prototype. Each event carries it, so code that copies a payload meets this case.
 */
const event = (parsedTs: string, device = 'Door'): ReconLogEvent =>
  logEvent({ parsed_ts: parsedTs, device, raw_payload_json: '{"__proto__":"x"}' });

/**
 * Takes the place of the log's earlier events: a second call leaves just the second list.
 */
const replaceEvents = (source: number, events: readonly ReconLogEvent[]) =>
  recon.bulkInsertReconEvents(sessionId, source, parsedLogOf(events), ANN);

const times = () => recon.listReconEvents(sessionId, true).map(({ reconTs }) => reconTs);
/** By the host's rule, which the page's must agree with. */
async function conflicts(): Promise<boolean[]> {
  // Excluded events are asked for in both forms, since the two results are compared position by
  // position.
  const found = recon.listReconEvents(sessionId, true).map(({ conflictFlag }) => conflictFlag);
  const columns = await unpackReconEvents(recon.packReconEvents(sessionId, { includeExcluded: true }));
  // Fails inside the helper if the two rules disagree, before a test compares the result with its
  // own list.
  assert.deepEqual([...findEventConflicts(columns)].map(Boolean), found);
  return found;
}
const firstEvent = () => recon.listReconEvents(sessionId, true)[0]?.id ?? 0;
const lastAudit = () => database.audit().at(-1);

/**
 * The two times are ten seconds apart, so an offset of 10 turns `NOON` into `LATER`.
 */
const NOON = '2024-01-01T12:00:00.000Z';
const LATER = '2024-01-01T12:00:10.000Z';

test('a clock offset counts from the parsed times, and leaves events without a time alone', () => {
  replaceEvents(sourceId, [event(NOON), event('')]);
  recon.updateReconSource(sourceId, { timeOffsetSeconds: 7 }, ANN);
  recon.updateReconSource(sourceId, { timeOffsetSeconds: 10 }, ANN);
  // Offsets don't add up: 7 and then 10 give 12:00:10, not 12:00:17. The event without a time
  // stays empty and is listed first.
  assert.deepEqual(times(), ['', LATER]);
  const lastMeta = database.db.prepare('SELECT meta_json FROM logs ORDER BY id DESC').pluck().get();
  assert.match(String(lastMeta), /"Clock offset of “doors\.csv”","before":"7 seconds","after":"10 seconds"/);

  // One value isn't a number, and the other lies far beyond the range of a JavaScript date, which
  // ends at 8.64e15 ms.
  for (const refused of ['soon', 1e18]) {
    assert.throws(() => recon.updateReconSource(sourceId, { timeOffsetSeconds: refused }, ANN), /offset/);
  }
  // The refused offsets have changed neither the events nor the log's own record.
  assert.deepEqual([times()[1], recon.listReconSources(sessionId)[0]?.timeOffsetSeconds], [LATER, 10]);
  replaceEvents(sourceId, [event(NOON)]);
  assert.deepEqual(times(), [LATER], 'a new parse keeps the offset');
});

test('a colleague’s change is neither replaced nor lost', () => {
  recon.updateReconSource(sourceId, { timeOffsetSeconds: 7 }, 'Ben');
  // `seen` is the offset that the page showed. The stored one is 7, so a page that still shows 0
  // is refused, and one that shows 7 may set 10.
  const change = (seen: number) => ({ timeOffsetSeconds: 10, expected: { timeOffsetSeconds: seen } });
  assert.throws(() => recon.updateReconSource(sourceId, change(0), ANN), {
    code: 'QEL_CHANGED_MEANWHILE',
    message: /^The clock offset of “doors\.csv” is now 7 seconds \(Ben, .*updated\)/,
  });
  recon.updateReconSource(sourceId, change(7), ANN);
  assert.equal(recon.listReconSources(sessionId)[0]?.timeOffsetSeconds, 10);

  recon.updateReconSession(sessionId, { notes: 'Gate open\nDog barks' }, 'Ben');
  // Ann saw only the first line and changed it. The merge takes her line and keeps the second one,
  // which Ben had added.
  const patch = { notes: 'Gate shut', expected: { notes: 'Gate open' } };
  const { notes } = recon.updateReconSession(sessionId, patch, ANN);
  assert.deepEqual([notes, recon.getReconSession(sessionId)?.notes], Array(2).fill('Gate shut\nDog barks'));

  const film = { filePath: 'cam.mp4', fileSize: 1, label: 'cam', durationMs: 1000, originalName: 'cam.mp4' };
  const [clipId = 0] = recon.addReconClips(sessionId, [{ ...film, fileHash: '', importedFrom: '' }], ANN);
  recon.updateReconClip(clipId, { label: 'Gate' }, 'Ben');
  // The new label is the same in both calls; what decides is whether the label that the page
  // showed is still the stored one.
  const name = (label: string) => recon.updateReconClip(clipId, { label: 'Yard', expected: { label } }, ANN);
  assert.throws(() => name('cam'), { message: /^The clip's label is now “Gate” \(Ben, .*updated\)/ });
  name('Gate');
  assert.equal(recon.getReconClip(clipId)?.label, 'Yard');
  recon.updateReconClip(clipId, { notes: 'Gate open' }, 'Ben');
  // Both texts changed the same line “Gate”, so neither wins: the stored line comes first, the
  // sent one second, and the conflict is reported.
  const noted = recon.updateReconClip(clipId, { notes: 'Gate shut', expected: { notes: 'Gate' } }, ANN);
  assert.deepEqual([noted.hasConflict, recon.getReconClip(clipId)?.notes], [true, 'Gate open\nGate shut']);

  replaceEvents(sourceId, [event(NOON, 'Gate\nNorth')]);
  const eventId = firstEvent();
  // What Ann's page showed before Ben's correction; both of her later edits are measured against
  // these values.
  const seen = { device: 'Gate\nNorth', person: '', reviewNote: '', isExcluded: false };
  recon.updateReconEvent(eventId, { device: 'Dock', reviewNote: 'By the guard', isExcluded: true }, 'Ben');
  // Three outcomes in one patch: the person was untouched by Ben and is taken, the notes are
  // merged, and the exclusion is no conflict because both set the same value.
  recon.updateReconEvent(
    eventId,
    { person: 'Kim', reviewNote: 'On film', isExcluded: true, expected: seen },
    ANN,
  );
  const { person, reviewNote } = recon.getReconEvent(eventId) ?? {};
  assert.deepEqual([person, reviewNote], ['Kim', 'By the guard\nOn film']);
  // A device can't be merged as notes are, so Ann's “Hall” is refused until her page shows “Dock”.
  const correct = (device: string) =>
    recon.updateReconEvent(eventId, { device: 'Hall', expected: { device } }, ANN);
  assert.throws(() => correct(seen.device), {
    message: /^This event: device is now “Dock” \(Ben, .*updated\)/,
  });
  correct('Dock');
  assert.equal(recon.getReconEvent(eventId)?.device, 'Hall');
});

test('videos lie on the timeline one after the other, and have no time until somebody gives it', () => {
  const film = (label: string, durationMs: number) => ({
    ...{ label, durationMs, filePath: label, originalName: label },
    ...{ fileSize: 1, fileHash: '', importedFrom: '' },
  });
  // The clip of length 0 doesn't move the sum, so the second and the third clip share 12:00:10.
  const films = [film('gate', 10_000), film('of unknown length', 0), film('yard', 1000)];
  const [gate = 0, , yard = 0] = recon.addReconClips(sessionId, films, ANN, Date.parse(NOON));
  const placesOf = (clipId: number) => {
    const { clipStartAt, clipEndAt, assumedStartAt } = recon.getReconClip(clipId) ?? {};
    return [clipStartAt, clipEndAt, assumedStartAt];
  };
  // The first two columns stay null: a place that was only assumed must not appear as a time that
  // somebody gave.
  assert.deepEqual(
    recon.listReconClips(sessionId).map(({ id }) => placesOf(id)),
    [NOON, LATER, LATER].map((time) => [null, null, time]),
  );
  // A change of another field leaves the assumed start alone.
  recon.updateReconClip(yard, { label: 'Yard' }, ANN);
  assert.deepEqual(placesOf(yard), [null, null, LATER]);

  // Lies on another day than `NOON`, so that the search below can tell a given time from an
  // assumed one.
  const given = '2023-12-12T21:00:00.000Z';
  recon.updateReconClip(gate, { clipStartAt: given }, 'Ben');
  assert.deepEqual(placesOf(gate), [given, null, null]);
  // Joins the details of all audit rows into one text, to show that no assumed time was recorded
  // as if it were a fact.
  const recorded = database.db.prepare('SELECT group_concat(meta_json) FROM logs').pluck().get();
  assert.doesNotMatch(String(recorded), /2024-01-01T12/);
  // Clearing the given time doesn't bring back the assumed one, so the clip has no place at all.
  recon.updateReconClip(gate, { clipStartAt: null }, ANN);
  assert.deepEqual(placesOf(gate), [null, null, null]);
});

test('events of several logs at one time conflict until one of them is excluded', async () => {
  const other = recon.addReconSource(sessionId, LOG, ANN);
  replaceEvents(sourceId, [event(NOON), event(LATER), event('')]);
  replaceEvents(other, [event(NOON), event('')]);
  // The order is two events without a time, two at noon, one later. Only the noon pair conflicts;
  // two missing times don't count as the same time. Nothing here calls `recomputeReconConflicts`,
  // so storing events and correcting them must renew the marks themselves.
  assert.deepEqual(await conflicts(), [false, false, true, true, false]);
  const noon = recon.listReconEvents(sessionId).find(({ reconTs }) => reconTs === NOON);
  recon.updateReconEvent(noon?.id ?? 0, { isExcluded: true }, ANN);
  assert.deepEqual(await conflicts(), [false, false, false, false, false]);
});

test('whole records are not read without end', () => {
  // Yields rows forever, so the test ends only if the reader stops at a limit. A statement object
  // with this one method is enough, since nothing else is called.
  function* iterate() {
    for (;;) yield {};
  }
  const lists = createEventLists(database.db, { stmtListAllReconEvents: { iterate } } as never);
  assert.throws(() => lists.listReconEvents(sessionId, true), /too many events/);
});

describe('a correction', () => {
  // `stored` is a SET clause that puts the event in its state before the correction; `isChange`
  // tells whether the patch must leave a trace. The last case is a change because null and 0
  // differ in the flag's column, though both mean that the event isn't excluded.
  const rows: [what: string, stored: string, patch: object, isChange: boolean][] = [
    ['of nothing', '', {}, false],
    ['that repeats what is stored', `device = 'Door'`, { device: 'Door', reviewNote: '' }, false],
    ['of a text', '', { reviewNote: 'Checked' }, true],
    ['over fields that can’t be read', `corrected_fields_json = '{'`, { device: 'Gate' }, true],
    ['of a flag that was never set', 'is_excluded = NULL', { isExcluded: false }, true],
  ];
  for (const [what, stored, patch, isChange] of rows) {
    test(what, () => {
      replaceEvents(sourceId, [event(NOON)]);
      const eventId = firstEvent();
      // Written past the repository, so this setup adds no audit row and no editor.
      if (stored) database.db.exec(`UPDATE recon_events SET ${stored}`);
      const before = database.audit().length;
      recon.updateReconEvent(eventId, patch, ANN);
      // A change gives exactly one audit row, and a patch that changes nothing gives none.
      assert.equal(database.audit().length - before, Number(isChange));
      assert.equal(recon.listReconEvents(sessionId)[0]?.editedBy, isChange ? ANN : null);
    });
  }
});

test('a correction keeps what the log says, until the event says it again', () => {
  replaceEvents(sourceId, [event(NOON)]);
  const eventId = firstEvent();
  // Each call builds on the correction before it, so the order of the four checks matters.
  const keptAfter = (patch: object) => {
    recon.updateReconEvent(eventId, patch, ANN);
    return recon.getReconEvent(eventId)?.correctedFields;
  };
  // The note and the exclusion are the analyst's own and have no counterpart in the log, so
  // nothing is kept for them.
  assert.deepEqual(keptAfter({ reviewNote: 'Checked', isExcluded: true }), {});
  assert.deepEqual(keptAfter({ device: 'Gate' }), { device: 'Door' });
  // The device still has “Door”, not the “Gate” of the correction in between. An empty person is
  // kept too, as the log's value was empty.
  assert.deepEqual(keptAfter({ device: 'Dock', person: 'Ann' }), { device: 'Door', person: '' });
  // The device says what the log says again, so its entry goes, while that of the person stays.
  assert.deepEqual(keptAfter({ device: 'Door' }), { person: '' });
});

test('what the log says is added to earlier corrections', () => {
  recon.updateReconSource(sourceId, { mappedHeaders: { Door: 'device', Who: 'person' } }, ANN);
  replaceEvents(sourceId, [event(NOON, 'Gate'), event(LATER, 'Gate')]);
  // Makes both events look corrected without kept values. The first payload says “Dock” where the
  // event says “Gate”; the second can't be parsed.
  database.db.exec(`
    UPDATE recon_events SET edited_at = '${NOON}', raw_payload_json = '{"Door":"Dock","Who":""}';
    UPDATE recon_events SET raw_payload_json = '{' WHERE parsed_ts = '${LATER}'`);
  fillLogValues(database.db)?.();
  const kept = database.db.prepare('SELECT corrected_fields_json FROM recon_events').pluck().all();
  // The person is empty in both the payload and the event, so only the device is kept. The
  // unreadable payload gives an empty record instead of an error.
  assert.deepEqual(kept, ['{"device":"Dock"}', '{}']);
  // With each corrected event filled, there is no work left and no function is returned.
  assert.equal(fillLogValues(database.db), undefined);
});

test('analyst work freezes the mapping, but not the clock of a source', () => {
  replaceEvents(sourceId, [event(NOON)]);
  recon.updateReconEvent(firstEvent(), { reviewNote: 'Checked' }, ANN);
  // The note is emptied again on purpose: an event that was once corrected still counts as analyst
  // work.
  recon.updateReconEvent(firstEvent(), { reviewNote: '' }, ANN);
  for (const patch of [{ mappedHeaders: {} }, { dateOrder: 'dmy' }]) {
    assert.throws(() => recon.updateReconSource(sourceId, patch, ANN), {
      code: 'RECON_ANALYST_WORK_PRESERVED',
    });
  }
  // An offset only moves the times and needs no new parse, so the corrected events can stay.
  assert.equal(recon.updateReconSource(sourceId, { timeOffsetSeconds: 10 }, ANN), true);
  assert.deepEqual(times(), [LATER]);
});

test('a failed replacement leaves events and mapping as they were', () => {
  replaceEvents(sourceId, [event(NOON)]);
  const other = recon.createReconSession(1, {}, ANN);
  const mapping = { mappedHeaders: {}, dateOrder: 'dmy' } as const;
  const parse = (session: number, ...events: readonly ReconLogEvent[]) =>
    recon.bulkInsertReconEvents(session, sourceId, parsedLogOf(events), ANN, mapping);
  // The log belongs to the session of `beforeEach`, so storing its events under another one is
  // refused.
  assert.throws(() => parse(other, event(LATER)), /does not belong/);
  recon.updateReconSource(sourceId, { timeOffsetSeconds: 1 }, ANN);
  // The last instant that a JavaScript date can hold. With an offset of one second it can't be
  // stored, although the event before it can, so the failure comes in the middle of a replacement.
  const lastTime = '+275760-09-13T00:00:00.000Z';
  assert.throws(() => parse(sessionId, event(LATER), event(lastTime)), /offset exceeds/);
  // Takes the offset back, so that the next check sees the stored noon event unshifted.
  recon.updateReconSource(sourceId, { timeOffsetSeconds: 0 }, ANN);
  assert.deepEqual([times(), recon.listReconSources(sessionId)[0]?.dateOrder], [[NOON], 'auto']);
  // The same mapping now goes through together with its events, which shows that only the failure
  // had held it back.
  parse(sessionId, event(LATER));
  assert.deepEqual([times(), recon.listReconSources(sessionId)[0]?.dateOrder], [[LATER], 'dmy']);
});

test('every change of a reconstruction is found as one', () => {
  const clip = { filePath: 'a.mp4', fileSize: 1, label: '', originalName: '', durationMs: 5, fileHash: '' };
  // The order counts: a clip must exist before it is renamed and removed, and the session goes
  // last. Clip 1 is the first one in a new database.
  const changes: (() => unknown)[] = [
    () => recon.createReconSession(1, { title: 'Day' }, ANN),
    () => recon.updateReconSession(sessionId, { title: 'Evening' }, ANN),
    () => recon.addReconSource(sessionId, LOG, ANN),
    () => recon.updateReconSource(sourceId, { category: 'pos' }, ANN),
    () => replaceEvents(sourceId, [event(NOON)]),
    () => recon.updateReconEvent(firstEvent(), { title: 'Open' }, ANN),
    () => recon.addReconClips(sessionId, [{ ...clip, importedFrom: '' }], ANN),
    () => recon.updateReconClip(1, { label: 'Gate' }, ANN),
    () => recon.removeReconClip(1, ANN),
    () => recon.removeReconSource(sourceId, ANN),
    () => recon.deleteReconSession(sessionId, ANN),
  ];
  for (const change of changes) {
    // Read anew for each step, so every change must give a later id of its own. The text of the
    // function serves as the message and shows which step failed.
    const before = recon.getLatestReconChangeId(1);
    change();
    assert.notEqual(recon.getLatestReconChangeId(1), before, String(change));
  }
});

test('the audit row of a correction tells of which record it is, and what it said before', () => {
  const changesBy = (edit: () => unknown) => {
    edit();
    // Takes the newest row, so `edit` must write its audit row last. `Object.values` then gives
    // label, before and after in the order in which they were built.
    const meta = database.db.prepare<[], string>('SELECT meta_json FROM logs ORDER BY id DESC').pluck().get();
    return JSON.parse(meta ?? '').changes.map((one: object) => Object.values(one));
  };
  replaceEvents(sourceId, [{ ...event(NOON), original_ts: '12:00' }]);
  // The device repeats what is stored, so it must be missing from the changes.
  const patch = { person: 'Bo', isExcluded: true, device: 'Door' };
  assert.deepEqual(
    changesBy(() => recon.updateReconEvent(firstEvent(), patch, ANN)),
    [
      ['person of the event at 12:00', '', 'Bo'],
      ['excluded of the event at 12:00', false, true],
    ],
  );
  // The record is named by its title before the change. The start was empty and stays so, and
  // isn't listed.
  assert.deepEqual(
    changesBy(() => recon.updateReconSession(sessionId, { title: 'Day', incidentStart: null }, ANN)),
    [['title of “Night”', 'Night', 'Day']],
  );
  recon.updateReconSession(sessionId, { title: 'Night' }, ANN);
});

test('a change of the view alone, or of nothing, is no case history', () => {
  const before = database.audit().length;
  // None of these three adds to the history: the stored view, a patch without fields, and a log
  // that doesn't exist, for which the update returns false instead of throwing.
  recon.updateReconSession(sessionId, { viewStateJson: '{}' }, ANN);
  recon.updateReconSource(sourceId, {}, ANN);
  assert.equal(recon.updateReconSource(99, { category: 'pos' }, ANN), false);
  assert.equal(database.audit().length, before);
  // Null clears the notes, which are read back as an empty text, and the view and the title keep
  // their values because the patch lacks them.
  recon.updateReconSession(sessionId, { notes: null, incidentStart: NOON }, ANN);
  const { notes, incidentStart, viewStateJson, title } = recon.getReconSession(sessionId) ?? {};
  assert.deepEqual([notes, incidentStart, viewStateJson, title], ['', NOON, '{}', 'Night']);
  assert.equal(lastAudit(), 'Reconstruction session updated');
});

test('an archived case can be read, but not changed; templates belong to no case', () => {
  replaceEvents(sourceId, [event(NOON)]);
  const [clipId = 0] = recon.addReconClips(
    sessionId,
    [
      {
        filePath: 'a.mp4',
        fileSize: 1,
        label: 'a',
        originalName: 'a.mp4',
        durationMs: 5,
        fileHash: '',
        importedFrom: '',
      },
    ],
    ANN,
  );
  const eventId = firstEvent();
  // Set by SQL after the records were made, since a read-only case would have refused them.
  database.db.exec(`UPDATE cases SET archived = 1, status = 'Archived'`);
  const changes: (() => unknown)[] = [
    () => recon.createReconSession(1, {}, ANN),
    () => recon.updateReconSession(sessionId, { title: 'Day' }, ANN),
    () => recon.deleteReconSession(sessionId, ANN),
    () => recon.addReconSource(sessionId, LOG, ANN),
    () => recon.updateReconSource(sourceId, { category: 'pos' }, ANN),
    () => recon.removeReconSource(sourceId, ANN),
    () => replaceEvents(sourceId, []),
    () => recon.updateReconEvent(eventId, { title: 'x' }, ANN),
    () => recon.addReconClips(sessionId, [], ANN),
    () => recon.updateReconClip(clipId, { label: 'x' }, ANN),
    () => recon.removeReconClip(clipId, ANN),
  ];
  // The empty lists matter too: storing no events and adding no clips are refused, so the check
  // comes before any early return.
  for (const change of changes) assert.throws(change, /Archived cases are read-only/);
  assert.deepEqual([times().length, recon.listReconClips(sessionId).length], [1, 1]);
  // Works although the case is archived. The date order is stored in lower case.
  recon.saveMappingTemplate({ name: 'Doors', category: 'access', mappedHeaders: {}, dateOrder: 'DMY' }, ANN);
  assert.deepEqual(
    recon.listMappingTemplates('access').map(({ name, dateOrder }) => [name, dateOrder]),
    [['Doors', 'dmy']],
  );
});

test('a deleted session takes its sources, events and clips with it', () => {
  replaceEvents(sourceId, [event(NOON)]);
  recon.deleteReconSession(sessionId, ANN);
  assert.equal(lastAudit(), 'Reconstruction session deleted');
  const meta = database.db.prepare('SELECT meta_json FROM logs ORDER BY id DESC').pluck().get();
  const { summary, originals } = JSON.parse(String(meta));
  // The audit row must keep the names and hashes of the files, since the rows that held them are
  // gone after the delete.
  assert.equal(summary, 'Deleted with its originals: doors.csv');
  assert.deepEqual(originals, [{ name: 'doors.csv', fileHash: LOG.fileHash }]);
  assert.equal(recon.getReconSession(sessionId), null);
  assert.equal(database.db.prepare('SELECT count(*) FROM recon_events').pluck().get(), 0);
  // Even an empty selection looks up its session first, so the deleted one is reported.
  assert.throws(() => recon.addReconClips(sessionId, [], ANN), /Reconstruction session not found/);
});
