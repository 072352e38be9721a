/*
 * Backs up and restores a workspace of 20,000 files and reports how long the host keeps another
 * request waiting during each. The restore reads the archive that the backup has just written, so
 * the order of the two matters. Afterwards every stored file is hashed and compared with its row
 * in the database, to show that speed has cost no content.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { inDatabase, numberedItems, storeItems } from '../tests/evidence/stored-items.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { report } from './measure.ts';

declare const qelApi: QelApi;

const zipPath = join(newFolder('large'), 'backup.zip');
const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { caseId } = await app.page.evaluate(() => qelApi.caseCreate({ title: 'Large', autoCaseNumber: true }));
const items = numberedItems(19_999).map((item) => ({ ...item, content: item.original_name.repeat(1000) }));
// Many small files and one of 100 MiB, so that both the number of files and the size of one are
// put to the test; together they make 20,000.
storeItems(app.workspace, caseId, [
  ...items,
  { original_name: 'blank.img', content: '\0'.repeat(100 * 1024 ** 2) },
]);

for (const channel of ['dbBackup', 'dbRestore'] as const) {
  // The backup is answered with one path to write to, the restore with a list of files to open.
  app.answerDialogs(channel === 'dbBackup' ? zipPath : [zipPath]);
  const { answer, longestWait } = await requestWhileAsking(app.page, channel);
  assert.ok(answer.ok, JSON.stringify(answer));
  report(`${channel} of 20,000 files`, longestWait, 50, 'ms until the host answers, at worst');
}
const stored = inDatabase(app.workspace, (db) =>
  db.prepare<[], { path: string; sha256_hash: string }>('SELECT path, sha256_hash FROM evidence').all(),
);
assert.equal(stored.length, 20_000);
for (const { path, sha256_hash } of stored) {
  // The path serves as the message, so a failure tells which file differs.
  assert.equal(createHash('sha256').update(readFileSync(path)).digest('hex'), sha256_hash, path);
}
for (const end of ends) await end();
