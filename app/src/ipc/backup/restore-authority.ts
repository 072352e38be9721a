/*
 * Ties a restore marker to the file job that owns it. The runner opens a scope and hands the work
 * a `declare` callback, which stores the record under that scope. The ownership check finds the
 * scope again through the current authority and compares the records field by field, so it can
 * succeed only after the declaration and while the scope is active.
 */
import type { ChannelName } from '../../shared/channels/index.ts';
import { isSha256 } from '../../shared/values/hash.ts';
import {
  assertFileJobAuthority,
  assertFileJobResource,
  type FileJobScope,
  getFileJobAuthority,
  getFileJobScopes,
  isUserMaintenance,
  resourceChanged,
  runInFileJobScope,
} from '../../utils/files/index.ts';
import type { RestoreRecord } from '../workspace/recovery/restore-recovery.ts';

/**
 * `satisfies` proves that each name is a field of the record, not that the list is complete: a new
 * field has to be added here to be compared.
 */
const RESTORE_RECORD_FIELDS = [
  'version',
  'id',
  'createdAt',
  'safetyPath',
  'evidencePath',
  'restoreAuthDb',
  'manifestSha256',
] as const satisfies readonly (keyof RestoreRecord)[];

/** The marker that each running restore has declared. */
const declared = new WeakMap<FileJobScope, { readonly dataDir: string; readonly record: RestoreRecord }>();

/** Runs a restore. A restore marker blocks every request, except the one that declares that marker here. */
export async function runWithFileJobRestoreRecovery<Result>(
  { dataDir }: { readonly dataDir: string },
  work: (declare: (record: RestoreRecord) => void) => Promise<Result>,
): Promise<Result> {
  const authority = getFileJobAuthority();
  if (!authority) return work(() => {});
  const isOwned =
    authority.channel === ('db:restore' satisfies ChannelName) &&
    isUserMaintenance(authority) &&
    authority.resource?.identity.dataDir === dataDir;
  if (!isOwned) throw resourceChanged('An owned restore continuation is unavailable.');
  assertFileJobAuthority(authority);
  const scope: FileJobScope = { isActive: true, endedMessage: 'The owned restore continuation has ended.' };

  return runInFileJobScope(authority, scope, () => {
    const restoring = getFileJobAuthority();
    return work((record) => {
      // One declaration for each scope: a second call throws, as does one under another authority
      // than the work began with.
      const isFirst = scope.isActive && !declared.has(scope) && getFileJobAuthority() === restoring;
      if (!isFirst || !isWholeRecord(record))
        throw resourceChanged('The owned restore record could not be declared.');
      assertFileJobAuthority(restoring);
      declared.set(scope, { dataDir, record: { ...record } });
    });
  });
}

/** Whether the marker of an unfinished restore is the one that the current request has declared. */
export function ownsFileJobRestoreRecovery(dataDir: string, record: RestoreRecord | null): boolean {
  const authority = getFileJobAuthority();
  // Takes the last scope with a declaration. If that one has ended, no earlier scope is tried and
  // the answer is false.
  const scope = authority && getFileJobScopes(authority).findLast((one) => declared.has(one));
  const own = scope?.isActive ? declared.get(scope) : undefined;
  if (!record || own?.dataDir !== dataDir) return false;
  assertFileJobResource(authority);
  return RESTORE_RECORD_FIELDS.every((field) => record[field] === own.record[field]);
}

/**
 * `restoreAuthDb` is left out because false is a valid value for it.
 */
const isWholeRecord = ({ id, createdAt, safetyPath, evidencePath, manifestSha256 }: RestoreRecord): boolean =>
  /^[0-9a-f-]{36}$/.test(id) &&
  isSha256(manifestSha256) &&
  [createdAt, safetyPath, evidencePath].every(Boolean);
