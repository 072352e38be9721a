/*
 * Checks the marker of an unfinished restore with real files in a fresh data folder. The first
 * test overwrites the marker again and again and expects either resolved paths or a refusal. The
 * second follows one marker from before it exists until it is cleared, and asks at each stage
 * which channels get through.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFolderLinks } from '../../../../../tests/lacking.ts';
import {
  assertRestoreChannelAccess,
  clearRestoreRecovery,
  MARKER_FILE,
  type RestoreRecord,
  readPendingRestore,
} from './restore-recovery.ts';

const RECORD: RestoreRecord = {
  version: 1,
  id: '5f0c1d2e-3b4a-4c5d-8e6f-7a8b9c0d1e2f',
  createdAt: '2026-12-21T20:05:07.123Z',
  safetyPath: 'db_snapshot/db_restore/2026-12-21T20-05-07-123Z',
  evidencePath: 'evidence',
  restoreAuthDb: false,
  manifestSha256: 'a'.repeat(64),
};
const REFUSED = { code: 'QEL_RESTORE_RECOVERY_REQUIRED' };

function openDataDir() {
  // The temporary folder may itself lie behind a link, as on macOS, and the paths expected below
  // are joined to this one.
  const dataDir = realpathSync(mkdtempSync(join(tmpdir(), 'marker-')));
  const write = (text: string) => writeFileSync(join(dataDir, MARKER_FILE), text);
  return { dataDir, write };
}

test('a marker counts only if it names a safety snapshot and an evidence root', () => {
  const { dataDir, write } = openDataDir();
  mkdirSync(join(dataDir, 'real'));
  if (!noFolderLinks) symlinkSync(join(dataDir, 'real'), join(dataDir, 'link'), 'junction');
  assert.equal(readPendingRestore(dataDir), null);
  const text = JSON.stringify(RECORD);
  // The parser ignores spaces after the JSON, so exactly 4096 bytes pass, while the 4097 below are
  // refused for their size alone.
  write(text.padEnd(4096));
  assert.deepEqual(readPendingRestore(dataDir), {
    ...RECORD,
    safetyDir: join(dataDir, RECORD.safetyPath),
    configuredEvidenceRoot: join(dataDir, 'evidence'),
  });
  write(JSON.stringify({ ...RECORD, evidencePath: 'evidence-custom/vault' }));
  assert.ok(readPendingRestore(dataDir));

  // Each replaces one field of the valid record. `db_snapshot/db_restore/..` still has three parts
  // and falls to the check for dot segments; `Statements` is caught because the first folder is
  // compared in lower case.
  const faults: readonly object[] = [
    { safetyPath: 'db_snapshot/db_security/1' },
    { safetyPath: 'db_snapshot/db_restore/1/2' },
    { safetyPath: 'db_snapshot/db_restore/..' },
    { evidencePath: 'exports/evidence' },
    { evidencePath: 'Statements' },
    { evidencePath: '.hidden' },
    { evidencePath: '../evidence' },
    ...(noFolderLinks ? [] : [{ evidencePath: 'link/evidence' }]),
    { restoreAuthDb: 'true' },
    { version: 2 },
    { id: 'A' },
    { manifestSha256: 'A'.repeat(64) },
  ];
  for (const marker of [
    text.padEnd(4097),
    '',
    'null',
    ...faults.map((fault) => JSON.stringify({ ...RECORD, ...fault })),
  ]) {
    write(marker);
    assert.throws(() => readPendingRestore(dataDir), REFUSED, marker);
  }
});

test('while a restore is pending, only its owner and a few channels may go on', async () => {
  const { dataDir, write } = openDataDir();
  const ask = (channel: string, isOwner = false) =>
    assertRestoreChannelAccess(dataDir, channel, (_folder, record) => isOwner && record?.id === RECORD.id);
  ask('db:backup');
  write(JSON.stringify(RECORD));
  ask('auth:login');
  ask('db:restore', true);
  // Ownership counts for `db:restore` alone, so even the owner gets no backup.
  for (const [channel, isOwner] of [
    ['db:restore', false],
    ['db:backup', true],
  ] as const) {
    assert.throws(() => ask(channel, isOwner), REFUSED, channel);
  }
  // The marker must outlive this refusal: without one, the next call would reject as well.
  await assert.rejects(clearRestoreRecovery(dataDir, { id: 'another' }), REFUSED);
  await clearRestoreRecovery(dataDir, RECORD);
  ask('db:backup');
});
