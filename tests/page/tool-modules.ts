import { hideOverlay } from '../../app/renderer/access/auth-view.ts';
import '../../app/renderer/main.ts';
import { qelOperations } from '../../app/renderer/page/operation-center/operation-center.ts';
import { provide } from '../../app/renderer/page/operations.ts';
import { forgetSession, holdSession, publishSession } from '../../app/renderer/page/session.ts';
import { switchView } from '../../app/renderer/page/switch-view.ts';
import { qelTagChipsUi } from '../../app/renderer/page/tag-chips.ts';
import { refreshAppStateAfterOpen } from '../../app/renderer/page/workspace.ts';
import type { Role } from '../../app/src/shared/channels/define.ts';
import type { FileJobProgressEvent } from '../../app/src/shared/channels/events.ts';

declare const hostPort: { take(message: string, isTrusted: boolean): void };

function signInAs(role: Role): void {
  const session = {
    username: role,
    displayName: role,
    role,
    isFirstLogin: false,
    requirePasswordChange: false,
    requireRecoveryRenewal: false,
    idleExpiresAt: Date.now() + 3_600_000,
  };
  holdSession({ token: 'token', session });
  publishSession();
  hideOverlay();
}

/** As if the host told of a file job. */
const tellOfFileJob = (data: FileJobProgressEvent): void =>
  hostPort.take(JSON.stringify({ kind: 'notice', event: 'file-job:progress', data }), true);

const tools = {
  signInAs,
  forgetSession,
  tellOfFileJob,
  switchView,
  refreshAppStateAfterOpen,
  provide,
  qelOperations,
  qelTagChipsUi,
};
export type PageTools = typeof tools;
Object.assign(globalThis, { tools });
