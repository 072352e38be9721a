/*
 * Takes removePathStrict through a missing folder, a removal that throws, one that removes
 * nothing, and a real one. The two refusals are staged by mocking rmSync on the fs object, and
 * each swap has to be followed by a sync of the ES module exports.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { removePathStrict } from './remove-strictly.ts';

test('a file that another program holds, or that stays, is named in the refusal', (t) => {
  const path = join(fs.mkdtempSync(join(tmpdir(), 'strict-')), 'evidence');
  assert.equal(removePathStrict(path), false);
  fs.mkdirSync(join(path, 'case'), { recursive: true });
  const refuse = (message: string, details: object) =>
    assert.throws(() => removePathStrict(path, { label: 'Evidence directory' }), {
      code: 'QEL_RESTORE_PATH_LOCKED',
      message,
      details: { failedPath: path, ...details },
    });

  t.after(syncBuiltinESMExports);
  const remove = t.mock.method(fs, 'rmSync', () => {
    throw Object.assign(new Error('in use'), { code: 'EBUSY' });
  });
  // Named imports of rmSync see the mock only after this sync.
  syncBuiltinESMExports();
  refuse('Evidence directory could not be replaced. Close every other QEL window and try again.', {
    originalCode: 'EBUSY',
    originalError: 'in use',
  });
  // Nothing is removed now, so the call sits through its forty pauses of 50 ms before it refuses.
  remove.mock.mockImplementation(() => undefined);
  refuse('Evidence directory is still present after removal.', {});
  remove.mock.restore();
  syncBuiltinESMExports();
  assert.equal(removePathStrict(path), true);
  assert.equal(fs.existsSync(path), false);
});
