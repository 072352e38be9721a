/*
 * Checks that names are trimmed, lower-cased and freed of `.exe` before the lookup, that the
 * folder defaults to C:\Windows, and that a name not listed throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getWindowsSystemBinary } from './windows-system.ts';

test('system programs are found in the Windows folder alone', () => {
  const powershell = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe';
  assert.equal(
    getWindowsSystemBinary(' POWERSHELL.EXE', { SystemRoot: 'D:\\Win' }),
    `D:\\Win\\${powershell}`,
  );
  assert.equal(getWindowsSystemBinary('powershell', {}), `C:\\Windows\\${powershell}`);
  assert.throws(() => getWindowsSystemBinary('format'), /Unsupported Windows system binary: format/);
});
