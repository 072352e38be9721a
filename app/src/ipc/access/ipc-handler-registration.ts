/*
 * Registers handlers so that each request is admitted, limited in size and bound to an authority
 * before its handler runs. Admission yields a call object that can repeat the checks:
 * assertCurrent does so in one synchronous step, while revalidate may wait for the hold. Both
 * compare with the session found at admission, so a handler should ask again after a wait and
 * before a step that can't be undone.
 */
import { QelError } from '../../shared/errors.ts';
import { assertPayloadLimits } from '../../shared/values/payload-limits.ts';
import type { ChannelHost, PageRequest } from '../../shell/shell.ts';
import {
  assertRegisteredFileJobResource,
  createFileJobAuthority,
  type FileJobAuthority,
  markFileJobAuthorityRefusal,
  runRequest,
} from '../../utils/files/index.ts';
import type { AttachHandlers, Call, IpcAuthContext } from './call.ts';
import type { IpcAuth } from './ipc-auth.ts';

interface Needs {
  readonly channelHost: ChannelHost;
  readonly resolveAuthContext: IpcAuth['resolveAuthContext'];
  /** Throws for a channel that is currently blocked; runs before each handler and in `revalidate`. */
  readonly beforeInvoke: (
    channel: string,
    auth: IpcAuthContext,
    request: PageRequest,
  ) => void | Promise<void>;
  /** The synchronous form, for `assertCurrent`. */
  readonly assertBeforeInvoke: (channel: string, auth: IpcAuthContext, request: PageRequest) => void;
}

export interface IpcRegistrar {
  readonly attach: AttachHandlers;
  getRegisteredChannels(): readonly string[];
}

type Handler = (payload: IpcAuthContext['payload'], call: Call) => unknown;

/** The one door between the page's requests and the handlers; only the sign-in channels have their own. */
export function createAuthenticatedIpcRegistrar(needs: Needs): IpcRegistrar {
  const registered = new Set<string>();

  function register(channel: string, handler: Handler): void {
    if (registered.has(channel)) throw new Error(`Duplicate IPC handler registration: ${channel}`);
    registered.add(channel);
    // Since the answerer is async, a refusal thrown by admit reaches the page's side as a rejected
    // promise.
    needs.channelHost.handle(channel, async (request, sent) => {
      const { call, authority } = admit(needs, channel, request, sent);
      // Measured on the cleaned payload and before the handler starts. A caller without a right
      // gets that refusal first, however large its payload is.
      assertPayloadLimits(call.payload);
      return runRequest(authority, async () => {
        // A hold that returns no promise leaves no pause here in which the session could end, so
        // the second check is needed only after a wait.
        const wait = needs.beforeInvoke(channel, call, request);
        if (wait) {
          await wait;
          call.assertCurrent(); // The session may have ended meanwhile.
        }
        return handler(call.payload, call);
      });
    });
  }

  return Object.freeze({
    attach: (_table, handlers) => {
      for (const [channel, handler] of Object.entries(handlers)) register(channel, handler as Handler);
    },
    getRegisteredChannels: () => [...registered],
  } satisfies IpcRegistrar);
}

/** Checks a request, and builds the functions that repeat the check later. */
function admit(
  { resolveAuthContext, beforeInvoke, assertBeforeInvoke }: Needs,
  channel: string,
  request: PageRequest,
  sent: unknown,
): { readonly call: Call; readonly authority: FileJobAuthority } {
  // The session found here is the yardstick for later checks.
  const auth = resolveAuthContext(channel, request, sent);

  function resolveAgain(): IpcAuthContext {
    if (request.window.isClosed) {
      throw new QelError('UNTRUSTED_SENDER', 'The requesting window is no longer available.');
    }
    // Uses the payload as it was sent, because the cleaned one no longer holds the token.
    const fresh = resolveAuthContext(channel, request, sent);
    // The authority is assigned at the end of admit, so these checks can't run before
    // createFileJobAuthority has returned. Without a session both sides are null and match.
    const isSameUser = (fresh.session?.userId ?? null) === authority.userId;
    // Identity matters, not just the user: signing in again ends the right of requests begun under
    // the earlier session.
    if (fresh.session !== auth.session || !isSameUser) {
      throw new QelError('UNAUTHENTICATED', 'Not authenticated');
    }
    return fresh;
  }

  const call: Call = {
    ...auth,
    channel,
    request,
    assertCurrent: () => {
      try {
        const fresh = resolveAgain();
        // No await may enter this block: callers rely on the state being unchanged between the
        // check and their next statement.
        refusePromise(assertBeforeInvoke(channel, fresh, request));
        assertRegisteredFileJobResource(authority);
        return fresh;
      } catch (error) {
        throw markFileJobAuthorityRefusal(error);
      }
    },
    revalidate: async () => {
      try {
        // The request is resolved before the wait, to give the hold a current context, and again
        // after it, because the session or window may have gone meanwhile.
        await beforeInvoke(channel, resolveAgain(), request);
        const fresh = resolveAgain();
        assertRegisteredFileJobResource(authority);
        return fresh;
      } catch (error) {
        throw markFileJobAuthorityRefusal(error);
      }
    },
  };
  const authority = createFileJobAuthority(call);
  return { call, authority };
}

/** TypeScript accepts an async function as returning void, but its refusal would come too late. */
function refusePromise(answer: unknown): void {
  if (!(answer instanceof Promise)) return;
  // The promise is dropped, so a rejection that comes later needs a handler or Node would report
  // it as unhandled.
  answer.catch(() => {});
  throw new QelError(
    'FILE_JOB_AUTHORITY_REQUIRED',
    'Final publication policy must be checked synchronously.',
  );
}
