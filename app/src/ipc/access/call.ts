import type { Attach, Role } from '../../shared/channels/define.ts';
import type { SessionRecord } from '../../shared/session.ts';
import type { PageRequest } from '../../shell/shell.ts';

/** Whether a channel needs a session, and the lowest role that may call it. */
export interface ChannelPolicy {
  readonly auth: boolean;
  readonly minimumRole: Role | null;
}

/** A request that has passed every access check. */
export interface IpcAuthContext {
  readonly session: SessionRecord | null;
  /** The user as audit rows name them, whatever the page has sent; '' for a request without a session. */
  readonly actor: string;
  /** What the page has sent, without its token. */
  readonly payload: Readonly<Record<string, unknown>>;
  readonly policy: ChannelPolicy;
}

/** A request while its handler runs. */
export interface Call extends IpcAuthContext {
  readonly channel: string;
  readonly request: PageRequest;
  /** Repeats the access checks synchronously. Call it right before an irreversible step. */
  assertCurrent(): IpcAuthContext;
  /** Repeats the access checks after long work; may wait. */
  revalidate(): Promise<IpcAuthContext>;
}

export type AttachHandlers = Attach<Call>;
