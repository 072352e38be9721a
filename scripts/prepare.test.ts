/*
 * Checks what the functions of `prepare.mjs` write to stderr on Linux when programs are there, can
 * be replaced or are missing. Each test hands `complaint` a snippet, which runs in a Node.js
 * process of its own with a changed environment.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { projectFolder } from '../tests/build-program.ts';

const onLinux = { skip: process.platform !== 'linux' && 'only Linux is asked for programs' };
/** What the installer says when it is called so. */
function complaint(call: string, env: NodeJS.ProcessEnv): string {
  const module = pathToFileURL(join(projectFolder(), 'scripts/prepare.mjs')).href;
  const script = `import { prepare, run } from '${module}'; ${call}`;
  const options = { env: { ...process.env, ...env }, encoding: 'utf8' } as const;
  // Node.js is started by its full path, so it runs even when `env` empties PATH.
  return spawnSync(process.execPath, ['--input-type=module', '-e', script], options).stderr;
}

test('a start is content with any browser that the application takes', onLinux, () => {
  /** Without `apt-get`, nothing is installed. */
  const complaintWith = (browser: string, KESTRUNE_BROWSER = '') => {
    // PATH is this folder alone, so the computer's own programs don't count. An empty file with
    // the right name is enough to be found.
    const PATH = mkdtempSync(join(tmpdir(), 'path-'));
    for (const name of ['zenity', 'xdg-open', 'gdbus', 'ffmpeg', browser])
      writeFileSync(join(PATH, name), '');
    return complaint('await (await prepare()).programs', { PATH, KESTRUNE_BROWSER });
  };
  assert.equal(complaintWith('google-chrome'), '');
  // The setting helps only if its file exists: `process.execPath` does, `/nowhere` doesn't.
  assert.equal(complaintWith('another', process.execPath), '');
  assert.match(complaintWith('another', '/nowhere'), /missing: chromium\nGoogle Chrome can replace/);
});

test('a start that lacks npm says so', onLinux, () => {
  assert.equal(complaint("await run('npm', ['ci'])", { PATH: '' }), 'The program npm is missing.\n');
});
