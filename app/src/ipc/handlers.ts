import type { Shell } from '../shell/shell.ts';
import { logFor } from '../utils/rolling-log.ts';
import { createIpcAuth } from './access/ipc-auth.ts';
import { createAuthenticatedIpcRegistrar } from './access/ipc-handler-registration.ts';
import { registerCoreHandlers } from './workspace/core-handlers.ts';
import { mainDocument } from './workspace/main-window.ts';

interface Needs {
  readonly shell: Shell;
  readonly dataDir: string;
  readonly localStateDir: string;
}

/** Gives every request channel its handler, behind the one door. */
export function registerIpcHandlers({ shell, dataDir, localStateDir }: Needs): void {
  logFor('ipc').info('Registering IPC handlers.');
  const { resolveAuthContext } = createIpcAuth({ documentPath: mainDocument, getSession: () => null });
  const { attach } = createAuthenticatedIpcRegistrar({ channelHost: shell.channels, resolveAuthContext });
  registerCoreHandlers({ attach, shell, dataDir, localStateDir });
}
