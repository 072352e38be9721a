import type { QelDb } from '../../../db/qel-db.ts';
import { QelError } from '../../../shared/errors.ts';
import {
  assertFileJobAuthority,
  markFileJobAuthorityRefusal,
  revalidateFileJobAuthority,
} from '../../../utils/files/index.ts';
import { buildManagedCaseDirectory } from '../../../utils/storage/managed-storage.ts';
import type { SettingsResolver } from '../../workspace/settings-resolver.ts';

/** The case and folder that an import writes to, as they were when it began. */
export interface ImportTarget {
  readonly db: QelDb;
  readonly caseId: number;
  readonly caseNo: string;
  readonly folder: string;
  /** The user as the latest check has named them; a display name can change during a long import. */
  readonly actor: string;
  /** Throws unless the request, the database, the case and its folder are unchanged, and the case is writable. */
  assertCurrent(): void;
  /** Once this is false the workspace may be another one, or closed for a sign-out: write nothing more to it. */
  hasAuthority(): boolean;
  /** The checks of the request that may wait. Follow it with `assertCurrent`. */
  revalidate(): Promise<unknown>;
}

export function pinImportTarget(
  db: QelDb,
  caseId: number,
  firstActor: string,
  settings: Pick<SettingsResolver, 'getConfiguredEvidenceRoot'>,
): ImportTarget {
  const caseNo = db.getCaseNo(caseId);
  if (!caseNo) throw new Error('Case not found');
  db.assertCaseStorageIdentityUnique(caseId);
  const root = settings.getConfiguredEvidenceRoot();
  let actor = firstActor;

  function assertAuthority(): void {
    // First, because it also proves that this database is still the open one.
    actor = assertFileJobAuthority()?.actor || actor;
    if (db.getCaseNo(caseId) !== caseNo || settings.getConfiguredEvidenceRoot() !== root) {
      const message = 'Case or evidence location changed during intake. Reload the case and try again.';
      throw markFileJobAuthorityRefusal(new QelError('FILE_JOB_RESOURCE_CHANGED', message));
    }
  }

  return {
    db,
    caseId,
    caseNo,
    folder: buildManagedCaseDirectory(root, caseNo),
    get actor() {
      return actor;
    },
    revalidate: revalidateFileJobAuthority,

    assertCurrent() {
      assertAuthority();
      db.assertCaseStorageIdentityUnique(caseId);
      db.assertCaseWritable(caseId);
    },

    hasAuthority() {
      try {
        assertAuthority();
        return true;
      } catch {
        return false; // The next `assertCurrent` reports why.
      }
    },
  };
}
