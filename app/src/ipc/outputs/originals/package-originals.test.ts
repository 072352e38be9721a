/*
 * Captures package originals from real files in a workspace and follows a payload original from
 * pending to readable. The capture has to resolve first; copying then supplies the missing check,
 * and only after that can results, snapshots and scoped captures be read. The other cases cover
 * refusals before and after admission, and repeated copies of one source.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { scopedPackageCaptures } from './package-capture.ts';
import { capturePackage, hashOf, openOriginalsWorkspace } from './test-originals.ts';

const selecting = (evidenceIds: number[]) => ({ evidenceIds, entities: [] });
const strictly = (artifactId: string) => ({ selections: [{ artifactId, policy: 'strict_match' as const }] });

test('a payload original is checked by its copy, and read from that copy afterwards', async (t) => {
  const ws = openOriginalsWorkspace(t);
  const ids = [ws.addFile('a.txt'), ws.addFile('old.txt', { sha256_hash: null })];
  const source = join(ws.state.evidenceRoot, 'C-1', 'a.txt');
  const admit = t.mock.fn();
  const { originals, copy } = await capturePackage(t, ws, {
    selection: selecting(ids),
    payloadSources: [source],
    admit,
  });
  const { captures, inventory } = originals;
  // Both originals count as entries, but only the payload source adds bytes; `old.txt` is hashed
  // in place.
  assert.deepEqual(admit.mock.calls[0]?.arguments, [{ entryCount: 2, payloadBytes: 5 }]);
  assert.deepEqual(originals.qualifications, [
    { artifactId: 'evidence:2:primary', reason: 'baseline_absent' },
  ]);
  // `a.txt` has neither an in-place check nor an accepted copy yet, and one pending original
  // blocks the whole list.
  assert.throws(() => captures.results, { code: 'PACKAGE_ORIGINAL_PENDING' });
  assert.throws(() => originals.snapshotFor(source), { code: 'PACKAGE_ORIGINAL_CHANGED' });

  await copy(source);
  const copyPath = join(ws.outputFolder, 'a.txt');
  assert.equal(originals.sourceFor(source), copyPath);
  assert.deepEqual(
    captures.results.map(({ comparison }) => comparison),
    ['match', 'baseline_absent'],
  );
  // Scoping reads its results at once, so it has to wait for the copy. The slice leaves only
  // `evidence:1:primary` in scope.
  const scoped = scopedPackageCaptures(captures, { entries: inventory.entries.slice(0, 1) });
  const pathOf = (id: string) => scoped.use(strictly(id), async ({ snapshots }) => snapshots[0]?.privatePath);
  assert.equal(await pathOf('evidence:1:primary'), copyPath);
  await assert.rejects(pathOf('evidence:2:primary'), { code: 'PACKAGE_ORIGINAL_CHANGED' });
  // Copies are checked before and after the consumer runs, so the second check catches this
  // change.
  const tamper = async () => fs.appendFileSync(copyPath, '!');
  await assert.rejects(captures.use(strictly('evidence:1:primary'), tamper), /file changed/);
});

test('one bad original refuses the package, as early as it can be known', async (t) => {
  const [INVALID, CUSTODY, MISSING, CHANGED] = [
    /EV-0001 a\.txt: It has no valid recorded hash\.$/,
    /EV-0001 a\.txt: Its custody report requires a recorded hash\.$/,
    /EV-0001 a\.txt: Its stored file is missing\.$/,
    /EV-0001 a\.txt: It does not match its recorded hash\.$/,
  ];
  // Early faults come from the recorded baseline or from looking up a payload source, both before
  // `admit`. A missing in-place file shows only when it is to be hashed, and a payload mismatch
  // only when its copy is compared.
  const rows = [
    { row: { sha256_hash: 'nonsense' }, refusal: INVALID, isEarly: true },
    { row: { sha256_hash: null }, isStrict: true, refusal: CUSTODY, isEarly: true },
    { isMissing: true, isPayload: true, isStrict: true, refusal: MISSING, isEarly: true },
    { isMissing: true, isStrict: true, refusal: MISSING },
    { row: { sha256_hash: hashOf('other') }, refusal: CHANGED },
    { row: { sha256_hash: hashOf('other') }, isPayload: true, refusal: CHANGED },
    { row: { sha256_hash: hashOf('other') }, isPayload: true, isStrict: true, refusal: CHANGED },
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
      const { originals, copy } = await capturePackage(t, ws, { selection: selecting(ids), ...given });
      // A refusal during the capture returns no `originals`. Once they exist, they must be
      // disposed of here, even when the copy is refused.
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
  const { copy } = await capturePackage(t, ws, { selection, payloadSources: [source] });
  await copy(source);
  await copy(source, join(ws.outputFolder, 'second'));
  // Still five bytes, so the size agrees and only the hash differs. Without a baseline, the first
  // copy is all there is to compare with.
  fs.writeFileSync(source, 'A.TXT');
  await assert.rejects(copy(source, join(ws.outputFolder, 'third')), { code: 'PACKAGE_ORIGINAL_REFUSED' });
});
