import assert from 'node:assert/strict';
import { test } from 'node:test';
import { numberParties } from './namesakes.ts';

const person = (id: number, firstName: string, lastName = '') => ({ id, firstName, lastName });

test('only those who share a name have a number, and it stays theirs', () => {
  const men = [person(16, 'Unknown', 'Male'), person(17, ' unknown  male'), person(18, 'Unknown', 'Female')];
  assert.deepEqual(numberParties('people', men), ['16', '17', '']);
  assert.deepEqual(numberParties('people', [person(2, 'UNKNOWN', 'MALE'), ...men]), ['2', '16', '17', '']);
  assert.deepEqual(numberParties('people', men.slice(1)), ['', '']);
  assert.deepEqual(numberParties('people', [...men, person(20, 'Unknown Male (no. 16)')]).at(-1), '20');

  const [van, other] = ['vehicle-a', 'vehicle-b'].map((_qelEntityId) => ({ _qelEntityId, make: 'Van' }));
  const [number] = numberParties('vehicles', [van, other] as object[]);
  assert.match(String(number), /^\d{5}$/);
  assert.deepEqual(
    numberParties('vehicles', [{ make: 'VAN' }, { ...van, color: 'red' }] as object[])[1],
    number,
  );
  assert.deepEqual(numberParties('vehicles', [{ ...van, plate: 'A 1' }, other] as object[]), ['', '']);
});
