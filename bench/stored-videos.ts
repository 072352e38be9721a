/*
 * Prepares a signed-in application with one new case of 64 random files, 2 GiB in all, and returns
 * it with the ids and folders to work on. `timeWriting` gives each piece of work a fresh output
 * folder and can run again and again. `close` comes last, because it runs what `openSignedIn`
 * registered in `ends`.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { timed } from './measure.ts';

declare const qelApi: QelApi;

/** Opens the application with a case that holds 64 videos of 32 MiB. */
export async function openWithVideos(title: string) {
  const folder = newFolder('videos');
  const output = join(folder, 'output');
  const ends: (() => unknown)[] = [];
  const app = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });

  const sources = Array.from({ length: 64 }, (_none, number) => join(folder, `${number}.mp4`));
  for (const path of sources) writeFileSync(path, randomBytes(32 * 1024 ** 2));
  // `evidenceAdd` gets no paths, so the dialog's answer must be set before it.
  app.answerDialogs(sources);
  const { caseId, added } = await app.page.evaluate(async (title) => {
    const { caseId } = await qelApi.caseCreate({ title, autoCaseNumber: true });
    await qelApi.evidenceAdd(caseId);
    return { caseId, added: await qelApi.evidenceList(caseId) };
  }, title);
  for (const path of sources) rmSync(path);

  return {
    app,
    caseId,
    ids: added.map(({ id }) => id),
    /** Where the application keeps the originals. */
    originals: dirname(added[0]?.path ?? ''),
    folder,
    /** Exists only while `timeWriting` runs. */
    output,
    async timeWriting(work: () => unknown): Promise<number> {
      mkdirSync(output);
      // Flushes earlier writes to disk, so that they don't slow down the timed work.
      execFileSync('sync');
      const time = await timed(work);
      rmSync(output, { recursive: true });
      return time;
    },
    async close(): Promise<void> {
      for (const end of ends) await end();
    },
  };
}
