/*
 * Takes one case through collecting, capturing and staging its statement files, and checks the
 * names, order and integrity results that come out. The collection is made once, and staging then
 * runs twice over the same captured originals, so that an original altered in between shows up in
 * the second run. After that the case itself is changed, to show that the collected records still
 * count as current.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import { collectPackageRetainedOriginals } from '../outputs/originals/package-retained-originals.ts';
import { capturePackage } from '../outputs/originals/test-originals.ts';
import { retainStatements, stageCapturedStatements } from './package-statements.ts';
import { openStatementWorkspace } from './test-workspace.ts';

test("finalized statements' files are staged with their checks, and pinned until the package is done", async (t) => {
  const ws = openStatementWorkspace();
  await ws.attachSigned(await ws.finalize(await ws.attachOriginal('my letter.txt')));
  const unsigned = await ws.finalize(await ws.draft());
  // This draft stays unfinalized, so its absence from the list below shows the status filter at
  // work.
  await ws.draft();
  const { descriptors, files, assertCurrent } = await collectPackageRetainedOriginals({
    db: ws.db,
    caseId: 1,
    areas: { statements: retainStatements({ db: ws.db, caseId: 1, dataRoot: ws.context.dataDir }) },
    assertCurrent() {},
  });
  const payloadSources = files.statements.map(({ sourcePath }) => sourcePath);
  const staging = await capturePackage(t, ws, { retainedDescriptors: descriptors, payloadSources });
  const stage = () =>
    stageCapturedStatements({ ...staging, files: files.statements, exportDir: ws.outputFolder });
  assert.deepEqual(
    (await stage()).map(({ relativePath, integrity }) => [relativePath, integrity.comparison]),
    [
      ['Statements/STM-002/R01/STM-002_R01_Statement.pdf', 'match'],
      ['Statements/STM-001/R01/STM-001_R01_Statement.pdf', 'match'],
      ['Statements/STM-001/R01/Original_my letter.txt', 'match'],
      ['Statements/STM-001/R01/STM-001_R01_Signed.pdf', 'match'],
    ],
  );
  // Staging goes file by file, so the first altered file is enough to end the whole run.
  alterOriginal(staging.originals.sourceFor(payloadSources[0] ?? ''), 'forged');
  await assert.rejects(stage(), /Captured Statement copy did not match/);

  await ws.draft();
  assertCurrent();
  // Finalized before the collection, so its record is in the package, but its signed copy comes
  // too late for it.
  await ws.attachSigned(unsigned);
  assertCurrent(); // What is added later isn't in the package, and doesn't end it.
});
