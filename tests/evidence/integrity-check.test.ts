/*
 * Runs the integrity check through the page's bridge against one archived file and follows the
 * stored state from a missing baseline to a missing file. The test changes the file on disk
 * directly, then compares the answer of the bridge, the evidence row and the newest audit line.
 * The rounds build on each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openEvidenceWorkspace } from '../../app/src/ipc/evidence/test-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { openSignedIn } from '../signed-in.ts';

/**
 * Exists in the page, where the functions handed to page.evaluate run.
 */
declare const qelApi: QelApi;

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

test('an integrity check creates a missing baseline, confirms it, and finds a file changed or gone', async (t) => {
  const { page, workspace } = await openSignedIn(t, { role: 'officer' });
  const { addFile, archive, write, db, lastAudit, close } = openEvidenceWorkspace(
    join(workspace, 'qel-data'),
  );
  t.after(close);
  addFile('a.pdf');
  archive();
  const baseline = sha256('C1/a.pdf');
  const check = () => page.evaluate(() => qelApi.evidenceHash(1, 1));

  // The first round stores the hash that the later two are compared with; "forged" then has a
  // different hash, while storedHash must stay that of "C1/a.pdf".
  for (const [content, verifyStatus, matched, audit] of [
    ['C1/a.pdf', 'baseline_created', null, /^Audit Integrity officer: Integrity baseline created: a\.pdf$/],
    ['C1/a.pdf', 'match', true, /^Audit Integrity .*: Integrity verified: a\.pdf$/],
    ['forged', 'mismatch', false, /^Warning Integrity .*: Hash mismatch detected: a\.pdf$/],
  ] as const) {
    write('C1/a.pdf', content);
    const result = await check();
    // Spreading the result first makes unlisted fields equal to themselves, so the comparison
    // covers just the fields named after it.
    assert.deepEqual(result, {
      ...result,
      ok: true,
      hash: sha256(content),
      storedHash: baseline,
      verifyStatus,
      matched,
    });
    assert.match(lastAudit().text, audit);
  }
  // A mismatch is recorded beside the baseline and must not replace it.
  const [item] = db().listEvidence(1);
  assert.deepEqual(
    [item?.sha256Hash, item?.lastVerifiedHash, item?.lastVerifyResult],
    [baseline, sha256('forged'), 'mismatch'],
  );

  rmSync(item?.path ?? '');
  const { verifyStatus, matched, hash } = await check();
  assert.deepEqual([verifyStatus, matched, hash], ['missing', null, null]);
  assert.match(lastAudit().text, /^Warning Integrity .*: Original not found: a\.pdf$/);
  assert.equal(db().listEvidence(1)[0]?.lastVerifyResult, 'missing');
});
