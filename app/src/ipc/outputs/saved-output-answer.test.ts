/*
 * Checks which sentence a failed save ends with when disposal leaves files behind: the lasting
 * cause, if there is one, before the export's own words. The private text of the error must not
 * show up.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QelError } from '../../shared/errors.ts';
import { saveThenDispose } from './saved-output-answer.ts';

test('a cause that lasts is named even when temporary files remain', async () => {
  const capture = { dispose: async () => ({ cleanupIncomplete: true, retained: true }) };
  const failWith = (code: string, flags = {}) =>
    saveThenDispose(capture, { cleanup: '', notSaved: 'Not saved.' }, () =>
      Promise.reject(new QelError(code, 'A private path', flags)),
    );
  await assert.rejects(failWith('ENOSPC'), { message: /^There is insufficient free space.* Not saved\.$/ });
  await assert.rejects(failWith('EROFS', { side: 'destination' }), {
    message: 'The destination drive is read-only. Not saved.',
  });
  // Not a lasting cause, so only the export's sentence remains, without a leading space.
  await assert.rejects(failWith('EIO'), { message: 'Not saved.' });
});
