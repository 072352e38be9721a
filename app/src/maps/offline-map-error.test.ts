/*
 * Checks how thrown values are classified: which code and stage they get, and which attached
 * details survive. Errors are built with a message or fields that must not reach the result, then
 * passed through the classifier, in one test after a context has been attached.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachOfflineMapContext, classifyOfflineMapError, offlineMapError } from './offline-map-error.ts';

const withCode = (code: string, more: object = {}) => Object.assign(new Error('a path'), { code, ...more });
const wrapped = (error: Error, times: number): Error =>
  times ? new Error('outer', { cause: wrapped(error, times - 1) }) : error;

test('every failure becomes an entry of the catalogue, at the stage that it names', () => {
  // With 7 wrappers the EACCES error is the eighth in the chain and still found; with 8 it is the
  // ninth and missed. `toString` guards against names inherited from Object.prototype.
  const cases: [error: unknown, stage: 'state' | undefined, code: string, found: string][] = [
    [offlineMapError('map_space'), 'state', 'map_space', 'space'],
    [withCode('map_space', { stage: 'install' }), 'state', 'map_space', 'install'],
    [withCode('map_space', { stage: 'other' }), 'state', 'map_space', 'state'],
    [new DOMException('gone', 'AbortError'), undefined, 'map_cancelled', 'archive'],
    [wrapped(withCode('EACCES'), 7), undefined, 'map_storage_access', 'access'],
    [wrapped(withCode('EACCES'), 8), undefined, 'map_operation_failed', 'operation'],
    [withCode('toString'), undefined, 'map_operation_failed', 'operation'],
    ['a text', undefined, 'map_operation_failed', 'operation'],
  ];
  for (const [error, stage, code, found] of cases) {
    const result = classifyOfflineMapError(error, { stage });
    assert.deepEqual([result.code, result.stage], [code, found]);
    assert.ok(!result.error.includes('path'));
  }
});

test('an error tells only what is known to be safe of a package and a change', () => {
  const digest = 'a'.repeat(64);
  // Generation 0, the unknown field `path` and the digest `x` break the rules and vanish, while
  // their valid neighbours stay.
  const { packageIdentity, change } = classifyOfflineMapError(
    attachOfflineMapContext(withCode('EIO'), {
      packageIdentity: { digest, generation: 0, version: '1', path: '/home' } as never,
      change: { previousEnabled: null, digest: 'x', enabled: true },
    }),
  );
  assert.deepEqual(
    [packageIdentity, change],
    [
      { digest, version: '1' },
      { previousEnabled: null, enabled: true },
    ],
  );
  // Upper-case hex is no valid digest, so the whole identity goes.
  const unsafe = withCode('EIO', { packageIdentity: { digest: 'A'.repeat(64) }, change: {} });
  assert.deepEqual(Object.keys(classifyOfflineMapError(unsafe)), ['code', 'stage', 'error']);
});
