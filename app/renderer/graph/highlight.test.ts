/*
 * Checks findHighlight on a chain from case_1 over person_1, phone_1 and person_2 to email_1, with
 * a branch over tag_1 to case_2 that no result contains.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findHighlight } from './highlight.ts';
import { networkOf } from './test-network.ts';

test('a selected node marks its neighbours, a focused one also its way to the case', () => {
  const network = networkOf(
    'case_1 - person_1, person_1 - phone_1, phone_1 - person_2, person_2 - email_1, case_1 - tag_1, tag_1 - case_2',
  );
  const find = (selected: string, focused = '', hidden = '') => {
    const nodeById = (id: string) => network.nodeById.get(id);
    const marks = { selected: nodeById(selected), focused: nodeById(focused), home: nodeById('case_1') };
    const { nodes, edges } = findHighlight(network, marks, ({ id }) => id !== hidden);
    return { nodes: [...nodes].map(({ id }) => id).sort(), edges: edges.size };
  };
  assert.deepEqual(find('phone_1'), { nodes: ['person_1', 'person_2', 'phone_1'], edges: 2 });
  // Two edges at the hub person_2 and three on its way to case_1 have one in common, which makes
  // four.
  assert.deepEqual(find('email_1', 'person_2'), {
    nodes: ['case_1', 'email_1', 'person_1', 'person_2', 'phone_1'],
    edges: 4,
  });
  // Hiding person_1 cuts the way to case_1, so just the hub's own edges remain.
  assert.deepEqual(find('', 'person_2', 'person_1'), { nodes: ['email_1', 'person_2', 'phone_1'], edges: 2 });
  assert.deepEqual(find('phone_1', '', 'phone_1'), { nodes: [], edges: 0 });
});
