import { AsyncLocalStorage } from 'node:async_hooks';
import { QelError } from '../../shared/errors.ts';
import type { SessionRecord } from '../../shared/session.ts';
import { isSha256 } from '../../shared/values/hash.ts';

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

/** What the marker of an unfinished restore holds. */
export interface RestoreRecord {
  readonly version: 1;
  readonly id: string;
  readonly createdAt: string;
  readonly safetyPath: string;
  readonly evidencePath: string;
  readonly restoreAuthDb: boolean;
  readonly manifestSha256: string;
}

interface Scope {
  active: boolean;
}

interface RestoreScope extends Scope {
  readonly dataDir: string;
  record: RestoreRecord | null;
}

const RESTORE_RECORD_FIELDS = [
  'version',
  'id',
  'createdAt',
  'safetyPath',
  'evidencePath',
  'restoreAuthDb',
  'manifestSha256',
] as const satisfies readonly (keyof RestoreRecord)[];

/** The channels that close and reopen the case database within their own request. */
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
const recoveryAuthorities = new WeakMap<FileJobAuthority, Scope>();
const restoreScopes = new WeakMap<FileJobAuthority, RestoreScope>();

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
    throw refusal('The workspace is unavailable for this file operation.');
  }
  const bound = authority.resource;
  if (!bound?.identity.wrapper) {
    if (bound && !isReopened(bound, identity)) throw refusal('The workspace changed during maintenance.');
    authority.resource = { identity: { ...identity }, getCurrent };
  } else if (!isSameResource(bound.identity, identity)) {
    throw refusal(WORKSPACE_CHANGED);
  }
  assertFileJobResource(authority);
}

/** Refuses when the workspace is no longer the one that the request first used. */
export function assertFileJobResource(authority: FileJobAuthority | null = getFileJobAuthority()): void {
  if (!authority) return;
  if (recoveryAuthorities.get(authority)?.active === false) {
    throw refusal('The owned maintenance recovery continuation has ended.');
  }
  if (restoreScopes.get(authority)?.active === false) {
    throw refusal('The owned restore continuation has ended.');
  }
  if (!authority.resource) return;
  const { identity, getCurrent } = authority.resource;
  let current: WorkspaceResource;
  try {
    current = getCurrent();
  } catch (cause) {
    throw refusal(WORKSPACE_CHANGED, cause);
  }
  if (!isSameResource(identity, current)) throw refusal(WORKSPACE_CHANGED);
}

/** The same for a request as the registrar knows it: after a hand-over, its heir is the one to check. */
export function assertRegisteredFileJobResource(registered: FileJobAuthority): void {
  const current = getFileJobAuthority();
  assertFileJobResource(descendsFrom(current, registered) ? current : registered);
}

/** Checks now that the work may go on; call it right before a step that can't be taken back. */
export function assertFileJobAuthority(
  authority: FileJobAuthority | null = getFileJobAuthority(),
): Authorization | null {
  if (!authority) return null;
  const fresh = recoveryAuthorities.has(authority) ? { actor: 'System' } : authority.assertCurrent();
  assertFileJobResource(authority);
  return fresh;
}

/** The same after long work, where the check may wait. */
export async function revalidateFileJobAuthority(
  authority: FileJobAuthority | null = getFileJobAuthority(),
): Promise<Authorization | null> {
  if (!authority) return null;
  const fresh = recoveryAuthorities.has(authority) ? { actor: 'System' } : await authority.revalidate();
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
    throw refusal('This operation cannot replace its workspace resource.');
  }
  assertFileJobAuthority(authority);
  const live = getCurrent();
  const isOwn = !authority.resource || isSameResource(authority.resource.identity, live);
  if (live.dataDir !== dataDir || !isOwn) throw refusal('The workspace changed before maintenance.');

  return () => {
    const closed = getCurrent();
    const isClosed = closed.dataDir === dataDir && !closed.wrapper && !closed.rawDb;
    if (!isClosed || getFileJobAuthority() !== authority) {
      throw refusal('The owned database close could not be verified.');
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
    throw refusal('An owned maintenance recovery continuation is unavailable.');
  }
  assertFileJobResource(authority);
  const heir = inherit(authority);
  const scope = { active: true };
  recoveryAuthorities.set(heir, scope);
  return runInScope(scope, heir, work);
}

/** Replaces the workspace by a backup. The record declared here is the one marker that doesn't hold this request. */
export async function runWithFileJobRestoreRecovery<Result>(
  { dataDir }: { readonly dataDir: string },
  work: (declare: (record: RestoreRecord) => void) => Promise<Result>,
): Promise<Result> {
  const authority = getFileJobAuthority();
  if (!authority) return work(() => {});
  const isOwned =
    authority.channel === 'db:restore' &&
    maintenanceParents.has(authority) &&
    !recoveryAuthorities.has(authority) &&
    authority.resource?.identity.dataDir === dataDir;
  if (!isOwned) throw refusal('An owned restore continuation is unavailable.');
  assertFileJobAuthority(authority);
  const heir = inherit(authority);
  const scope: RestoreScope = { active: true, dataDir, record: null };
  restoreScopes.set(heir, scope);

  function declare(record: RestoreRecord): void {
    const isFirst = scope.active && !scope.record && getFileJobAuthority() === heir;
    if (!isFirst || !isWholeRecord(record)) {
      throw refusal('The owned restore record could not be declared.');
    }
    assertFileJobAuthority(heir);
    scope.record = Object.freeze({ ...record });
  }
  return runInScope(scope, heir, () => work(declare));
}

/** Whether the marker of an unfinished restore is the one that the current request has declared. */
export function ownsFileJobRestoreRecovery(dataDir: string, record: RestoreRecord | null): boolean {
  const authority = getFileJobAuthority();
  const scope = authority && restoreScopes.get(authority);
  if (!record || !scope?.active || scope.dataDir !== dataDir || !scope.record) return false;
  assertFileJobResource(authority);
  const declared = scope.record;
  return RESTORE_RECORD_FIELDS.every((field) => record[field] === declared[field]);
}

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

const refusal = (message: string, cause?: unknown): Error =>
  markFileJobAuthorityRefusal(new QelError('FILE_JOB_RESOURCE_CHANGED', message, { cause }));

const isSameResource = (one: WorkspaceResource, other: WorkspaceResource): boolean =>
  one.wrapper === other.wrapper && one.rawDb === other.rawDb && one.dataDir === other.dataDir;

const isReopened = (pending: ResourceBinding, identity: WorkspaceResource): boolean =>
  pending.identity.dataDir === identity.dataDir && isSameResource(pending.getCurrent(), identity);

/** A copy that stands for the rest of its request, with every scope that its parent is in. */
function inherit(parent: FileJobAuthority): FileJobAuthority {
  const heir = { ...parent };
  maintenanceParents.set(heir, parent);
  const recovery = recoveryAuthorities.get(parent);
  if (recovery) recoveryAuthorities.set(heir, recovery);
  const restore = restoreScopes.get(parent);
  if (restore) restoreScopes.set(heir, restore);
  return heir;
}

function descendsFrom(authority: FileJobAuthority | null, ancestor: FileJobAuthority): boolean {
  let current: FileJobAuthority | null | undefined = authority;
  while (current && current !== ancestor) current = maintenanceParents.get(current);
  return current === ancestor;
}

/** A continuation that outlives its scope is refused from then on. */
async function runInScope<Result>(
  scope: Scope,
  authority: FileJobAuthority,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await runWithFileJobAuthority(authority, work);
  } finally {
    scope.active = false;
  }
}

const isWholeRecord = ({ id, createdAt, safetyPath, evidencePath, manifestSha256 }: RestoreRecord): boolean =>
  /^[0-9a-f-]{36}$/.test(id) &&
  isSha256(manifestSha256) &&
  [createdAt, safetyPath, evidencePath].every(Boolean);
