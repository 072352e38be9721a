/*
 * Pins which problems with an original become that file's outcome and which fail the whole custody
 * check. Each case opens its own item, arranges or disturbs it, and runs it through `check`, which
 * reduces the observations to one line of words. Disturbances run while the primary file is being
 * hashed, after the row was read and the files were located, so they reach the checks that follow
 * a read.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { noFileLinks } from '../../../../tests/lacking.ts';
import { isCustodyMultiObservation } from '../../shared/custody/custody-observation.ts';
import { QelError } from '../../shared/errors.ts';
import { markFileJobAuthorityRefusal } from '../../utils/files/index.ts';
import {
  type CustodyCheckRequest,
  createCustodyMediaVerifier,
  type HashOriginal,
  verifyCustodyMedia,
} from './custody-media-verifier.ts';
import { type CustodyItem, openCustodyItem, sha256Of } from './test-custody.ts';

async function check(
  { db, context }: CustodyItem,
  verify = verifyCustodyMedia,
  options: Partial<CustodyCheckRequest> = {},
) {
  // Read at call time, so the row already holds whatever a case set on the item beforehand.
  const evidenceRow = db.requireEvidence({ caseId: 1, evidenceId: 1 });
  const checked = await verify({
    db,
    evidenceRow,
    dataRoot: context.dataDir,
    operationId: 'check',
    ...options,
  });
  assert.ok(isCustodyMultiObservation(checked.observation));
  // Drops only the role before the first underscore: `primary_changed_during_read` becomes
  // `changed_during_read`. The words keep the order primary, attachment, photo.
  const findings = checked.observation.observations.map(({ reasonCode }) =>
    reasonCode.replace(/^[a-z]+_/, ''),
  );
  return { ...checked, findings: findings.join(' ') };
}

/** A verifier that runs `meanwhile` while it hashes the primary file. */
const disturbed = (meanwhile: (...args: Parameters<HashOriginal>) => unknown) =>
  createCustodyMediaVerifier({
    async hashFile(path, options) {
      const text = fs.readFileSync(path, 'utf8');
      // The text is already read here, so the digest still matches after `meanwhile` edits the
      // file. Only the identity check after hashing can notice the change.
      if (text === 'primary') await meanwhile(path, options);
      return { hash: sha256Of(text), sizeBytes: text.length };
    },
  });

/**
 * Returns a function, so the rejection is created during the hash and not while the table of cases
 * is built.
 */
const failingWith =
  (code: string, fields = {}) =>
  () =>
    Promise.reject(new QelError(code, code, fields));

test('what is wrong with an original is its outcome', async (t) => {
  const outside = ({ outputFolder }: CustodyItem) => join(outputFolder, 'file');
  // An empty path counts as missing for the primary file unless the item is physical; for the
  // other roles it is not applicable.
  const cases: [(item: CustodyItem) => unknown, string][] = [
    [(item) => fs.linkSync(item.paths.primary, outside(item)), 'match match match'],
    [
      ({ state }) => Object.assign(state, { evidenceRoot: join(state.evidenceRoot, 'new') }),
      'match match match',
    ],
    [({ paths }) => fs.writeFileSync(paths.photo, 'other'), 'match match mismatch'],
    [({ paths }) => fs.rmSync(join(paths.photo, '..'), { recursive: true }), 'match missing missing'],
    [({ paths }) => [fs.rmSync(paths.photo), fs.mkdirSync(paths.photo)], 'match match unreadable'],
    [({ set }) => [set('path', ''), set('image_path', null)], 'missing match not_applicable'],
    [({ set }) => [set('path', ''), set('item_type', 'physical')], 'not_applicable match match'],
    [(item) => item.set('path', outside(item)), 'outside_managed_storage match match'],
    [({ set, paths }) => set('path', paths.photo), 'unverified_location match match'],
  ];
  for (const [arrange, expected] of cases) {
    const item = openCustodyItem(t);
    arrange(item);
    assert.equal((await check(item)).findings, expected);
  }
});

test('an original behind a link is not verified', { skip: noFileLinks }, async (t) => {
  const item = openCustodyItem(t);
  const elsewhere = join(item.outputFolder, 'file');
  fs.renameSync(item.paths.primary, elsewhere);
  // The bytes are unchanged and would still match, so the outcome comes from the link alone.
  fs.symlinkSync(elsewhere, item.paths.primary);
  assert.equal((await check(item)).findings, 'unverified_location match match');
});

test('a failed read is an outcome that a later change cannot make stale, and a timeout ends the reading', async (t) => {
  // A timeout also skips the originals after it, while other failed reads leave them to be
  // checked.
  const cases: [Parameters<typeof disturbed>[0], string, Partial<CustodyCheckRequest>?][] = [
    [(path) => fs.appendFileSync(path, '!'), 'changed_during_read match match'],
    [(path) => fs.rmSync(path), 'changed_during_read match match'],
    [failingWith('EBUSY'), 'unreadable match match'],
    [failingWith('ENOMEM'), 'not_checked match match'],
    [failingWith('FILE_JOB_TIMEOUT'), 'timed_out not_checked not_checked'],
    [
      async (_path, { signal }) => {
        // Yielding on each pass lets the deadline timer fire; a plain loop would block it forever.
        while (!signal?.aborted) await turn();
        throw signal.reason;
      },
      'timed_out not_checked not_checked',
      { deadlineMs: 1 },
    ],
  ];
  for (const [meanwhile, expected, options] of cases) {
    const item = openCustodyItem(t);
    const { findings, assertCurrent } = await check(item, disturbed(meanwhile), options);
    assert.equal(findings, expected);
    // A failed read isn't among the files that `assertCurrent` compares again, so this write must
    // not make it throw.
    fs.writeFileSync(item.paths.primary, 'later');
    assertCurrent();
  }
});

test('a cancel, a lost session, a worker that runs on and a changed item fail the whole check', async (t) => {
  // The abort lets the primary hash finish and is noticed before the next file is hashed. The
  // timeout fails the check only because its worker has not drained. The last two cases hash
  // normally and are caught by the final comparison of the item and its baselines.
  const cases: [(item: CustodyItem, controller: AbortController) => unknown, string][] = [
    [(_item, controller) => controller.abort(), 'FILE_JOB_CANCELED'],
    [failingWith('FILE_JOB_CANCELED'), 'FILE_JOB_CANCELED'],
    [
      () => Promise.reject(markFileJobAuthorityRefusal(new QelError('UNAUTHENTICATED', ''))),
      'UNAUTHENTICATED',
    ],
    [failingWith('FILE_JOB_TIMEOUT', { workerDrainIncomplete: true }), 'FILE_JOB_TIMEOUT'],
    [({ set }) => set('attachment_path', null), 'CUSTODY_SOURCE_CHANGED'],
    [({ logPhoto }) => logPhoto(), 'CUSTODY_SOURCE_CHANGED'],
  ];
  for (const [meanwhile, code] of cases) {
    const [item, controller] = [openCustodyItem(t), new AbortController()];
    const verify = disturbed(() => meanwhile(item, controller));
    await assert.rejects(check(item, verify, { signal: controller.signal }), { code });
  }
});
