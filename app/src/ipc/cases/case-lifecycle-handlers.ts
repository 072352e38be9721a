/*
 * Takes a case through archiving, holding, restoring and purging, and suggests the number for a
 * new one. Most requests are a single database call, answered with the names of the columns that
 * changed. A purge takes longer: it checks that it may run, proves the packages of the case,
 * checks again, and only then hands the work to a maintenance job while it holds the workspace.
 * The status of maintenance jobs is passed on to the windows.
 */
import { describePurgeFailure } from '../../db/cases/retention-sweep.ts';
import { PURGE_PAUSE_DAYS } from '../../shared/cases/retention-sweep.ts';
import { caseChannels } from '../../shared/channels/cases.ts';
import { codeOf } from '../../shared/errors.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { normalizeCaseNumberingSettings } from '../../shared/settings/case-numbering.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { onMaintenanceJobStatus, runMaintenanceJobImmediately } from '../../utils/maintenance-jobs.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { getRuntimeCaseDbPassphrase } from '../workspace/encryption/case-db-security.ts';
import { refuseDuringBackup } from '../workspace/running-backup.ts';
import {
  assertAloneInWorkspace,
  withWorkspaceMaintenance,
} from '../workspace/workspace-maintenance-coordinator.ts';

type Needs = Pick<
  IpcHandlerContext,
  'attach' | 'shell' | 'dataDir' | 'caseDb' | 'settings' | 'retentionSweep' | 'provePackages'
>;

/** The end of a case's life: archive, hold, restore and purge. */
export function registerCaseLifecycleHandlers({
  attach,
  shell,
  dataDir,
  caseDb,
  settings,
  retentionSweep,
  provePackages,
}: Needs): void {
  onMaintenanceJobStatus((event) => {
    // The list of windows is read at each event, so a window opened after the registration is told
    // as well.
    for (const window of shell.windows) window.send('maintenance-job:status', event);
  });

  /** Tells the page which columns of a case have changed. */
  const changed = (caseId: number, fields: string, refreshHints: readonly string[]) =>
    mutationResult({ updated: [entityRef('case', caseId, { fields: fields.split(' ') })], refreshHints });

  /** The refusal sends the administrator to the system log, which must name the file that stopped the purge. */
  function recordPurgeFailure(error: unknown, caseId: number, actor: string): never {
    // Only a failure of the worker itself is logged here. Other errors, such as a refusal by one
    // of the checks, pass through unlogged, and both kinds are thrown on to the caller.
    if (codeOf(error) === 'QEL_MAINTENANCE_WORKER_FAILED') {
      const meta = readRecord(describePurgeFailure(error instanceof Error && error.cause));
      // Parts that are missing drop out: with a path and an error it reads `Case purge failed:
      // <path>: <error>`, with neither just `Case purge failed`.
      const message = ['Case purge failed', meta.failedPath, meta.error].filter(Boolean).join(': ');
      caseDb.ensureDb().addLog({ level: 'Warn', caseId, actor, message, meta });
    }
    throw error;
  }

  attach(caseChannels, {
    'case:generateNumber': ({ prefix, scheme }) => {
      const db = caseDb.ensureDb();
      // Fields of the given scheme override the stored settings, so the page can try out a scheme
      // that hasn't been saved.
      const numbering = { ...settings.getCaseNumberingSettingsSafe(), ...readRecord(scheme) };
      // Only ASCII letters and digits are kept, so `AB-1` becomes `AB1`. If nothing is left, the
      // prefix of the settings is used.
      const wanted = readText(prefix).replace(/[^a-z0-9]/gi, '') || numbering.prefix;
      // The resolved settings have the next number of the stored scheme, which another scheme may not have reached.
      const chosen = readRecord(scheme).nextSeq === undefined && db.getChosenSequence();
      // Later parts win: the chosen sequence replaces that of the settings, and the cleaned prefix
      // replaces both. When the scheme brings its own `nextSeq`, `chosen` is `false`, and
      // spreading that adds nothing.
      const rule = normalizeCaseNumberingSettings({ ...numbering, ...chosen, prefix: wanted });
      const sequence = db.nextCaseSequence(rule);
      return { caseNo: db.generateCaseNumber(rule), sequence, source: 'settings' };
    },

    'case:archive': (payload, { actor }) => {
      const caseId = readId(payload.caseId);
      caseDb.ensureDb().archiveCase(caseId, actor);
      return changed(
        caseId,
        'archived status archived_at archive_due_at purge_due_at',
        REFRESH_HINTS.archive,
      );
    },

    'case:restore': (payload, { actor }) => {
      const caseId = readId(payload.caseId);
      caseDb.ensureDb().restoreCase(caseId, actor);
      // `changed` splits this text at single spaces, so a doubled space would produce an empty
      // column name.
      const fields = 'archived status closed_at reopened_at archive_due_at purge_due_at';
      return changed(caseId, fields, REFRESH_HINTS.archive);
    },

    'case:purge': async (payload, call) => {
      const caseId = readId(payload.caseId);
      // A function, because the answers can change while the packages are being read. It fetches
      // the database again each time and looks at the case, at a running backup and at others in
      // the workspace.
      async function assertMayPurge(): Promise<void> {
        caseDb.ensureDb().assertCasePurgeable(caseId);
        await refuseDuringBackup(dataDir, 'Purge the case');
        assertAloneInWorkspace(dataDir);
      }
      // Refuses early, before the long reading of packages that a forbidden purge would waste.
      await assertMayPurge();
      const operationId = readText(payload.operationId);
      const packages = caseDb.ensureDb().listPackages(caseId);
      const provenPackages = await provePackages(dataDir, packages, { operationId });
      // The proof may have outlasted the caller's right to act, so this is asked before anything
      // further happens.
      call.assertCurrent();
      await assertMayPurge(); // To read a large package may have taken an hour.
      // The search for interrupted purges runs after success and failure alike. It stands before
      // the `catch`, so it is done by the time a failure is logged and thrown on.
      const { cleanupWarnings, preservedArtifacts } = await withWorkspaceMaintenance(
        dataDir,
        'case-purge',
        () => {
          // Asked once more right before the job starts, since time may pass until the workspace
          // is held. After this line nothing here can stop the purge.
          call.assertCurrent();
          const passphrase = getRuntimeCaseDbPassphrase();
          // The job gets the path and passphrase rather than the open connection, so that it can
          // open the database for itself.
          const job = { caseId, actor: call.actor, dbPath: caseDb.dbPath, passphrase, provenPackages };
          return runMaintenanceJobImmediately('purgeCase', job);
        },
      )
        .finally(caseDb.lookForInterruptedPurges)
        .catch((error) => recordPurgeFailure(error, caseId, call.actor));
      return mutationResult({
        deleted: [entityRef('case', caseId)],
        refreshHints: REFRESH_HINTS.archive,
        cleanupWarnings,
        preservedArtifacts,
      });
    },

    'case:setRetentionHold': (payload, { actor }) => {
      const caseId = readId(payload.caseId);
      caseDb.ensureDb().setRetentionHold(caseId, Boolean(payload.hold), readText(payload.reason), actor);
      return changed(caseId, 'retention_hold archive_due_at purge_due_at', REFRESH_HINTS.activeCase);
    },

    'retention:sweep': () => retentionSweep.run(),

    /** What the first sweep would purge, which waits for the end of the pause. */
    'retention:casesToPurge': ({ days }) => {
      // The pause is counted from now, in days of 86,400,000 ms. Cases that fall due during the
      // pause are therefore listed too, not just those due today.
      const firstSweep = new Date(Date.now() + PURGE_PAUSE_DAYS * 86_400_000);
      return caseDb.ensureDb().listCasesToPurge(readId(days), firstSweep);
    },

    'case:countArchived': () => caseDb.ensureDb().countArchivedCases(),
  });
}
