/*
 * Measures how long the program's file jobs take to pack and unpack archives, next to the
 * command-line tools `zip` and `unzip` doing comparable work on the same files. One set has many
 * small files and the other a single large one. Everything happens in a temporary folder that is
 * removed at the end.
 */
import { execFileSync } from 'node:child_process';
import { randomFillSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runFileJob } from '../app/src/utils/files/jobs/file-jobs.ts';
import { type Comparison, measure, timed } from './measure.ts';

const folder = mkdtempSync(join(tmpdir(), 'archives-'));
const [zipPath, unpacked] = [join(folder, 'a.zip'), join(folder, 'unpacked')];

/** Half of each file is compressible. */
function makeFiles(name: string, count: number, bytes: number): string {
  const source = join(folder, name);
  mkdirSync(source);
  for (let number = 0; number < count; number++) {
    // Random bytes fill the first half and the rest stays zero: 8 KB of each for a file of 16 KB.
    writeFileSync(join(source, `${number}`), randomFillSync(Buffer.alloc(bytes), 0, bytes / 2));
  }
  return source;
}

/** Each round starts after a sync, because our side flushes what it writes. */
async function compare(ours: () => Promise<unknown>, reference: string, made: string): Promise<Comparison> {
  // Removes what the last run made, so that neither side finds its output already there.
  const run = async (work: () => unknown) => {
    rmSync(made, { recursive: true, force: true });
    execFileSync('sync');
    return timed(work);
  };
  // The two sides run one after the other, ours last, so what remains on disk is our output.
  return {
    reference: await run(() => execFileSync('sh', ['-c', reference], { cwd: folder, stdio: 'ignore' })),
    ours: await run(ours),
  };
}

for (const [what, sourceDir] of [
  ['10,000 files of 16 KB', makeFiles('small', 10_000, 16 * 1024)],
  ['a file of 512 MiB', makeFiles('large', 1, 512 * 1024 ** 2)],
] as const) {
  await measure(`${what} packed`, { reference: 'times zip and unzip -t', limit: 1.5, rounds: 3 }, () =>
    compare(
      () => runFileJob('zipDirectory', { sourceDir, destZipPath: zipPath }),
      `cd ${sourceDir} && zip -q -r ${zipPath} . && unzip -tqq ${zipPath}`,
      zipPath,
    ),
  );
  // Needs the archive that the packing rounds left at `zipPath`, so the order of the two
  // measurements matters. Both sides unpack that same file.
  await measure(
    `${what} unpacked`,
    { reference: 'times unzip and a flush of each file', limit: 1.2, rounds: 3 },
    () =>
      compare(
        () => runFileJob('extractArchive', { zipPath, destDir: unpacked }),
        `unzip -q ${zipPath} -d ${unpacked} && find ${unpacked} -type f -print0 | xargs -0 sync`,
        unpacked,
      ),
  );
}
rmSync(folder, { recursive: true });
