/*
 * Answers the page's calls for the workspace's paths, its opening, the acknowledgement of a
 * recovery, and the restart, focus or reload of the window. The opening and the acknowledgement
 * are passed on together with provenance or the call itself; the rest is settled here with the
 * shell and the case database.
 */
import { workspaceChannels } from '../../shared/channels/workspace.ts';
import { readText } from '../../shared/values/read.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { type OpeningContext, openWorkspace, provenanceOf } from './open-workspace.ts';
import { findCorruptDbFolder } from './recovery/corrupt-db-records.ts';

/** Lets the answer reach the page before the application quits. */
const RELAUNCH_DELAY_MS = 80;

type Needs = OpeningContext & Pick<IpcHandlerContext, 'attach' | 'shell' | 'localStateDir' | 'quit'>;

/** The channels that belong to no area of a case. */
export function registerCoreHandlers(context: Needs): void {
  const { attach, shell, dataDir, localStateDir, caseDb, damagedWorkspace, quit } = context;
  // Looked up at each call, because focus and windows change. Without a window, focus and reload
  // do nothing and still answer ok.
  const frontWindow = () => shell.focusedWindow ?? shell.windows[0];

  attach(workspaceChannels, {
    'qel:paths': () => ({
      userData: localStateDir,
      dataDir,
      dbPath: caseDb.dbPath,
      corruptDbDir: findCorruptDbFolder(dataDir),
    }),
    'qel:bootstrap': (_payload, call) => openWorkspace(context, call),
    'qel:acknowledgeRecovery': ({ markerId }, call) =>
      damagedWorkspace.acknowledge(readText(markerId), provenanceOf(call)),

    'app:relaunch': () => {
      // Not strict, so a failure to close is swallowed and the restart goes on.
      caseDb.closeAndResetDbRef();
      setTimeout(() => {
        try {
          shell.relaunchAtExit();
        } catch (error) {
          // Only logged: the quit below must still happen, since the page has already been told
          // ok.
          logFor('ipc').error('The application could not arrange its next start.', error);
        }
        quit();
      }, RELAUNCH_DELAY_MS);
      return { ok: true };
    },
    'app:focusWindow': async () => {
      await frontWindow()?.focus();
      return { ok: true };
    },
    'app:reloadRenderer': async () => {
      await frontWindow()?.reload();
      return { ok: true };
    },
  });
}
