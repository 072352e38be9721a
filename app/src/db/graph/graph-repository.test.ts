/*
 * Compares the graph across cases with one worked out in a slower, plainer way. For each of 60
 * seeds, `fillRandomly` fills a workspace of six cases, a second random source picks a scope, and
 * `getCrossCaseGraph` and `trimWholeGraph` each answer it. Nodes and edges must agree in content
 * and in order, apart from the case that a tag names. The data follows from the seed, so a failure
 * can be repeated, but one more or one fewer draw in `fillRandomly` changes what comes after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { GraphData, GraphEdge, GraphNode } from '../../shared/graph/graph-data.ts';
import { createRandom } from '../../shared/test-random.ts';
import { openTestDatabase } from '../test-database.ts';
import { buildGraph } from './build-graph.ts';
import { findConnections } from './connections.ts';
import { createLinkReader } from './graph-links.ts';
import { createRecordReader, createRecords } from './graph-records.ts';
import { createGraphRepository, type GraphScope } from './graph-repository.ts';
import { tellApart } from './namesakes.ts';

type Database = ReturnType<typeof openTestDatabase>['db'];

/** Few names and numbers, so that most records of the six cases are connected with others. */
function fillRandomly(db: Database, seed: number): void {
  const { next, pick } = createRandom(seed);
  const caseId = () => 1 + next(6);
  const insert = (table: string, row: object) => {
    const columns = Object.keys(row);
    // `OR IGNORE` skips a random row that breaks a uniqueness rule of its table, where a plain
    // insert would end the test.
    db.prepare(
      `INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${columns.map((name) => `:${name}`)})`,
    ).run(row);
  };
  for (let id = 1; id <= 14; id++) {
    insert('case_people', {
      case_id: caseId(),
      first_name: pick('Ana', ' ana', 'Bo', '', null),
      last_name: pick('Lee', 'LEE ', 'Ray'),
      phone: pick(null, '555-0101', '5550101', `(555) 010${next(9)}`, '12'),
      email: pick(null, 'a@x.org', 'A@X.org ', 'b@x.org', 'none'),
    });
  }
  // `next(id)` stays below `id`, so a case only gets tags that were inserted by then: in the first
  // round tag 1, in the third one of 1 to 3.
  for (let id = 1; id <= 5; id++) {
    const item = { case_id: caseId(), original_name: `f${id}`, item_type: pick('file', 'physical') };
    insert('evidence', item);
    insert('case_places', { case_id: caseId(), street: `Street ${id}` });
    insert('tags', { name: `tag ${id}`, normalized_name: `tag ${id}` });
    insert('case_tags', { case_id: caseId(), tag_id: 1 + next(id) });
    insert('case_statements', {
      case_id: caseId(),
      statement_number: id,
      provider_entity_type: pick(null, 'person'),
      provider_entity_id: pick('', '1', '2', '3', '4'),
      provider_name: pick('Ana Lee', 'Bo Ray', 'Lee'),
      recorded_at: '',
      created_by: '',
      created_at: '',
      updated_at: '',
    });
  }
  for (let id = 1; id <= 6; id++) {
    // `AB-1` and `ab 1` are the same plate without punctuation and case, so vehicles of different
    // cases meet by plate, by VIN or by both.
    const vehicle = (key: string) => ({
      _qelEntityId: key,
      plate: pick('AB-1', 'ab 1', 'CD 2'),
      vin: pick('', 'X9'),
    });
    // A slice from 0 keeps both vehicles, from 1 only the one without a key, and from 2 none.
    const vehicles = JSON.stringify([vehicle('a'), vehicle('')].slice(next(3)));
    // Six cases share four possible values of `opened_at`, so some are always equal and the order
    // has to fall back on the id.
    db.prepare('UPDATE cases SET opened_at = ?, vehicles_json = ? WHERE id = ?').run(
      `${next(4)}`,
      vehicles,
      id,
    );
  }
  // The choices are functions, so only the one picked goes on to draw its numbers. Some ends lead
  // nowhere, since person 15 is never inserted, and an item may be given the wrong one of its two
  // types.
  const end = (): [string, string] =>
    pick<() => [string, string]>(
      () => ['person', `${1 + next(15)}`],
      () => [pick('file', 'evidence'), `${1 + next(5)}`],
      () => ['case', `${caseId()}`],
      () => ['phone', `555010${next(9)}`],
      () => ['vehicle', `${caseId()}_${pick('a', '1')}`],
      () => ['statement', `${1 + next(5)}`],
      () => ['tag', `${1 + next(5)}`],
    )();
  // These rows go straight into the table, past the checks of `createGraphLink`. So there are also
  // links to missing records, from a node to itself, or between two records outside the owning
  // case.
  for (let id = 1; id <= 8; id++) {
    const [[source_type, source_id], [target_type, target_id]] = [end(), end()];
    const ends = { source_type, source_id, target_type, target_id };
    insert('case_entity_links', { id: `link ${id}`, case_id: `${caseId()}`, ...ends });
  }
}

/** The same graph in the plain way: of the whole workspace, from which the rest is then taken away. */
function trimWholeGraph(
  db: Database,
  { caseIds, expandedCaseIds, anchorNodeId = '' }: GraphScope,
): GraphData {
  const records = createRecords();
  createRecordReader(db).addCases(records, db.prepare<[], number>('SELECT id FROM cases').pluck().all());
  const { nodes, edges: joins } = buildGraph(records, findConnections(db));
  const people = [...nodes.values()].filter(({ type }) => type === 'person');
  const phoneOf = ({ data }: GraphNode) => String(data.phone ?? '').replace(/\D/g, '');
  const emailOf = ({ data }: GraphNode) =>
    String(data.email ?? '')
      .trim()
      .toLowerCase();
  const namesOf = ({ data }: GraphNode) =>
    [data.first_name, data.last_name].map((name) =>
      String(name ?? '')
        .trim()
        .toLowerCase(),
    );
  // Both parts are needed: ` ana` and `LEE ` give `ana lee`, while a person without a first name
  // has no name to match.
  const nameOf = (person: GraphNode) => (namesOf(person).every(Boolean) ? namesOf(person).join(' ') : '');
  // Joins every two people who have the same key. Keys come in the order in which people first
  // show them, which also sets the order of the edges.
  const matchesBy = (
    label: string,
    keyOf: (person: GraphNode) => string,
    isKey: (key: string) => boolean,
  ) => {
    const keys = new Set(people.map(keyOf).filter(isKey));
    return [...keys].flatMap((key) => {
      const group = people.filter((person) => keyOf(person) === key);
      // Each person is paired only with those after them, so a group of three gives the pairs 1-2,
      // 1-3 and 2-3, and none twice. Equal names count only between different cases, while an
      // equal phone or e-mail address also counts within one.
      return group.flatMap((one, place) =>
        group
          .slice(place + 1)
          .filter((other) => keyOf !== nameOf || one.data.case_id !== other.data.case_id)
          .map((other): GraphEdge => ({ source: one.id, target: other.id, label, type: 'cross-case-match' })),
      );
    });
  };
  // The order of these parts is part of what is compared. The filter at the end drops links whose
  // ends don't exist.
  const edges = [
    ...joins,
    ...matchesBy('same name (possible match)', nameOf, Boolean),
    ...matchesBy('same phone', phoneOf, (phone) => phone.length >= 7),
    ...matchesBy('same email', emailOf, (email) => email.includes('@')),
    ...createLinkReader(db)(),
  ].filter(({ source, target }) => nodes.has(source) && nodes.has(target));

  const isCase = (id: string) => id.startsWith('case_');
  const kept = new Set(caseIds.map((id) => `case_${id}`));
  // An anchor that isn't in the workspace is left out, as if none had been given.
  const chosen = new Set(nodes.has(anchorNodeId) ? [anchorNodeId] : []);
  const expanded = new Set(expandedCaseIds.map((id) => `case_${id}`));
  // What is near a node doesn't depend on which end of an edge it is, so each edge is followed
  // both ways.
  const eachWay = () =>
    edges.flatMap(
      ({ source, target }) =>
        [
          [source, target],
          [target, source],
        ] as const,
    );
  // The neighbours of an expanded case are chosen, but other cases are not, so a link between two
  // cases doesn't bring in the second.
  for (const [one, other] of eachWay()) if (expanded.has(one) && !isCase(other)) chosen.add(other);
  for (const id of chosen) kept.add(id);
  // One step further, and no more, because `chosen` no longer grows. If person 3 is in an expanded
  // case, somebody of another case with the same phone is kept, but not everything around that
  // person.
  for (const [one, other] of eachWay()) if (chosen.has(one) && !isCase(other)) kept.add(other);
  // Namesakes are looked for among all nodes, so a person may need telling apart from one who
  // isn't shown. An edge stays only if both of its ends do.
  return {
    nodes: tellApart(
      [...nodes.values()].filter(({ id }) => kept.has(id)),
      nodes.values(),
    ),
    edges: edges.filter(({ source, target }) =>
      [source, target].every((id) => kept.has(id) && nodes.has(id)),
    ),
  };
}

/** A tag names one of its cases, and each way meets another one first. */
const withoutCaseOfTags = ({ nodes, edges }: GraphData): GraphData => ({
  nodes: nodes.map((node) => (node.type === 'tag' ? { ...node, data: { ...node.data, case_id: 0 } } : node)),
  edges,
});

test('a graph across cases is the same as one cut out of the whole workspace', () => {
  for (let seed = 1; seed <= 60; seed++) {
    const { db } = openTestDatabase({}, {}, {}, {}, {}, {});
    fillRandomly(db, seed);
    const { getCrossCaseGraph } = createGraphRepository({ db });
    // A seed of its own keeps the choice of scope from repeating the draws that made the data.
    const { next, pick } = createRandom(seed + 1000);
    // Each case is in or out by chance, so the scope may also be empty. Expanded cases are taken
    // from those in the scope.
    const caseIds = [1, 2, 3, 4, 5, 6].filter(() => next(2));
    const expandedCaseIds = caseIds.filter(() => next(3));
    // Covers no anchor, several types of node, and one that never exists: only five items are
    // inserted, so there is no `file_9`.
    const anchorNodeId = pick(
      '',
      'person_3',
      'phone_5550101',
      'statement_2',
      'vehicle_4_a',
      'tag_1',
      'file_9',
    );
    const scope = { caseIds, expandedCaseIds, anchorNodeId };
    const graph = getCrossCaseGraph(scope, findConnections(db));
    const expected = trimWholeGraph(db, scope);
    assert.deepEqual(
      withoutCaseOfTags(graph),
      withoutCaseOfTags(expected),
      `seed ${seed}: ${JSON.stringify(scope)}`,
    );
    db.close();
  }
});
