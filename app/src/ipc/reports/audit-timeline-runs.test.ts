/*
 * Checks `joinEqualEvents` on rows that the repositories themselves write, not on hand-made ones.
 * `openMap` gives each test its own case and a clock that stands still; `save` moves it by a
 * second and edits a pin, and `runs` reads back the rows since the setup, newest first. Two tests
 * compare printed summaries, and the last makes random edits and compares the joined events with
 * the texts it recorded.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { createRepositories } from '../../db/qel-db.ts';
import { openTestDatabase } from '../../db/test-database.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { summarizeAuditMetadata } from './audit-summary.ts';
import { eventOfRun, joinEqualEvents } from './audit-timeline-runs.ts';

const PAGE = 'The lock shows no marks. '.repeat(40);

interface Save {
  readonly on?: number;
  readonly actor?: string;
  readonly label?: string;
}

/** A case with two pins on its map, just before midnight. The clock moves only with the saves and `wait`. */
function openMap(t: TestContext) {
  // Runs end with the local day, so the split at midnight in the first test needs a time zone
  // whose day ends at 00:00Z.
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2026-03-05T23:40:00Z') });
  const db = createRepositories(openTestDatabase().unit);
  const caseId = db.createCase({ caseNo: 'C-1', actor: 'Ana' });
  const addPin = () => db.addMapItem(caseId, { lat: 1, lng: 2 }, 'Ana');
  const [pin, other] = [addPin(), addPin()];
  const file = { caseId, evidenceId: db.addPhysicalEvidence(caseId, { originalName: 'Key' }) };
  const logId = () => db.listCaseLogAfter(caseId, 0, 10_000).at(-1)?.id ?? 0;
  const setUp = logId();
  const wait = (seconds: number) => t.mock.timers.tick(seconds * 1000);
  return {
    db,
    caseId,
    pin,
    other,
    file,
    wait,
    logId,
    save(note: string, { on = pin, actor = 'Ana', label }: Save = {}) {
      wait(1);
      db.updateMapItem(caseId, on, { note, ...(label && { label }) }, actor);
    },
    runs: () => joinEqualEvents(db.listCaseLogAfter(caseId, setUp, 10_000).reverse()),
  };
}

test('the saves of a note while it is typed print as one event, and what stood there for longer is told', (t) => {
  const { db, caseId, other, file, wait, save, runs } = openMap(t);
  const told: string[] = [];
  // `told` holds the full expected list, so each step also proves that the older lines haven't
  // changed. The 60 seconds reach the limit for a pause, which parts the next save of a pin from
  // the run before.
  function step(work: () => void, ...newestFirst: string[]): void {
    work();
    wait(60);
    told.unshift(...newestFirst);
    const lines = runs().map(
      (run) => `${run.event.actor} ${run.count}: ${summarizeAuditMetadata(eventOfRun(run))}`,
    );
    assert.deepEqual(lines, told);
  }
  const type = (before: string, typed: string) => {
    for (let end = 1; end <= typed.length; end++) save(before + typed.slice(0, end));
  };

  // Nine characters, but seven rows: the two saves that end in a blank add none.
  step(() => type('', 'Seen at 9'), 'Ana 7: note: Seen at 9');
  step(() => type('Seen at 9', ' pm'), 'Ana 2: note changed from Seen at 9 to Seen at 9 pm');
  step(() => save(''), 'Ana 1: note cleared (was Seen at 9 pm)');
  const allType = () => {
    for (const text of ['L', 'Le', 'Left']) {
      save(text);
      save(`${text}?`, { on: other, actor: 'Ben' });
      db.updateNotes(caseId, { intake: text, actor: 'Cleo' });
      db.editEvidenceNote(file, text, 'Dan');
    }
  };
  // Interleaved saves still join, because a run is looked up by what it is about. The rows of Dan
  // and Cleo don't tell the text, so their summaries can't either.
  step(allType, 'Dan 3: note length: 4', 'Cleo 3: ', 'Ben 3: note: Left?', 'Ana 3: note: Left');
  step(
    () => {
      // For a pin, the open run is kept by item, not by writer: Ben's save takes the place of
      // Ana's, and her older one can't join across it.
      save('Left 9');
      save('Left 9 or 10', { actor: 'Ben' });
      save('Left 9 or 10 pm');
    },
    'Ana 1: note changed from Left 9 or 10 to Left 9 or 10 pm',
    'Ben 1: note changed from Left 9 to Left 9 or 10',
    'Ana 1: note changed from Left to Left 9',
  );
  step(
    () => {
      save('Back');
      // A task isn't the save of a note, so it closes the open runs.
      db.addTask(caseId, { title: 'Ask' }, 'Ben');
      save('Back at 10', { label: 'Gate' });
    },
    'Ana 1: note changed from Back to Back at 10 · label: Gate',
    'Ben 1: title: Ask · priority: Medium · status: Open',
    'Ana 1: note changed from Left 9 or 10 pm to Back',
  );
  // The saves at 23:59:58 and 23:59:59 make one event; the third falls on 00:00:00 and belongs to
  // the next day.
  t.mock.timers.setTime(Date.parse('2026-03-05T23:59:57Z'));
  step(
    () => type('Back at 10', ':45'),
    'Ana 1: note changed from Back at 10:4 to Back at 10:45',
    'Ana 2: note changed from Back at 10 to Back at 10:4',
  );
});

test('saves that follow each other without a pause hide nothing either', (t) => {
  const { db, caseId, pin, other, wait, save, runs } = openMap(t);
  const told = () => runs().map((run) => summarizeAuditMetadata(eventOfRun(run)));
  const more = (count: number) => '-'.repeat(count);

  // Taken out after half a minute, and after more than one.
  for (let second = 0; second < 30; second++) save(`He had a gun${more(second)}`);
  // "a gun" was written by save 0 and goes with save 30. It stood for 30 seconds, less than the
  // limit of 60, and remains untold.
  for (let second = 30; second < 60; second++) save(`He had no gun${more(second)}`);
  assert.deepEqual(told(), [`note: He had no gun${more(59)}`]);
  for (let second = 60; second < 100; second++) save(`He had no gun${more(second)}`);
  // "no gun" was written by save 30 and goes 70 seconds later, beyond the limit. The newer run
  // therefore reaches back to save 31, and both events tell the text.
  save(`He had a gun${more(100)}`);
  assert.deepEqual(told(), [
    `note changed from He had no gun${more(30)} to He had a gun${more(100)}`,
    `note: He had no gun${more(30)}`,
  ]);

  // What a colleague has done during a pause stands between the saves.
  const saveNotes = (intake: string, actor: string) => {
    wait(70);
    db.updateNotes(caseId, { intake, actor });
  };
  // Rows of case notes don't tell the text, so Ana's first two saves join even across 70 seconds.
  // Her last one stays apart because Ben's lies between.
  for (const [text, actor] of Object.entries({ a: 'Ana', ab: 'Ana', abc: 'Ben', abcd: 'Ana' }))
    saveNotes(text, actor);
  const writers = runs().map(({ event, count }) => `${event.actor} ${count}`);
  assert.deepEqual(writers.slice(0, 3), ['Ana 1', 'Ben 1', 'Ana 2']);

  // What mentions a path isn't printed, and would take the rest with it.
  save('Seen', { on: other });
  save('Seen in D:\\clips\\gate.mp4', { on: other });
  // Joins the save above it, as the path hides the text of both. Joined with "Seen", it would hide
  // that too.
  save('Seen in D:\\clips\\gate.mp4 at 9', { on: other });
  assert.deepEqual(told().slice(0, 2), ['note changed from Seen to [absolute path omitted]', 'note: Seen']);

  // Each sentence stands on the paper, however long the note gets.
  let note = '';
  for (let count = 0; count < 60; count++) {
    note += `Sentence ${count} of a long statement that its witness gives without a pause, word by word. `;
    save(note, { on: pin, actor: 'Ben' });
  }
  const printed = told().join('\n');
  for (let count = 0; count < 60; count++) assert.ok(printed.includes(`Sentence ${count} of`), String(count));
  // Seven events stem from the parts above, so the 60 saves may print as four at most. A run ends
  // where its joined text would exceed `LONGEST_VALUE`.
  assert.ok(told().length < 12, String(told().length));
});

test('whatever two people write, an event tells the note as it was before the first save and after the last', (t) => {
  const { db, caseId, pin, other, wait, logId, save, runs } = openMap(t);
  // The fixed seed repeats the same edits in each run of the test, so a failure can be reproduced.
  let seed = 7;
  const random = (end: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % end;
  };
  const noteOf = (id: number) => db.listMapItems(caseId).find((item) => item.id === id)?.note ?? '';
  const before = new Map<number, string>();
  const after = new Map<number, string>();
  for (let count = 0; count < 400; count++) {
    const on = random(9) ? pin : other;
    const text = noteOf(on);
    const [word, place] = [['no ', 'a', 'ab ', '. ', '\n', '…'][random(6)] ?? '', random(text.length + 1)];
    const others = [
      text.slice(0, place) + word + text.slice(place),
      text.slice(0, place),
      text.slice(random(9)),
      text + PAGE,
    ];
    // Indexes 4 to 29 find nothing, and the note just grows by a word, as in typing. 0 to 3 pick
    // an insertion, a cut at either end or another page.
    save(others[random(30)] ?? text + word, { on, actor: random(30) ? 'Ana' : 'Ben' });
    if (!random(20)) wait(60);
    // An unchanged note adds no row; recording it would overwrite the texts of an earlier one.
    if (noteOf(on) === text) continue;
    before.set(logId(), text);
    after.set(logId(), noteOf(on));
  }

  const joined = runs().filter(({ count }) => count > 1);
  assert.ok(joined.some(({ change }) => change?.after.startsWith('…')));
  for (const run of joined) {
    const { was, patch } = readRecord(JSON.parse(eventOfRun(run).meta_json ?? ''));
    const texts = [before.get(run.first.id) ?? '', after.get(run.event.id) ?? ''];
    const parts = [was, patch].map((fields) => readText(readRecord(fields).note));
    // Of a long note, only the beginning that both texts share may be missing.
    const isPart = parts.every((part) => part.startsWith('…'));
    // For "…9 pm" and the text "Seen at 9 pm", `slice(0, 1 - 5)` gives "Seen at ". Both sides must
    // lack the same beginning, or the event would hide a change.
    const missing = isPart ? texts.map((text, at) => text.slice(0, 1 - (parts[at]?.length ?? 0))) : ['', ''];
    assert.equal(missing[0], missing[1]);
    assert.deepEqual(
      parts.map((part, at) => (isPart ? `${missing[at]}${part.slice(1)}` : part)),
      texts,
    );
  }
});
