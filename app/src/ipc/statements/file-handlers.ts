import { STATEMENT_DIALOG_CANCELED, statementChannels } from '../../shared/channels/statements.ts';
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

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer'>;

/** The statement channels that store or export a file. No path comes from the page. */
export function registerStatementFileHandlers(context: Context): void {
  const { attach, shell, printer } = context;

  async function chooseFile({ request }: Call, title: string, filters: readonly FileFilter[]) {
    const owner = resolveDialogOwnerWindow(shell, request);
    return (await shell.dialogs.showOpenDialog({ title, filters, choose: 'file' }, owner)).filePaths[0];
  }

  attach(statementChannels, {
    'statement:attachOriginal': async ({ caseId, payload }, call) => {
      const authority = freshAuthority(context, call);
      const sourcePath = await chooseFile(call, 'Attach Statement', [
        { name: 'Statement files', extensions: ['pdf', 'png', 'jpg', 'jpeg', 'tif', 'tiff', 'txt'] },
        { name: 'All files', extensions: ['*'] },
      ]);
      if (!sourcePath) return STATEMENT_DIALOG_CANCELED;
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
      await authority.revalidate();
      return appendWetSignedStatementCopy(authority, {
        statementId: readId(statementId),
        sourcePath,
        signedAt,
      });
    },

    'statement:exportPdf': ({ statementId }, call) => exportStatementPdf(context, call, readId(statementId)),
  });
}
