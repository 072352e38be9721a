/*
 * Runs the forces of settle on networks built from text and checks where the nodes end up. Both
 * tests with cases place the nodes with layOutAll first and then run 54 ticks. The last one puts
 * two nodes down by hand and reads the speed after a single tick.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { layOutAll } from './layout/layout.ts';
import type { Network } from './network.ts';
import { settle } from './simulation.ts';
import { caseWith, networkOf, nodeOf } from './test-network.ts';

/**
 * Cools down as settleAtOnce does, from 0.72 to about 0.08 after 54 ticks, but leaves out its
 * clearing of lines, so that the forces alone are judged.
 */
function run(network: Network, ticks: number, strength = 0.72): void {
  const { nodes, edges, edgesAt } = network;
  const degreeOf = (node: (typeof nodes)[number]) => edgesAt.get(node)?.length ?? 0;
  for (let tick = 0; tick < ticks; tick++) {
    settle({ nodes, edges, degreeOf }, strength * 0.96 ** tick);
  }
}

test('a case settles in the middle of its records, however many they are', () => {
  for (const count of [3, 100, 2500]) {
    const network = networkOf(caseWith(count));
    layOutAll(network);
    run(network, 54);
    const { x, y } = nodeOf(network, 'case_1');
    assert.ok(Math.hypot(x, y) < 60, `${count}: ${x} ${y}`);
    const distances = network.nodes.map((node) => Math.hypot(node.x, node.y));
    // The limit grows with the root of the count, as the area for the records does: 560 units for
    // 3 records, 7800 for 2500.
    assert.ok(Math.max(...distances) < 150 * Math.sqrt(count) + 300, `${count}: ${Math.max(...distances)}`);
  }
});

test('several cases stay apart, although records lead from one to another', () => {
  const cases = [1, 2, 3, 4, 5];
  const shared = cases.map((id) => `case_${id} - tag_1, file_${id}0000 - file_${(id % 5) + 1}0001`);
  const network = networkOf(
    `${cases.map((id) => caseWith(id * id * 4, 'file', id)).join()}, ${shared.join()}`,
  );
  layOutAll(network);
  run(network, 54);
  const strays = network.nodes.filter((node) => {
    // The first digit of a file's key is its case, as caseWith numbers them: file_20001 belongs to
    // case_2.
    const own = `case_${node.id.split('_')[1]?.slice(0, 1)}`;
    const distanceTo = (id: number) => {
      const { x, y } = nodeOf(network, `case_${id}`);
      return Math.hypot(node.x - x, node.y - y);
    };
    const nearest = cases.toSorted((one, other) => distanceTo(one) - distanceTo(other))[0];
    return node.type === 'file' && own !== `case_${nearest}`;
  });
  assert.deepEqual(
    strays.map(({ id }) => id),
    [],
  );
});

test('nodes repel each other up to 500 units, and a pinned one never moves', () => {
  const speedAt = (distance: number): number => {
    const network = networkOf('tag_1, tag_2');
    const [one, other] = network.nodes;
    Object.assign(one ?? {}, { x: 0, y: 0 });
    Object.assign(other ?? {}, { x: distance, y: 0, isPinned: true });
    run(network, 1);
    assert.equal(other?.x, distance);
    // NaN fails each of the comparisons below, so a missing node can't pass for one at rest.
    return one?.vx ?? Number.NaN;
  };
  assert.ok(speedAt(400) < 0);
  assert.equal(speedAt(600), 0);
  // Nodes at the same place have no direction to be pushed in, so settle skips the pair instead of
  // dividing by zero.
  assert.equal(speedAt(0), 0);
});
