/**
 * Takes in an original or replaces an export, and is killed before its n-th disk write or as soon as the copy has
 * begun. With a larger n it finishes.
 */
import { join } from 'node:path';
import { prepareCaseDatabase } from '../../app/src/db/case-database.ts';
import { createIntakeTransaction } from '../../app/src/db/intake-transaction.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { removeOwnedDestination } from '../../app/src/utils/files/capture/candidates.ts';
import { inspectFileIdentity } from '../../app/src/utils/files/capture/file-identity.ts';
import { publishCapturedFiles } from '../../app/src/utils/files/capture/publish-captured-files.ts';
import { takeInOriginal } from '../../app/src/utils/files/index.ts';
import { runFileJob } from '../../app/src/utils/files/jobs/file-jobs.ts';
import { createIntegrityStaging } from '../../app/src/utils/files/staging/integrity-staging.ts';
import { createIntegrityPublicationJournal } from '../../app/src/utils/files/staging/publication-journal.ts';
import { die, killAtChange } from '../kill-at-change.ts';

const [root = '', work, moment] = process.argv.slice(2);
const [selected, finalPath] = [join(root, 'selected'), join(root, 'output', 'photo.jpg')];
const staging = createIntegrityStaging({ root: join(root, 'staging') });
const { unit } = prepareCaseDatabase(openSqliteDatabase(join(root, 'qel.sqlite')));

killAtChange(Number(moment));

async function takeIn(): Promise<void> {
  const outcome = await takeInOriginal({
    kind: 'file-intake',
    db: createIntakeTransaction(unit),
    dataDir: root,
    caseId: 1,
    source: { path: selected },
    finalPath,
    staging,
    reportProgress: ({ bytesDone }) => bytesDone && moment === 'copying' && die(),
    async revalidate() {},
    assertCurrent() {},
    register({ verifiedIntake }) {
      unit.db.prepare('INSERT INTO evidence (case_id, path) VALUES (1, ?)').run(finalPath);
      unit.addLog({ category: 'Intake', caseId: 1, meta: { verifiedIntake } });
    },
    receiptId: () => 'evidence:1',
  });
  if (outcome.status !== 'registered') throw outcome.error;
}

async function replaceExport(): Promise<void> {
  const operation = await staging.begin({ estimatedBytes: 0 });
  const journal = createIntegrityPublicationJournal(operation);
  const { identity: expectedDestinationIdentity } = inspectFileIdentity(finalPath);
  await runFileJob(
    'copyFileAndHash',
    { srcPath: selected, destPath: finalPath, overwrite: true },
    {
      onCapturePlan: ({ captures }) =>
        journal.declare({
          kind: 'case_report',
          workspaceId: root,
          entries: captures.map(({ candidatePath }) => ({
            id: 'report',
            candidatePath,
            finalPath,
            expectedDestinationIdentity,
            previousPath: `${candidatePath}.previous`,
          })),
        }),
      publishCapturedFiles(captures) {
        journal.prepare(
          captures.map(({ candidateIdentity, hash, sizeBytes }) => ({
            id: 'report',
            candidateIdentity: candidateIdentity.identity,
            sha256: hash,
            sizeBytes,
          })),
        );
        const published = publishCapturedFiles(captures, { retainPrevious: true });
        const [previous] = published.previousOutputs ?? [];
        journal.markPublished(
          published.map(({ publishedIdentity }) => ({
            id: 'report',
            finalIdentity: publishedIdentity,
            previousIdentity: previous?.identity.identity ?? null,
          })),
        );
        if (previous) removeOwnedDestination(previous.identity.identity, previous.path);
        return published;
      },
    },
  );
  journal.markRegistered({ receiptId: 'audit:1' });
  journal.markComplete();
  await operation.cleanup();
}

await (work === 'intake' ? takeIn() : replaceExport());
process.exit(0);
