import { win32 } from 'node:path';

const SYSTEM_BINARIES = new Map([
  ['curl', 'curl.exe'],
  ['notepad', 'notepad.exe'],
  ['powershell', 'WindowsPowerShell\\v1.0\\powershell.exe'],
  ['reg', 'reg.exe'],
  ['taskkill', 'taskkill.exe'],
]);

/** The absolute path of a Windows system program, so that no copy on PATH can replace it. */
export function getWindowsSystemBinary(name: string, environment: NodeJS.ProcessEnv = process.env): string {
  const program = SYSTEM_BINARIES.get(
    name
      .trim()
      .toLowerCase()
      .replace(/\.exe$/, ''),
  );
  if (!program) throw new Error(`Unsupported Windows system binary: ${name}`);
  return win32.join(environment.SystemRoot || environment.WINDIR || 'C:\\Windows', 'System32', program);
}

export const POWERSHELL_ARGS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command'];

/**
 * Added to PowerShell's environment, so that it loads the system's own modules only. PowerShell 7 passes its own on to
 * every program that it starts, and Windows' PowerShell can't load them. Of several spellings of a name, Node passes on
 * the upper-case one.
 */
export const powerShellEnvironment = (environment?: NodeJS.ProcessEnv) => ({
  PSMODULEPATH: win32.join(getWindowsSystemBinary('powershell', environment), '..', 'Modules'),
});
