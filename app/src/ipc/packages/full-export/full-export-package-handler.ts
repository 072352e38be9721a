/** Runs a full export as one operation that the user can cancel. It has no time limit, since it waits in dialogs. */
import { packageChannels } from '../../../shared/channels/packages.ts';
import { validateExportPackagePassword } from '../../../shared/packages/export-password.ts';
import type { SavedPackage } from '../../../shared/packages/full-export.ts';
import { readId, readRecord, readText } from '../../../shared/values/read.ts';
import { type FileOperation, flagsOf, runAbortableFileOperation } from '../../../utils/files/index.ts';
import { auditFailedExport } from '../../outputs/audit-failed-export.ts';
import { type ExportGuard, guardExport } from '../../outputs/export-guard.ts';
import { SAVED_PACKAGE_MESSAGES, withLateWarning } from './export-answers.ts';
import { caseChanged, type FullExportContext, type PreparedExport } from './export-state.ts';
import { performExport } from './perform-export.ts';
import { prepareExport } from './prepare-export.ts';

/**
 * A longer id is cut, not refused, so ids that share their first 160 characters count as one and
 * the same operation.
 */
const MAX_OPERATION_ID_LENGTH = 160;

export function registerFullExportPackageHandler(context: FullExportContext): void {
  context.attach(packageChannels, {
    async 'case:exportFull'(payload, call) {
      const caseId = readId(payload.caseId);
      const operationId = readText(payload.operationId).slice(0, MAX_OPERATION_ID_LENGTH);
      // The password is split off here, so the request given to prepareExport holds only the other
      // options. The validated password goes to performExport as an argument of its own.
      const { packagePassword, ...options } = readRecord(payload.options);
      const { enabled: encrypted, password } = validateExportPackagePassword(packagePassword);
      // A cancelled operation throws its own error, whatever the export has returned or thrown.
      let saved: SavedPackage | undefined;
      let failure: unknown;

      // Runs inside both the file operation and the guard. The guard is tied to the operation's
      // signal first, so a cancellation reaches it from the start of the preparation.
      async function run({ signal, reportProgress }: FileOperation, guard: ExportGuard) {
        guard.cancelOn(signal);
        const emitProgress: PreparedExport['emitProgress'] = (currentStep, extra) => {
          const step = { currentStep, ...extra };
          reportProgress({ kind: 'progress', progress: null, ...step });
          // The window gets each step with the case and operation ids, so that it can tell which
          // export the step belongs to.
          call.request.window.send('case:exportFullProgress', { caseId, operationId, ...step });
        };
        const request = { caseId, operationId, options, encrypted, signoff: payload.signoff, emitProgress };
        try {
          const answer = await performExport(
            context,
            call,
            await prepareExport(context, guard, request),
            password,
          );
          // An answer without an artifact, such as one after a declined dialog, must not count as
          // saved, or the last catch would report a package that doesn't exist.
          if (answer.artifactCreated) saved = answer;
          return answer;
        } catch (error) {
          failure = error;
          auditFailedExport(error, (outcome, meta) =>
            guard.db.addLog({
              level: 'Warning',
              category: 'Export',
              caseId,
              actor: call.assertCurrent().actor,
              message: `Case package export ${outcome}`,
              meta,
            }),
          );
          throw error;
        }
      }

      return runAbortableFileOperation(
        'fullCaseExport',
        (operation) => guardExport(context, call, (guard) => run(operation, guard), caseChanged),
        { operationId, noOverallDeadline: true },
      ).catch((error) => {
        // Once a package is saved, a late cancellation gives a warning on the answer instead of an
        // error.
        if (saved) return withLateWarning(saved, SAVED_PACKAGE_MESSAGES.stopped);
        // The export's own error wins if it says that cleanup is incomplete. Otherwise that fact
        // would be lost behind the operation's error.
        throw flagsOf(failure).cleanupIncomplete ? failure : error;
      });
    },
  });
}
