/*
 * Decides whether a request from the page may reach a handler, and as whom. A request passes the
 * sender check, the channel's policy, the session lookup, the holds and the role check in that
 * order, and the first failure is thrown as a QelError with its own code. What comes out is a
 * context with the session, the actor's name and a payload without the token; open channels skip
 * everything after the policy. The gate stores nothing between calls, so resolving the same
 * request again gives the answer of that moment.
 */
import nodePath, { type PlatformPath } from 'node:path';
import { fileURLToPath } from 'node:url';
import { accessByChannel, channelSet } from '../../shared/channels/index.ts';
import { QelError } from '../../shared/errors.ts';
import { ROLE_RANK, readRole, type SessionRecord } from '../../shared/session.ts';
import { readRecord } from '../../shared/values/read.ts';
import type { PageRequest } from '../../shell/shell.ts';
import { targetPathKey } from '../../utils/files/index.ts';
import type { ChannelPolicy, IpcAuthContext } from './call.ts';

interface Needs {
  /** The application's page: the only document allowed to send requests. */
  readonly documentPath: string;
  /**
   * Asked anew each time a request is resolved. The registrar compares the results by identity, so
   * a session that goes on must come back as the same object.
   */
  readonly getSession: (token: string) => SessionRecord | null;
  readonly pathRules?: PlatformPath;
}

export interface IpcAuth {
  requireTrustedSender(request: PageRequest, channel: string): void;
  /** Returns the request's session, actor and cleaned payload, or throws the refusal. */
  resolveAuthContext(channel: string, request: PageRequest, sent: unknown): IpcAuthContext;
}

/** These pass their payload on unchanged and take the actor from the call. */
const CHANNELS_WITHOUT_INJECTED_ACTOR = channelSet(
  'evidence:custodyPrepare',
  'evidence:custodyCommit',
  'evidence:custodyCancel',
  'evidence:copyForReview',
  'evidence:cancelReviewCopy',
);

export function createIpcAuth({ documentPath, getSession, pathRules = nodePath }: Needs): IpcAuth {
  // Both sides of the later comparison go through targetPathKey with the same rules, so that plain
  // string equality is enough.
  const ownDocument = targetPathKey(documentPath, pathRules);

  function requireTrustedSender({ url }: PageRequest, channel: string): void {
    const refuse = (reason: string) =>
      new QelError('UNTRUSTED_SENDER', `Blocked IPC call to ${channel}: ${reason}`);
    if (!url) throw refuse('missing sender URL');
    if (!/^file:/i.test(url)) throw refuse('unexpected sender origin');
    if (documentOf(url, pathRules) !== ownDocument) throw refuse('unexpected renderer document');
  }

  function resolveAuthContext(channel: string, request: PageRequest, sent: unknown): IpcAuthContext {
    // The sender comes first, so a foreign page gets the same code for a known and an unknown
    // channel.
    requireTrustedSender(request, channel);
    const policy = getChannelPolicy(channel);
    const given = readRecord(sent);
    if (!policy.minimumRole) return { session: null, actor: '', payload: given, policy };

    // Taking the token out here keeps it from the handlers of channels that need a session.
    const { token: sentToken, ...payload } = given;
    // Anything but a string counts as no token. Converting it would let the list ['token'] pass as
    // 'token'.
    const token = typeof sentToken === 'string' ? sentToken.trim() : '';
    // After a failed sign-out, "Restart QEL" is the only button left, and the page has no token.
    if (!token && channel === 'app:relaunch') return { session: null, actor: '', payload, policy };

    const session = token ? getSession(token) : null;
    // A session whose role can't be read counts as not signed in, rather than as the lowest role.
    const role = session && readRole(session.role);
    if (!session || !role) throw new QelError('UNAUTHENTICATED', 'Not authenticated');
    // A hold is reported before a role that is too low, so the user learns what to do first.
    refuseHeldSession(session);
    if (ROLE_RANK[role] < ROLE_RANK[policy.minimumRole]) throw new QelError('UNAUTHORIZED', 'Unauthorized');

    const actor = getActorLabel(session);
    const keepsPayload = CHANNELS_WITHOUT_INJECTED_ACTOR.has(channel);
    return { session, actor, payload: keepsPayload ? payload : injectActor(payload, actor), policy };
  }

  return Object.freeze({ requireTrustedSender, resolveAuthContext });
}

/** Throws for the sign-in channels, which check their callers themselves. */
export function getChannelPolicy(channel: string): ChannelPolicy {
  const access = accessByChannel.get(channel);
  if (access === 'open') return { auth: false, minimumRole: null };
  // A channel missing from the table is refused, not treated as open, so a new channel needs an
  // access entry before it works through this gate.
  if (!access || access === 'sign-in' || access === 'before sign-in') {
    throw new QelError('POLICY_MISSING', `No RBAC policy defined for IPC channel: ${channel}`);
  }
  return { auth: true, minimumRole: access };
}

export const getActorLabel = ({ username, displayName }: SessionRecord): string =>
  username.trim() || displayName.trim() || 'User';

/** The path key of the file that a URL names, or '' if it names none. */
function documentOf(url: string, pathRules: PlatformPath): string {
  try {
    // Encoded slashes and broken escapes such as %ZZ make fileURLToPath throw. The windows option
    // follows the given path rules instead of the running platform.
    return targetPathKey(fileURLToPath(url, { windows: pathRules.sep === '\\' }), pathRules);
  } catch {
    return '';
  }
}

export function refuseHeldSession({ requirePasswordChange, requireRecoveryRenewal }: SessionRecord): void {
  // With both flags set the password comes first; the renewal is reported once that flag is gone.
  if (requirePasswordChange) {
    throw new QelError(
      'PASSWORD_CHANGE_REQUIRED',
      'Password change required before accessing the workspace.',
    );
  }
  if (requireRecoveryRenewal) {
    throw new QelError(
      'RECOVERY_RENEWAL_REQUIRED',
      'Recovery code renewal required before accessing the workspace.',
    );
  }
}

/** Overwrites every `actor` in the payload, so that the page can't name another user. */
function injectActor(payload: IpcAuthContext['payload'], actor: string): IpcAuthContext['payload'] {
  // The actor is written last so that it wins over one from the page. Copies are changed, never
  // the payload that was passed in.
  const injected: Record<string, unknown> = { ...payload, actor };
  // Only these two parts are covered, one level deep, and only if they are records: a list under
  // payload keeps its form.
  for (const part of ['patch', 'payload']) {
    if (isRecord(payload[part])) injected[part] = { ...payload[part], actor };
  }
  if (isRecord(payload.signoff)) {
    // A signoff gets no actor of its own; the one at the top of the payload remains.
    const { actor: _named, ...signoff } = payload.signoff;
    injected.signoff = signoff;
  }
  return injected;
}

/**
 * Relies on readRecord returning a record itself and something else for other values: null yields
 * a new empty object, which isn't identical to null.
 */
const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> => readRecord(value) === value;
