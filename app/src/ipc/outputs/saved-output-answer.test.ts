import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QelError } from '../../shared/errors.ts';
import { saveThenDispose } from './saved-output-answer.ts';

test('a full drive is named even when temporary files remain', async () => {
  const capture = { dispose: async () => ({ cleanupIncomplete: true, retained: true }) };
  const failWith = (code: string) =>
    saveThenDispose(capture, { cleanup: '', notSaved: 'Not saved.' }, () =>
      Promise.reject(new QelError(code, 'A private path')),
    );
  await assert.rejects(failWith('ENOSPC'), { message: /^There is insufficient free space.* Not saved\.$/ });
  await assert.rejects(failWith('EIO'), { message: 'Not saved.' });
});
