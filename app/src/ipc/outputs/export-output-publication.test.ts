/*
 * Runs `publishExportOutput` on real files in a temporary folder and compares the bytes left at
 * the destination, the claims in the receipt and the hashes that reached the audit callback.
 * `preparePublication` builds a valid request, and a test can then spoil one part of it, its
 * source or the disk. `atPhase` cuts in right after a journal phase is recorded; it patches the
 * shared `fs` object, so the patch has to be undone when the test ends.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pretendFatVolume } from '../../../../tests/fat-volume.ts';
import { createIntegrityStaging, inspectFileIdentity } from '../../utils/files/index.ts';
import { publishExportOutput } from './export-output-publication.ts';
import type { PublicationRequest } from './publication-request.ts';

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

/** A request to publish "new" as `out/saved`, where `old` already stands if given. */
async function preparePublication(mode: 'private' | 'built', old?: string) {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'publish-')));
  const operation = await createIntegrityStaging({ root: join(root, 'staging') }).begin({
    estimatedBytes: 0,
  });
  const [folder, finalPath] = [join(root, 'out'), join(root, 'out', 'saved')];
  const sourcePath = join(mode === 'built' ? root : operation.directory, 'source');
  fs.mkdirSync(folder);
  fs.writeFileSync(sourcePath, 'new');
  if (old) fs.writeFileSync(finalPath, old);
  const source =
    mode === 'built'
      ? { builtPath: sourcePath, builtIdentity: inspectFileIdentity(sourcePath) }
      : { privatePath: sourcePath };
  const audited: string[] = [];
  // The approval is taken after `old` is written, so it covers that file, or the free name if
  // there is none.
  const request: PublicationRequest = {
    operation,
    output: { ...source, id: 'report', finalPath, sha256: sha256('new'), sizeBytes: 3 },
    destinationApproval: { identity: inspectFileIdentity(finalPath), replaceExisting: true },
    context: { kind: 'report', workspaceId: root },
    includedScope: ['report'],
    qualifications: [],
    async revalidate() {},
    assertCurrent() {},
    audit: (record) => ({ receiptId: `audit:${audited.push(record.sha256)}` }),
  };
  // Hidden names are listed too, so a forgotten candidate or a set-aside old file shows up as an
  // extra entry.
  const contents = () => fs.readdirSync(folder).map((name) => fs.readFileSync(join(folder, name), 'utf8'));
  return { request, finalPath, sourcePath, audited, contents };
}

/** Runs the step once, right after the journal has recorded this phase. */
function atPhase(t: TestContext, phase: string, step: () => void): void {
  const { renameSync } = fs;
  // The journal's file gets its name by a rename, so its phase can be read directly after the real
  // call. The step runs before that call returns, ahead of whatever the publication does next.
  const rename = t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    renameSync(from, to);
    if (to.endsWith('publication.json') && JSON.parse(fs.readFileSync(to, 'utf8')).phase === phase) step();
  });
  // Modules that import `renameSync` by name see the mock only after this sync. The same holds for
  // the restored function, hence the second sync below.
  syncBuiltinESMExports();
  t.after(() => {
    rename.mock.restore();
    syncBuiltinESMExports();
  });
}

for (const isFat of [false, true]) {
  for (const old of [undefined, 'old']) {
    test(`a built file is published ${old ? 'over an old one' : 'at a free name'}${isFat ? ' on FAT' : ''}`, async (t) => {
      if (isFat) pretendFatVolume(t);
      const { request, audited, contents } = await preparePublication('built', old);
      const receipt = await publishExportOutput(request);
      assert.deepEqual([receipt.verificationOutcome, receipt.partial], ['match', undefined]);
      // One entry means that the old file is gone and nothing hidden is left; one hash means a
      // single audit call.
      assert.deepEqual([contents(), audited], [['new'], [sha256('new')]]);
      assert.doesNotMatch(JSON.stringify(receipt), /parents/);
      await request.operation.cleanup();
    });
  }
}

// Without stable file ids a built file is read back, so a wrong declared hash stands in for a faulty drive.
test('an unverified replacement on FAT is undone, and an unverified new file is never audited', async (t) => {
  pretendFatVolume(t);
  // The declared size stays right at 3 bytes, so the readback fails on the hash alone.
  const misdeclared = ({ request }: { request: PublicationRequest }) =>
    publishExportOutput({ ...request, output: { ...request.output, sha256: sha256('other') } });

  const replacing = await preparePublication('built', 'old');
  await assert.rejects(misdeclared(replacing), { code: 'QEL_EXPORT_OUTPUT_UNVERIFIED' });
  assert.deepEqual([replacing.contents(), replacing.audited], [['old'], []]);

  // With no old file to put back, the call resolves with a receipt, which omits the hash because
  // the outcome isn't `match`.
  const creating = await preparePublication('built');
  const { verificationOutcome, auditOutcome, partial, hash } = await misdeclared(creating);
  assert.deepEqual(
    [verificationOutcome, auditOutcome, partial, hash],
    ['mismatch', 'unconfirmed', true, undefined],
  );
  assert.deepEqual(creating.audited, []);
});

test('a copy with other bytes than declared is not published', async () => {
  const { request, sourcePath, contents } = await preparePublication('private', 'old');
  // Same length as `new`, so a size check couldn't tell them apart.
  fs.writeFileSync(sourcePath, 'NEW');
  await assert.rejects(publishExportOutput(request), {
    code: 'QEL_EXPORT_CAPTURE_MISMATCH',
    cleanupIncomplete: true,
  });
  assert.deepEqual(contents(), ['old']);
});

for (const mode of ['private', 'built'] as const) {
  test(`a file that appears at the last moment is not overwritten by a ${mode} output`, async (t) => {
    const { request, finalPath, sourcePath, contents } = await preparePublication(mode);
    // The approval was for a free name; this file takes it after the request was accepted but
    // before the output gets there.
    atPhase(t, 'prepared', () => fs.writeFileSync(finalPath, 'theirs'));
    await assert.rejects(publishExportOutput(request), { cleanupIncomplete: true });
    assert.deepEqual([contents(), fs.readFileSync(sourcePath, 'utf8')], [['theirs'], 'new']);
  });
}

test('a drive that vanishes after the publication gives a receipt that vouches for nothing', async (t) => {
  const { request, finalPath, audited } = await preparePublication('private');
  // The output already had its final name, but no check of it can finish. The outcome keeps its
  // starting value, `unavailable`, and the audit isn't reached.
  atPhase(t, 'published', () => fs.rmSync(join(finalPath, '..'), { recursive: true }));
  const { verificationOutcome, sha256: verified } = await publishExportOutput(request);
  assert.deepEqual([verificationOutcome, verified, audited], ['unavailable', undefined, []]);
});

test('a file that changes after its audit loses its verified values', async (t) => {
  const { request, finalPath } = await preparePublication('private');
  // This phase follows the audit callback, so the audit stands as `recorded`. The next identity
  // check notices the extra byte, and `match` becomes `changed_after_check`, which drops the hash.
  atPhase(t, 'registered', () => fs.appendFileSync(finalPath, '!'));
  const { verificationOutcome, auditOutcome, sha256: verified } = await publishExportOutput(request);
  assert.deepEqual(
    [verificationOutcome, auditOutcome, verified],
    ['changed_after_check', 'recorded', undefined],
  );
});

test('a failed audit leaves the verified replacement, and no hidden copy of the old file', async () => {
  const { request, contents } = await preparePublication('private', 'old');
  const receipt = await publishExportOutput({
    ...request,
    audit: () => assert.fail('The database is full.'),
  });
  assert.deepEqual(
    [receipt.verificationOutcome, receipt.auditOutcome, receipt.partial],
    ['match', 'unconfirmed', true],
  );
  // The set-aside old file is deleted once the new one is verified and before the audit, so a
  // failing audit can't leave it behind.
  assert.deepEqual(contents(), ['new']);
});

test('an unsafe request is refused before anything is written', async () => {
  const { request, finalPath, sourcePath, contents } = await preparePublication('private', 'old');
  const { output, destinationApproval } = request;
  const { id, sha256: hash, sizeBytes } = output;
  const built = { builtPath: sourcePath, builtIdentity: inspectFileIdentity(sourcePath) };
  // Each entry breaks one rule: a private source outside the staging folder, a second source
  // beside the first, a built source inside the staging folder, a final path other than the
  // approved one, no leave to replace the standing file, and a qualification with spaces.
  const faults: Partial<PublicationRequest>[] = [
    { output: { ...output, privatePath: `${finalPath}.other` } },
    { output: { ...output, originalPath: sourcePath } },
    { output: { id, sha256: hash, sizeBytes, finalPath, ...built } },
    { output: { ...output, finalPath: `${finalPath}.other` } },
    { destinationApproval: { ...destinationApproval, replaceExisting: false } },
    { qualifications: ['not an identifier'] },
  ];
  for (const fault of faults) {
    await assert.rejects(publishExportOutput({ ...request, ...fault }), {
      code: 'QEL_EXPORT_PUBLICATION_INVALID',
    });
  }
  // An async check returns a promise instead of throwing, so its failure would come too late to
  // stop the next step.
  await assert.rejects(publishExportOutput({ ...request, assertCurrent: async () => {} }), /synchronously/);
  assert.deepEqual(contents(), ['old']);
});
