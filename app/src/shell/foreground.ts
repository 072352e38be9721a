import { runPowerShell, runProgram } from './run-program.ts';

/**
 * For PowerShell scripts. Windows gives the keyboard only to the program that the user is working with, which is the
 * browser. A thread that is attached to the browser's may pass it on.
 */
export const FOREGROUND_TYPE = `
Add-Type -Namespace Kestrune -Name Foreground -MemberDefinition '
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] static extern bool SetForegroundWindow(IntPtr window);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint process);
  [DllImport("user32.dll")] static extern bool AttachThreadInput(uint thread, uint other, bool isAttached);
  [DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
  [DllImport("kernel32.dll")] static extern uint GetCurrentThreadId();
  public static uint Owner() {
    uint process;
    GetWindowThreadProcessId(GetForegroundWindow(), out process);
    return process;
  }
  public static void Give(IntPtr window) {
    uint process;
    uint own = GetCurrentThreadId(), other = GetWindowThreadProcessId(GetForegroundWindow(), out process);
    bool isAttached = own != other && AttachThreadInput(own, other, true);
    SetForegroundWindow(window);
    if (isAttached) AttachThreadInput(own, other, false);
  }'
`;

/** Makes the invisible `$owner` of a dialog. While it has the keyboard, programs that are started may come to the front. */
export const FRONT_WINDOW = `
try {
  ${FOREGROUND_TYPE}
  # Otherwise Windows enlarges the finished windows on a scaled screen, which blurs them.
  [void][Kestrune.Foreground]::SetProcessDPIAware()
} catch {
  # Everything works when it is blurred, too, and without the keyboard after a click.
}
Add-Type -AssemblyName 'System.Windows.Forms', 'System.Drawing'
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{
  FormBorderStyle = 'None'; Opacity = 0; ShowInTaskbar = $false; StartPosition = 'CenterScreen'; TopMost = $true
}
$owner.Show()
$owner.Activate()
if ([Windows.Forms.Form]::ActiveForm -ne $owner) {
  try {
    [Kestrune.Foreground]::Give($owner.Handle)
  } catch {
    # As above.
  }
}
`;

const FOCUS_SCRIPT = `
$ErrorActionPreference = 'Stop'
${FOREGROUND_TYPE}
[Kestrune.Foreground]::Give((Get-Process -Id $env:KESTRUNE_PROCESS).MainWindowHandle)
`;

/** Gives the keyboard to the window of a process. On failure its button in the taskbar flashes, as Windows does it. */
export async function bringToFront(pid: number | undefined): Promise<void> {
  const environment = { KESTRUNE_PROCESS: String(pid) };
  await runPowerShell(runProgram, FOCUS_SCRIPT, { environment }).catch(() => {});
}
