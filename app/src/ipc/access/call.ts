import type { Attach, Role } from '../../shared/channels/define.ts';
import type { SessionRecord } from '../../shared/session.ts';
import type { PageRequest } from '../../shell/shell.ts';

/** Whether a channel needs a session, and the lowest role that may call it. */
export interface ChannelPolicy {
  readonly auth: boolean;
  readonly minimumRole: Role | null;
}

/** What is known of a request once every check has let it pass. */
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
  /** Checks again, now, that this request may go on; call it right before a step that can't be taken back. */
  assertCurrent(): IpcAuthContext;
  /** The same after long work, where the check may wait. */
  revalidate(): Promise<IpcAuthContext>;
}

export type AttachHandlers = Attach<Call>;
