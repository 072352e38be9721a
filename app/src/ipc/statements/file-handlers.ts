/*
 * Handles the statement requests that need a file: attaching an original or a signed copy,
 * finalizing, opening and exporting. The attaching handlers take the authority first, then show
 * their dialogs, then revalidate before any file is taken in, because a dialog can stay open while
 * the user or the workspace changes. The storing itself is left to the imported functions. A
 * dismissed dialog gives the answer `STATEMENT_DIALOG_CANCELED` and is not an error.
 */
import { basename } from 'node:path';
import { STATEMENT_DIALOG_CANCELED, statementChannels } from '../../shared/channels/statements.ts';
import { revisionName } from '../../shared/statements/statement-record.ts';
import { readId } from '../../shared/values/read.ts';
import type { FileFilter } from '../../shell/shell.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { resolveDialogOwnerWindow } from '../outputs/dialog-owner.ts';
import type { ExportContext } from '../outputs/export-guard.ts';
import { appendWetSignedStatementCopy, importAttachedStatement } from './attach-files.ts';
import { exportStatementPdf } from './export-statement-pdf.ts';
import { finalizeStatementArtifact } from './finalize-statement.ts';
import { freshAuthority } from './fresh-authority.ts';
import { createStatementFileViewer } from './open-statement-file.ts';

type Context = ExportContext &
  Pick<IpcHandlerContext, 'attach' | 'printer' | 'shell' | 'caseDb' | 'beforeQuit'>;

/** The statement channels that store or export a file. No path comes from the page. */
export function registerStatementFileHandlers(context: Context): void {
  const { attach, shell, printer } = context;
  // Made once per registration, so all requests to open a file share one list of temporary folders
  // and one clean-up at quit.
  const openStatementFile = createStatementFileViewer(context);

  async function chooseFile({ request }: Call, title: string, filters: readonly FileFilter[]) {
    const owner = resolveDialogOwnerWindow(shell, request);
    // A canceled dialog yields an empty list, so the result is undefined, which the callers test
    // for.
    return (await shell.dialogs.showOpenDialog({ title, filters, choose: 'file' }, owner)).filePaths[0];
  }

  /** A signed copy can't be replaced, and the file dialog closes on one slip of the hand. */
  async function isConfirmed({ request }: Call, fileName: string, statement: string): Promise<boolean> {
    const box = {
      type: 'question',
      title: 'Attach Signed Copy',
      message: `Attach “${fileName}” as the signed copy of ${statement}?`,
      detail: "It can't be replaced afterwards.",
      buttons: ['Attach', 'Cancel'],
      defaultId: 0,
      cancelId: 1,
    } as const;
    // The answer is the index of the button: 0 is "Attach". Anything else, such as 1 for "Cancel",
    // counts as a refusal.
    return (await shell.dialogs.showMessageBox(box, resolveDialogOwnerWindow(shell, request))) === 0;
  }

  attach(statementChannels, {
    'statement:attachOriginal': async ({ caseId, payload }, call) => {
      // Taken before the dialog on purpose: it fixes the database that the later checks compare
      // with. Taken afterwards, it would accept a workspace that was switched while the dialog was
      // open.
      const authority = freshAuthority(context, call);
      const sourcePath = await chooseFile(call, 'Attach Statement', [
        { name: 'Statement files', extensions: ['pdf', 'png', 'jpg', 'jpeg', 'tif', 'tiff', 'txt'] },
        { name: 'All files', extensions: ['*'] },
      ]);
      if (!sourcePath) return STATEMENT_DIALOG_CANCELED;
      // Nothing has been copied yet, so a failure here leaves no file behind.
      await authority.revalidate();
      return importAttachedStatement(authority, { caseId: readId(caseId), sourcePath, payload });
    },

    'statement:finalize': ({ statementId, expectedEditVersion }, call) =>
      finalizeStatementArtifact(freshAuthority(context, call), {
        statementId: readId(statementId),
        expectedEditVersion,
        printer,
      }),

    'statement:attachWetSignedCopy': async ({ statementId, signedAt }, call) => {
      const authority = freshAuthority(context, call);
      const filters = [{ name: 'PDF', extensions: ['pdf'] }];
      const sourcePath = await chooseFile(call, 'Attach Wet-Signed Statement Copy', filters);
      if (!sourcePath) return STATEMENT_DIALOG_CANCELED;
      // Read only to name the revision in the question. Whether it can take a signed copy is
      // decided in `appendWetSignedStatementCopy`, which reads the record again.
      const name = revisionName(authority.db.requireStatement(readId(statementId)));
      if (!(await isConfirmed(call, basename(sourcePath), name))) return STATEMENT_DIALOG_CANCELED;
      // Covers both dialogs, the file choice and the confirmation.
      await authority.revalidate();
      return appendWetSignedStatementCopy(authority, {
        statementId: readId(statementId),
        sourcePath,
        signedAt,
      });
    },

    'statement:openFile': ({ statementId, file }) => openStatementFile(statementId, file),

    'statement:exportPdf': ({ statementId }, call) => exportStatementPdf(context, call, readId(statementId)),
  });
}
