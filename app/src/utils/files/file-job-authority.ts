import { AsyncLocalStorage } from 'node:async_hooks';
import type { ChannelName } from '../../shared/channels/index.ts';
import { QelError } from '../../shared/errors.ts';
import type { SessionRecord } from '../../shared/session.ts';

/** The actor for audit rows. "System" has no session; it acts only to recover from failed maintenance. */
export interface Authorization {
  readonly actor: string;
  readonly session?: SessionRecord | null;
}

/** The open case database and its folder. While the database is closed, both of its handles are null. */
export interface WorkspaceResource {
  readonly wrapper: object | null;
  readonly rawDb: object | null;
  readonly dataDir: string;
}

interface ResourceBinding {
  /** If this is a closed workspace, a replacement is pending: only the reopened database may be bound next. */
  readonly identity: WorkspaceResource;
  readonly getCurrent: () => WorkspaceResource;
}

/** The request that a file job works for, and its workspace. A job takes it at the start and rechecks it later. */
export interface FileJobAuthority {
  readonly sender: object;
  readonly frame: string;
  readonly session: SessionRecord | null;
  readonly userId: number | null;
  readonly channel: string;
  /** Both checks throw errors that are marked as refusals. */
  readonly assertCurrent: () => Authorization;
  readonly revalidate: () => Promise<Authorization>;
  /** Closes each dialog in which the request waits for its user. Shared by all copies of the authority. */
  readonly questions: Set<AbortController>;
  /** The workspace that the request first used, or null before that. */
  resource: ResourceBinding | null;
}

/** What the registrar knows of a request. */
interface RequestFacts {
  readonly channel: string;
  readonly request: { readonly window: object; readonly frame: string };
  readonly session: SessionRecord | null;
  assertCurrent(): Authorization;
  revalidate(): Promise<Authorization>;
}

/** A stretch of a maintenance request with rights of its own. Work that outlives the scope is refused. */
export interface FileJobScope {
  isActive: boolean;
  readonly endedMessage: string;
  /** Whether the work runs as the System, without the session's checks. */
  readonly isSystem?: true;
}

/** The channels that close and reopen the case database within their own request. */
const MAINTENANCE_CHANNELS: ReadonlySet<string> = new Set<ChannelName>([
  'db:reset',
  'db:enableEncryption',
  'db:disableEncryption',
  'db:restore',
]);

const WORKSPACE_CHANGED = 'The workspace changed during the file operation. Reload it and try again.';

/**
 * One mutable cell per request. When maintenance replaces the authority it changes the cell, because a new store value
 * would not reach the callers higher up the stack.
 */
const requests = new AsyncLocalStorage<{ authority: FileJobAuthority }>();

// Kept outside the authority, so that copying an authority doesn't copy these rights.
const maintenanceParents = new WeakMap<FileJobAuthority, FileJobAuthority>();
const scopes = new WeakMap<FileJobAuthority, readonly FileJobScope[]>();

export const createFileJobAuthority = (facts: RequestFacts): FileJobAuthority => ({
  sender: facts.request.window,
  frame: facts.request.frame,
  session: facts.session,
  userId: facts.session?.userId ?? null,
  channel: facts.channel,
  assertCurrent: facts.assertCurrent,
  revalidate: facts.revalidate,
  questions: new Set(),
  resource: null,
});

export const runWithFileJobAuthority = <Result>(authority: FileJobAuthority, work: () => Result): Result =>
  requests.run({ authority }, work);

/** The current request's authority, or null for work that the host started itself. */
export const getFileJobAuthority = (): FileJobAuthority | null => requests.getStore()?.authority ?? null;

/** Binds the current request to the first database it uses, and refuses any other. */
export function bindFileJobResource(identity: WorkspaceResource, getCurrent: () => WorkspaceResource): void {
  const authority = getFileJobAuthority();
  if (!authority) return;
  if (!identity.wrapper || !identity.rawDb) {
    throw resourceChanged('The workspace is unavailable for this file operation.');
  }
  const bound = authority.resource;
  if (!bound?.identity.wrapper) {
    if (bound && !isReopened(bound, identity))
      throw resourceChanged('The workspace changed during maintenance.');
    authority.resource = { identity: { ...identity }, getCurrent };
  } else if (!isSameResource(bound.identity, identity)) {
    throw resourceChanged(WORKSPACE_CHANGED);
  }
  assertFileJobResource(authority);
}

/** Refuses when the workspace is no longer the one that the request first used. */
export function assertFileJobResource(authority: FileJobAuthority | null = getFileJobAuthority()): void {
  if (!authority) return;
  const ended = getFileJobScopes(authority).find(({ isActive }) => !isActive);
  if (ended) throw resourceChanged(ended.endedMessage);
  if (!authority.resource) return;
  const { identity, getCurrent } = authority.resource;
  let current: WorkspaceResource;
  try {
    current = getCurrent();
  } catch (cause) {
    throw resourceChanged(WORKSPACE_CHANGED, cause);
  }
  if (!isSameResource(identity, current)) throw resourceChanged(WORKSPACE_CHANGED);
}

/** As `assertFileJobResource`, for the door: if maintenance replaced the authority, checks the replacement. */
export function assertRegisteredFileJobResource(registered: FileJobAuthority): void {
  const current = getFileJobAuthority();
  assertFileJobResource(descendsFrom(current, registered) ? current : registered);
}

/** Throws if the request may not continue. Call it right before a step that can't be undone. */
export function assertFileJobAuthority(
  authority: FileJobAuthority | null = getFileJobAuthority(),
): Authorization | null {
  if (!authority) return null;
  const fresh = actsAsSystem(authority) ? { actor: 'System' } : authority.assertCurrent();
  assertFileJobResource(authority);
  return fresh;
}

/** The asynchronous form of `assertFileJobAuthority`, for use after long work. */
export async function revalidateFileJobAuthority(
  authority: FileJobAuthority | null = getFileJobAuthority(),
): Promise<Authorization | null> {
  if (!authority) return null;
  const fresh = actsAsSystem(authority) ? { actor: 'System' } : await authority.revalidate();
  assertFileJobResource(authority);
  return fresh;
}

/** Whether the current request may cancel a job with this authority. The host itself may cancel any job. */
export function canCancelFileJob(owner: FileJobAuthority | null): boolean {
  const caller = getFileJobAuthority();
  if (!caller) return true;
  return (
    !!owner?.session &&
    owner.sender === caller.sender &&
    owner.frame === caller.frame &&
    owner.session === caller.session &&
    owner.userId === caller.userId
  );
}

/**
 * Call this before closing the case database for maintenance, and call the returned function after closing. The
 * request may then use the reopened database; work that began earlier keeps the old authority and is refused.
 */
export function prepareFileJobResourceReplacement({
  dataDir,
  getCurrent,
}: {
  readonly dataDir: string;
  readonly getCurrent: () => WorkspaceResource;
}): () => void {
  const cell = requests.getStore();
  if (!cell) return () => {};
  const { authority } = cell;
  if (!MAINTENANCE_CHANNELS.has(authority.channel)) {
    throw resourceChanged('This operation cannot replace its workspace resource.');
  }
  assertFileJobAuthority(authority);
  const live = getCurrent();
  const isOwn = !authority.resource || isSameResource(authority.resource.identity, live);
  if (live.dataDir !== dataDir || !isOwn) throw resourceChanged('The workspace changed before maintenance.');

  return () => {
    const closed = getCurrent();
    const isClosed = closed.dataDir === dataDir && !closed.wrapper && !closed.rawDb;
    if (!isClosed || getFileJobAuthority() !== authority) {
      throw resourceChanged('The owned database close could not be verified.');
    }
    cell.authority = inherit(authority);
    cell.authority.resource = { identity: closed, getCurrent };
  };
}

/** Recovers from failed maintenance as the System, even if the administrator's session has ended meanwhile. */
export async function runWithFileJobMaintenanceRecovery<Result>(
  work: () => Promise<Result>,
): Promise<Result> {
  const authority = getFileJobAuthority();
  if (!authority) return work();
  if (!maintenanceParents.has(authority)) {
    throw resourceChanged('An owned maintenance recovery continuation is unavailable.');
  }
  assertFileJobResource(authority);
  const endedMessage = 'The owned maintenance recovery continuation has ended.';
  return runInFileJobScope(authority, { isActive: true, endedMessage, isSystem: true }, work);
}

/** Whether this request has closed the database for maintenance and still acts for its user. */
export const isUserMaintenance = (authority: FileJobAuthority): boolean =>
  maintenanceParents.has(authority) && !actsAsSystem(authority);

/** Runs work under a copy of the authority that is inside the scope, and ends the scope afterwards. */
export async function runInFileJobScope<Result>(
  parent: FileJobAuthority,
  scope: FileJobScope,
  work: () => Promise<Result>,
): Promise<Result> {
  const child = inherit(parent);
  scopes.set(child, [...getFileJobScopes(parent), scope]);
  try {
    return await runWithFileJobAuthority(child, work);
  } finally {
    scope.isActive = false;
  }
}

/** Outermost first. */
export const getFileJobScopes = (authority: FileJobAuthority): readonly FileJobScope[] =>
  scopes.get(authority) ?? [];

const actsAsSystem = (authority: FileJobAuthority): boolean =>
  getFileJobScopes(authority).some(({ isSystem }) => isSystem);

/** Marks an error as a loss of authority, so that it isn't reported as the failure of a single file. */
export function markFileJobAuthorityRefusal(thrown: unknown): Error {
  const error =
    thrown instanceof Error
      ? thrown
      : new Error('File operation authority could not be revalidated.', { cause: thrown });
  return Object.defineProperty(error, 'fileJobAuthorityRefusal', { value: true, configurable: true });
}

/** Whether the error, or one of its first seven causes, is marked as a loss of authority. */
export function isFileJobAuthorityRefusal(error: unknown): boolean {
  let cause = error;
  for (let seen = 0; seen < 8 && cause instanceof Error; seen++) {
    if ('fileJobAuthorityRefusal' in cause) return true;
    cause = cause.cause;
  }
  return false;
}

export const resourceChanged = (message: string, cause?: unknown): Error =>
  markFileJobAuthorityRefusal(new QelError('FILE_JOB_RESOURCE_CHANGED', message, { cause }));

const isSameResource = (one: WorkspaceResource, other: WorkspaceResource): boolean =>
  one.wrapper === other.wrapper && one.rawDb === other.rawDb && one.dataDir === other.dataDir;

const isReopened = (pending: ResourceBinding, identity: WorkspaceResource): boolean =>
  pending.identity.dataDir === identity.dataDir && isSameResource(pending.getCurrent(), identity);

/** A copy of the authority for the rest of the request, inside the same scopes. */
function inherit(parent: FileJobAuthority): FileJobAuthority {
  const child = { ...parent };
  maintenanceParents.set(child, parent);
  scopes.set(child, getFileJobScopes(parent));
  return child;
}

function descendsFrom(authority: FileJobAuthority | null, ancestor: FileJobAuthority): boolean {
  let current: FileJobAuthority | null | undefined = authority;
  while (current && current !== ancestor) current = maintenanceParents.get(current);
  return current === ancestor;
}
