/*
 * Kills a program that attaches, finalizes and signs a statement at each of its changes of the
 * disk, and checks that the next start can complete the work. Each run gets its own copy of one
 * prepared workspace. `startAgain` then recovers the copy, checks what survived, takes the
 * statement to its signed end and returns the state that it found.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { verifyStatementRestoreArtifacts } from '../../app/src/db/statements/statement-backup.ts';
import { COMPLETE_DRAFT, openStatementWorkspace } from '../../app/src/ipc/statements/test-workspace.ts';
import { captureArtifactPathIdentity, hashFileWithWorker } from '../../app/src/utils/files/index.ts';
import { buildProgram } from '../build-program.ts';
import { killAtEveryChange, recoverStaging } from '../killed-intake.ts';
import { newFolder } from '../open-app.ts';

/** Recovers as the next start does, and finishes the work. Returns the state that the kill left. */
async function startAgain(root: string): Promise<string> {
  const workspace = openStatementWorkspace(root);
  const { db, context, caseFolder } = workspace;
  await recoverStaging(db.db, root, context.dataDir);
  const found = db.getStatement(1);
  // An original may stay in the case folder only if its statement was stored too.
  assert.equal(workspace.files().filter((name) => name.startsWith('originals/')).length, found ? 1 : 0);
  captureArtifactPathIdentity(caseFolder, { recursive: true }); // As a purge does; it refuses leftover hard links.

  if (found) {
    // The changed output tells the two cases apart: a draft is printed now, while a statement
    // finalized before the kill must keep the PDF that says 'printed'.
    workspace.printer.pdf = 'printed again';
    if (found.status === 'draft') await workspace.finalize(found);
    if (!found.signedCopySha256) await workspace.attachSigned(found);
    const { bodyHtml, pdfRelativePath } = db.requireStatement(1);
    assert.equal(bodyHtml, COMPLETE_DRAFT.bodyHtml);
    const pdf = fs.readFileSync(workspace.pathOf(pdfRelativePath), 'utf8');
    assert.equal(pdf, found.status === 'draft' ? 'printed again' : 'printed');
    const files = await verifyStatementRestoreArtifacts(db.db, context.dataDir, {
      hashFile: hashFileWithWorker,
    });
    assert.equal(files.artifactCount, 3);
    // Three entries wherever the kill fell, so recovery neither loses nor repeats one.
    assert.equal(db.db.prepare("SELECT count(*) FROM logs WHERE category = 'Statement'").pluck().get(), 3);
  }
  // A statement that never got stored uses up no number, so the next draft is number 1 again.
  assert.equal((await workspace.draft()).statementNumber, found ? 2 : 1);
  db.db.close();
  return found ? `${found.status} ${found.signatureStatus}` : 'absent';
}

test('attaching, finalizing and signing can be killed at any step and then be finished', async () => {
  const program = await buildProgram('store-statement-files', "import './tests/statements/store-files.ts';");
  const template = newFolder('statement');
  const { db } = openStatementWorkspace(template);
  db.addLog({ caseId: 1, message: 'Case created' });
  db.db.close();
  function createWorkspace(): string {
    const root = newFolder('statement');
    fs.cpSync(join(template, 'data'), join(root, 'data'), { recursive: true });
    return root;
  }
  assert.deepEqual(await killAtEveryChange(program, createWorkspace, startAgain), [
    'absent',
    'draft none',
    'finalized pending_wet',
    'finalized signed_wet',
  ]);
});
