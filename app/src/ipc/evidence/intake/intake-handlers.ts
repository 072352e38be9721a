/*
 * Takes files into a case over two channels: one opens the host's picker itself, the other accepts
 * paths from the page once `consumeTrustedFileSelection` has passed them. Both refuse a case that
 * isn't writable before they reach `runImport`, which runs the import as an intake operation and
 * hands it that operation's abort signal and progress reports. The payload arrives as unknown
 * data, so its fields are read through checks where they are used.
 */
import type { QelDb } from '../../../db/qel-db.ts';
import { evidenceChannels } from '../../../shared/channels/evidence.ts';
import { readId, readList, readText, sentText } from '../../../shared/values/read.ts';
import { assertFileJobAuthority, runIntakeOperation } from '../../../utils/files/index.ts';
import { consumeTrustedFileSelection } from '../../files/trusted-file-selection.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { createEvidenceIntakeService, type ImportOptions } from './evidence-intake-service.ts';
import { createImportPrompts, toldInFileActivity } from './import-prompts.ts';
import { cancelledResultOf } from './import-tally.ts';

type Needs = Pick<IpcHandlerContext, 'attach' | 'shell' | 'dataDir' | 'caseDb' | 'settings' | 'results'>;

export const ARCHIVED_REFUSAL = 'Archived cases are read-only. Restore the case before adding evidence.';

/** The two ways in for files. In both, the paths come from the host's own picker. */
export function registerIntakeHandlers({ attach, shell, dataDir, caseDb, settings, results }: Needs): void {
  function runImport(
    db: QelDb,
    payload: { readonly caseId?: unknown; readonly asEvidence?: unknown; readonly operationId?: unknown },
    options: ImportOptions,
  ) {
    const operationId = readText(payload.operationId);
    // Anything but a real `true` imports the files as plain ones; the text "true" or the number 1
    // doesn't count.
    const asEvidence = payload.asEvidence === true;
    return runIntakeOperation(
      'evidenceIntake',
      (operation) => {
        // The prompts are bound to this operation's file activity, so they and the service are
        // built anew for every import instead of once at registration.
        const prompts = createImportPrompts(toldInFileActivity(shell, operation));
        const { importEvidenceFiles } = createEvidenceIntakeService({ dataDir, settings, results, prompts });
        const { signal, reportProgress } = operation;
        return importEvidenceFiles(db, readId(payload.caseId), {
          ...options,
          asEvidence,
          signal,
          operationId,
          reportProgress,
        });
      },
      { operationId },
    );
  }

  attach(evidenceChannels, {
    async 'evidence:add'(payload, { actor, session, request }) {
      const db = caseDb.ensureDb();
      // Checked ahead of the picker, so that nobody chooses files for a case that will refuse
      // them.
      db.assertCaseWritable(readId(payload.caseId), ARCHIVED_REFUSAL);
      const picker = { title: 'Add Evidence', choose: 'files' } as const;
      const { filePaths } = await shell.dialogs.showOpenDialog(picker, request.window);
      // Closing the picker without a choice is an ordinary result marked as canceled, not an
      // error, and no operation is started for it.
      if (!filePaths.length) return cancelledResultOf();
      assertFileJobAuthority(); // The session may have ended, and the database closed, while the picker was open.
      return runImport(db, payload, {
        filePaths,
        actor,
        displayName: session?.displayName ?? '',
        promptOnDuplicateNames: true,
        showBlockedDialog: true,
      });
    },

    'evidence:addByPaths'(payload, { actor, session }) {
      const requested = readList(payload.filePaths).map((path) => sentText(path) ?? '');
      // Comes before the database is touched: a refused selection ends the request here with its
      // own message. From here on the paths of `selection` are used, not those the page sent.
      const selection = consumeTrustedFileSelection(requested, 'evidence_import');
      if (!selection.ok) throw new Error(selection.error);
      const db = caseDb.ensureDb();
      db.assertCaseWritable(readId(payload.caseId), ARCHIVED_REFUSAL);
      // Unlike the import from the picker, this one sets neither `promptOnDuplicateNames` nor
      // `showBlockedDialog`.
      return runImport(db, payload, {
        filePaths: selection.filePaths,
        actor,
        displayName: session?.displayName ?? '',
      });
    },
  });
}
