/*
 * Ends a session at one check after another while the database is encrypted, decrypted or reset,
 * and compares the workspace before and after. loseSession runs the work under an authority that
 * starts to refuse at a chosen check, and stateOf sums up what has to be unchanged. The passphrase
 * in memory belongs to the whole process, so each round clears it before making a new workspace.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import {
  disableCaseDbEncryption,
  enableCaseDbEncryption,
} from '../../app/src/ipc/backup/encryption-change.ts';
import {
  getCaseDbEncryptionStatus,
  setRuntimeCaseDbPassphrase,
} from '../../app/src/ipc/workspace/encryption/case-db-security.ts';
import type { ChannelName } from '../../app/src/shared/channels/index.ts';
import {
  assertRegisteredFileJobResource,
  createFileJobAuthority,
  runWithFileJobAuthority,
} from '../../app/src/utils/files/index.ts';
import { newFolder } from '../open-app.ts';
import { openForMaintenance, openForReset } from '../workspace/maintained-workspace.ts';

const change = { requestedBy: 'ann', passphrase: 'correct horse', rememberOnDevice: false };

/** Runs the work as a request whose session ends before the n-th check. Returns whether it was checked so often. */
async function loseSession(channel: ChannelName, check: number, work: () => Promise<unknown>) {
  // Counts the calls of assertCurrent and of revalidate together. With check 3, the first two
  // pass, and the third and all later ones throw.
  let checks = 0;
  const assertCurrent = () => {
    if (++checks >= check) throw new Error('Not authenticated');
    assertRegisteredFileJobResource(authority);
    return { actor: 'ann' };
  };
  // assertCurrent refers to this constant, so it must not get past its count before the assignment
  // is done.
  const authority = createFileJobAuthority({
    channel,
    request: { window: {}, frame: 'main' },
    session: null,
    assertCurrent,
    revalidate: async () => assertCurrent(),
  });
  // A rejection becomes a value, so callers can examine it in the same way as an answer that
  // reports an error.
  const outcome = await runWithFileJobAuthority(authority, async () => work().catch((error) => ({ error })));
  return { outcome, isLost: checks >= check };
}

/** What a user has of the workspace, and what should not be left behind. */
function stateOf({ dataDir, caseDb }: ReturnType<typeof openForMaintenance>) {
  const { enabled, unlocked, recoveryPending } = getCaseDbEncryptionStatus(dataDir);
  const titles = caseDb
    .ensureDb()
    .listCases()
    .map(({ title }) => title);
  // The dot after db_security stands for one more character: a file inside that folder counts as
  // left behind, the empty folder itself doesn't.
  const leftovers = readdirSync(dataDir, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /db_security.|\.qel-reset/.test(name),
  );
  return { enabled, unlocked, recoveryPending, titles, leftovers };
}

for (const channel of ['db:enableEncryption', 'db:disableEncryption', 'db:reset'] as const) {
  test(`a session that ends during maintenance leaves the workspace as it was: ${channel}`, async () => {
    const isEncrypted = channel !== 'db:enableEncryption';
    let isLost = true;
    let isLocked = false;
    let check = 1;
    // Goes on until a run ends before its check is reached. That run kept its session throughout,
    // so it must have changed the workspace.
    for (; isLost; check++) {
      setRuntimeCaseDbPassphrase(null);
      const dataDir = newFolder('lost');
      const context = openForMaintenance(dataDir);
      context.caseDb.ensureDb().createCase({ caseNo: 'C-1', title: 'Stolen boat' });
      if (isEncrypted) assert.ok((await enableCaseDbEncryption(context, change)).ok);
      const before = stateOf(context);
      // stateOf has opened the database again, so it is closed before a second context works on
      // the same folder.
      context.caseDb.closeLiveCaseDb({ strict: true });

      const host = openForReset(dataDir);
      const work = {
        'db:enableEncryption': () => enableCaseDbEncryption(host, change),
        'db:disableEncryption': () => disableCaseDbEncryption(host, change),
        'db:reset': host.reset,
      }[channel];
      const run = await loseSession(channel, check, work);
      isLost = run.isLost;
      if (isLost) {
        assert.match(JSON.stringify(run.outcome), /Not authenticated|Reset failed/);
        // Noted before the passphrase is put back, which stateOf needs to read the titles of an
        // encrypted database. The value of the last lost run is asserted after the loop.
        isLocked = !getCaseDbEncryptionStatus(dataDir).unlocked;
        if (isLocked) setRuntimeCaseDbPassphrase(change.passphrase);
        assert.deepEqual(stateOf(host), before, `lost at check ${check}`);
      } else {
        assert.notDeepEqual(stateOf(host), before);
      }
      host.caseDb.closeDb();
    }
    // The loop raises the number once more after the run that succeeds. If checks 1 and 2 are lost
    // and 3 is never reached, it ends at 4, so at least two runs must have been lost.
    assert.ok(check > 3, 'The session was hardly ever checked.');
    assert.equal(isLocked, isEncrypted, 'Whoever signs in next has the passphrase.');
  });
}

test('a change that fails for another reason leaves the database unlocked for its user', async () => {
  setRuntimeCaseDbPassphrase(null);
  const context = openForMaintenance(newFolder('failed'));
  assert.ok((await enableCaseDbEncryption(context, change)).ok);
  context.caseDb.closeLiveCaseDb({ strict: true });
  const before = stateOf(context);
  context.caseDb.closeLiveCaseDb({ strict: true });
  // Fails on the first call and puts the real function back, so the changed database doesn't open
  // but the restored one can. The host calls it through an arrow function, which picks up the
  // replacement.
  let runBootstrapOnce: typeof context.runBootstrapOnce = async () => {
    runBootstrapOnce = context.runBootstrapOnce;
    throw new Error('The new database does not open.');
  };
  const host = { ...context, runBootstrapOnce: () => runBootstrapOnce() };
  // No count reaches infinity, so the session lasts and the bootstrap is the only thing that
  // fails.
  const { outcome } = await loseSession('db:disableEncryption', Number.POSITIVE_INFINITY, () =>
    disableCaseDbEncryption(host, change),
  );
  assert.deepEqual(outcome, { ok: false, error: 'The new database does not open.' });
  assert.deepEqual(stateOf(context), before);
});
