import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { candidatePathFor } from '../app/src/utils/files/capture/candidates.ts';
import type { CaptureDescriptor } from '../app/src/utils/files/capture/captures.ts';
import { identitiesOfNow } from '../app/src/utils/files/capture/file-identity.ts';
import { publishCapturedFilesInChunks } from '../app/src/utils/files/capture/publish-captured-files.ts';
import { captureIntakeOriginal } from '../app/src/utils/files/intake/intake-original.ts';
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
    const destPath = join(root, `${index % FOLDERS}`, `${index}`);
    const candidatePath = candidatePathFor(destPath, captureId, index);
    for (const path of [srcPath, candidatePath]) fs.writeFileSync(path, '');
    return { srcPath, destPath, candidatePath };
  });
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

/** The journal is flushed at every step, on the host itself. */
async function takeInMany(): Promise<void> {
  const folder = fs.mkdtempSync(join(tmpdir(), 'intake-'));
  const staging = createIntegrityStaging({ root: join(folder, 'integrity') });
  fs.writeFileSync(join(folder, 'selected'), 'photo');
  for (let index = 0; index < INTAKES; index++) {
    const intake = await captureIntakeOriginal({
      sourcePath: join(folder, 'selected'),
      finalPath: join(folder, 'evidence', `${index}`),
      context: { kind: 'file-intake', workspaceId: folder },
      staging,
    });
    await intake.publish();
    await intake.completeRegistration({ receiptId: `evidence:${index}` });
  }
}

async function watchHost(name: string, work: () => Promise<unknown>): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const time = await timed(work);
  delays.disable();
  report(`the host ${name}`, delays.percentile(99) / 1e6, 20, 'ms until it answers, 99 times of 100');
  return time;
}

const captures = captureMany();
const publishing = await watchHost('during a publication', () => publishCapturedFilesInChunks(captures));
report('publishing 10,000 files', publishing / FILES, 0.3, 'ms for each file');
const intakes = await watchHost('during an intake', takeInMany);
report('taking in small originals', intakes / INTAKES, 150, 'ms for each, with its worker and its journal');
