/*
 * Builds the package, starts its executable on a virtual screen with development options, and
 * checks that these have no effect. The data must land in the home folder, not in the folders that
 * the options name, and a kill must end the program in an orderly way.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { projectFolder } from '../build-program.ts';
import { newFolder } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';
import { openRealScreen } from './real-screen.ts';

test('a packaged application shows its window and takes no development option', async (t) => {
  const made = execFileSync(process.execPath, [join(projectFolder(), 'scripts', 'package.mjs')], {
    encoding: 'utf8',
  });
  const { environment, xdotool } = await openRealScreen(t);
  const [home, workspace, local] = ['home', 'workspace', 'local'].map(newFolder) as [string, string, string];
  const host = spawn(
    join(made.trim(), 'kestrune'),
    ['--headless', '--devtools', '--workspace', workspace, '--local', local],
    {
      env: { ...process.env, ...environment, HOME: home, XDG_CONFIG_HOME: home },
      stdio: ['ignore', 'pipe', 'pipe'],
    },
  );
  let output = '';
  for (const stream of [host.stdout, host.stderr]) stream.on('data', (text) => (output += text));
  t.after(() => void host.kill());

  // xdotool fails while no window matches. The empty string counts as not found, so `waitFor` asks
  // again.
  const search = () => xdotool('search', '--onlyvisible', '--name', '^Kestrune$').catch(() => '');
  await waitFor('the window on the screen', search);
  assert.ok(existsSync(join(home, 'Kestrune', 'qel-data', 'qel-auth.sqlite')));
  assert.deepEqual(
    [workspace, local].filter((folder) => existsSync(join(folder, 'qel-data'))),
    [],
  );
  host.kill();
  // Exit code 0 without a signal means that the program handled the request to end. `close` comes
  // after both streams have ended, so `output` is complete for the next check.
  assert.deepEqual(await once(host, 'close'), [0, null]);
  assert.doesNotMatch(output, /devtools:/);
});
