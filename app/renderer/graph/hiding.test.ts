import assert from 'node:assert/strict';
import { test } from 'node:test';
import { toggleHidden } from './hiding.ts';
import { networkOf, nodeOf } from './test-network.ts';

test("a hidden person's phone is hidden with them, unless somebody else has it", () => {
  const network = networkOf(
    'case_1 - person_1, person_1 - phone_1, person_1 - phone_2, person_2 - phone_2, person_1 - person_2',
  );
  const hidden = () => network.nodes.filter(({ isHidden }) => isHidden).map(({ id }) => id);
  for (const [toggled, expected] of [
    ['person_1', ['person_1', 'phone_1']],
    ['person_2', ['person_1', 'phone_1', 'phone_2', 'person_2']],
    ['person_1', ['person_2']],
    ['phone_1', ['phone_1', 'person_2']],
  ] as const) {
    toggleHidden(network, nodeOf(network, toggled));
    assert.deepEqual(hidden(), expected, toggled);
  }
});
