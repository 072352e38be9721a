import { join } from 'node:path';
import { workspaceChannels } from '../../shared/channels/workspace.ts';
import type { Shell } from '../../shell/shell.ts';
import type { AttachHandlers } from '../access/call.ts';

interface Needs {
  readonly attach: AttachHandlers;
  readonly shell: Shell;
  readonly dataDir: string;
  readonly localStateDir: string;
}

/** The channels that belong to no area of a case. */
export function registerCoreHandlers({ attach, shell, dataDir, localStateDir }: Needs): void {
  attach(workspaceChannels, {
    'qel:paths': () => ({ userData: localStateDir, dataDir, dbPath: join(dataDir, 'qel.sqlite') }),
    'app:focusWindow': async () => {
      await shell.windows[0]?.focus();
      return { ok: true };
    },
    'app:reloadRenderer': async () => {
      await shell.windows[0]?.reload();
      return { ok: true };
    },
  });
}
