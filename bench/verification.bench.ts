/*
 * Times the verification of a 2 GiB export package twice: in the host, and in the standalone
 * verifier page. Both work on the same ZIP, which is built first, and each is compared with
 * command-line tools that hash the same files. While the host verifies, a loop in the page also
 * records how long it takes to answer small requests.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { declare, MANIFEST } from '../tests/packages/sample-package.ts';
import { openVerifierPage, verifyInPage } from '../tests/packages/verifier-page.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { measure, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const cwd = join(newFolder('verification'), 'package');
/**
 * Lies beside the package folder, not in it, so 7z doesn't pack the archive into itself.
 */
const zipPath = `${cwd}.zip`;
const shell = (script: string) => promisify(execFile)('sh', ['-c', script], { cwd });
const ends: (() => unknown)[] = [];
const owner = { after: (end: unknown) => ends.push(end as () => unknown) };

// Creates `cwd` as well, which must exist before the files are written and `shell` runs.
mkdirSync(dirname(join(cwd, MANIFEST)), { recursive: true });
const files = Array.from({ length: 64 }, (_none, number) => {
  const file = { name: `${number}.mp4`, data: randomBytes(32 * 1024 ** 2) };
  writeFileSync(join(cwd, file.name), file.data);
  return declare(file);
});
writeFileSync(join(cwd, MANIFEST), JSON.stringify({ files }));
// `-mx=0` stores without compressing, and `sync` gets the data onto the disk before anything is
// timed.
await shell(`7z a -tzip -mx=0 ${zipPath} . && sync ${zipPath} *.mp4`);

const app = await openSignedIn(owner);
let slowestAnswer = 0;
async function verifyInHost(): Promise<void> {
  app.answerDialogs(zipPath);
  const { answer, slowest } = await app.page.evaluate(async () => {
    let isRunning = true;
    let slowest = 0;
    const verifying = qelApi.packageOpenAndVerifyZip('', 'bench').finally(() => {
      isRunning = false;
    });
    // Sends one request at a time with a pause of 20 ms, and keeps the longest wait. `finally`
    // ends the loop even when the verification fails, and `await verifying` then passes the error
    // on.
    while (isRunning) {
      const start = performance.now();
      await qelApi.tasksOverdueCount();
      slowest = Math.max(slowest, performance.now() - start);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    return { answer: await verifying, slowest };
  });
  // A refused package gives `false` here, which isn't 64, so it fails the bench too.
  assert.equal(answer.ok && answer.summary.intact, files.length);
  slowestAnswer = slowest;
}
const inHost = { reference: 'times 7z x -so into openssl dgst', limit: 1, rounds: 3 };
await measure('a ZIP of 64 files of 32 MiB verified in the host', inHost, async () => ({
  ours: await timed(verifyInHost),
  reference: await timed(() => shell(`7z x -so ${zipPath} | openssl dgst -sha256`)),
}));
report('slowest answer of the host meanwhile', slowestAnswer, 50, 'ms');

const page = await openVerifierPage(owner);
await measure(
  'the same ZIP verified in its own page',
  { reference: 'times sha256sum', limit: 3.5, rounds: 1 },
  async () => ({
    ours: await timed(async () =>
      assert.equal(await verifyInPage(page, zipPath), 'All 64 files verified intact'),
    ),
    reference: await timed(() => shell('sha256sum *.mp4')),
  }),
);
for (const end of ends) await end();
// Removes the package folder and the ZIP beside it, once the applications that read them have
// ended.
rmSync(dirname(cwd), { recursive: true });
