/*
 * Checks the graphs of single cases and across cases against a real test database. Each test
 * writes rows with plain SQL, asks the repository for a graph and compares ids, labels and edges.
 * Cases get their ids from 1 in the order they are passed to `openGraph`, and many expected ids
 * rely on that. The tests cover names, matching in several scripts, links between cases, and the
 * number of edges when very many people share a phone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseRow } from '../cases/case-statements.ts';
import { openTestDatabase } from '../test-database.ts';
import { findConnections } from './connections.ts';
import { createGraphRepository } from './graph-repository.ts';

function openGraph(...cases: readonly Partial<CaseRow>[]) {
  const { db } = openTestDatabase(...cases);
  const repository = createGraphRepository({ db });
  // Makes edges short enough to compare as text. Types and notes are lost in it, so tests that
  // need the type read the edges themselves.
  const edgesOf = ({ edges }: ReturnType<typeof repository.getCaseGraph>) =>
    edges.map(({ source, target, label }) => `${source} > ${target}: ${label}`);
  return {
    db,
    edgesOf,
    // The connections are found anew at each call, so a test may change rows between two graphs
    // and see the effect.
    caseGraph: (caseId: number) => repository.getCaseGraph(caseId, findConnections(db)),
    acrossCases: (caseIds: number[], expandedCaseIds: number[]) =>
      repository.getCrossCaseGraph({ caseIds, expandedCaseIds }, findConnections(db)),
  };
}

// One row or more of each kind, with gaps in many of them, to show which fallback each label
// takes.
test('the graph of a case has all its records, named as people know them', () => {
  const { db, caseGraph, edgesOf } = openGraph({
    case_no: 'C-1',
    loss_impact_json: '{}',
    vehicles_json: '[{"make":"Saab","plate":"AB 1","photo":"data:"},null,{"_qelEntityId":"v-1"},"Van"]',
    orgs_json: '["Bank",{}]',
  });
  // The phones of persons 1 and 2 have the same digits, 451234567, and so share one node with the
  // text typed first. The six digits of person 3 are too few for a node, and "none" is no email
  // address.
  db.exec(`
    INSERT INTO case_people (id, case_id, first_name, last_name, role, phone, email, photo) VALUES
      (1, 1, 'Ana', 'Lee', 'Witness', '+45 (12) 34-567', ' Ana@X.org ', 'data:'),
      (2, 1, NULL, NULL, NULL, '4512 34567', 'none', NULL), (3, 1, ' ', '', '', '123456', NULL, NULL);
    INSERT INTO case_places (id, case_id, street, province) VALUES (1, 1, 'Main St', 'ON');
    INSERT INTO case_assets (id, case_id, asset_number) VALUES (1, 1, 'A-9');
    INSERT INTO case_alarms (id, case_id, device_type) VALUES (1, 1, 'Camera'), (2, 1, NULL);
    INSERT INTO evidence (id, case_id, item_type, original_name, stored_name) VALUES
      (7, 1, 'Physical', ' Knife ', NULL), (8, 1, 'file', ' ', 'a.txt'), (12345, 1, 'evidence_file', NULL, NULL);
    INSERT INTO tags (id, name, normalized_name) VALUES (1, 'Fraud', 'fraud');
    INSERT INTO case_tags (case_id, tag_id) VALUES (1, 1);
    INSERT INTO case_statements
      (case_id, statement_number, revision_number, title, body_html, recorded_at, created_by, created_at, updated_at)
      VALUES (1, 4, 2, NULL, 'long', '', '', '', '');`);
  const graph = caseGraph(1);
  // The order counts too: the case, then each kind in turn, with a person's phone and email right
  // after the person. The null among the vehicles has no node, but it does take up place 1, so
  // "Van" is `vehicle_1_3`.
  assert.deepEqual(
    graph.nodes.map(({ id, label }) => `${id}: ${label}`),
    [
      'case_1: C-1',
      'person_1: Ana Lee',
      'phone_451234567: +45 (12) 34-567',
      'email_ana@x.org: ana@x.org',
      'person_2: 2',
      'person_3: person_3',
      'address_1: Main St, ON',
      'asset_1: A-9',
      'alarm_1: Camera',
      'alarm_2: Device 2',
      'evidence_7: EV-0007: Knife',
      'file_8: a.txt',
      'evidence_12345: EV-12345',
      'statement_1: STM-004 R02: Statement',
      'tag_1: Fraud',
      'vehicle_1_0: Saab AB 1',
      'vehicle_1_v-1: Vehicle',
      'vehicle_1_3: Van',
      'organization_1_0: Bank',
      'organization_1_1: Org',
    ],
  );
  // Person 2 leads to the phone node that person 1 brought in, and has no role, hence "linked to".
  assert.deepEqual(edgesOf(graph).slice(0, 6), [
    'case_1 > person_1: Witness',
    'person_1 > phone_451234567: phone',
    'person_1 > email_ana@x.org: email',
    'case_1 > person_2: linked to',
    'person_2 > phone_451234567: phone',
    'case_1 > person_3: linked to',
  ]);
  // Photos, the text of statements and the raw JSON columns must not travel with the nodes.
  assert.doesNotMatch(JSON.stringify(graph), /data:|json|body_html/);
  // A case that doesn't exist gives an empty graph and no error.
  assert.deepEqual(caseGraph(9), { nodes: [], edges: [] });
});

test('a statement leads to its provider: the linked one, else the only one of that name', () => {
  // People are written as "first|last", with commas between them. Up to two further initials in a
  // name are passed over, but three are too many, and an initial can't stand for a first name. Two
  // people of the same name leave the provider open. Accents and Arabic vowel marks make no
  // difference, whereas Hindi vowel signs and the marks on Japanese kana do, since they make other
  // names.
  for (const [people, name, linkedId, expected] of [
    ['Alpha|Bravo', 'BRAVO, Alpha C.', '', 'person_1: name match'],
    ['Alpha|Bravo', 'Alpha C. D. Bravo', '', 'person_1: name match'],
    ['Alpha|Bravo', 'A Bravo', '', undefined],
    ['Alpha|Bravo', 'Alpha C. D. E. Bravo', '', undefined],
    ['Alpha|Bravo,Alpha|Bravo', 'Alpha Bravo', '', undefined],
    ['|Bravo', 'Brá’vo', '', 'person_1: name match'],
    ['|Bravo', 'Alpha Bravo', '', undefined],
    ['Alpha|Bravo,Cem|Didi', 'Alpha Bravo', '2', 'person_2: provided by'],
    ['Alpha|Bravo', 'Alpha Bravo', '9', undefined], // Who was linked has been removed.
    ['राम|देव', 'राम देव', '', 'person_1: name match'],
    ['राम|देव', 'रीमा देवी', '', undefined],
    ['がく|かとう', 'かく かとう', '', undefined],
    ['محمد|علي', 'مُحَمَّد علي', '', 'person_1: name match'],
  ] as const) {
    // A new database for each line, so that the people of one can't match the statement of
    // another.
    const { db, caseGraph, edgesOf } = openGraph({});
    for (const person of people.split(',')) {
      db.prepare('INSERT INTO case_people (case_id, first_name, last_name) VALUES (1, ?, ?)').run(
        person.split('|'),
      );
    }
    // The id of the linked person is stored as text. With "9" nobody is found, and the name,
    // though it fits, must not be used instead.
    db.prepare(`
      INSERT INTO case_statements (case_id, statement_number, provider_name, provider_entity_type, provider_entity_id,
        recorded_at, created_by, created_at, updated_at) VALUES (1, 1, ?, 'person', ?, '', '', '', '')`).run(
      name,
      linkedId,
    );
    // At most one such edge is expected. Without any, the result is undefined, which is what the
    // table holds for "no provider".
    const edge = edgesOf(caseGraph(1)).find((one) => one.startsWith('statement_1 >'));
    assert.equal(edge?.replace('statement_1 > ', ''), expected, name);
  }
});

// Mind the ids: case 1 has the number C-2, case 2 has C-10 and case 3 has C-1.
test('a node lists the cases in which it is known, and the links that lead out of its case', () => {
  const { db, caseGraph, edgesOf } = openGraph(
    { case_no: 'C-2', title: 'Two', vehicles_json: '[{"plate":"ab-123"},{"plate":"ONE"}]' },
    { case_no: 'C-10', vehicles_json: '[{"registration":"AB 123"}]' },
    { case_no: 'C-1', vehicles_json: '{damaged' },
  );
  // Links "b", "c" and "g" each have an end that doesn't exist, and "f" doesn't touch case 1. Link
  // "d" calls item 12 a file, although its type makes it evidence. Only "a", "e" and "h" lead out
  // of case 1, or to something that nobody has.
  db.exec(`
    INSERT INTO case_people (id, case_id, first_name, phone) VALUES
      (1, 1, 'Ana', '555 0101'), (2, 2, 'Bo', '5550101'), (3, 3, 'Cem', '555-0101'), (4, 1, 'Didi', NULL);
    INSERT INTO evidence (id, case_id, item_type) VALUES (12, 1, 'evidence_file');
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id, relationship, notes)
    VALUES ('a', '1', 'person', '4', 'person', '2', 'knows', 'seen'),
      ('b', '1', 'person', '9', 'person', '4', 'gone', ''),
      ('c', '1', 'vehicle', '2_gone', 'person', '4', 'drives', ''),
      ('d', '1', 'file', '12', 'person', '4', 'shows', ''),
      ('e', '2', 'vehicle', '2_0', 'person', '4', 'owned by', NULL),
      ('f', '3', 'person', '2', 'person', '3', 'elsewhere', ''),
      ('g', '1', 'person', '4', 'file', '99', 'found at', ''),
      ('h', '1', 'person', '4', 'phone', '5559999', 'called', '');`);
  const graph = caseGraph(1);
  const known = (id: string) => {
    const node = graph.nodes.find((one) => one.id === id);
    return [node?.caseCount, node?.linkedCases.map(({ caseNo }) => caseNo).join()];
  };
  // Three spellings of one number, in three cases. Their numbers are sorted as text, so C-10 comes
  // before C-2.
  assert.deepEqual(known('phone_5550101'), [3, 'C-1,C-10,C-2']);
  assert.deepEqual(known('person_1'), [1, 'C-2']);
  // The plates "ab-123" and "AB 123" are the same, even though the other case has its plate under
  // `registration`. The damaged list of case 3 does no harm.
  assert.deepEqual(known('vehicle_1_0'), [2, 'C-10,C-2']);
  // No other case has this plate. The count is 1 all the same, while the list stays empty.
  assert.deepEqual(known('vehicle_1_1'), [1, '']);
  // Nothing but the links to case 2 makes this person known there.
  assert.deepEqual(known('person_4'), [2, 'C-10,C-2']);
  // The link was stored with "file", yet the edge has to start at the node as it is shown. It
  // comes last, after the edges made from the records.
  assert.deepEqual(edgesOf(graph).at(-1), 'evidence_12 > person_4: shows');
  const links = graph.nodes.find(({ id }) => id === 'person_4')?.manualCrossCaseLinks ?? [];
  // `otherEnd` tells which side of the link lies outside: "target" for "a", which starts at person
  // 4, and "source" for "e", which ends there.
  assert.deepEqual(
    links.map((link) => [
      link.linkId,
      link.relationship,
      link.otherEnd,
      link.otherLabel,
      link.otherCaseId,
      link.otherCaseNo,
    ]),
    [
      ['a', 'knows', 'target', 'Bo', 2, 'C-10'],
      ['e', 'owned by', 'source', 'Vehicle', 2, 'C-10'],
      ['h', 'called', 'target', '5559999', 0, ''], // Nobody has it any more, but it still names itself.
    ],
  );
});

test('a record that has namesakes in its case keeps its number, whatever is added, renamed or shown', () => {
  // Both vans have the same name, so only their identity can tell them apart.
  const van = (id: string) => ({ _qelEntityId: id, make: 'Van' });
  const { db, caseGraph, acrossCases } = openGraph(
    { vehicles_json: JSON.stringify([van('a'), van('b')]) },
    {},
  );
  // Persons 1, 3 and 4 are namesakes, as case and spaces don't count. Person 5 is really called
  // "Male (no. 3)" and could be taken for person 3, so this name gets a number as well. Bo Lee in
  // case 2 is linked to person 3 and to the second van.
  db.exec(`
    INSERT INTO case_people (first_name, last_name, case_id) VALUES ('Unknown', 'Male', 1), ('Ana', 'Lee', 1),
      ('unknown ', ' male', 1), ('Unknown', 'Male', 1), ('Unknown', 'Male (no. 3)', 1), ('Bo', 'Lee', 2);
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id, relationship)
      VALUES ('a', '2', 'person', '6', 'person', '3', 'stabbed'), ('b', '2', 'person', '6', 'vehicle', '1_b', 'has');`);
  const labelsIn = ({ nodes }: ReturnType<typeof caseGraph>) =>
    Object.fromEntries(
      nodes.filter(({ type }) => ['person', 'vehicle'].includes(type)).map(({ id, label }) => [id, label]),
    );
  const labels = labelsIn(caseGraph(1));
  const { vehicle_1_a, vehicle_1_b, ...people } = labels;
  assert.deepEqual(people, {
    person_1: 'Unknown Male (no. 1)',
    person_2: 'Ana Lee',
    person_3: 'unknown   male (no. 3)',
    person_4: 'Unknown Male (no. 4)',
    person_5: 'Unknown Male (no. 3) (no. 5)',
  });
  // The numbers of vehicles aren't known beforehand, only that they have five digits and differ.
  assert.match(`${vehicle_1_a}, ${vehicle_1_b}`, /^Van \(no. \d{5}\), Van \(no. \d{5}\)$/);
  assert.notEqual(vehicle_1_a, vehicle_1_b);

  const expected = { person_3: 'unknown   male (no. 3)', vehicle_1_b };
  // Only case 2 is opened here, so the namesakes in case 1 aren't shown. The two records that its
  // links lead to must still have their numbers.
  assert.deepEqual(labelsIn(acrossCases([2], [2])), { ...expected, person_6: 'Bo Lee' });
  assert.deepEqual(labelsIn(acrossCases([1, 2], [1, 2])), { ...labels, person_6: 'Bo Lee' });
  // The same labels again, this time as the far ends of the links in the graph of case 2 alone.
  const links = caseGraph(2).nodes.flatMap(({ manualCrossCaseLinks = [] }) => manualCrossCaseLinks);
  assert.deepEqual(
    links.map(({ otherLabel }) => otherLabel),
    Object.values(expected),
  );

  // One namesake gets another name and one van is replaced. Whoever stays must keep the label that
  // may already stand on paper.
  db.exec(`UPDATE case_people SET first_name = 'Sven', last_name = 'Holt' WHERE id = 1`);
  db.prepare('UPDATE cases SET vehicles_json = ? WHERE id = 1').run(JSON.stringify([van('c'), van('b')]));
  // Laying the expected labels over the current ones changes nothing only if they are all there
  // and the same.
  assert.deepEqual({ ...labelsIn(caseGraph(1)), ...expected }, labelsIn(caseGraph(1)));
});

test('only vehicles with the same plate are the same, in every script', () => {
  // An umlaut may be typed as one character or as two, but it may not be dropped, nor may Cyrillic
  // or Chinese letters or Hindi vowel signs: the digits alone would make different plates equal.
  // Words that stand for "no plate" match nothing, not even themselves.
  for (const [one, other, isSame] of [
    ['ab-123', 'AB 123', true],
    ['MÜ-AB 123', 'MU\u0308 ab123', true],
    ['MÜ-AB 123', 'M-AB 123', false],
    ['А123ВС 77', 'Е123КХ 77', false],
    ['京A·12345', '沪A·12345', false],
    ['म १ प २३४', 'मे १ प २३४', false],
    ['N/A', 'n.a.', false],
    ['unknown', 'Unknown', false],
  ] as const) {
    // Each plate gets a case of its own, so a match shows as a count of 2.
    const vehicles = [one, other].map((plate) => ({ vehicles_json: JSON.stringify([{ plate }]) }));
    const { caseGraph } = openGraph(...vehicles);
    const vehicle = caseGraph(1).nodes.find(({ type }) => type === 'vehicle');
    assert.equal(vehicle?.caseCount, isSame ? 2 : 1, `${one}, ${other}`);
  }
});

test('people match whichever way an accent is typed, and by each of their phone numbers', () => {
  const { db, acrossCases } = openGraph({}, {});
  const insert = db.prepare(
    "INSERT INTO case_people (case_id, first_name, last_name, phone) VALUES (?, ?, 'Lee', ?)",
  );
  // The same name with its accent as one character here and as two in the next line. The two phone
  // numbers are also in reverse order there, with another separator.
  insert.run(1, 'Jos\u00e9', '0171 5551234 / 030 998877');
  insert.run(2, 'Jose\u0301', '030-998877, 01715551234');
  insert.run(2, 'Bo', '030 998877');
  const { edges } = acrossCases([1, 2], [1]);
  // Persons 1 and 2 share two numbers but get one "same phone" edge. Person 3 shares just the
  // second number, and is joined to person 2 although both are in case 2.
  assert.deepEqual(
    edges
      .filter(({ type }) => type === 'cross-case-match')
      .map(({ source, target, label }) => [source, target, label]),
    [
      ['person_1', 'person_2', 'same name (possible match)'],
      ['person_1', 'person_2', 'same phone'],
      ['person_1', 'person_3', 'same phone'],
      ['person_2', 'person_3', 'same phone'],
    ],
  );
});

test('a second number without its area code is shown with the first, but not at others who share only that', () => {
  const { db, caseGraph } = openGraph({});
  const insert = db.prepare('INSERT INTO case_people (case_id, phone) VALUES (1, ?)');
  // The node's id has the digits of the first number only, so it can be found whatever its label
  // is.
  const shown = () => caseGraph(1).nodes.find(({ id }) => id === 'phone_01234567890')?.label;
  insert.run('01234 567890/567891');
  assert.equal(shown(), '01234 567890/567891');
  // The second person has nothing to do with 567891, so the shared node must no longer show it.
  insert.run('01234 567890');
  assert.equal(shown(), '01234 567890');
});

test('two thousand people at one switchboard are joined at one of them', () => {
  const { db, acrossCases } = openGraph({}, {});
  const insert = db.prepare(
    "INSERT INTO case_people (case_id, first_name, last_name, phone) VALUES (?, ?, 'Lee', ?)",
  );
  // There are a hundred different names, each of them 20 times, and one number for everybody.
  for (let count = 0; count < 2000; count++) insert.run(2, `Ana ${count % 100}`, '555 0101');
  // The 2001st person is the only one in case 1, and the one at whom the edges are expected to
  // meet.
  insert.run(1, 'Ana 7', '555 0101');
  const { nodes, edges } = acrossCases([1], [1]);
  assert.equal(nodes.length, 2 + 2001, 'the case, the number and everyone who has it');
  const matches = edges.filter(({ type }) => type === 'cross-case-match');
  const samePhone = matches.filter(({ label }) => label === 'same phone');
  // Joining each with each would take 2001 × 2000 / 2 = 2,001,000 edges. With one person in the
  // middle, 2000 are enough.
  assert.equal(samePhone.length, 2000);
  assert.ok(samePhone.every(({ source, target }) => [source, target].includes('person_2001')));
  // "Ana 7" comes up 2000 / 100 = 20 times in case 2. Those 20 are joined to person 2001, but not
  // to one another.
  assert.equal(matches.length - samePhone.length, 20, 'and the namesakes of the other case');
});
