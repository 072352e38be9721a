/*
 * Registers two request handlers that ask for the evidence root at each call, not once at
 * registration. The readiness check gives its work to two jobs and merges their answers, while the
 * baseline request is handed on whole together with its call.
 */
import { runDatabaseJob } from '../../db/backup/database-jobs.ts';
import { backupChannels } from '../../shared/channels/backup.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { caseDatabaseFile } from '../workspace/encryption/case-db-security.ts';
import { runBackupJob } from './backup-jobs.ts';
import { recordFirstObservedBaseline } from './first-observed-baseline.ts';

/** Whether every original is ready for a backup, and a first baseline for those that never had one. */
export function registerBackupReadinessHandlers({
  attach,
  caseDb: { ensureDb },
  dataDir: dataRoot,
  settings,
}: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir' | 'settings'>): void {
  attach(backupChannels, {
    'db:backupReadiness': async () => {
      const file = caseDatabaseFile(ensureDb());
      const evidenceRoot = settings.getConfiguredEvidenceRoot();
      // The jobs run side by side on the same database file and evidence root. If either fails,
      // the request fails, so the page never gets half an answer.
      const [readiness, otherFiles] = await Promise.all([
        runDatabaseJob('checkReadiness', { ...file, evidenceRoot, dataRoot }),
        runBackupJob('findStoppingFiles', { ...file, evidenceRoot, dataDir: dataRoot }),
      ]);
      return { ok: true, checkedAt: isoNow(), ...readiness, otherFiles };
    },

    'integrity:recordFirstObservedBaseline': (request, call) => {
      const evidenceRoot = settings.getConfiguredEvidenceRoot();
      return recordFirstObservedBaseline({ ensureDb, evidenceRoot, dataRoot }, request, call);
    },
  });
}
