/**
 * Takes in an original or replaces an export, and is killed before its n-th disk write or as soon as the copy has
 * begun. With a larger n it finishes.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { prepareCaseDatabase } from '../../app/src/db/case-database.ts';
import { createIntakeTransaction } from '../../app/src/db/intake-transaction.ts';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { publishExportOutput } from '../../app/src/ipc/outputs/export-output-publication.ts';
import { inspectFileIdentity } from '../../app/src/utils/files/capture/file-identity.ts';
import { takeInOriginal } from '../../app/src/utils/files/index.ts';
import { createIntegrityStaging } from '../../app/src/utils/files/staging/integrity-staging.ts';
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

/** Replaces the output by a copy of the selected file, or by a file built beside it. */
async function replaceExport(isBuilt: boolean): Promise<void> {
  const bytes = readFileSync(selected);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const source = isBuilt
    ? { builtPath: selected, builtIdentity: inspectFileIdentity(selected) }
    : { originalPath: selected };
  const operation = await staging.begin({ estimatedBytes: 0 });
  const receipt = await publishExportOutput({
    operation,
    output: { ...source, id: 'report', finalPath, sha256, sizeBytes: bytes.length },
    destinationApproval: { identity: inspectFileIdentity(finalPath), replaceExisting: true },
    context: { kind: 'report', workspaceId: root },
    includedScope: [],
    qualifications: [],
    async revalidate() {},
    assertCurrent() {},
    audit: () => ({ receiptId: `audit:${unit.addLog({ category: 'Export', message: 'Exported' })}` }),
  });
  if (receipt.partial) throw new Error('The publication did not complete.');
  await operation.cleanup();
}

await (work === 'intake' ? takeIn() : replaceExport(work === 'built'));
process.exit(0);
