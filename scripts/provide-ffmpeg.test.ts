/*
 * Plays a winget installation with shell scripts and checks that `provideFfmpeg` copies the
 * programs from it. The fake `winget` creates the package folder only when it is called, so the
 * search has to be repeated afterwards, below LOCALAPPDATA. The call runs in a process of its own,
 * which gets the changed environment.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { projectFolder } from '../tests/build-program.ts';
import { onWindows } from '../tests/lacking.ts';

test('FFmpeg is found where winget has just installed it', {
  skip: onWindows && 'winget is a shell script',
}, () => {
  const folder = mkdtempSync(join(tmpdir(), 'ffmpeg-'));
  const installed = join(folder, 'Microsoft/WinGet/Packages/Gyan.FFmpeg.Essentials_x/ffmpeg-8/bin');
  const program = (path: string, lines: string) => {
    writeFileSync(path, `#!/bin/sh\n${lines}\n`);
    chmodSync(path, 0o755);
  };
  mkdirSync(join(folder, 'path'));
  // The programs must exit with 0, because `copyWorking` removes a copy that fails on `-version`.
  program(join(folder, 'works'), 'exit 0');
  const copies = ['ffmpeg.exe', 'ffprobe.exe'].map((name) => `cp '${folder}/works' '${installed}/${name}'`);
  program(join(folder, 'path/winget'), [`mkdir -p '${installed}'`, ...copies].join('\n'));

  const module = pathToFileURL(join(projectFolder(), 'scripts/provide-ffmpeg.mjs')).href;
  const call = `import { provideFfmpeg } from '${module}'; provideFfmpeg('${folder}/build');`;
  // The fake `winget` comes first on PATH; the real PATH stays behind it for `mkdir` and `cp`.
  const env = {
    ...process.env,
    LOCALAPPDATA: folder,
    PATH: [join(folder, 'path'), process.env.PATH].join(delimiter),
  };
  const { stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', call], {
    env,
    encoding: 'utf8',
  });
  assert.equal(stderr, '');
  assert.ok(existsSync(join(folder, `build/resources/ffmpeg/win32-${process.arch}/ffprobe.exe`)));
});
