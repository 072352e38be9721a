import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { projectFolder } from '../tests/build-program.ts';

test('a start is content with any browser that the application takes', {
  skip: process.platform !== 'linux' && 'only Linux is asked for programs',
}, () => {
  const module = pathToFileURL(join(projectFolder(), 'scripts/prepare.mjs')).href;
  const call = `import { prepare } from '${module}'; await (await prepare()).programs;`;
  /** Without `apt-get`, nothing is installed. */
  const complaintWith = (browser: string, KESTRUNE_BROWSER = '') => {
    const PATH = mkdtempSync(join(tmpdir(), 'path-'));
    for (const name of ['zenity', 'xdg-open', 'gdbus', 'ffmpeg', browser])
      writeFileSync(join(PATH, name), '');
    const env = { ...process.env, PATH, KESTRUNE_BROWSER };
    return spawnSync(process.execPath, ['--input-type=module', '-e', call], { env, encoding: 'utf8' }).stderr;
  };
  assert.equal(complaintWith('google-chrome'), '');
  assert.equal(complaintWith('another', process.execPath), '');
  assert.match(complaintWith('another', '/nowhere'), /apt-get install chromium\nGoogle Chrome can replace/);
});
