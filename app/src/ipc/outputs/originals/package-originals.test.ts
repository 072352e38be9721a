import assert from 'node:assert/strict';
import fs from 'node:fs';
import { basename, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openStatementWorkspace } from '../../statements/test-workspace.ts';
import type { ExportWorkspace } from '../test-export.ts';
import { scopedPackageCaptures } from './package-capture.ts';
import { capturePackageOriginals, type PackageOriginalsRequest } from './package-originals.ts';
import { collectPackageRetainedOriginals, stageCapturedStatements } from './package-retained-originals.ts';
import { hashOf, openOriginalsWorkspace } from './test-originals.ts';

async function capture(t: TestContext, ws: ExportWorkspace, given: Partial<PackageOriginalsRequest>) {
  const originals = await capturePackageOriginals({
    admit: () => {},
    db: ws.db,
    caseId: 1,
    dataRoot: ws.context.dataDir,
    selection: selecting([]),
    estimatedOutputBytes: 0,
    async revalidate() {},
    assertCurrent() {},
    ...given,
  });
  t.after(() => originals.captures.dispose());
  const times = { startedAt: '2026-01-01T00:00:00.000Z', completedAt: '2026-01-01T00:00:01.000Z' };
  async function copy(source: string, destPath = join(ws.outputFolder, basename(source))) {
    fs.copyFileSync(source, destPath);
    const bytes = fs.readFileSync(destPath);
    const copied = { hash: hashOf(bytes), sizeBytes: bytes.length };
    originals.acceptCopy(source, copied, { destPath, ...times });
    return copied;
  }
  return { originals, copy };
}

const selecting = (evidenceIds: number[]) => ({ evidenceIds, entities: [] });
const strictly = (artifactId: string) => ({ selections: [{ artifactId, policy: 'strict_match' as const }] });

test('a payload original is checked by its copy, and read from that copy afterwards', async (t) => {
  const ws = openOriginalsWorkspace(t);
  const ids = [ws.addFile('a.txt'), ws.addFile('old.txt', { sha256_hash: null })];
  const source = join(ws.state.evidenceRoot, 'C-1', 'a.txt');
  const admit = t.mock.fn();
  const { originals, copy } = await capture(t, ws, {
    selection: selecting(ids),
    payloadSources: [source],
    admit,
  });
  const { captures, inventory } = originals;
  assert.deepEqual(admit.mock.calls[0]?.arguments, [{ entryCount: 2, reportCheckCount: 2, payloadBytes: 5 }]);
  assert.deepEqual(originals.qualifications, [
    { artifactId: 'evidence:2:primary', reason: 'baseline_absent' },
  ]);
  assert.throws(() => captures.results, { code: 'PACKAGE_ORIGINAL_PENDING' });
  assert.throws(() => originals.snapshotFor(source), { code: 'PACKAGE_ORIGINAL_CHANGED' });

  await copy(source);
  const copyPath = join(ws.outputFolder, 'a.txt');
  assert.equal(originals.sourceFor(source), copyPath);
  assert.deepEqual(
    captures.results.map(({ comparison }) => comparison),
    ['match', 'baseline_absent'],
  );
  const scoped = scopedPackageCaptures(captures, { entries: inventory.entries.slice(0, 1) });
  const pathOf = (id: string) => scoped.use(strictly(id), async ({ snapshots }) => snapshots[0]?.privatePath);
  assert.equal(await pathOf('evidence:1:primary'), copyPath);
  await assert.rejects(pathOf('evidence:2:primary'), { code: 'PACKAGE_ORIGINAL_CHANGED' });
  const tamper = async () => fs.appendFileSync(copyPath, '!');
  await assert.rejects(captures.use(strictly('evidence:1:primary'), tamper), /file changed/);
});

test('one bad original refuses the package, as early as it can be known', async (t) => {
  const [PACKAGE, CUSTODY] = [
    /The package requires.*Review a.txt\.$/,
    /The custody report requires.*Review a.txt\.$/,
  ];
  const rows = [
    { row: { sha256_hash: 'nonsense' }, refusal: PACKAGE, isEarly: true },
    { row: { sha256_hash: null }, isStrict: true, refusal: CUSTODY, isEarly: true },
    { isMissing: true, isPayload: true, isStrict: true, refusal: PACKAGE, isEarly: true },
    { isMissing: true, isStrict: true, refusal: PACKAGE },
    { row: { sha256_hash: hashOf('other') }, refusal: PACKAGE },
    { row: { sha256_hash: hashOf('other') }, isPayload: true, refusal: PACKAGE },
    { row: { sha256_hash: hashOf('other') }, isPayload: true, isStrict: true, refusal: CUSTODY },
  ];
  for (const { row, isMissing, isPayload, isStrict, refusal, isEarly } of rows) {
    const ws = openOriginalsWorkspace(t);
    const ids = [ws.addFile('a.txt', row)];
    const source = join(ws.state.evidenceRoot, 'C-1', 'a.txt');
    if (isMissing) fs.rmSync(source);
    const admit = t.mock.fn();
    const given = {
      payloadSources: isPayload ? [source] : [],
      strictEvidenceIds: isStrict ? ids : [],
      admit,
    };
    const run = async () => {
      const { originals, copy } = await capture(t, ws, { selection: selecting(ids), ...given });
      if (isPayload) await copy(source).finally(originals.captures.dispose);
    };
    await assert.rejects(run, refusal);
    assert.equal(admit.mock.callCount(), isEarly ? 0 : 1);
  }
});

test('two copies of an original without a baseline must be equal', async (t) => {
  const ws = openOriginalsWorkspace(t);
  const selection = selecting([ws.addFile('a.txt', { sha256_hash: null })]);
  const source = join(ws.state.evidenceRoot, 'C-1', 'a.txt');
  const { copy } = await capture(t, ws, { selection, payloadSources: [source] });
  await copy(source);
  await copy(source, join(ws.outputFolder, 'second'));
  fs.writeFileSync(source, 'A.TXT');
  await assert.rejects(copy(source, join(ws.outputFolder, 'third')), { code: 'PACKAGE_ORIGINAL_REFUSED' });
});

test("finalized statements' files are staged with their checks, and pinned until the package is done", async (t) => {
  const ws = openStatementWorkspace();
  await ws.attachSigned(await ws.finalize(await ws.attachOriginal('my letter.txt')));
  const unsigned = await ws.finalize(await ws.draft());
  await ws.draft();
  const request = { db: ws.db, caseId: 1, dataRoot: ws.context.dataDir, assertCurrent() {} };
  const { descriptors, statements, assertCurrent } = collectPackageRetainedOriginals(request);
  const payloadSources = descriptors.map(({ sourcePath }) => sourcePath);
  const staging = await capture(t, ws, { retainedDescriptors: descriptors, payloadSources });
  const stage = () =>
    stageCapturedStatements({ ...request, ...staging, statements, exportDir: ws.outputFolder });
  assert.deepEqual(
    (await stage()).map(({ relativePath, integrity }) => [relativePath, integrity.comparison]),
    [
      ['Statements/STM-002/R01/STM-002_R01_Statement.pdf', 'match'],
      ['Statements/STM-001/R01/STM-001_R01_Statement.pdf', 'match'],
      ['Statements/STM-001/R01/Original_my letter.txt', 'match'],
      ['Statements/STM-001/R01/STM-001_R01_Signed.pdf', 'match'],
    ],
  );
  fs.writeFileSync(staging.originals.sourceFor(payloadSources[0] ?? ''), 'forged');
  await assert.rejects(stage(), /Captured Statement copy did not match/);

  await ws.draft();
  assertCurrent();
  await ws.attachSigned(unsigned);
  assert.throws(assertCurrent, /retained records changed/);
});
