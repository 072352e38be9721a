/*
 * These tests start hosts on real temporary workspaces whose stored evidence root lies outside the
 * data folder. The bootstrap has to copy that folder in, point the settings and the evidence paths
 * at the copy, and change nothing when the folder is missing, unknown to the user or unfit. Two
 * hosts on one data folder show that the copy is made once.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { migrateCustodyMedia } from '../custody/custody-media-migration.ts';
import { createSettingsResolver } from './settings-resolver.ts';
import { openTestCaseDatabase } from './test-case-database.ts';
import { createWorkspaceBootstrap } from './workspace-bootstrap.ts';

/** What one host has of the workspace. */
function startHost(dataDir: string, mayCopyRoot = async (_root: string) => true) {
  // Each host gets its own database handle, resolver and bootstrap, so two hosts share nothing but
  // the files in the data folder.
  const caseDb = openTestCaseDatabase(dataDir);
  const settings = createSettingsResolver({
    ensureDb: caseDb.ensureDb,
    getDefaultEvidenceRoot: () => join(dataDir, 'evidence'),
    getDataDir: () => dataDir,
  });
  const needs = { dataDir, caseDb, settings, migrateCustodyMedia, mayCopyRoot };
  const runBootstrapOnce = createWorkspaceBootstrap(needs);
  return { caseDb, settings, runBootstrapOnce };
}

/** A workspace whose evidence an earlier version has kept in this folder. */
function workspaceWith(evidenceRootOf: (dataDir: string) => string) {
  // The data folder lies one level below the temporary one, which leaves room beside it for
  // evidence from outside. Links are resolved first, so that paths compare equal later.
  const dataDir = join(realpathSync.native(mkdtempSync(join(tmpdir(), 'bootstrap-'))), 'qel-data');
  const evidenceRoot = evidenceRootOf(dataDir);
  const host = startHost(dataDir);
  host.caseDb.ensureDb().setSetting('storage', { useCustomEvidenceRoot: true, evidenceRoot });
  return { ...host, dataDir, evidenceRoot };
}

const UNSAFE = { code: 'UNSAFE_EVIDENCE_ROOT' };

test('evidence from outside is taken into the workspace as soon as it can be reached', async () => {
  const { evidenceRoot, caseDb, settings, runBootstrapOnce } = workspaceWith((dataDir) =>
    join(dirname(dataDir), 'old evidence'),
  );
  // The folder doesn't exist yet. The refusal must leave the stored root as it is, or the second
  // attempt below would have nothing to copy.
  await assert.rejects(runBootstrapOnce(), { ...UNSAFE, message: /old evidence can't be found/ });

  const path = join(evidenceRoot, 'C-1', 'photo.jpg');
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'photo');
  const db = caseDb.ensureDb();
  db.createCase({ caseNo: 'C-1' });
  const evidenceId = db.addEvidence(1, { originalName: 'photo.jpg', path });
  // No such image exists, so it must turn up as a failure in the result without stopping the
  // bootstrap.
  db.unaudited('test', () => db.setEvidenceMedia(evidenceId, { imagePath: join(evidenceRoot, 'lost.jpg') }));
  // Calls that overlap share one run and get the very same result object.
  const [first, second] = await Promise.all([runBootstrapOnce(), runBootstrapOnce()]);
  assert.equal(first, second);
  const copy = join(settings.getConfiguredEvidenceRoot(), 'C-1', 'photo.jpg');
  assert.equal(readFileSync(copy, 'utf8'), 'photo');
  assert.equal(db.listEvidence(1)[0]?.path, copy);
  assert.deepEqual(first.custodyRelocation, {
    failureCount: 1,
    failures: [{ evidenceId, reason: 'Current custody media identity is unresolved. Contact support.' }],
  });
  assert.deepEqual(first.settings.storage, settings.getStorageSettingsSafe());
});

test('nothing is taken in from a folder that the user doesn’t know', async () => {
  const { dataDir, evidenceRoot, settings } = workspaceWith((folder) => join(dirname(folder), 'private'));
  mkdirSync(evidenceRoot);
  writeFileSync(join(evidenceRoot, 'id_rsa'), 'key');
  const asked: string[] = [];
  // `push` returns the new length, 1 for the first question, so this notes the root and answers
  // no.
  const { runBootstrapOnce } = startHost(dataDir, async (root) => asked.push(root) === 0);
  await assert.rejects(runBootstrapOnce(), { ...UNSAFE, message: /private was not copied/ });
  assert.deepEqual([asked, settings.getStorageSettingsSafe().evidenceRoot], [[evidenceRoot], evidenceRoot]);
  assert.ok(!existsSync(join(dataDir, 'evidence-custom')));
});

test('a folder that holds the workspace itself is never copied into it', async () => {
  // The parent folder exists and the copy is allowed by default, yet it must be refused: the copy
  // would lie inside its own source.
  await assert.rejects(workspaceWith((dataDir) => dirname(dataDir)).runBootstrapOnce(), UNSAFE);
});

test('evidence that one host takes in is not replaced by another', async () => {
  const here = workspaceWith((dataDir) => join(dirname(dataDir), 'old evidence'));
  const there = startHost(here.dataDir);
  mkdirSync(here.evidenceRoot);
  writeFileSync(join(here.evidenceRoot, 'photo.jpg'), 'photo');

  // Started first and not awaited, so the second host meets the maintenance lock.
  const taking = here.runBootstrapOnce();
  await assert.rejects(there.runBootstrapOnce(), { code: 'QEL_WORKSPACE_MAINTENANCE_ACTIVE' });
  await taking;
  const photo = join(here.settings.getConfiguredEvidenceRoot(), 'photo.jpg');
  // The original still holds "photo". A second copy would bring that back over this change.
  writeFileSync(photo, 'a photo with its exhibit number');
  // The stored root now lies inside the workspace, so this host finds nothing to migrate.
  await there.runBootstrapOnce();
  assert.equal(readFileSync(photo, 'utf8'), 'a photo with its exhibit number');
});
