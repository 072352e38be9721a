/** Verifies any package ZIP that the user picks. */
import { packageChannels } from '../../shared/channels/packages.ts';
import type { ChosenZipVerification, VerificationProgress } from '../../shared/packages/verification.ts';
import { readText } from '../../shared/values/read.ts';
import type { ShellWindow } from '../../shell/shell.ts';
import type { PickedPath } from '../../utils/files/index.ts';
import type { Call } from '../access/call.ts';
import {
  consumeTrustedFileSelection,
  registerTrustedFileSelection,
} from '../files/trusted-file-selection.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { resolveDialogOwnerWindow } from '../outputs/dialog-owner.ts';
import { type ExportContext, guardExport } from '../outputs/export-guard.ts';
import { verifyZipPackageContents } from './verify-package-zip.ts';

const PICKER = {
  title: 'Select QEL Export ZIP',
  choose: 'file',
  filters: [{ name: 'ZIP Package', extensions: ['zip'] }],
} as const;
/**
 * A report that comes within 250 ms of the last one sent is dropped, so a package with many small
 * files doesn't flood the page.
 */
const PROGRESS_INTERVAL_MS = 250;

/**
 * Both values come from the page, so they stay `unknown` until `verifyChosenZip` narrows them.
 */
interface CheckPayload {
  readonly password?: unknown;
  readonly requestId?: unknown;
}

/**
 * Both channels end in `verify` and differ only in where the path comes from: a picker opened now,
 * or a selection that was registered earlier.
 */
export function registerChosenZipHandlers(context: ExportContext & Pick<IpcHandlerContext, 'attach'>): void {
  const { attach, shell } = context;
  /** Stops reading when the page is left, as by a sign-out. */
  async function verify(zipPath: PickedPath, payload: CheckPayload, call: Call) {
    call.assertCurrent(); // The session may have ended while the picker was open.
    // The guard supplies the signal that is handed down to the reading of the ZIP.
    return guardExport(context, call, ({ signal }) => verifyChosenZip(zipPath, payload, call, signal));
  }

  attach(packageChannels, {
    'package:openAndVerifyZip': async (payload, call) => {
      const owner = resolveDialogOwnerWindow(shell, call.request);
      const [zipPath] = (await shell.dialogs.showOpenDialog(PICKER, owner)).filePaths;
      // An empty `filePaths` leaves `zipPath` undefined, which the page gets as a cancel and not
      // as an error.
      return zipPath ? verify(zipPath, payload, call) : { ok: false, canceled: true };
    },

    'package:verifyZip': async (payload, call) => {
      // The page's text only looks up a registered selection; the path that is read is the one
      // returned here. The purpose must equal the one that `verifyChosenZip` registers, or a retry
      // finds nothing.
      const trusted = consumeTrustedFileSelection([readText(payload.zipPath)], 'package_verify');
      const zipPath = trusted.ok && trusted.filePaths[0];
      if (zipPath) return verify(zipPath, payload, call);
      return { ok: false, error: 'Choose the ZIP package through the QEL file picker before verification.' };
    },
  });
}

async function verifyChosenZip(
  zipPath: PickedPath,
  payload: CheckPayload,
  call: Call,
  signal: AbortSignal,
): Promise<ChosenZipVerification> {
  // Not `readText`: spaces at either end belong to a password.
  const password = typeof payload.password === 'string' ? payload.password : '';
  // Must precede the verification, since this call also sends the "selected" report.
  const onProgress = startProgress(call.request.window, readText(payload.requestId));
  const result = await verifyZipPackageContents(zipPath, { password, signal, onProgress });
  // Only a failure marked as encrypted goes on. Each such failure registers the path again, so a
  // second wrong password can be retried too.
  if (result.ok || !result.encrypted) return result;
  // Lets the page retry with a password, without another picker.
  registerTrustedFileSelection([zipPath], 'package_verify');
  // The page sends `selectedPath` back as the `zipPath` of "package:verifyZip".
  return { ...result, selectedPath: zipPath };
}

/** Reports the selection at once. Returns the sender of the later reports, which never drops the final one. */
function startProgress(window: ShellWindow, givenId: string): (progress: VerificationProgress) => void {
  // Keeps word characters, dots and hyphens: "a b/1" becomes "ab1". If nothing is left, no report
  // is sent at all.
  const requestId = givenId.replace(/[^\w.-]/g, '').slice(0, 80);
  let sentAt = 0;
  function send(
    phase: 'selected' | 'verifying',
    { completed, total, bytesProcessed, totalBytes }: VerificationProgress,
  ) {
    sentAt = performance.now();
    if (!requestId) return;
    window.send('package:verifyZipProgress', {
      requestId,
      phase,
      completed,
      total,
      bytesProcessed,
      totalBytes,
    });
  }
  send('selected', { completed: 0, total: 0, bytesProcessed: 0, totalBytes: 0 });
  return (progress) => {
    // Without the test for a total above 0, a report of 0 out of 0 would count as final and skip
    // the interval.
    const isFinal = progress.total > 0 && progress.completed >= progress.total;
    if (isFinal || performance.now() - sentAt >= PROGRESS_INTERVAL_MS) send('verifying', progress);
  };
}
