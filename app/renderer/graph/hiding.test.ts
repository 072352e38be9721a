import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SignedIn } from '../../src/shared/channels/access.ts';
import { forgetSession, holdSession, publishSession } from '../page/session.ts';
import { applyHiding, showHidden, toggleHidden } from './hiding.ts';
import type { Network } from './network.ts';
import { networkOf, nodeOf } from './test-network.ts';

const hiddenIn = ({ nodes }: Network) => nodes.filter(({ isHidden }) => isHidden).map(({ id }) => id);

function signIn(username: string): void {
  forgetSession();
  holdSession({ token: username, session: { username } } as SignedIn);
  publishSession();
}

test("a hidden person's phone is hidden with them, unless somebody else has it", () => {
  const network = networkOf(
    'case_1 - person_1, person_1 - phone_1, person_1 - phone_2, person_2 - phone_2, person_1 - person_2',
  );
  signIn('ana');
  for (const [toggled, expected] of [
    ['person_1', ['person_1', 'phone_1']],
    ['person_2', ['person_1', 'phone_1', 'phone_2', 'person_2']],
    ['person_1', ['person_2']],
    ['phone_1', ['phone_1', 'person_2']],
  ] as const) {
    toggleHidden(network, nodeOf(network, toggled));
    assert.deepEqual(hiddenIn(network), expected, toggled);
  }
});

test('what a user has hidden stays hidden in every network, until they show it again', () => {
  const load = (text: string) => {
    const network = networkOf(text);
    applyHiding(network);
    return network;
  };
  const toggle = (network: Network, id: string) => toggleHidden(network, nodeOf(network, id));
  const family = 'case_1 - person_3, person_3 - phone_3, person_4 - phone_3, person_5 - phone_5';
  signIn('ana');
  const first = load(family);
  for (const id of ['phone_3', 'person_3', 'person_5']) toggle(first, id);
  toggle(first, 'person_3');
  assert.deepEqual(hiddenIn(load(family)), ['phone_3', 'person_5', 'phone_5']);
  signIn('ana');
  const grown = load(`${family}, person_5 - phone_6`);
  assert.deepEqual(hiddenIn(grown), ['phone_3', 'person_5', 'phone_5', 'phone_6']);
  toggle(grown, 'phone_6');
  assert.deepEqual(hiddenIn(load(`${family}, person_5 - phone_6`)), ['phone_3', 'person_5', 'phone_5']);
  for (const id of ['person_5', 'person_5', 'phone_3']) toggle(grown, id);
  assert.deepEqual(
    hiddenIn(grown),
    ['person_5', 'phone_5', 'phone_6'],
    'hidden once more, with all that names them',
  );
  showHidden(grown, ({ type }) => type !== 'person');
  assert.deepEqual(hiddenIn(load(family)), ['person_5'], 'people are not shown, so they stay hidden');
  showHidden(grown, () => true);
  assert.deepEqual(hiddenIn(load(family)), []);
  toggle(grown, 'person_5');
  signIn('bo');
  assert.deepEqual(hiddenIn(load(family)), []);
});
