/*
 * Starts real browsers through `launchBrowser` on fresh temporary profiles, to see when a profile
 * can be used again and which error codes a failed launch gives. The search for a browser runs on
 * made-up environments and files instead. `holderOf` turns a profile's lock into a process id, by
 * which the first test tells one browser from the next and kills it.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readlink, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { waitFor } from '../../../tests/wait-for.ts';
import { probeProcess } from '../utils/process-identity.ts';
import { quietBrowserFlags, windowFlags } from './browser-flags.ts';
import { findBrowser } from './find-browser.ts';
import { launchBrowser } from './launch-browser.ts';

/** The process that holds a profile; the browser records it in a dangling symbolic link. */
async function holderOf(profileFolder: string): Promise<number> {
  const lock = join(profileFolder, 'SingletonLock');
  // The link is missing until the browser has locked the profile, so a failed read counts as "not
  // yet".
  const name = await waitFor("the profile's lock", () => readlink(lock).catch(() => ''));
  // The link's target ends in the process id, and the host name before it may contain hyphens:
  // `my-pc-4242` gives 4242.
  return Number(name.split('-').at(-1));
}

const KILLS = 'a killed host leaves no browser behind, and after a kill of either the profile opens again';
test(KILLS, { timeout: 120_000 }, async () => {
  const profileFolder = await mkdtemp(join(tmpdir(), 'profile-'));
  // This host holds the other ends of the browser's descriptors 3 and 4, which close when it dies.
  // The interval keeps it running until then.
  const host = spawn(process.execPath, [
    '-e',
    `require('child_process').spawn(process.argv[1], process.argv.slice(2), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    setInterval(() => {}, 1000);`,
    findBrowser(),
    ...(await quietBrowserFlags(profileFolder)),
    ...windowFlags(true),
  ]);
  const orphan = await holderOf(profileFolder);
  host.kill('SIGKILL');
  await once(host, 'close');

  const options = { profileFolder, headless: true, devtools: false };
  // The kill hits only the host, so its browser may still hold the profile here; `launchBrowser`
  // waits up to 5 seconds for it to let go.
  const second = await launchBrowser(options);
  await waitFor("the end of the killed host's browser", () => probeProcess(orphan) === 'dead');
  // The first browser is dead by now, so the lock names the second. SIGKILL leaves it no time to
  // tidy up, and the third launch has to cope with what remains.
  process.kill(await holderOf(profileFolder), 'SIGKILL');
  await second.connection.closed;
  const third = await launchBrowser(options);
  await third.connection.close();
});

test('a profile that another browser keeps is told, and no blank window opens in that one', async () => {
  const profileFolder = await mkdtemp(join(tmpdir(), 'profile-'));
  const options = { profileFolder, headless: true, devtools: false };
  const first = await launchBrowser(options);
  const pages = async () => {
    const { targetInfos } = await first.connection.browser.send<{ targetInfos: readonly { type: string }[] }>(
      'Target.getTargets',
    );
    return targetInfos.filter(({ type }) => type === 'page').length;
  };
  const before = await pages();
  // While the profile counts as held, `untilFree` gives up after 5 seconds, before any second
  // browser is started that could hand a window to the first.
  await assert.rejects(launchBrowser(options), { code: 'QEL_BROWSER_PROFILE_IN_USE' });
  assert.equal(await pages(), before);
  await first.connection.close();
});

test('the browser is found where each system keeps it, and one that is missing is told', () => {
  const windows = {
    'ProgramFiles(x86)': 'C:\\Program Files (x86)',
    LOCALAPPDATA: 'C:\\Users\\a\\AppData\\Local',
  };
  // Only the path under LOCALAPPDATA exists, so the search has to go on past the folders that hold
  // nothing.
  const edge = 'C:\\Users\\a\\AppData\\Local\\Microsoft\\Edge\\Application\\msedge.exe';
  assert.equal(
    findBrowser('win32', windows, (path) => path === edge),
    edge,
  );
  for (const platform of ['win32', 'linux'] as const) {
    assert.throws(() => findBrowser(platform, windows, () => false), { code: 'QEL_BROWSER_MISSING' });
  }
});

test('the snap of Chromium counts as no browser, and one that is no snap counts beside it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'path-'));
  const [programs, snaps] = [join(folder, 'bin'), join(folder, 'snaps')];
  for (const path of [programs, snaps]) await mkdir(path);
  await writeFile(join(programs, 'snap'), '');
  // The link resolves to a file named `snap`, which gives it away; the script in the next step is
  // recognised by the `/snap/bin/` in its short text.
  await symlink(join(programs, 'snap'), join(snaps, 'chromium'));
  await writeFile(join(programs, 'chromium-browser'), '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  const find = () => findBrowser('linux', { PATH: `${snaps}:${programs}` });
  assert.throws(find, { code: 'QEL_BROWSER_MISSING' });
  await writeFile(join(programs, 'chromium'), '');
  assert.equal(find(), join(programs, 'chromium'));
});

test('the command line is too long for Windows to start the browser again by itself', async () => {
  assert.ok((await quietBrowserFlags('')).join(' ').length > 1024);
});

test('a browser that ends at once is told', async (t) => {
  const { KESTRUNE_BROWSER } = process.env;
  t.after(() => Object.assign(process.env, { KESTRUNE_BROWSER }));
  process.env.KESTRUNE_BROWSER = process.execPath; // It doesn't know a browser's flags.
  const profileFolder = await mkdtemp(join(tmpdir(), 'profile-'));
  // Node rejects the unknown flags with exit code 9, which is neither 0 nor 21, so the launch
  // fails without another start.
  const launch = launchBrowser({ profileFolder, headless: true, devtools: false });
  await assert.rejects(launch, { code: 'QEL_BROWSER_ENDED' });
});
