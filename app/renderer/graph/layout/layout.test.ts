/*
 * Lays out networks written as text and measures the places: how large clusters get, whether discs
 * overlap, whether lines run under nodes that aren't their ends, and how far older nodes move. The
 * helpers overlaps and covered return the offenders, so an empty list means success and a failure
 * shows what is in the way. Tests of growth lay out an old network, copy its places by id onto the
 * nodes of a new one and only then call placeNewcomers or clearNewLinks, which start from those
 * places.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Point } from '../../../src/shared/graph/geometry.ts';
import type { Network } from '../network.ts';
import { caseWith, networkOf, nodeOf } from '../test-network.ts';
import { clearNewLinks, layOutAll, placeNewcomers } from './layout.ts';
import { clusterRadius, placeOnRings, RECORD_RINGS } from './rings.ts';

const everything = () => true;
const apart = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);

/** The pairs of nodes whose discs overlap. */
const overlaps = ({ nodes }: Network) =>
  nodes.flatMap((one, index) =>
    nodes.slice(index + 1).flatMap((other) => {
      const room = one.radius + other.radius;
      return apart(one, other) >= room ? [] : [`${one.id} ${other.id}`];
    }),
  );

/** The nodes under which lines run that have nothing to do with them. */
const covered = ({ nodes, edges }: Network) =>
  edges.flatMap(({ source, target }) =>
    nodes.filter((node) => {
      // The ends must be left out, since for them the sum is just the length of the line and
      // always below the limit. For a line of 200 and a radius of 20 the limit is about 204, which
      // a node beside the middle reaches at a distance of exactly 20.
      if (node === source || node === target) return false;
      // Within this ellipse around the line, the disc would touch it.
      return apart(source, node) + apart(node, target) < Math.hypot(apart(source, target), 2 * node.radius);
    }),
  );

test('a cluster grows ring by ring', () => {
  // The counts lie at the steps: 1 and 6 share a radius, as do 7 and 16, and 17 and 30. While 48
  // still gives 424, one record more gives 594.
  const sizes = [0, 1, 6, 7, 16, 17, 30, 48, 49].map((count) => Math.round(clusterRadius(count)));
  assert.deepEqual(sizes, [0, 159, 159, 239, 239, 329, 329, 424, 594]);
});

test('a record alone on the second ring stands opposite the first one', () => {
  const { nodes } = networkOf('tag_1, tag_2, tag_3, tag_4, tag_5, tag_6, tag_7');
  placeOnRings({ x: 0, y: 0 }, nodes, RECORD_RINGS);
  // Rounded, since the strict comparison would fail on tiny floating-point remainders.
  const places = nodes.map(({ x, y }) => [Math.round(x), Math.round(y)]);
  assert.deepEqual(
    [places[0], places[6]],
    [
      [0, -125],
      [0, 205],
    ],
  );
});

test('in a large case, phones have room between the rings', () => {
  // With 300 people and as many phones, the network has 601 nodes. Joining without an argument
  // puts commas between the parts, as the text of a network needs them.
  const people = Array.from({ length: 300 }, (_, id) => `case_1 - person_${id}, person_${id} - phone_${id}`);
  const network = networkOf(people.join());
  layOutAll(network);
  assert.deepEqual(overlaps(network), []);
});

test('records stand around their own case, and nothing overlaps', () => {
  const cases = [1, 2, 3, 4, 5];
  const network = networkOf(`${cases.map((id) => caseWith(20 * id, 'file', id)).join()}, tag_1`);
  layOutAll(network);
  assert.deepEqual(overlaps(network), []);
  for (const { source, target } of network.edges) {
    // The own case is among the five, so the smallest distance equals the one to the source only
    // if no other case is nearer. Both come from the same two points, which makes exact equality
    // possible.
    const distances = cases.map((id) => apart(target, nodeOf(network, `case_${id}`)));
    assert.equal(apart(target, source), Math.min(...distances), target.id);
  }
});

test('no line runs under a record that it has nothing to do with', () => {
  // Four sizes with 25 seeds each make 100 networks. They are computed and not random, so a
  // failure can be repeated from the size and seed in its message.
  for (const people of [1, 4, 8, 12]) {
    for (let seed = 1; seed <= 25; seed++) {
      const ids = Array.from({ length: people }, (_, index) => index);
      const edges = ids.map((id) => {
        // With 4 people and seed 2, person_1 gets person_3 as a friend, while person_3 would get
        // itself and so has no such link.
        const friend = (id * seed + 1) % people;
        const isKnown = friend !== id && id % 2;
        // Ids that 5 divides all use phone_1, so in the larger networks several people share a
        // phone.
        return `case_1 - person_${id}, person_${id} - phone_${id % 5 ? id : 1}, case_1 - file_${seed % (id + 1)}${
          isKnown ? `, person_${id} - person_${friend}` : ''
        }`;
      });
      const network = networkOf(edges.join());
      layOutAll(network);
      assert.deepEqual(covered(network), [], `${people} people, ${seed}`);
    }
  }
});

test('among eighty people, each name has room, and no line between people and phones runs under a dot', () => {
  const people = Array.from({ length: 80 }, (_, id) => `case_1 - person_${id}, person_${id} - phone_${id}`);
  const network = networkOf(`${people.join()}, person_3 - person_40, person_7 - person_8`);
  layOutAll(network);
  // Leaves out the lines from the case, which may pass under dots here; the two links between
  // people are still checked.
  const edges = network.edges.filter(({ source }) => source.type !== 'case');
  assert.deepEqual(covered({ ...network, edges }), []);
  // A node is crowded only if another is too close both across and down: at the same height, 180
  // apart is enough.
  const crowded = network.nodes.filter((node) =>
    network.nodes.some(
      ({ x, y, id }) => id !== node.id && Math.abs(x - node.x) < 170 && Math.abs(y - node.y) < 95,
    ),
  );
  assert.deepEqual(crowded, []);
});

test('a link that is drawn between two people leaves the case that stood between them', () => {
  const old = networkOf('case_1 - person_1, case_1 - person_2, case_1 - tag_1, case_1 - tag_2');
  layOutAll(old);
  const linked = networkOf(
    'case_1 - person_1, case_1 - person_2, case_1 - tag_1, case_1 - tag_2, person_1 - person_2',
  );
  for (const node of linked.nodes) Object.assign(node, old.nodeById.get(node.id));
  const [one, other, home] = ['person_1', 'person_2', 'case_1'].map((id) => nodeOf(linked, id));
  assert.ok(one && other && home);
  // Puts the case exactly in the middle of the line between the two people, so that the new link
  // has something to avoid.
  Object.assign(one, { x: home.x - 200, y: home.y });
  Object.assign(other, { x: home.x + 200, y: home.y });
  // The link between the people is written last, so it is the last edge; its linkId marks it as
  // one that was drawn by hand.
  Object.assign(linked.edges.at(-1) ?? {}, { linkId: 'new' });
  const { x, y } = home;
  clearNewLinks(linked, old);
  // The case has to stay, so the people must give way. The next check uses the same ellipse as
  // covered.
  assert.deepEqual([home.x, home.y], [x, y]);
  assert.ok(apart(one, home) + apart(home, other) > Math.hypot(apart(one, other), 2 * home.radius));
});

test('newcomers leave everything else in its place, also when it was arranged by hand', () => {
  const old = networkOf(`${caseWith(30)}, case_1 - phone_1`);
  layOutAll(old);
  const phone = nodeOf(old, 'phone_1');
  Object.assign(phone, { x: 900, y: 0, isPinned: true });

  const grown = networkOf(
    `${caseWith(31)}, case_1 - phone_1, ${caseWith(20, 'file', 2)}, case_2 - phone_1, tag_9`,
  );
  // For a newcomer the old network has no node, and Object.assign ignores undefined, so it keeps
  // its initial state.
  for (const node of grown.nodes) Object.assign(node, old.nodeById.get(node.id));
  const places = new Map(old.nodes.map(({ id, x, y }) => [id, { x, y }]));
  placeNewcomers(grown, nodeOf(grown, 'phone_1'), everything);

  for (const [id, place] of places) {
    const { x, y } = nodeOf(grown, id);
    assert.deepEqual({ x, y }, place, id);
  }
  assert.deepEqual(overlaps(grown), []);
  // The new case stands beside the old one, on the side of the record that led to it.
  const [first, second] = [nodeOf(grown, 'case_1'), nodeOf(grown, 'case_2')];
  assert.ok(second.x > phone.x && Math.abs(second.y - first.y) < 50, `${second.x} ${second.y}`);
});

test('people who are added one after the other stand by themselves, and hardly move the others', () => {
  const networkWith = (people: number, seed: number) => {
    const edges = Array.from({ length: people }, (_, id) => {
      // Every fourth person knows one of the first twelve, who exist in the smallest network too.
      // With seed 1, person_4 knows person_7. The friend's number is odd and the person's even, so
      // nobody is linked to themselves.
      const knows = id % 4 ? '' : `, person_${id} - person_${(id * seed + 3) % 12}`;
      return `case_1 - person_${id}, person_${id} - phone_${id}${knows}`;
    });
    return networkOf(`${edges}, ${caseWith(1 + (seed % 6))}`);
  };
  for (const first of [12, 20]) {
    for (let seed = 1; seed <= 10; seed++) {
      let network = networkWith(first, seed);
      layOutAll(network);
      // These are totals beyond the first people, not steps: 12 grows to 13, 14, 15, 16 and 19.
      for (const added of [1, 2, 3, 4, 7]) {
        const about = `${first} people and ${added}, ${seed}`;
        // Taken from the result of the previous round, so small shifts can add up over the rounds
        // and would show in the checks.
        const old = network.nodes.map(({ id, x, y, home }) => ({ id, x, y, home }));
        network = networkWith(first + added, seed);
        for (const { id, ...place } of old) Object.assign(nodeOf(network, id), place);
        placeNewcomers(network, { x: 0, y: 0 }, everything);

        assert.deepEqual([covered(network), overlaps(network)], [[], []], about);
        const furthest = Math.max(...network.nodes.map(({ x, y }) => Math.hypot(x, y)));
        // Sums how far the older nodes moved in this round; the limit of 40 is for their average,
        // so a single one may move further.
        const moved = old.reduce((sum, place) => sum + apart(nodeOf(network, place.id), place), 0);
        assert.ok(furthest < 2000 && moved / old.length < 40, `${about}: ${furthest}, ${moved / old.length}`);
      }
    }
  }
});

test('a person who is added to a large network moves only those around', () => {
  const networkWith = (people: number) =>
    networkOf(
      Array.from({ length: people }, (_, id) => {
        const friend = id === 90 ? ', person_90 - person_3' : '';
        return `case_1 - person_${id}, person_${id} - phone_${id}${friend}`;
      }).join(),
    );
  const old = networkWith(90);
  layOutAll(old);
  const grown = networkWith(91);
  for (const { id, x, y, home } of old.nodes) Object.assign(nodeOf(grown, id), { x, y, home });
  placeNewcomers(grown, { x: 0, y: 0 }, everything);
  const moved = old.nodes.filter((node) => apart(node, nodeOf(grown, node.id)) > 0);
  // Of the 181 old nodes at most 80 may change their place, and even the smallest shift counts.
  assert.ok(moved.length <= 80, `${moved.length} of ${old.nodes.length}`);
  assert.deepEqual(overlaps(grown), []);
});
