/*
 * Starts the built application as real processes and checks how it starts, ends and fails. The
 * tests judge mostly from outside: by exit code, output, dialogs, the leases in the workspace, and
 * the process list, where the path of the local folder tells an application's processes from
 * others. Helper processes may outlive the host for a moment, so their end is waited for instead
 * of being asserted at once.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { builtFile } from '../../app/src/utils/build-folder.ts';
import { askOne, setUp } from '../access/ask-host.ts';
import { onWindows } from '../lacking.ts';
import { launchHost, newFolder, openApp } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';

/**
 * Both commands print whole command lines, in which the folder can be found. Only `ps` puts the
 * process id and state in front.
 */
const LIST_PROCESSES: [program: string, args: string[]] = onWindows
  ? ['powershell', ['-NoProfile', '-Command', 'Get-CimInstance Win32_Process | ForEach-Object CommandLine']]
  : ['ps', ['-eo', 'pid,stat,args']];

/**
 * A process in state `Z` has ended and merely waits for its parent to collect it, so it does not
 * count: a line `412 Z+ …` is dropped, `412 Sl …` stays.
 */
const processesOf = (folder: string): string[] =>
  execFileSync(...LIST_PROCESSES, { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(folder) && !/^\s*\d+ Z/.test(line));

/**
 * Throws if the folder is missing, so an empty list means that the folder is there and holds no
 * lease.
 */
const leasesIn = (workspace: string) => readdirSync(join(workspace, 'qel-data/.qel-coordination/instances'));

test('a closed window leaves no process, no lease and no open database', async (t) => {
  const app = await openApp(t);
  await askOne(app.page, 'qel:bootstrap', { token: await setUp(app.page) });
  assert.equal(leasesIn(app.workspace).length, 1);

  assert.equal(await app.close(), 0);
  assert.deepEqual(leasesIn(app.workspace), []);
  // SQLite removes its `-wal` and `-shm` files when the last connection closes properly, so such a
  // name in this list would tell of a database left open.
  const files = readdirSync(join(app.workspace, 'qel-data'));
  assert.deepEqual(files.filter((name) => name.includes('.sqlite')).sort(), [
    'qel-auth.sqlite',
    'qel.sqlite',
  ]);
  await waitFor('the end of all its processes', () => processesOf(app.local).length === 0);
  assert.match(readFileSync(join(app.local, 'qel-data/logs/app.log'), 'utf8'), /Application quitting\./);
});

test('a killed host takes its browser along, and the next start works', async (t) => {
  const first = await openApp(t);
  // SIGKILL gives the host no chance to run any code, so the browser has to end without the host's
  // help.
  first.process.kill('SIGKILL');
  await first.ended;
  // Given the folders of the first application, so it meets whatever the killed host left there.
  const next = await openApp(t, first);
  assert.equal(await next.close(), 0);
  await waitFor('the end of all its processes', () => processesOf(first.local).length === 0);
});

test('a second launch leaves the running application alone', async (t) => {
  const first = await openApp(t);
  const second = launchHost(first);
  assert.equal(await second.ended, 0);
  // Still one lease: the second launch has neither added its own nor removed that of the first.
  assert.equal(leasesIn(first.workspace).length, 1);
  await waitFor('the log entry', () => first.output().includes('Second instance launch blocked'));
});

test('a long home folder and a missing locale keep nobody from choosing a file', async (t) => {
  const local = join(newFolder('local'), 'DOMAIN.EXAMPLE.ORG', 'a-user-whose-name-is-as-long-as-this');
  // Empty variables count as unset, which leaves a program with the plain `C` locale. The umlauts
  // in the file's path have to survive that.
  const { page } = await openApp(t, { local, environment: { LC_ALL: '', LC_CTYPE: '', LANG: '' } });
  const file = join(newFolder('fälle'), 'größe.txt');
  writeFileSync(file, '');
  // The input is never put into the document; it just carries the chosen file to
  // `getPathForDroppedFile`.
  const input = await page.evaluateHandle(() =>
    Object.assign(document.createElement('input'), { type: 'file' }),
  );
  await input.uploadFile(file);
  assert.equal(await page.evaluate(({ files }) => qelApi.getPathForDroppedFile(files?.[0]), input), file);
});

test('without a screen, the terminal says what a start needs', {
  skip: process.platform !== 'linux' && 'only Linux runs without one',
}, () => {
  const folders = ['--workspace', newFolder('workspace'), '--local', newFolder('local')];
  // Empty values hide the screen that the machine running the tests may have.
  const { status, stderr } = spawnSync(process.execPath, [builtFile('main.js'), ...folders], {
    env: { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '' },
    encoding: 'utf8',
  });
  // With the `m` flag the sentence may stand on any line, among other output.
  assert.match(stderr, /^Kestrune needs a desktop .* `xvfb-run \.\/start`\.$/m);
  assert.equal(status, 1);
});

test('a start that is broken off ends without a word', {
  skip: onWindows && 'no signal asks a process there to end',
}, async () => {
  const app = launchHost();
  await waitFor('the start', () => app.output().includes('Application starting.'));
  app.process.kill();
  // A process that SIGTERM ends by default has no exit code, so 0 shows that the host handled the
  // signal and ended by itself.
  assert.equal(await app.ended, 0);
  assert.deepEqual(app.shownDialogs(), []);
  assert.deepEqual(leasesIn(app.workspace), []);
});

describe('a start that fails says why, and ends with code 1', () => {
  // Puts an empty file where the application expects a folder, so that no folder can be made or
  // opened there.
  const blocked = (name: string) => {
    const file = join(newFolder('blocked'), name);
    writeFileSync(file, '');
    return file;
  };
  const maintained = () => {
    const workspace = newFolder('workspace');
    mkdirSync(join(workspace, 'qel-data/.qel-coordination/maintenance.lock'), { recursive: true });
    return workspace;
  };
  // The options are functions, so folders are made when a test runs and not when the table is
  // built.
  const starts: [what: string, options: () => Parameters<typeof launchHost>[0], sentence: RegExp][] = [
    [
      'a file in place of the workspace',
      () => ({ workspace: blocked('ws') }),
      /cannot open its shared workspace at .*QEL_WORKSPACE_UNAVAILABLE/s,
    ],
    [
      'a file in place of the local folder',
      () => ({ local: blocked('local') }),
      /cannot initialize its LocalAppData state/,
    ],
    [
      'a local folder that takes no profile',
      () => {
        const local = newFolder('local');
        mkdirSync(join(local, 'session-data'));
        // Chromium keeps its profile in a folder named `Default`, which cannot be created while a
        // file has that name.
        writeFileSync(join(local, 'session-data/Default'), '');
        return { local };
      },
      /cannot write to .*free space.*QEL_LOCAL_APP_DATA_UNAVAILABLE/s,
    ],
    ['no browser', () => ({ environment: { PATH: '/nowhere' } }), /needs Chromium/],
    [
      'a map gateway without its token',
      () => ({ environment: { MAP_GATEWAY_ORIGIN: 'https://maps.example' } }),
      /application access token is required.*QEL_MAP_GATEWAY_INVALID/s,
    ],
    [
      'a workspace under maintenance',
      () => ({ workspace: maintained() }),
      /maintenance is in progress\. Wait.*QEL_WORKSPACE_MAINTENANCE_ACTIVE/s,
    ],
  ];
  for (const [what, options, sentence] of starts) {
    test(what, async () => {
      const app = launchHost(options());
      assert.equal(await app.ended, 1);
      // One dialog and no more. If none was shown, `shown` is undefined and the match below fails.
      const [shown, ...more] = app.shownDialogs();
      assert.deepEqual(more, []);
      assert.match(JSON.stringify(shown?.dialog), sentence);
      await waitFor('the end of all its processes', () => processesOf(app.local).length === 0);
    });
  }
});
