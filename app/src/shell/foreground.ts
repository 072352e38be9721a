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
