import { setImmediate as nextTurn } from 'node:timers/promises';
import type { QelDb } from '../../db/qel-db.ts';
import type { RelocationFailure } from '../../shared/custody/custody-media.ts';
import { QelError } from '../../shared/errors.ts';
import { singleFlight } from '../../utils/flow.ts';
import { logFor } from '../../utils/rolling-log.ts';
import {
  ensureManagedDirectory,
  migrateLegacyEvidenceRoot,
  validateManagedEvidenceRoot,
} from '../../utils/storage/managed-storage.ts';
import type { CaseDatabase } from './case-database.ts';
import type { SettingsResolver } from './settings-resolver.ts';
import { withWorkspaceMaintenance } from './workspace-maintenance-coordinator.ts';

interface Needs {
  readonly dataDir: string;
  readonly caseDb: Pick<CaseDatabase, 'ensureDb'>;
  readonly settings: SettingsResolver;
  /** Brings every version of the items' photos and attachments below the evidence root. */
  readonly migrateCustodyMedia: (workspace: {
    readonly db: QelDb;
    readonly evidenceRoot: string;
  }) => Promise<{ readonly failures: readonly RelocationFailure[] }>;
  /** Asks whether an evidence root from outside may be copied into the workspace. */
  readonly mayCopyRoot: (root: string) => Promise<boolean>;
}

const MAX_LISTED_FAILURES = 20;

/** Opens the case database, makes the workspace's folders ready and returns what the page shows first. */
export function createWorkspaceBootstrap({
  dataDir,
  caseDb,
  settings,
  migrateCustodyMedia,
  mayCopyRoot,
}: Needs) {
  /** Read from the database directly: the resolver's fallback to defaults would name the wrong folder. */
  const readRoots = () => settings.getConfiguredEvidenceRootInfo(caseDb.ensureDb().getSettings().storage);

  function makeRoot(root: string): void {
    const validation = validateManagedEvidenceRoot(root, dataDir);
    if (!validation.ok) throw new QelError('UNSAFE_EVIDENCE_ROOT', validation.reason);
    ensureManagedDirectory(validation.resolvedPath);
  }

  /** Leaves photos and attachments to `migrateCustodyMedia`, which checks their hashes. */
  const rewritePaths = () =>
    caseDb
      .ensureDb()
      .rewriteEvidencePaths(settings.getConfiguredEvidenceRoot(), { rewriteCustodyMedia: false });

  /**
   * Earlier versions allowed an evidence root anywhere. Copy it into the workspace under the maintenance lock: a
   * second host's copy would replace files already in use.
   */
  async function migrateRoot(asked: string): Promise<void> {
    if (!(await mayCopyRoot(asked))) {
      throw new QelError(
        'UNSAFE_EVIDENCE_ROOT',
        `The evidence folder ${asked} was not copied into the workspace, which can't be opened without it. Sign in again to be asked again. If nobody knows this folder, contact support.`,
      );
    }
    await withWorkspaceMaintenance(dataDir, 'evidence-root-migration', async () => {
      const { root, migrationTarget, storage } = readRoots();
      if (!migrationTarget || root !== asked) return; // Another host has done it meanwhile.
      const { migrated, toRoot } = await migrateLegacyEvidenceRoot({
        currentRoot: root,
        targetRoot: migrationTarget,
      });
      if (!migrated) {
        throw new QelError(
          'UNSAFE_EVIDENCE_ROOT',
          `The evidence folder ${root} can't be found, so its files can't be taken into the workspace. Connect its drive, or create the folder if it never held anything, and sign in again.`,
        );
      }
      caseDb.ensureDb().setSetting('storage', { ...storage, evidenceRoot: toRoot });
      rewritePaths();
      logFor('ipc').info('Legacy custom evidence root migrated into managed storage.', {
        from: root,
        to: toRoot,
      });
    });
  }

  return singleFlight(async () => {
    const { root, defaultRoot, migrationTarget } = readRoots();
    makeRoot(defaultRoot);
    if (migrationTarget) await migrateRoot(root);
    makeRoot(readRoots().root);
    const evidenceRoot = settings.getConfiguredEvidenceRoot();
    const { failures } = await migrateCustodyMedia({ db: caseDb.ensureDb(), evidenceRoot });
    await nextTurn(); // In a large office each step takes a while, and the host answers between them.
    rewritePaths();
    await nextTurn();
    const custodyRelocation = {
      failureCount: failures.length,
      failures: failures.slice(0, MAX_LISTED_FAILURES),
    };
    return { ...caseDb.ensureDb().bootstrap(), custodyRelocation };
  });
}
