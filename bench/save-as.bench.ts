/*
 * Times saving a copy of one 2 GiB evidence file against hashing, copying and hashing again in the
 * shell, and checks how much memory the host needs for it. The file and its database rows are made
 * by hand, with the hash that openssl computed. timeCopy runs both sides alike, and the first
 * memory reading must precede the first Save As.
 */
import assert from 'node:assert/strict';
import { execFileSync, execSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { newFolder, settled } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const ends: (() => unknown)[] = [];
const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const folder = join(app.workspace, 'qel-data', 'evidence', 'C-1');
const [original, copy] = [join(folder, 'video.mp4'), join(newFolder('copies'), 'video.mp4')];
mkdirSync(folder, { recursive: true });
// Random bytes cannot be compressed, so no layer below can shorten the copying.
execSync(`head -c 2G /dev/urandom > "${original}"`);
/**
 * With -r the digest comes first in the output; SHA-256 has 64 hexadecimal digits.
 */
const hash = execFileSync('openssl', ['dgst', '-sha256', '-r', original], { encoding: 'utf8' }).slice(0, 64);
await settled(app.page);
inDatabase(app.workspace, (db) => {
  db.exec("INSERT INTO cases (id, case_no, status) VALUES (1, 'C-1', 'Active')");
  db.prepare("INSERT INTO evidence (case_id, item_type, path, sha256_hash) VALUES (1, 'file', ?, ?)").run(
    original,
    hash,
  );
});

/** The most memory that the host has used so far, in MiB. */
const peakMemory = () =>
  Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${app.process.pid}/status`, 'utf8'))?.[1]) / 1024;

async function timeCopy(work: () => unknown): Promise<number> {
  // Earlier writes reach the disk first, so that they do not count towards this copy.
  execFileSync('sync');
  const time = await timed(work);
  rmSync(copy);
  return time;
}

async function saveAs(): Promise<void> {
  app.answerDialogs(copy);
  const answer = await app.page.evaluate(() => qelApi.evidenceSaveAs('', '', { evidenceId: 1, caseId: 1 }));
  assert.ok(answer.ok, JSON.stringify(answer));
}

const reference = `openssl dgst -sha256 "${original}" && cp "${original}" "${copy}" && sync "${copy}" && openssl dgst -sha256 "${copy}"`;
/**
 * The peak never falls, so the difference at the end shows how far the copies raised it; holding
 * the whole file would add about 2048 MiB.
 */
const memoryBefore = peakMemory();
await measure(
  'Save As of 2 GiB',
  { reference: 'times dgst, cp, sync, dgst', limit: 2, rounds: 3 },
  async () => ({
    ours: await timeCopy(saveAs),
    reference: await timeCopy(() => execSync(reference)),
  }),
);
report('its memory', peakMemory() - memoryBefore, 64, 'MiB more than before');
for (const end of ends) await end();
rmSync(original);
