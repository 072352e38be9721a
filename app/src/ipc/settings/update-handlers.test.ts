/*
 * Runs the update channels through the real handlers, update service, settings resolver and case
 * database against a local HTTPS server. `openWorkspace` builds what outlives a restart, and each
 * `start` puts fresh handlers and a fresh service on top of it, so a second `start` knows only
 * what the database and the updates folder kept. Tests swap entries in `routes` to change what is
 * published, and replace methods on `publisher` to change the signature that is found. The updates
 * folder is common to all workspaces and emptied at each opening, so these tests must run one
 * after another.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { updatesFolder } from '../../updates/installer-record.ts';
import { createReleaseService } from '../../updates/release-service.ts';
import {
  INSTALLER,
  INSTALLER_SHA256,
  openHttpsServer,
  type Route,
  SIGNATURE,
  trustedPublisher,
} from '../../updates/test-releases.ts';
import { verifyDownloadedInstallerIntegrity } from '../../updates/update-integrity.ts';
import { createUpdateService, type UpdateServiceNeeds } from '../../updates/update-service.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import { createSessionHooks } from '../access/session-hooks.ts';
import { createIpcMutationService } from '../ipc-mutation-service.ts';
import { createSettingsResolver } from '../workspace/settings-resolver.ts';
import { openTestCaseDatabase } from '../workspace/test-case-database.ts';
import { registerSettingsHandlers } from './settings-handlers.ts';
import { registerUpdateHandlers } from './update-handlers.ts';

/** A workspace on version 1.0.0 and a server that publishes 2.0.0. Each `start` is a new run of the application. */
async function openWorkspace(t: TestContext) {
  // The folder does not depend on `dataDir`, so installers left by an earlier test would spoil the
  // file counts below.
  rmSync(updatesFolder(), { recursive: true, force: true });
  const { routes, requested, origin } = await openHttpsServer(t);
  const dataDir = mkdtempSync(join(tmpdir(), 'updates-'));
  const caseDb = openTestCaseDatabase(dataDir);
  t.after(() => caseDb.closeDb());
  const { ensureDb } = caseDb;
  // Kept as one shared object, because tests replace its method after the service has been built.
  const publisher = trustedPublisher();
  const opened: string[] = [];
  const quit = Promise.withResolvers<void>();

  // The name carries a parent path, an accented letter and an upper-case extension, to show that a
  // published name is reduced to a plain file name and still recognised as an installer.
  const file = { name: '../Sétup.MSI', url: `${origin}/setup`, checksum: INSTALLER_SHA256, secured: true };
  // The first argument changes the release, the second its installer file. A text file stands
  // first in the list, so taking the first file blindly would fail.
  const release = (change: object = {}, fileChange: object = {}) => ({
    version: '2.0.0',
    files: [
      { name: 'notes.txt', url: origin },
      { ...file, ...fileChange },
    ],
    ...change,
  });
  const publishing =
    (...releases: object[]): Route =>
    (response) =>
      response.end(JSON.stringify({ releases }));
  routes['/releases'] = publishing(release());
  routes['/setup'] = (response) => response.end(INSTALLER);

  // The overrides are spread last in the service's needs, so a test can replace a single one, such
  // as the version or the timeout.
  function start(change: Partial<UpdateServiceNeeds> = {}) {
    const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
    // Collects the handlers of both registrations in one record and ignores the channel table, so
    // `ask` calls them directly.
    const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
    const sessionHooks = createSessionHooks();
    // Registered before the settings handlers, which need the returned `invalidate`.
    const updates = registerUpdateHandlers({ attach, caseDb, sessionHooks, beforeQuit() {} }, async () =>
      createUpdateService({
        currentVersion: '1.0.0',
        system: { platform: 'win32', arch: 'x64' },
        releases: createReleaseService(`${origin}/releases`),
        approvedDomain: 'localhost',
        verifyInstallerIntegrity: (expected) => verifyDownloadedInstallerIntegrity(expected, publisher),
        openPath: async (path) => void opened.push(path),
        quit: quit.resolve,
        ...change,
      }),
    );
    const settings = createSettingsResolver({ ensureDb, getDefaultEvidenceRoot: () => dataDir });
    const results = createIpcMutationService({ ensureDb, logger: logFor('test') });
    registerSettingsHandlers({ attach, caseDb, settings, results }, updates);
    // This `assertCurrent` never throws, so a refusal after `signOut` has to come from the
    // invalidation that the sign-out hook triggers.
    const call = { actor: 'Ann', session: { role: 'admin' }, assertCurrent() {} } as Call;
    const ask = async (channel: string, payload = {}) => Object(await handlers[channel]?.(payload, call));
    return {
      status: () => ask('updates:getStatus'),
      check: () => ask('updates:checkNow'),
      download: () => ask('updates:downloadInstaller'),
      launch: (filePath = '') => ask('updates:launchInstaller', { filePath }),
      prefer: (value: object) => ask('settings:set', { key: 'updates', value }),
      // Returns the array of hook results, which is truthy; a later test relies on that.
      signOut: () => sessionHooks.signedOutHooks.map((hook) => hook()),
    };
  }

  // Reads the row itself rather than an answer, to show what was really saved.
  const stored = () => Object(ensureDb().getSetting('updates'));
  return {
    routes,
    requested,
    caseDb,
    publisher,
    opened,
    quit: quit.promise,
    release,
    publishing,
    start,
    stored,
  };
}

test('an update is checked, downloaded, kept across a restart and launched', async (t) => {
  const { start, stored, opened, quit, requested } = await openWorkspace(t);
  const first = start();
  await assert.rejects(first.download(), /not permitted by the current update check/);
  // Two checks started together share one request: `requested` holds `/releases` once and both get
  // the same answer.
  const [offer, joined] = await Promise.all([first.check(), first.check()]);
  assert.deepEqual(
    [offer.check.message, joined, requested],
    ['Version 2.0.0 is available.', offer, ['/releases']],
  );
  // The download address stays out of what is sent to the caller.
  assert.doesNotMatch(JSON.stringify(offer), /localhost/);

  // The second download takes the place of the first, whose file is removed.
  const replaced = await first.download();
  const { filePath, fileName } = await first.download();
  assert.deepEqual([dirname(filePath), fileName], [updatesFolder(), '.._S_tup.MSI']);
  assert.equal(existsSync(replaced.filePath), false);

  // The new run finds the installer through the saved record, and its own check confirms it.
  const second = start();
  assert.equal((await second.check()).lastDownloaded.filePath, filePath);
  await assert.rejects(second.launch(replaced.filePath), /did not match the downloaded update/);
  // A status request made during the launch must not disturb it or bring the record back.
  const [launch] = await Promise.all([second.launch(filePath), second.status()]);
  await quit;
  assert.deepEqual([launch.launched, opened, stored().lastDownloadedInstaller], [true, [filePath], null]);
});

test('a check judges what is published', async (t) => {
  const { start, routes, release, publishing } = await openWorkspace(t);
  const { check } = start();
  const beta = release({ version: '3.0.0-rc.1' });
  // Higher versions that a stable Windows x64 installation must pass over: a prerelease, a beta
  // channel and another platform.
  const elsewhere = [
    beta,
    release({ version: '4.0.0', channel: 'beta' }),
    release({ version: '5.0.0', platform: 'linux-x64' }),
  ];
  // In the first row 2.10.0 beats 2.0.0 although 3, 4 and 5 are also published. Build metadata
  // does not make a version newer, so `1.0.0+b` equals the running 1.0.0. The prerelease that
  // calls itself stable is an error rather than skipped, and `secured` must be the boolean, not
  // the text `'true'`.
  const rows: [Route, string, RegExp][] = [
    [
      publishing(release(), release({ version: '2.10.0' }), ...elsewhere),
      'update_available',
      /^Version 2.10.0 /,
    ],
    [publishing(release({ version: '1.0.0+b' })), 'up_to_date', /^No newer stable .* for windows-x64 yet/],
    [publishing(...elsewhere), 'up_to_date', /^No published stable release/],
    [publishing({ ...beta, channel: 'stable' }), 'error', /^A prerelease update cannot/],
    [publishing(release({ version: 'v2' })), 'error', /semantic version format/],
    [publishing(release({}, { name: 'a.exe.zip' })), 'error', /does not contain a Windows installer/],
    [publishing(release({}, { secured: 'true' })), 'error', /not marked as secured/],
    [publishing(release({}, { url: 'http://localhost/a' })), 'error', /approved download address/],
    [(response) => response.end('<html>'), 'error', /could not be read/],
    [(response) => response.writeHead(503).end(), 'error', /^Unexpected update status \(503\)/],
  ];
  // One run serves all rows, so a result must not carry over from the row before. Only an offer
  // may report that a download is ready.
  for (const [route, state, message] of rows) {
    routes['/releases'] = route;
    const result = (await check()).check;
    assert.match(result.message, message);
    assert.deepEqual([result.state, result.downloadReady], [state, state === 'update_available']);
  }
});

test('an unanswered check keeps the installer; another release drops it', async (t) => {
  const { start, routes, release, publishing } = await openWorkspace(t);
  const app = start();
  await app.check();
  await app.download();
  // Sends the start of an answer and never ends it, so the check runs into its 50 ms limit.
  routes['/releases'] = (response) => response.write('{');
  const { check, lastDownloaded } = await start({ checkTimeoutMs: 50 }).check();
  assert.deepEqual([check.state, lastDownloaded.releaseVersion], ['unavailable', '2.0.0']);
  assert.match(check.message, /did not respond/);

  // The version is still 2.0.0, but another checksum makes it another release. The server still
  // sends the old bytes, so the download fails as well.
  routes['/releases'] = publishing(release({}, { checksum: '0'.repeat(64) }));
  assert.equal((await app.check()).lastDownloaded, null);
  await assert.rejects(app.download(), /failed checksum verification/);
  assert.equal(readdirSync(updatesFolder()).length, 1);
});

test('a saved result holds only for its version and channel, and authorises no installer', async (t) => {
  const { start, stored } = await openWorkspace(t);
  const app = start();
  await app.check();
  await app.download();
  // Without a check of its own, the new run shows the saved offer but neither permits a download
  // nor reports the installer, and the status request clears the record.
  const { check, lastDownloaded } = await start().status();
  assert.deepEqual([check.state, check.downloadReady, lastDownloaded], ['update_available', false, null]);
  assert.equal(stored().lastDownloadedInstaller, null);
  // The result was saved by 1.0.0, so a run on 2.0.0 starts from idle.
  assert.equal((await start({ currentVersion: '2.0.0' }).status()).check.state, 'idle');

  const outside = join(dirname(updatesFolder()), 'other.exe');
  writeFileSync(outside, INSTALLER);
  // The record claims its own permission and points outside the updates folder. It is dropped, and
  // saving the preferences also discards the last result.
  await app.prefer({ ...stored(), lastDownloadedInstaller: { filePath: outside, updateAllowed: true } });
  assert.deepEqual([stored().lastDownloadedInstaller, (await app.status()).check.state], [null, 'idle']);
});

test('a check that is overtaken stores nothing', async (t) => {
  const { start, routes, stored, publishing, release, caseDb } = await openWorkspace(t);
  const app = start();
  // The event runs after the request has arrived and before the answer goes out, so it falls in
  // the middle of the check.
  function duringCheck(event: () => unknown) {
    routes['/releases'] = async (response) => {
      await event();
      publishing(release())(response);
    };
    return app.check();
  }
  for (const event of [() => app.prefer({ channel: 'stable' }), app.signOut]) {
    assert.match((await duringCheck(event)).check.message, /^Update check was invalidated/);
  }
  // Closing the database rejects the check, whereas the two events above still give an answer with
  // a message.
  await assert.rejects(duringCheck(caseDb.closeLiveCaseDb), { code: 'FILE_JOB_RESOURCE_CHANGED' });
  assert.equal(stored().lastResultState, 'idle');
});

test('signing out stops a download or a launch', async (t) => {
  const { start, routes, publisher, opened } = await openWorkspace(t);
  const app = start();
  await app.check();
  const { filePath } = await app.download();
  // Signs out while the signature is being read, then returns the valid signature, so that the
  // sign-out alone explains the refusal.
  publisher.getWindowsSignature = async () => app.signOut() && SIGNATURE;
  await assert.rejects(app.launch(), /not permitted anymore/);

  // The callback signs out once half the text has been written, and the response never ends. The
  // other route delivers everything, so there the sign-out comes from the signature step.
  const signOutHalfway: Route = (response) => response.write('half', app.signOut);
  for (const route of [(response) => response.end(INSTALLER), signOutHalfway] satisfies Route[]) {
    routes['/setup'] = route;
    // Signing out voids the previous check, so each download needs a new one.
    await app.check();
    await assert.rejects(app.download(), /not permitted anymore/);
  }
  assert.deepEqual(
    [opened, readdirSync(updatesFolder()).map((name) => join(updatesFolder(), name))],
    [[], [filePath]],
  );
});

test('an installer that changed since its download is deleted, not launched', async (t) => {
  const { start, publisher, opened, stored } = await openWorkspace(t);
  const app = start();
  // The replacement stays in force for the rest of the test, so its row stands last.
  function changeSigner(): void {
    publisher.getWindowsSignature = async () => ({ ...SIGNATURE, thumbprint: 'B'.repeat(40) });
  }
  const rows: [(path: string) => void, RegExp][] = [
    [(path) => writeFileSync(path, INSTALLER.toUpperCase()), /failed checksum verification/],
    [rmSync, /path is not valid anymore/],
    [changeSigner, /publisher changed after verification/],
  ];
  // One check covers all three rows: a refused launch does not take away the permission to
  // download again.
  await app.check();
  for (const [tamper, refusal] of rows) {
    const { filePath } = await app.download();
    tamper(filePath);
    await assert.rejects(app.launch(), refusal);
    assert.deepEqual([existsSync(filePath), stored().lastDownloadedInstaller, opened], [false, null, []]);
  }
});

test('a failed store hides neither a download nor a launch', async (t) => {
  const { start, caseDb, opened } = await openWorkspace(t);
  const app = start();
  await app.check();
  // SQLite now rejects writes. This must follow the check, whose own save is not guarded against
  // failure.
  caseDb.ensureDb().db.pragma('query_only = ON');
  const { filePath } = await app.download();
  // The launch works from the record in the service's memory, as none could be stored.
  await app.launch();
  assert.deepEqual(opened, [filePath]);
});
