import { setTimeout as wait } from 'node:timers/promises';
import type { Shell } from '../../shell/shell.ts';
import { canceled } from '../../utils/files/index.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { stopBeforeMaintenance } from '../workspace/workspace-maintenance-coordinator.ts';

/** Runs imports of videos and FFmpeg. All of it ends before the application does, and before maintenance. */
export interface VideoWork {
  run<Result>(work: (stop: AbortController) => Promise<Result>): Promise<Result>;
}

/** FFmpeg ends at once, but an import may hang on a drive that no longer answers. */
const DEADLINE_MS = 5000;

/** On Windows, a file that the page plays can't be deleted, nor its copy. Even a paused player keeps it open. */
export const releaseVideos = async ({ windows }: Pick<Shell, 'windows'>): Promise<void> => {
  await Promise.allSettled(windows.map((window) => window.releaseMedia()));
};

export function createVideoWork({
  beforeQuit,
  shell,
}: Pick<IpcHandlerContext, 'beforeQuit' | 'shell'>): VideoWork {
  const running = new Map<AbortController, Promise<unknown>>();

  async function stopAll(reason: string, others: readonly Promise<unknown>[] = []): Promise<void> {
    for (const stop of running.keys()) stop.abort(canceled(reason));
    const ended = Promise.allSettled([...running.values(), ...others]);
    await Promise.race([ended, wait(DEADLINE_MS, undefined, { ref: false })]);
  }
  beforeQuit(() => stopAll('FFmpeg stopped because QEL is shutting down'));
  stopBeforeMaintenance(() =>
    stopAll('Stopped because the workspace is under maintenance. Try again afterwards.', [
      releaseVideos(shell),
    ]),
  );

  return {
    async run(work) {
      const stop = new AbortController();
      const result = work(stop);
      running.set(stop, result);
      try {
        return await result;
      } finally {
        running.delete(stop);
      }
    },
  };
}
