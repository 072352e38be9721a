/*
 * Packs and verifies real files in a temporary folder. `prepare` writes the sources and the
 * packing list, `zipFiles` turns them into an archive and an inventory, and `verify` checks one
 * against the other. They meet only through the paths that `at` builds, and `folder` is new for
 * each test.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { noArchivers } from '../../../../../tests/lacking.ts';
import { readZip } from '../../../../../tests/read-zip.ts';
import type { FileJobs } from '../jobs/job-types.ts';
import { idleJob } from './idle-job.ts';
import { verifyZippedFiles, zipFiles } from './pack-files.ts';

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'packing-')));
});

function prepare(...contents: readonly Buffer[]): FileJobs['zipFiles']['payload'] {
  const files = contents.map((bytes, index) => {
    fs.writeFileSync(at(`${index}`), bytes);
    // With `sha256` null, the packer has no earlier hash to compare and checks the size instead.
    const facts = { sizeBytes: bytes.length, sha256: null, changed: 'changed', unreadable: 'unreadable' };
    return { path: `files/${index}`, source: at(`${index}`), ...facts };
  });
  fs.mkdirSync(at('left'));
  const list = {
    folders: ['files'],
    files,
    stopping: [],
    vacated: at('left'),
    metadata: { path: 'meta.json', members: { version: 1 } },
  };
  fs.writeFileSync(at('list'), JSON.stringify(list));
  const paths = { listPath: at('list'), archivePath: at('a.zip'), inventoryPath: at('inventory') };
  return { ...paths, stoppingPath: at('stopping') };
}

const verify = (share = 0, shares = 1) =>
  verifyZippedFiles({ archivePath: at('a.zip'), inventoryPath: at('inventory'), share, shares }, idleJob());

test('several readers together verify every file once, and find a changed byte', async () => {
  // The extra byte makes each file end in a partial chunk, and turns the 0 into a one-byte file.
  const contents = [10, 17, 0, 3, 18].map((mebibytes) => randomBytes(mebibytes * 1024 ** 2 + 1));
  await zipFiles(prepare(...contents), idleJob());
  if (!noArchivers) execFileSync('unzip', ['-tqq', at('a.zip')]);
  const packed = readZip(at('a.zip'));
  for (const [index, bytes] of contents.entries()) assert.deepEqual(packed.get(`files/${index}`), bytes);
  const counts = await Promise.all([0, 1, 2].map((share) => verify(share, 3)));
  // Five sources and `meta.json` make six.
  assert.equal(
    counts.reduce((sum, { verifiedCount }) => sum + verifiedCount, 0),
    6,
  );

  const archive = fs.openSync(at('a.zip'), 'r+');
  // About 30 MiB lie before `files/4` and it is 18 MiB long, so 40 MiB falls inside it. The CRC
  // fails before the SHA-256 is compared.
  fs.writeSync(archive, 'changed', 40 * 1024 ** 2);
  fs.closeSync(archive);
  await assert.rejects(verify(), { message: 'Archive entry is damaged: files/4' });
});

test('a drive that fills up is reported as such, not as an unreadable source', async (t) => {
  const payload = prepare(randomBytes(10));
  t.mock.method(fs, 'writeSync', () => {
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  });
  // Named imports of `node:fs` see the mock, and later its removal, only after this call.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  await assert.rejects(zipFiles(payload, idleJob()), { code: 'ENOSPC' });
});
