/**
 * Takes in an original, replaces an export or publishes a folder, and is killed before its n-th disk write or as soon as the copy has
 * begun. With a larger n it finishes.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { prepareCaseDatabase } from '../../app/src/db/case-database.ts';
import { createIntakeTransaction } from '../../app/src/db/intake-transaction.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { publishExportFolder } from '../../app/src/ipc/outputs/export-folder-publication.ts';
import { publishExportOutput } from '../../app/src/ipc/outputs/export-output-publication.ts';
import { inspectFileIdentity } from '../../app/src/utils/files/capture/file-identity.ts';
import { takeInOriginal, vouchNotNamedByPage } from '../../app/src/utils/files/index.ts';
import { createIntegrityStaging } from '../../app/src/utils/files/staging/integrity-staging.ts';
import { die, killAtChange } from '../kill-at-change.ts';

/**
 * The parent passes the workspace, the kind of work, and either a step number or 'copying'.
 */
const [root = '', work, moment] = process.argv.slice(2);
const [selected, finalPath] = [join(root, 'selected'), join(root, 'output', 'photo.jpg')];
const staging = createIntegrityStaging({ root: join(root, 'staging') });
const { unit } = prepareCaseDatabase(openSqliteDatabase(join(root, 'qel.sqlite')));

// Armed after the database has been opened, so that the count starts with the work itself. The
// folder export arms it later, once its folder is built. For 'copying' the number is NaN, and the
// progress callback of the intake does the killing instead.
if (work !== 'folder') killAtChange(Number(moment));

const sha256Of = (bytes: Buffer | string) => createHash('sha256').update(bytes).digest('hex');
/**
 * The tests take a log entry of the category Export as the sign that an export was audited.
 */
const audit = () => ({ receiptId: `audit:${unit.addLog({ category: 'Export', message: 'Exported' })}` });
/**
 * Both publications share these parts. The checks for changes do nothing, because nobody else
 * touches the workspace during a run.
 */
const common = { includedScope: [], qualifications: [], async revalidate() {}, assertCurrent() {}, audit };

async function takeIn(): Promise<void> {
  const outcome = await takeInOriginal({
    kind: 'file-intake',
    db: createIntakeTransaction(unit),
    dataDir: root,
    caseId: 1,
    source: { path: vouchNotNamedByPage(selected) },
    finalPath,
    staging,
    // A report of 0 bytes is passed over, so the process dies with the copy begun.
    reportProgress: ({ bytesDone }) => bytesDone && moment === 'copying' && die(),
    async revalidate() {},
    assertCurrent() {},
    register({ verifiedIntake }) {
      // The tests look for this row to decide whether the original counts as registered.
      unit.db.prepare('INSERT INTO evidence (case_id, path) VALUES (1, ?)').run(finalPath);
      unit.addLog({ category: 'Intake', caseId: 1, meta: { verifiedIntake } });
    },
    receiptId: () => 'evidence:1',
  });
  // The intake returns its failure as an outcome. Without the throw, a failed run would exit as if
  // it had finished.
  if (outcome.status !== 'registered') throw outcome.error;
}

/** Replaces the output by a copy of a private file, or by a file built beside it. */
async function replaceExport(isBuilt: boolean): Promise<void> {
  const bytes = readFileSync(selected);
  const sha256 = sha256Of(bytes);
  const operation = await staging.begin({ estimatedBytes: 0 });
  const privatePath = join(operation.directory, 'private');
  writeFileSync(privatePath, bytes);
  // A built source is named together with its identity, whereas the private copy lies in the
  // operation's own directory.
  const source = isBuilt
    ? { builtPath: selected, builtIdentity: inspectFileIdentity(selected) }
    : { privatePath };
  // The approval records which file may be replaced, so the old output must already exist when its
  // identity is read here. The test's preparation writes it.
  const receipt = await publishExportOutput({
    operation,
    output: { ...source, id: 'report', finalPath, sha256, sizeBytes: bytes.length },
    destinationApproval: { identity: inspectFileIdentity(finalPath), replaceExisting: true },
    context: { kind: 'report', workspaceId: root },
    ...common,
  });
  // Thrown before the cleanup, so an incomplete publication keeps its staging directory.
  if (receipt.partial) throw new Error('The publication did not complete.');
  await operation.cleanup();
}

/** Only the publication itself is interrupted, not the building of the folder. */
async function publishFolder(): Promise<void> {
  const operation = await staging.begin({ estimatedBytes: 0 });
  // The leading dot lets the folder test tell this folder from the published Package.
  const buildFolder = join(root, 'output', '.Package.partial-abc123');
  const stagedPath = join(buildFolder, 'payload');
  mkdirSync(stagedPath, { recursive: true });
  // The build folder lies in the output, outside the operation's directory, so the operation has
  // to be told of it.
  operation.registerWorkspace(buildFolder);
  const bytes = readFileSync(selected);
  // Moves the file instead of copying it, which is why its bytes are read first: the hash below
  // needs them, and the old path is gone afterwards.
  renameSync(selected, join(stagedPath, 'photo.jpg'));
  writeFileSync(join(stagedPath, 'note.txt'), 'note');
  // Step 1 is therefore counted from the publication on; the folder and its two files are complete
  // by now.
  killAtChange(Number(moment));
  const receipt = await publishExportFolder({
    operation,
    stagedPath,
    desiredPath: join(root, 'output', 'Package'),
    expectedEntries: [
      { relativePath: 'photo.jpg', sha256: sha256Of(bytes), sizeBytes: bytes.length },
      { relativePath: 'note.txt', sha256: sha256Of('note'), sizeBytes: 4 },
    ],
    context: { kind: 'full_case_export', workspaceId: root },
    ...common,
  });
  if (receipt.partial) throw new Error('The publication did not complete.');
  // A finished export may leave no file under the hidden name, so the build folder goes before the
  // operation is cleaned up.
  rmSync(buildFolder, { recursive: true });
  await operation.cleanup();
}

if (work === 'intake') await takeIn();
else if (work === 'folder') await publishFolder();
else await replaceExport(work === 'built');
// The database is still open here; the explicit exit ends the run whatever handles remain.
process.exit(0);
