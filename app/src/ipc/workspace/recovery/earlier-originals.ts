import { readdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { beginAfter, haveIdsBegun } from '../../../db/given-numbers.ts';
import type { QelDb } from '../../../db/qel-db.ts';
import { codeOf } from '../../../shared/errors.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { findEvidenceRoots } from '../../../utils/storage/managed-directories.ts';
import {
  buildManagedMapPlanCaseDirectory,
  buildManagedMapSnapshotCaseDirectory,
  buildManagedReconCaseDirectory,
  buildManagedStatementCaseDirectory,
  getPhysicalEvidenceDir,
} from '../../../utils/storage/managed-layout.ts';
import { isSetAsideByReset } from './workspace-reset.ts';

const log = logFor('ipc');

const CASE_FOLDERS = [
  buildManagedMapPlanCaseDirectory,
  buildManagedMapSnapshotCaseDirectory,
  buildManagedReconCaseDirectory,
  buildManagedStatementCaseDirectory,
];

/**
 * The originals of a missing or damaged database still lie in folders that are named by ids and case numbers. An empty one
 * begins after those, or what is removed from it would take them along. Call it at each opening, since a crash may have
 * come before the first call.
 */
export function beginAfterEarlierOriginals(dataDir: string, { db }: Pick<QelDb, 'db'>): void {
  try {
    if (haveIdsBegun(db)) return;
    const roots = findEvidenceRoots(dataDir).filter((root) => !isSetAsideByReset(root));
    const caseFolders = roots.flatMap(namesIn).filter((name) => !/^[._]/.test(name));
    beginAfter(db, {
      cases: lastNumberIn(CASE_FOLDERS.map((folderOf) => dirname(folderOf(dataDir, 1)))),
      evidence: lastNumberIn(roots.map((root) => dirname(getPhysicalEvidenceDir(root, 1)))),
      caseNumbers: caseFolders.filter((name) => numberOf(name) > 0),
      caseFolders,
    });
  } catch (error) {
    log.error('An empty database may give ids again by which originals are stored.', error);
  }
}

const lastNumberIn = (folders: readonly string[]): number =>
  folders
    .flatMap(namesIn)
    .filter((name) => /^(?:case|ev)-\d+$/.test(name))
    .reduce((last, name) => Math.max(last, numberOf(name)), 0);

/** The number at the end of a name; 0 for one so large that a stray folder would leave no numbers for new cases. */
function numberOf(name: string): number {
  const number = Number(/\d+$/.exec(name)?.[0] ?? 0);
  return number < 2 ** 52 ? number : 0;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT')
      log.error('A folder of originals could not be listed.', { folder, error });
    return [];
  }
}
