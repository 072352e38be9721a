/*
 * Runs the probe on real temporary folders while single steps of `fs` are made to fail, and checks
 * which refusal comes out, how often the probe tried and that no probe file stays behind. The last
 * test needs no disk: it hands the Windows path function a root resolver that throws.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, type TestContext, test } from 'node:test';
import { onWindows } from '../../../../tests/lacking.ts';
import { QelError } from '../../shared/errors.ts';
import { dataDirOnWindows, probeDataDir } from './shared-data-path.ts';
import { workspaceError } from './workspace-error.ts';

const newFolder = () => fs.mkdtempSync(join(tmpdir(), 'workspace-'));

/** Lets one step of the probe fail, after it has done its work, as often as there are codes. */
function failAfter(t: TestContext, step: 'writeFileSync' | 'renameSync' | 'rmSync', codes: string[]) {
  // Taken before the mock is set, since `fs[step]` would afterwards be the mock itself and call
  // itself without end.
  const real = fs[step] as (...given: unknown[]) => void;
  const left = [...codes];
  t.mock.method(fs, step, (...given: unknown[]) => {
    const code = left.shift();
    // A failing write or rename has still left its file, so the cleanup has something to remove. A
    // failing delete is skipped instead, because the file has to survive it for the same reason.
    if (code === undefined || step !== 'rmSync') real(...given);
    if (code !== undefined) throw new QelError(code, 'The disk says no.');
  });
  // Modules that import these functions by name see the mock only after this call, and the real
  // function only after the same call below.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

describe('the probe of the shared data directory', () => {
  test('makes a missing directory and leaves nothing in it', async () => {
    const dataDir = join(newFolder(), 'workspace', 'qel-data');
    await probeDataDir(dataDir);
    assert.deepEqual(fs.readdirSync(dataDir), []);
  });

  // Each row gives the cause, the failing step, the code expected and a piece of its advice. EIO
  // and the empty code have no advice of their own, so the general message names the cause or
  // calls it unknown.
  const rows = [
    ['EACCES', 'writeFileSync', 'QEL_WORKSPACE_ACCESS_DENIED', /the local "Kestrune Users" workspace/],
    ['EPERM', 'rmSync', 'QEL_WORKSPACE_ACCESS_DENIED', /sign out of Windows/],
    ['ENOSPC', 'writeFileSync', 'QEL_WORKSPACE_DISK_FULL', /drive is full/],
    ['EROFS', 'renameSync', 'QEL_WORKSPACE_READ_ONLY', /read-only/],
    ['EIO', 'renameSync', 'QEL_WORKSPACE_UNAVAILABLE', /Windows reported EIO\./],
    ['', 'renameSync', 'QEL_WORKSPACE_UNAVAILABLE', /Windows reported an unknown storage error\./],
  ] as const;
  for (const [causeCode, step, code, message] of rows) {
    test(`${causeCode || 'an error without a code'} at ${step} is told at once, with nothing left behind`, async (t) => {
      const dataDir = newFolder();
      // Given no replacement, the mock still makes folders and merely counts. One call means one
      // attempt, as none of these codes is among those worth a retry.
      const attempts = t.mock.method(fs, 'mkdirSync').mock;
      failAfter(t, step, Array(onWindows && step === 'rmSync' ? 10 : 1).fill(causeCode));
      const told = {
        name: 'QelWorkspaceError',
        code,
        message,
        workspacePath: dataDir,
        causeCode: causeCode || null,
      };
      await assert.rejects(probeDataDir(dataDir), told);
      assert.deepEqual([attempts.callCount(), fs.readdirSync(dataDir)], [1, []]);
    });
  }

  test('a read-only drive is told also where the directory is still missing', async (t) => {
    // As Node does: made recursively, the directory seems to have no parent.
    t.mock.method(fs, 'mkdirSync', (_path: string, options?: { recursive: boolean }) => {
      // The folder is tried again without `recursive`, and the EROFS of that second call is what
      // picks the refusal.
      throw new QelError(options?.recursive ? 'ENOENT' : 'EROFS', 'The disk says no.');
    });
    await assert.rejects(probeDataDir(join(newFolder(), 'qel-data')), { code: 'QEL_WORKSPACE_READ_ONLY' });
  });

  test('a busy file gets two more chances', async (t) => {
    const dataDir = newFolder();
    failAfter(t, 'rmSync', ['EBUSY', 'EBUSY']);
    await probeDataDir(dataDir);
    // One code for each of the three attempts, so the last EMFILE is reported. The list for
    // `rmSync` is used up by now, and the cleanup deletes for real.
    failAfter(t, 'renameSync', ['EMFILE', 'EMFILE', 'EMFILE']);
    await assert.rejects(probeDataDir(dataDir), { code: 'QEL_WORKSPACE_UNAVAILABLE', causeCode: 'EMFILE' });
    assert.deepEqual(fs.readdirSync(dataDir), []);
  });
});

test('only a root that this account may not look at counts as denied access', () => {
  const root = 'C:\\ProgramData\\Kestrune';
  // Throws what the root lookup would: the outer code is the same for both causes, and `causeCode`
  // alone decides whether the error passes unchanged or becomes a refusal for the data folder
  // below the root.
  const failing = (causeCode: string) => () => {
    const cause = new QelError(causeCode, 'The disk says no.');
    throw workspaceError('QEL_PROGRAMDATA_UNAVAILABLE', 'No.', { workspacePath: root, causeCode, cause });
  };
  assert.equal(
    dataDirOnWindows(() => root),
    `${root}\\qel-data`,
  );
  assert.throws(() => dataDirOnWindows(failing('ENOENT')), { code: 'QEL_PROGRAMDATA_UNAVAILABLE' });
  assert.throws(() => dataDirOnWindows(failing('EACCES')), {
    code: 'QEL_WORKSPACE_ACCESS_DENIED',
    workspacePath: `${root}\\qel-data`,
    causeCode: 'EACCES',
  });
});
