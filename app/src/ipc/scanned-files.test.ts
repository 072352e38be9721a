/*
 * Runs the file work of a workspace, from opening and importing to restoring, encrypting and
 * purging, while another program opens the files in the same folder. A test sets up its folder,
 * starts `scanFiles` on it, does the work and then checks the answer or the files that are left.
 * Files written before the scan starts are part of the setup. The tests matter where an open file
 * resists renaming and deletion, so they run on Windows only.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { backUp, fillWorkspace, openRestoreHost } from '../../../tests/backup/restore-host.ts';
import { readWorkspace } from '../../../tests/backup/workspace-state.ts';
import { importServiceOf } from '../../../tests/evidence/import-service.ts';
import { onWindows } from '../../../tests/lacking.ts';
import { listTree } from '../../../tests/list-tree.ts';
import { scanFiles } from '../../../tests/scanned-files.ts';
import { waitFor } from '../../../tests/wait-for.ts';
import {
  MAINTENANCE,
  makeWorkspace,
  openForMaintenance,
} from '../../../tests/workspace/maintained-workspace.ts';
import { openQelDb } from '../db/qel-db.ts';
import type { Shell } from '../shell/shell.ts';
import { vouchNotNamedByPage } from '../utils/files/index.ts';
import { probeDataDir } from '../utils/workspace/shared-data-path.ts';
import { disableCaseDbEncryption, enableCaseDbEncryption } from './backup/encryption-change.ts';
import { createImportPrompts } from './evidence/intake/import-prompts.ts';
import { openEvidenceWorkspace } from './evidence/test-workspace.ts';
import { showApprovedExportSaveDialogForEvent } from './outputs/export-destination-policy.ts';
import { guardExport } from './outputs/export-guard.ts';
import { publishGeneratedExport } from './outputs/generated-export-publication.ts';
import { auditExport } from './outputs/saved-output-answer.ts';
import { openExportWorkspace } from './outputs/test-export.ts';

/**
 * Resolved to the real path, so that a link on the way to the temporary folder doesn't give one
 * folder two spellings.
 */
const newFolder = () => fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'scanned-')));

// On Windows `skip` is false and the tests run. Elsewhere the text is reported as the reason for
// skipping.
describe('while a virus scanner holds each file for a moment,', {
  skip: !onWindows && 'here an open file can be renamed and deleted',
}, () => {
  test('the workspace opens', async (t) => {
    const dataDir = newFolder();
    const { held } = await scanFiles(t, dataDir);
    // Kept before the mock takes its place, or the mock would call itself without end.
    const { writeFileSync } = fs;
    // Atomics.wait blocks the whole thread for 200 ms. With a timer the caller would go on and
    // could delete the file before it was opened.
    t.mock.method(fs, 'writeFileSync', (...given: Parameters<typeof writeFileSync>) => {
      writeFileSync(...given);
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200); // The scanner opens the file meanwhile.
    });
    await probeDataDir(dataDir);
    // Windows keeps the name of a deleted file until the last program has closed it.
    await waitFor('an empty folder', () => !fs.readdirSync(dataDir).length);
    // Shows that the probe really was held. Without this check the test would also pass if the
    // scanner had missed it.
    await waitFor('the scan of the probe', () => held().join().includes('write-probe'));
  });

  test('a file comes in', async (t) => {
    const { dataDir, db, files } = openEvidenceWorkspace();
    // The source lies in a folder of its own, outside the scanned one, so the import meets the
    // scanner only where it writes.
    const source = vouchNotNamedByPage(join(newFolder(), 'a.txt'));
    fs.writeFileSync(source, 'a');
    const prompts = createImportPrompts({ windows: [] } as unknown as Shell);
    const { held } = await scanFiles(t, dataDir, { heldMs: 1500 });
    const { importEvidenceFiles } = importServiceOf(db(), dataDir, prompts);
    const result = await importEvidenceFiles(db(), 1, { filePaths: [source], actor: 'Ana' });
    assert.deepEqual([result.ok, result.warnings, files().length], [true, [], 1]);
    // The scanner must have held the temporary copy too, not just the finished file.
    assert.match(held().join(), /\.qel-copy-/);
  });

  test('a file gets another name and is removed', async (t) => {
    const { dataDir, addFile, ask, files, journals, lastAudit } = openEvidenceWorkspace();
    addFile('a.txt');
    await scanFiles(t, dataDir);
    // Neither `ask` is awaited: the rename and the removal are done when the call returns, so the
    // files and journals can be compared at once. An empty list of journals is expected after
    // both.
    ask('rename', { newName: 'b' });
    assert.match(lastAudit().text, /^Audit /);
    assert.deepEqual([files(), journals()], [['C1/b.txt'], []]);
    assert.equal(ask('remove').cleanupWarning, null);
    assert.deepEqual([files(), journals()], [[], []]);
  });

  test('an export replaces a file', async (t) => {
    const { context, call, db, state, outputFolder, outputs } = openExportWorkspace();
    // Written before the scan starts, so that the export has a file to replace.
    fs.writeFileSync(state.chosenPath, 'old');
    await scanFiles(t, outputFolder);
    const answer = await guardExport(context, call, async (guard) => {
      const destination = await showApprovedExportSaveDialogForEvent(context, call, {});
      const audit = auditExport(db, () => ({ message: 'Log exported' }));
      const buffer = Buffer.from('new');
      return publishGeneratedExport({
        ...(destination ?? assert.fail()),
        guard,
        buffer,
        kind: 'log_csv',
        audit,
      });
    });
    // The folder must hold the new content and nothing else, so a leftover temporary file would
    // fail here as well.
    assert.deepEqual([answer.ok, answer.warning, outputs()], [true, undefined, { saved: 'new' }]);
  });

  test('a backup replaces the workspace', async (t) => {
    const host = await openRestoreHost(newFolder());
    await fillWorkspace(host);
    // Read before the backup is made: this is the state that the restore has to bring back.
    const { files } = readWorkspace(host.dataDir);
    host.choose(await backUp(host));
    await scanFiles(t, host.dataDir, { isRepeated: true });
    assert.equal((await host.ask('db:restore')).ok, true);
    assert.deepEqual(readWorkspace(host.dataDir).files, files);
    await host.close();
  });

  test('the database is encrypted and decrypted', async (t) => {
    const context = openForMaintenance(newFolder());
    context.caseDb.ensureDb();
    await scanFiles(t, context.dataDir, { isRepeated: true });
    // One request serves both changes. They run in this order because the second needs the
    // database that the first has encrypted.
    const request = { requestedBy: 'ann', passphrase: 'correct horse', rememberOnDevice: false };
    for (const change of [enableCaseDbEncryption, disableCaseDbEncryption]) {
      // Object() gives the answer the type any, so that `error` and `warning` can be read
      // whichever outcome came back.
      const { ok, error, warning } = Object(await change(context, request));
      assert.deepEqual([ok, error, warning], [true, undefined, null]);
    }
    context.caseDb.closeLiveCaseDb({ strict: true });
  });

  // The paths that must remain, joined by spaces. A purge keeps the report of CASE-2 and the
  // folders around it, while a reset leaves just the evidence folder.
  for (const [name, left] of [
    [
      'purge',
      'evidence evidence/CASE-2 evidence/CASE-2/report.pdf evidence/_physical exports map-plans map-snapshots statements',
    ],
    ['reset', 'evidence'],
  ] as const) {
    test(`a ${name} is complete`, async (t) => {
      const dataDir = newFolder();
      makeWorkspace(dataDir);
      await scanFiles(t, dataDir);
      await MAINTENANCE[name](dataDir, () => openQelDb({ dbPath: join(dataDir, 'qel.sqlite') }));
      // The first pattern has no end mark, so it also leaves out the database's side files, such
      // as qel.sqlite-wal. The second drops the journal folder alone: an entry left inside it
      // would still show up and fail the test.
      const files = listTree(dataDir).filter((path) => !/^(qel\.sqlite|\.case-purge-journal$)/.test(path));
      assert.equal(files.join(' '), left);
    });
  }
});
