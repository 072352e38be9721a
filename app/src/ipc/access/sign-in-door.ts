import type { Attach } from '../../shared/channels/define.ts';
import { channelSet } from '../../shared/channels/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import type { ChannelHost } from '../../shell/shell.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { type IpcAuth, refuseHeldSession } from './ipc-auth.ts';
import { isRefusal, refused } from './refusal.ts';
import type { Sessions } from './sessions.ts';

const log = logFor('auth');

/** A sign-in request while its handler runs. */
export interface SignInCall {
  /** The token that the page sent, unverified; '' for none. */
  readonly token: string;
}

export type AttachSignInHandlers = Attach<SignInCall>;

export interface SignInDoorNeeds {
  readonly channelHost: ChannelHost;
  readonly requireTrustedSender: IpcAuth['requireTrustedSender'];
  /** Throws for a channel that is blocked by an unfinished restore or recovery. */
  readonly assertCorruptDbRecoveryIpcAccess: (channel: string) => void;
  readonly authDb: Pick<Sessions, 'getSession'>;
}

const PASSWORD_CHANGE_ALLOWED_CHANNELS = channelSet('auth:changePassword', 'auth:getSession', 'auth:logout');

const RECOVERY_RENEWAL_ALLOWED_CHANNELS = channelSet(
  'auth:changePassword',
  'auth:getSession',
  'auth:logout',
  'auth:touch',
  'auth:generateRecoveryCodes',
  'auth:recoveryCodeCount',
  'auth:acknowledgeRecovery',
);

/** These rethrow failures: the page would take `ok: false` for the end of the session. */
const CHANNELS_THAT_FAIL = channelSet('auth:getSession', 'auth:touch', 'auth:logout');

/** The door of the sign-in channels, which may be called without a session. */
export function createSignInDoor(needs: SignInDoorNeeds): AttachSignInHandlers {
  function admit(channel: string, token: string): void {
    needs.assertCorruptDbRecoveryIpcAccess(channel);
    const session = needs.authDb.getSession(token);
    if (!session) return;
    const allowed = session.requirePasswordChange
      ? PASSWORD_CHANGE_ALLOWED_CHANNELS
      : RECOVERY_RENEWAL_ALLOWED_CHANNELS;
    if (!allowed.has(channel)) refuseHeldSession(session);
  }

  return (_table, handlers) => {
    for (const [channel, handler] of Object.entries(handlers)) {
      const answer = handler as (payload: object, call: SignInCall) => unknown;
      needs.channelHost.handle(channel, async (request, sent) => {
        needs.requireTrustedSender(request, channel);
        const payload = readRecord(sent);
        const token = readText(payload.token);
        admit(channel, token);
        try {
          return await answer(payload, { token });
        } catch (error) {
          if (!isRefusal(error)) log.error(`${channel} failed.`, error);
          if (CHANNELS_THAT_FAIL.has(channel)) throw error;
          return refused(messageOf(error));
        }
      });
    }
  };
}
