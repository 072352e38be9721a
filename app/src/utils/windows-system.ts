import { win32 } from 'node:path';

const SYSTEM_BINARIES = new Map([
  ['curl', 'curl.exe'],
  ['powershell', 'WindowsPowerShell\\v1.0\\powershell.exe'],
  ['tar', 'tar.exe'],
  ['taskkill', 'taskkill.exe'],
]);

/** Where Windows keeps one of its own programs, so that no copy on the search path can take its place. */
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
