/*
 * Runs `planted-paths.ts` in a process of its own, with `note-looks.ts` loaded before it, and
 * judges by the calls noted.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { buildProgram } from '../build-program.ts';
import { newFolder } from '../open-app.ts';

test('nothing looks at a file on another computer because the database names it', async () => {
  const preload = await buildProgram('note-looks', "import './tests/workspace/note-looks.ts';");
  const program = await buildProgram('planted-paths', "import './tests/workspace/planted-paths.ts';");
  const looks = join(newFolder('looks'), 'looks.txt');
  execFileSync(process.execPath, [`--import=${pathToFileURL(preload)}`, program, newFolder('planted')], {
    env: { ...process.env, LOOKS_FILE: looks },
    stdio: 'ignore',
  });
  // `.` stops at a line break, so the notes must consist of one line: the program's own last look,
  // which proves that noting worked.
  assert.match(readFileSync(looks, 'utf8'), /^existsSync \/\/fs-server\/share\/noted .*\n$/);
});
