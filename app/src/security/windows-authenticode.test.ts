/*
 * Checks the reading of signatures and product versions without starting PowerShell. Each test
 * hands the real functions a fake `run` and the platform `win32`, so their whole path is taken on
 * any system. One test looks at what the program would be given, the other at how failures come
 * out of both functions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProgramResult, RunProgram } from '../shell/run-program.ts';
import { getWindowsProductVersion, getWindowsSignature } from './windows-authenticode.ts';

const answering = (result: Partial<ProgramResult> | Error) => {
  const run: RunProgram = async () => {
    if (result instanceof Error) throw result;
    return { code: 0, output: '', complaint: '', ...result };
  };
  return { platform: 'win32', run } as const;
};

test('the path reaches PowerShell only through the environment', async () => {
  // Pasted into a script, the quote would end a single-quoted string, `$(calc)` would run in a
  // double-quoted one, and `[1]` would be a wildcard.
  const path = `C:\\it's $(calc) [1].exe`;
  const signature = await getWindowsSignature(path, {
    platform: 'win32',
    // A failed assertion in here doesn't end the test by itself: it becomes the status
    // `VerificationError`, and the comparison of the results then fails.
    async run(program, args, { environment } = {}) {
      assert.ok(!args.join(' ').includes('calc'));
      assert.deepEqual(environment, {
        QEL_SIGNATURE_TARGET: path,
        PSMODULEPATH: program.replace('powershell.exe', 'Modules'),
      });
      const output = JSON.stringify({
        status: 'Valid',
        thumbprint: 'ab cd',
        enhancedKeyUsageOids: ['1.2', 3],
      });
      return { code: 0, output, complaint: '' };
    },
  });
  const { status, thumbprint, enhancedKeyUsageOids } = signature;
  assert.deepEqual([status, thumbprint, enhancedKeyUsageOids], ['Valid', 'ABCD', ['1.2']]);
});

test('a failed run yields neither a signature nor a version', async () => {
  const timedOut = Object.assign(new Error('The operation was aborted'), { code: 'ABORT_ERR' });
  // Exit code 1 outweighs an output that claims `Valid`. A lone line break is trimmed to '', which
  // is neither JSON nor a version.
  const rows: [Partial<ProgramResult> | Error, signature: RegExp, version: RegExp][] = [
    [{ code: 1, output: '{"status":"Valid"}', complaint: ' Denied ' }, /^Denied$/, /Denied$/],
    [timedOut, /^Authenticode verification failed/, /ProductVersion inspection failed/],
    [{ output: '\r\n' }, /^Invalid Authenticode result: ./, /does not contain a ProductVersion/],
  ];
  for (const [result, signature, version] of rows) {
    const { status, statusMessage } = await getWindowsSignature('a.exe', answering(result));
    assert.equal(status, 'VerificationError');
    assert.match(statusMessage, signature);
    await assert.rejects(getWindowsProductVersion('a.exe', answering(result)), version);
  }
});
