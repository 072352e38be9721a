import { win32 } from 'node:path';

const SYSTEM_BINARIES = new Map([
  ['curl', 'curl.exe'],
  ['notepad', 'notepad.exe'],
  ['powershell', 'WindowsPowerShell\\v1.0\\powershell.exe'],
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
