/*
 * Sends byte arrays through the `captureReceivedBytes` file job and checks the saved file, its
 * hash, size and identity, then two refusals. Each test starts with a fresh folder, and `receive`
 * writes to `photo` in it unless given another path.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { hashFilePath } from '../hash-file-path.ts';
import { runFileJob } from '../jobs/file-jobs.ts';
import { assertFileIdentity } from './file-identity.ts';

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'received-')));
});

const receive = (bytes: Uint8Array, destPath = at('photo')) =>
  runFileJob('captureReceivedBytes', { bytes, destPath });

// Zero bytes skip the write loop altogether; 1024 ** 2 + 1 bytes take two writes, one of 1,048,576
// bytes and one of a single byte.
for (const length of [0, 1024 ** 2 + 1]) {
  test(`${length} bytes that were sent are saved as they came`, async () => {
    const bytes = randomBytes(length);
    const { hash, sizeBytes, preparedIdentity } = await receive(bytes);
    assert.ok(fs.readFileSync(at('photo')).equals(bytes));
    assert.deepEqual([hash, sizeBytes], [hashFilePath(at('photo')), length]);
    assertFileIdentity(preparedIdentity);
  });
}

test('bytes that were sent replace nothing, and create no folder', async () => {
  fs.writeFileSync(at('photo'), 'other');
  await assert.rejects(receive(Buffer.from('photo')), { code: 'EEXIST' });
  await assert.rejects(receive(Buffer.from('photo'), at('none/photo')), {
    code: 'FILE_JOB_CAPTURE_UNAVAILABLE',
  });
  // The listing shows that neither refusal has left another file or the folder `none` behind.
  assert.deepEqual([fs.readdirSync(folder), fs.readFileSync(at('photo'), 'utf8')], [['photo'], 'other']);
});
