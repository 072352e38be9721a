import { AsyncLocalStorage } from 'node:async_hooks';
import { QelError } from '../../shared/errors.ts';
import type { SessionRecord } from '../../shared/session.ts';

/** Who may go on, as audit rows name them. The System, which has no session, puts failed maintenance right. */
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
  /** A closed workspace stands for a pending replacement: only its reopened database may take the place. */
  readonly identity: WorkspaceResource;
  readonly getCurrent: () => WorkspaceResource;
}

/** Who asked for what is being done, and in which workspace. Work takes it at its start and checks it again. */
export interface FileJobAuthority {
  readonly sender: object;
  readonly frame: string;
  readonly session: SessionRecord | null;
  readonly userId: number | null;
  readonly channel: string;
  /** Both checks throw errors that are marked as refusals. */
  readonly assertCurrent: () => Authorization;
  readonly revalidate: () => Promise<Authorization>;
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

/** The channels that close and reopen the case database within tchild own request. */
const MAINTENANCE_CHANNELS: ReadonlySet<string> = new Set([
  'db:reset',
  'db:enableEncryption',
  'db:disableEncryption',
  'db:restore',
]);

const WORKSPACE_CHANGED = 'The workspace changed during the file operation. Reload it and try again.';

/**
 * Each request has one cell, found by everything it awaits or starts. A hand-over changes what the cell holds: a
 * new value of the store would be lost to the callers of the function that entered it.
 */
const requests = new AsyncLocalStorage<{ authority: FileJobAuthority }>();

// What an authority owes to a hand-over or a scope stands apart from it, so that a mere copy gains nothing.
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
  resource: null,
});

export const runWithFileJobAuthority = <Result>(authority: FileJobAuthority, work: () => Result): Result =>
  requests.run({ authority }, work);

/** The authority of the request that this runs for, or null for work that the host has started by itself. */
export const getFileJobAuthority = (): FileJobAuthority | null => requests.getStore()?.authority ?? null;

/** Pins the current request to the database it has just been given, or refuses another one. */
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

/** The same for a request as the registrar knows it: after a hand-over, its child is the one to check. */
export function assertRegisteredFileJobResource(registered: FileJobAuthority): void {
  const current = getFileJobAuthority();
  assertFileJobResource(descendsFrom(current, registered) ? current : registered);
}

/** Checks now that the work may go on; call it right before a step that can't be taken back. */
export function assertFileJobAuthority(
  authority: FileJobAuthority | null = getFileJobAuthority(),
): Authorization | null {
  if (!authority) return null;
  const fresh = actsAsSystem(authority) ? { actor: 'System' } : authority.assertCurrent();
  assertFileJobResource(authority);
  return fresh;
}

/** The same after long work, where the check may wait. */
export async function revalidateFileJobAuthority(
  authority: FileJobAuthority | null = getFileJobAuthority(),
): Promise<Authorization | null> {
  if (!authority) return null;
  const fresh = actsAsSystem(authority) ? { actor: 'System' } : await authority.revalidate();
  assertFileJobResource(authority);
  return fresh;
}

/** Whether whoever asks now may cancel a job with this authority. The host itself may cancel every job. */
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
 * Call it before the case database is closed for maintenance, and the answer once it is: from then on the request
 * may use the reopened database. Work that began earlier keeps the old authority and is refused.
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

/** Puts failed maintenance right as the System, even when the administrator's session has ended meanwhile. */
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

/** Marks an error as a lost authority, so that nobody reports it as the failure of one file. */
export function markFileJobAuthorityRefusal(thrown: unknown): Error {
  const error =
    thrown instanceof Error
      ? thrown
      : new Error('File operation authority could not be revalidated.', { cause: thrown });
  return Object.defineProperty(error, 'fileJobAuthorityRefusal', { value: true, configurable: true });
}

/** Whether the error, or one of the seven behind it, says that the request has lost its authority. */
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

/** A copy that stands for the rest of its request, with every scope that its parent is in. */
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
