/*
 * Runs observeCustodyPrimary and custodyIntegrityWarning against small real files in temporary
 * folders, while the hash comes from an injected function. The observe helper supplies a file row
 * whose baseline equals the hash that the default function returns, so a case states only its path
 * and what departs from a match. The first test covers findings that are returned, the second the
 * changes and the timeout that make a check throw.
 */
import assert from 'node:assert/strict';
import { linkSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { EvidenceRow } from '../../../db/evidence/evidence-statements.ts';
import { QelError } from '../../../shared/errors.ts';
import { custodyIntegrityWarning, observeCustodyPrimary } from './custody-integrity-observation.ts';

const HASH = 'a'.repeat(64);
const CHANGED = { code: 'CUSTODY_IDENTITY_CHANGED' };

function newFile(): string {
  const path = join(mkdtempSync(join(tmpdir(), 'custody-')), 'a.pdf');
  writeFileSync(path, 'a');
  return path;
}

const observe = (row: Partial<EvidenceRow>, hashFile = async () => HASH) =>
  observeCustodyPrimary(
    { id: 1, case_id: 1, item_type: 'file', sha256_hash: HASH, ...row } as EvidenceRow,
    hashFile,
  );

const failWith =
  (code: string, cause = 'EBUSY') =>
  () =>
    Promise.reject(new QelError(code, code, { cause: new QelError(cause, '') }));

test('what a check finds is recorded, and warned about unless all is in order', async () => {
  const path = newFile();
  const rows: [Parameters<typeof observe>, reasonCode: string, warning?: string][] = [
    [[{ path }], 'primary_match'],
    [[{ path, sha256_hash: null }], 'primary_baseline_absent', 'baseline absent'],
    [[{ path: `${path}.gone` }], 'primary_missing', 'missing'],
    [[{ path }, failWith('FILE_JOB_FAILED')], 'primary_unreadable', 'unreadable'],
    [[{ path }, failWith('FILE_JOB_FAILED', 'UNKNOWN')], 'primary_unreadable', 'unreadable'],
    [[{}], 'primary_path_missing', 'missing'],
    [[{ item_type: 'physical' }], 'no_primary_file'],
    [[{ item_type: 'physical', image_path: path }], 'no_primary_file', 'not applicable'],
  ];
  for (const [given, reasonCode, warning] of rows) {
    const { integrity, recheckIdentity } = await observe(...given);
    // Must not throw for any row: the file that was missing is still missing here.
    recheckIdentity();
    assert.equal(integrity.observations[0].reasonCode, reasonCode);
    // A null warning becomes undefined through the optional chaining, which equals the absent
    // third element of a row.
    assert.equal(custodyIntegrityWarning(integrity)?.match(/check: (.*), at/)?.[1], warning);
  }
});

test('a file that changes, appears or has a second name refuses the check, and so does a timeout', async () => {
  const path = newFile();
  await assert.rejects(observe({ path }, failWith('FILE_JOB_TIMEOUT')), { code: 'FILE_JOB_TIMEOUT' });
  // Writes between the inspection before the hash and the one after it, so the two identities
  // differ.
  const changeWhileHashing = async () => {
    writeFileSync(path, 'longer');
    return HASH;
  };
  await assert.rejects(observe({ path }, changeWhileHashing), CHANGED);

  const { recheckIdentity } = await observe({ path: `${path}.new` });
  writeFileSync(`${path}.new`, 'a');
  assert.throws(recheckIdentity, CHANGED);

  // A hard link raises the link count to 2, and only 1 is accepted. This comes last because the
  // path is refused from here on.
  linkSync(path, `${path}.link`);
  await assert.rejects(observe({ path }), CHANGED);
});
