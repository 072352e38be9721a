import { channel, nothing } from './define.ts';

export const workspaceChannels = {
  bootstrap: channel('qel:bootstrap', 'viewer', nothing),
  acknowledgeRecovery: channel('qel:acknowledgeRecovery', 'admin', (markerId: string) => ({ markerId })),
  getPaths: channel('qel:paths', 'open', nothing),
  appRelaunch: channel('app:relaunch', 'officer', nothing),
  appFocusWindow: channel('app:focusWindow', 'open', nothing),
  appReloadRenderer: channel('app:reloadRenderer', 'open', nothing),
} as const;
