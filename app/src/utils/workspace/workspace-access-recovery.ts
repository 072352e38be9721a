import { execFile } from 'node:child_process';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import { codeOf } from '../../shared/errors.ts';
import { readRecord } from '../../shared/values/read.ts';
import type { MessageBox, SystemDialogs } from '../../shell/shell.ts';
import { getWindowsSystemBinary } from '../windows-system.ts';
import { AUTHORIZED_GROUP_NAME } from './shared-data-path.ts';
import { DEFAULT_WINDOWS_ROOT } from './windows-workspace-location.ts';

const ACCESS_DENIED = 'QEL_WORKSPACE_ACCESS_DENIED';

/** Asks about the current user only, and changes nothing. */
export const MEMBERSHIP_QUERY = [
  "$ErrorActionPreference = 'Stop'",
  'Import-Module Microsoft.PowerShell.LocalAccounts',
  '$user = [System.Security.Principal.WindowsIdentity]::GetCurrent()',
  `$group = Get-LocalGroup -Name '${AUTHORIZED_GROUP_NAME}'`,
  '$members = @(Get-LocalGroupMember -Group $group | ForEach-Object { $_.SID.Value })',
  '$token = @($user.Groups | ForEach-Object { $_.Value })',
  '@{ enrolled = $members -contains $user.User.Value; tokenHasGroup = $token -contains $group.SID.Value } | ConvertTo-Json -Compress',
].join('; ');

/** Runs a program to its end and returns its output; rejects if it fails or takes more than 5 s. */
type RunProgram = (
  program: string,
  args: readonly string[],
  environment?: NodeJS.ProcessEnv,
) => Promise<string>;

const runProgram: RunProgram = async (program, args, env = process.env) => {
  const limits = { timeout: 5000, maxBuffer: 4096, windowsHide: true };
  const { stdout } = await promisify(execFile)(program, args, { ...limits, env });
  return stdout;
};

/** Whether the user is in the group but their current Windows sign-in predates that. Returns false on any failure. */
export async function needsWorkspaceSessionRefresh(
  platform: NodeJS.Platform = process.platform,
  run: RunProgram = runProgram,
): Promise<boolean> {
  if (platform !== 'win32') return false;
  const powershell = getWindowsSystemBinary('powershell', { SystemRoot: DEFAULT_WINDOWS_ROOT });
  const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', MEMBERSHIP_QUERY];
  try {
    const output = await run(powershell, args, withSystemModulesOnly(win32.dirname(powershell)));
    const { enrolled, tokenHasGroup } = readRecord(JSON.parse(output));
    return enrolled === true && tokenHasGroup === false;
  } catch {
    return false;
  }
}

/** Windows treats variable names without regard to case, so remove every spelling first. */
function withSystemModulesOnly(powershellFolder: string): NodeJS.ProcessEnv {
  const others = Object.entries(process.env).filter(([name]) => name.toLowerCase() !== 'psmodulepath');
  return { ...Object.fromEntries(others), PSModulePath: win32.join(powershellFolder, 'Modules') };
}

/** Without a delay and without force: either would make Windows close programs that hold unsaved work. */
export async function requestWindowsRestart(run: RunProgram = runProgram): Promise<void> {
  await run(win32.join(DEFAULT_WINDOWS_ROOT, 'System32', 'shutdown.exe'), ['/r', '/t', '0']);
}

interface RecoveryOptions {
  readonly dialog: Pick<SystemDialogs, 'showMessageBox'>;
  /** '' while there is no log file. */
  readonly logPath: string;
  readonly checkSession?: () => Promise<boolean>;
  readonly restart?: () => Promise<void>;
}

/** Tells the operator what to do about a refused workspace. For other errors it shows nothing and returns false. */
export async function showWorkspaceAccessRecovery(
  error: unknown,
  {
    dialog,
    logPath,
    checkSession = needsWorkspaceSessionRefresh,
    restart = requestWindowsRestart,
  }: RecoveryOptions,
): Promise<boolean> {
  if (codeOf(error) !== ACCESS_DENIED) return false;
  if (!(await checkSession())) {
    await dialog.showMessageBox(
      warning(
        'QEL cannot access this workspace',
        `Ask your administrator to check your QEL workspace access or repair the installation. QEL has not changed your cases or evidence.\n\n${supportText(logPath)}`,
      ),
    );
    return true;
  }
  if ((await dialog.showMessageBox(RESTART_OFFER)) === 0) {
    try {
      await restart();
    } catch {
      await dialog.showMessageBox(RESTART_FAILED);
    }
  }
  return true;
}

const supportText = (logPath: string): string =>
  `Support reference: ${ACCESS_DENIED}${logPath && `\nLog file: ${logPath}`}`;

const warning = (message: string, detail: string): MessageBox => ({
  type: 'warning',
  title: APP_PRODUCT_NAME,
  message,
  detail,
  buttons: ['Close'],
  defaultId: 0,
  cancelId: 0,
});

const RESTART_OFFER: MessageBox = {
  type: 'info',
  title: APP_PRODUCT_NAME,
  message: 'Restart Windows to finish setup',
  detail:
    'Save your work before restarting. If you choose Restart later, restart Windows or sign out and back in before opening QEL.',
  buttons: ['Restart now', 'Restart later'],
  defaultId: 1,
  cancelId: 1,
};

const RESTART_FAILED = warning(
  'Windows could not restart',
  'Save your work, then restart from the Windows Start menu. You can also sign out of Windows and sign back in.',
);
