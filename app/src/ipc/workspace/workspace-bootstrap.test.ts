import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createCaseDatabase } from './case-database.ts';
import { createSettingsResolver } from './settings-resolver.ts';
import { createWorkspaceBootstrap } from './workspace-bootstrap.ts';

/** A workspace whose evidence an earlier version has kept in this folder. */
function workspaceWith(evidenceRootOf: (dataDir: string) => string) {
  const dataDir = join(realpathSync.native(mkdtempSync(join(tmpdir(), 'bootstrap-'))), 'qel-data');
  const evidenceRoot = evidenceRootOf(dataDir);
  const caseDb = createCaseDatabase({
    dataDir,
    recoveryHold: { assertDatabaseAccess: () => {} },
    closeSystemLogDb: () => {},
  });
  const settings = createSettingsResolver({
    ensureDb: caseDb.ensureDb,
    getDefaultEvidenceRoot: () => join(dataDir, 'evidence'),
    getDataDir: () => dataDir,
  });
  caseDb.ensureDb().setSetting('storage', { useCustomEvidenceRoot: true, evidenceRoot });
  return {
    evidenceRoot,
    settings,
    runBootstrapOnce: createWorkspaceBootstrap({ dataDir, caseDb, settings }),
  };
}

const UNSAFE = { code: 'UNSAFE_EVIDENCE_ROOT' };

test('evidence from outside is taken into the workspace as soon as it can be reached', async () => {
  const { evidenceRoot, settings, runBootstrapOnce } = workspaceWith((dataDir) =>
    join(dirname(dataDir), 'old evidence'),
  );
  await assert.rejects(runBootstrapOnce(), { ...UNSAFE, message: /old evidence can't be found/ });

  mkdirSync(evidenceRoot);
  writeFileSync(join(evidenceRoot, 'photo.jpg'), 'photo');
  const [first, second] = await Promise.all([runBootstrapOnce(), runBootstrapOnce()]);
  assert.equal(first, second);
  const root = settings.getConfiguredEvidenceRoot();
  assert.equal(readFileSync(join(root, 'photo.jpg'), 'utf8'), 'photo');
  assert.deepEqual(first.settings.storage, settings.getStorageSettingsSafe());
});

test('a folder that holds the workspace itself is never copied into it', async () => {
  await assert.rejects(workspaceWith((dataDir) => dirname(dataDir)).runBootstrapOnce(), UNSAFE);
});
