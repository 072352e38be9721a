/*
 * Checks that the audit timeline, read without the records themselves, tells what a record said
 * after each save. The tests save through the real repositories on a test database, and `told`
 * then summarizes the newest log row. The `Add` helpers give records with their own rows, list
 * entries and the case itself the same shape: add once, then change. Further tests cover
 * namesakes, long texts of which only a part is kept, and saves that must leave no row.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { createRepositories } from '../../db/qel-db.ts';
import { openTestDatabase } from '../../db/test-database.ts';
import { numberParties } from '../../shared/cases/namesakes.ts';
import { readRecord } from '../../shared/values/read.ts';
import { summarizeAuditMetadata } from './audit-summary.ts';

type Repositories = ReturnType<typeof createRepositories>;
type Fields = Readonly<Record<string, string>>;

function openCase() {
  const { db, unit } = openTestDatabase();
  const repositories = createRepositories(unit);
  const caseId = repositories.createCase({ caseNo: 'C-1', actor: 'Ana' });
  // Prepared once but run at each call, so it gives the newest row of that moment. A test must
  // therefore read it before the next save.
  const newestMeta = db.prepare<[], string>('SELECT meta_json FROM logs ORDER BY id DESC').pluck();
  return {
    db: repositories,
    caseId,
    // Counted in bytes, since the long texts below hold characters that take several of them.
    storedBytes: () => Buffer.byteLength(newestMeta.get() ?? ''),
    /** What the printed timeline says of the newest change. */
    told: () => summarizeAuditMetadata({ meta_json: newestMeta.get() }),
  };
}

/** Adds a record and returns how its fields are changed. */
type Add = (db: Repositories, caseId: number, first: Fields) => (changes: Fields) => unknown;

const inRows =
  (
    kind: 'CaseAsset' | 'CasePerson' | 'CasePlace' | 'CaseAlarm' | 'Task' | 'Finding' | 'MapItem',
    more: object = {},
  ): Add =>
  (db, caseId, first) => {
    // The method names are put together from `kind`, so a kind added to the union needs both an
    // `add` and an `update` method. `more` carries fields that are stored but not compared.
    const id = db[`add${kind}`](caseId, { ...first, ...more }, 'Ana');
    return (changes) => db[`update${kind}`](caseId, id, changes, 'Ana');
  };

const inList =
  (list: 'vehicles' | 'orgs'): Add =>
  (db, caseId, first) => {
    // The last entry is the record just added. For later changes this holds because the list has
    // no other record.
    const send = (change: object) => readRecord(db.updateCase(caseId, { [list]: change })[list]?.at(-1));
    let shown = send({ add: first });
    return (changes) => {
      // An update sends along the record as it was last shown, so each answer replaces `shown` for
      // the next change.
      shown = send({ update: shown._qelEntityId, changes, expected: shown });
    };
  };

/**
 * The case already exists, so its first fields are set by an update too.
 */
const ofCase: Add = (db, caseId, first) => {
  db.updateCase(caseId, first);
  return (changes) => db.updateCase(caseId, changes);
};

/** Follows a record through the timeline alone. What it is said to have been must be what was said before. */
function readTimeline(known: Map<string, string>, told: string): void {
  // Strips the frame around the facts, then cuts at the separators. A test value that contains ";
  // " or ". " would be cut in two.
  const facts = told
    .replace(/^\w+: \S+ added \((.*)\)\.$/, '$1')
    .replace(/^(vehicles|organisations): |\.$/g, '')
    .split(/ · |; |\. /);
  for (const fact of facts) {
    // The quoted form is tried first, because a remark can itself contain " to ", as in "a key to
    // it", which would end the old value too early.
    const change =
      /^(?:Ford \w+: |\S+: )?(?<field>.+?) (?:changed from (?<from>“.*?”|.*?) to (?<to>.*)|cleared \(was (?<was>.*)\))$/;
    // A cleared field has `was` and no `to`, so its new value becomes empty. A changed one takes
    // its old value from `from`.
    const { field, from, was = from, to } = change.exec(fact)?.groups ?? {};
    if (field) {
      // The old value that is told must be the one known from earlier rows, or the timeline
      // contradicts itself.
      assert.equal(unquoted(was), known.get(field), fact);
      known.set(field, unquoted(to));
    } else {
      // A first value has no predecessor to compare. The name ends at the first colon followed by
      // a space, so the "21:40" in a remark stays whole.
      const [, name = '', value = ''] = /^(.+?)(?:: | changed to )(.+)$/.exec(fact) ?? [];
      known.set(name, unquoted(value));
    }
  }
}

const unquoted = (text = ''): string => text.replace(/^“(.*)”$/, '$1');

/**
 * Holds a time, the word "to" and a line break, which the summary and its parser must get through
 * unharmed.
 */
const REMARK = `Stood at the gate at 21:40 in a grey coat, ${'and says that nobody else had a key to it, '.repeat(4)}\nto be asked again`;

describe('the printed timeline alone tells what was said at each moment by', () => {
  /** The first two fields are changed one after the other, the second one together with the remark in the third. */
  const kinds: [what: string, add: Add, first: Fields, one: string, other: string][] = [
    ['a person', inRows('CasePerson'), { role: 'Witness', phone: '555-0147', notes: REMARK }, 'Suspect', '7'],
    ['an asset', inRows('CaseAsset'), { location: 'Safe', value: '900', notes: REMARK }, 'Van', '50'],
    ['a place', inRows('CasePlace'), { street: 'Road 18', city: 'Bremen', notes: REMARK }, 'Road 9', 'Kiel'],
    [
      'a device',
      inRows('CaseAlarm'),
      { deviceType: 'Alarm', responseType: 'Guard', notes: REMARK },
      'Camera',
      'Police',
    ],
    [
      'a task',
      inRows('Task'),
      { assignee: 'Ben', dueDate: '2026-02-01', title: 'Call' },
      'Cleo',
      '2026-03-01',
    ],
    [
      'a finding',
      inRows('Finding', { title: 'Key' }),
      { severity: 'High', status: 'Open', description: REMARK },
      'Low',
      'Done',
    ],
    [
      'a map item',
      inRows('MapItem', { lat: 1, lng: 2 }),
      { label: 'Door', category: 'Exit', note: REMARK },
      'Gate',
      'Entry',
    ],
    ['the case', ofCase, { type: 'Theft', investigator: 'Ana', description: REMARK }, 'Fraud', 'Ben'],
    [
      'a vehicle',
      inList('vehicles'),
      { color: 'Red', plate: 'A1', notes: REMARK, make: 'Ford' },
      'Blue',
      'B2',
    ],
    [
      'an organisation',
      inList('orgs'),
      { address: 'Road 1', phone: '12', notes: REMARK, name: 'Bank' },
      'Road 2',
      '13',
    ],
  ];
  // The timeline names fields in words: `dueDate` is told as "due date". Only the investigator has
  // a name of its own.
  const wordsOf = (member: string) =>
    member === 'investigator'
      ? 'lead investigator'
      : member.replace(/[A-Z]/g, (one) => ` ${one.toLowerCase()}`);
  for (const [what, add, first, one, other] of kinds) {
    test(what, () => {
      const { db, caseId, told } = openCase();
      const change = add(db, caseId, first);
      // Only the first three fields are followed. The fourth, a vehicle's `make` or an
      // organisation's `name`, is left out of the comparison.
      const [members, known] = [Object.keys(first).slice(0, 3), new Map<string, string>()];
      const [firstMember = '', second = '', third = ''] = members;
      let typed = first;
      const compare = () => {
        readTimeline(known, told());
        for (const member of members) {
          // The timeline tells a value on one line, so a run of spaces and line breaks counts as
          // one space.
          assert.equal(known.get(wordsOf(member)), typed[member]?.replace(/\s+/g, ' '), told());
        }
      };
      compare();
      // One field alone, then two in one save, then all three emptied. `known` is carried through
      // the steps, so each builds on what was told before.
      for (const changes of [
        { [firstMember]: one },
        { [second]: other, [third]: `${first[third]} to-day` },
        { [firstMember]: '', [second]: '', [third]: '' },
      ]) {
        typed = { ...typed, ...changes };
        change(changes);
        compare();
      }
    });
  }
});

test('the timeline says which of two namesakes was changed, and nothing of the other one', () => {
  const { db, caseId, told } = openCase();
  const addAll = (list: 'vehicles' | 'orgs', records: readonly Fields[]) => {
    for (const record of records) db.updateCase(caseId, { [list]: { add: record } });
    // Read back after the adds, since a change needs the stored record with its entity id.
    return (db.getCaseBundle(caseId)?.case[list] ?? []) as readonly object[];
  };
  const vans = addAll('vehicles', [
    { make: 'Ford', model: 'Transit', plate: 'A 1' },
    { make: 'Ford', model: 'Transit', plate: 'B 2' },
  ]);
  const change = (list: 'vehicles' | 'orgs', shown: unknown, changes: Fields) => {
    const { _qelEntityId: update } = readRecord(shown);
    db.updateCase(caseId, { [list]: { update, changes, expected: shown } });
  };
  change('vehicles', vans[1], { color: 'Black' });
  // Make and model are the same for both vans, so the plate has to tell them apart.
  assert.equal(told(), 'vehicles: Ford Transit B 2: color changed to Black.');

  const banks = addAll('orgs', [{ name: 'Bank' }, { name: 'Bank' }]);
  // The two banks share their only field, so a number must distinguish them. The newest row is
  // still the one that added the second bank.
  const [, number] = numberParties('orgs', banks);
  assert.equal(told(), `organisations: Bank (no. ${number}) added.`);
  change('orgs', banks[1], { phone: '12' });
  assert.equal(told(), `organisations: Bank (no. ${number}): phone changed to 12.`);
});

test('of a long text, the timeline keeps and tells the part that has changed, with all else of that save', () => {
  const { db, caseId, told, storedBytes } = openCase();
  const page = 'Пётр and/or 山田 and محمد at the gate 📷. '.repeat(60);
  // The lines stand between two blocks of 40 × 60 × 100 = 240,000 characters each, so a change is
  // far from both ends of the text.
  const write = (...lines: string[]) => [page.repeat(100), ...lines, page.repeat(100)].join('\n');
  const id = db.addFinding(caseId, { title: 'Key', description: write('Nobody'), severity: 'High' }, 'Ana');
  // Even a new text is told only up to some 4,000 characters, and the ellipsis shows that it goes
  // on.
  assert.match(told(), /^title: Key · severity: High · status: Open · description: Пётр .{3900,4000}…$/);

  const save = (lines: readonly string[], severity?: string) => {
    db.updateFinding(caseId, id, { description: write(...lines), severity }, 'Ana');
    // The row must stay small although the description has almost half a million characters.
    assert.ok(storedBytes() < 2000, `${storedBytes()} bytes`);
    // Reduces the unchanged text around the change to a bare ellipsis, so the expected strings
    // don't depend on how much of it is told.
    return told().replace(/…[^“”]*?📷\. (?=Nobody)| Пётр[^“”]*…/gu, '…');
  };
  // The added character is an invisible control that reverses the text direction. Adding or
  // removing it alone must still be told as a change.
  const marked = 'Nobody\u202e';
  assert.equal(
    save([marked], 'Low'),
    `description changed from “…Nobody…” to “…${marked}…” · severity changed from High to Low`,
  );
  assert.ok(told().length < 300, told());
  assert.equal(
    save(['Nobody'], 'High'),
    `description changed from “…${marked}…” to “…Nobody…” · severity changed from Low to High`,
  );
  // 100 characters long before the file name. Since a path is told only as omitted, swapping
  // `a.txt` for `b.txt` would read the same on both sides, and just the fact of a change is left
  // to tell.
  const path = `/home/ana/${'old files/'.repeat(9)}`;
  const omitted = '[absolute path omitted]';
  assert.equal(save(['Nobody', `${path}a.txt`]), `description changed from “…Nobody…” to “${omitted}”`);
  // What has changed lies far behind the start of the path.
  assert.equal(save(['Nobody', `${path}b.txt`]), `description changed (${omitted})`);
});

test('of a long text, the timeline tells a change wherever a date or a web address is cut, and no piece of a path', () => {
  // The first three hold slashes but are no paths, so the change beside them must be told. The
  // last two are paths, and their pattern matches only if "ana" occurs nowhere.
  for (const [word, expected] of [
    ['27/12/2026', /Ben was in/],
    ['https://shop.example/a', /Ben was in/],
    ['red / blue', /Ben was in/],
    ['/home/ana/a.txt', /^((?!ana).)*$/],
    ['\\\\ana-pc\\a.txt', /^((?!ana).)*$/],
  ] as const) {
    const { db, caseId, told } = openCase();
    const id = db.addFinding(caseId, { title: 'Key' }, 'Ana');
    // The text between the word and the change grows by one character at a time, so that the cut
    // falls at different places in the word.
    for (let length = 470; length < 500; length++) {
      const description = `Seen ${word} ${'The lamp was out. '.repeat(40).slice(0, length)}.`;
      db.updateFinding(caseId, id, { description }, 'Ana');
      db.updateFinding(caseId, id, { description: `${description} Ben was in.` }, 'Ana');
      assert.match(told(), expected, `${word} ${length}`);
    }
    // The same from the other side: the change comes first, and the hyphens push the word away
    // from it.
    for (let length = 0; length < 40; length++) {
      const description = `${'-'.repeat(length)} ${word} ${'The lamp was out. '.repeat(40)}`;
      db.updateFinding(caseId, id, { description }, 'Ana');
      db.updateFinding(caseId, id, { description: `Ben was in. ${description}` }, 'Ana');
      assert.match(told(), expected, `${word} ${length} behind the change`);
    }
  }
  // The middle of so long a note has no room in its row.
  for (let length = 0; length < 12; length++) {
    const { db, caseId, told } = openCase();
    const change = inList('vehicles')(db, caseId, { make: 'Ford', notes: 'Parked' });
    // The repeated piece has 12 characters, so tails of 0 to 11 shift the end of the text through
    // one whole repetition.
    change({ notes: `${'27/12/2026, '.repeat(500)}${'x'.repeat(length)}` });
    assert.match(told(), /27\/12\/2026/, String(length));
  }
});

test('of a long text that was changed at both ends at once, both changes are kept and told', () => {
  const kinds: [add: Add, field: string][] = [
    [inRows('CasePerson'), 'notes'],
    [inList('vehicles'), 'notes'],
    [inList('orgs'), 'notes'],
    [ofCase, 'description'],
  ];
  for (const [add, field] of kinds) {
    // The longer text leaves no room for all of it in its row.
    for (const repeats of [400, 4000]) {
      const { db, caseId, told } = openCase();
      // The day opens the text and the name ends it. Between them lie 25 × 400 = 10,000 or 25 ×
      // 4,000 = 100,000 unchanged characters.
      const write = (day: string, name: string) => ({
        [field]: `${day}. ${'The lock shows no marks. '.repeat(repeats)}${name}`,
      });
      add(db, caseId, write('Monday', 'Ana'))(write('Tuesday', 'Ben'));
      // The old and the new text must each show both of their ends, with ellipses where the middle
      // is left out.
      assert.match(told(), /“Monday\. .*… ….* Ana” to “Tuesday\. .*… ….* Ben”/);
    }
  }
});

test('a save that changes nothing of a note leaves no audit row', () => {
  const { db, caseId } = openCase();
  const fileId = db.addPhysicalEvidence(caseId, { originalName: 'Key' });
  const pinId = db.addMapItem(caseId, { lat: 1, lng: 2 }, 'Ana');
  const sessionId = db.createReconSession(caseId, {}, 'Ana');
  const countRows = () => db.listCaseLogAfter(caseId, 0, 100).length;
  // Three of these trim the text themselves, as the argument shows. The map item gets "Seen " with
  // its space, so there the repository has to see that nothing has changed.
  for (const save of [
    (text: string) => db.editEvidenceNote({ caseId, evidenceId: fileId }, text.trim(), 'Ana'),
    (text: string) => db.updateMapItem(caseId, pinId, { note: text }, 'Ana'),
    (text: string) => db.updateNotes(caseId, { intake: text.trim(), actor: 'Ana' }),
    (text: string) => db.updateReconSession(sessionId, { notes: text.trim() }, 'Ana'),
  ]) {
    // Counted afresh for each kind of save, because the records and saves before it may have left
    // rows.
    const before = countRows();
    // The note starts out empty, so '' changes nothing. The first "Seen" is the one real change,
    // and the last two equal it once trimmed.
    for (const text of ['', 'Seen', 'Seen ', 'Seen']) save(text);
    // The message is the source text of the function, which tells which kind of save has failed.
    assert.equal(countRows() - before, 1, String(save));
  }
});
