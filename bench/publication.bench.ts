/*
 * Measures two ways of bringing files into the evidence: publishing many captured copies in
 * chunks, and taking in small originals one after another. Both run under watchHost, which returns
 * the total time and also reports how long the event loop was held up meanwhile. The files and the
 * database are prepared before the clocks start.
 */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { candidatePathFor } from '../app/src/utils/files/capture/candidates.ts';
import type { CaptureDescriptor } from '../app/src/utils/files/capture/captures.ts';
import { identitiesOfNow } from '../app/src/utils/files/capture/file-identity.ts';
import { publishCapturedFilesInChunks } from '../app/src/utils/files/capture/publish-captured-files.ts';
import { takeInOriginal } from '../app/src/utils/files/intake/take-in-original.ts';
import { vouchNotNamedByPage } from '../app/src/utils/files/picked-path.ts';
import { createIntegrityStaging } from '../app/src/utils/files/staging/integrity-staging.ts';
import { report, timed } from './measure.ts';

const FILES = 10_000;
const FOLDERS = 20;
const INTAKES = 50;

/** Verified copies that wait beside their final names. */
function captureMany(): CaptureDescriptor[] {
  const root = fs.mkdtempSync(join(tmpdir(), 'publication-'));
  const captureId = randomUUID();
  for (let index = 0; index < FOLDERS; index++) fs.mkdirSync(join(root, `${index}`));
  const paths = Array.from({ length: FILES }, (_none, index) => {
    const srcPath = join(root, `${index}.source`);
    // Spreads the files evenly, 500 to a folder: file 45 goes to folder 5.
    const destPath = join(root, `${index % FOLDERS}`, `${index}`);
    const candidatePath = candidatePathFor(destPath, captureId, index);
    for (const path of [srcPath, candidatePath]) fs.writeFileSync(path, '');
    return { srcPath, destPath, candidatePath };
  });
  // Identities are read when all files have been written. Nothing has been created at destPath by
  // then, so its identity is that of a free name.
  const now = identitiesOfNow();
  return paths.map((path) => ({
    ...path,
    sourceIdentity: now.inspect(path.srcPath),
    candidateIdentity: now.inspect(path.candidatePath),
    destinationIdentity: now.inspect(path.destPath),
    hash: '',
    sizeBytes: 0,
    overwrite: false,
  }));
}

const dataDir = fs.mkdtempSync(join(tmpdir(), 'intake-'));
const staging = createIntegrityStaging({ root: join(dataDir, 'integrity') });
const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
db.createCase({ caseNo: 'CASE-1' });
// Fills 16 KiB by repeating the word. All intakes read this one file, and differ in their final
// path and receipt id.
fs.writeFileSync(join(dataDir, 'selected'), Buffer.alloc(16 * 1024, 'photo'));

/** The journal is flushed at every step, on the host itself. */
async function takeInMany(): Promise<void> {
  // One at a time, so the total divided by INTAKES is the time of a single intake.
  for (let index = 0; index < INTAKES; index++) {
    const outcome = await takeInOriginal({
      kind: 'file-intake',
      db,
      dataDir,
      caseId: 1,
      source: { path: vouchNotNamedByPage(join(dataDir, 'selected')) },
      finalPath: join(dataDir, 'evidence', `${index}`),
      staging,
      // The source does not change during the run, so there is nothing to look at again.
      async revalidate() {},
      assertCurrent: () => db.assertCaseWritable(1),
      register: ({ verifiedIntake }) =>
        db.addLog({ category: 'Intake', caseId: 1, meta: { verifiedIntake } }),
      receiptId: () => `evidence:${index}`,
    });
    // Stops the benchmark at the first intake that fails, so that the average covers finished ones
    // only.
    if (outcome.status !== 'registered') throw outcome.error;
  }
}

async function watchHost(name: string, work: () => Promise<unknown>): Promise<number> {
  // Samples with a timer of 1 ms. The histogram counts in nanoseconds, hence the division by 1e6
  // below.
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const time = await timed(work);
  delays.disable();
  report(`the host ${name}`, delays.percentile(99) / 1e6, 20, 'ms until it answers, 99 times of 100');
  return time;
}

const captures = captureMany();
/**
 * The limit of 0.3 ms for each file allows 3 seconds for the whole publication.
 */
const publishing = await watchHost('during a publication', () => publishCapturedFilesInChunks(captures));
report('publishing 10,000 files', publishing / FILES, 0.3, 'ms for each file');
const intakes = await watchHost('during an intake', takeInMany);
report(
  'taking in small originals',
  intakes / INTAKES,
  30,
  'ms for each, with its journal and its transaction',
);
