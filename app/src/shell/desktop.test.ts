/*
 * Checks how files are opened and revealed, without a real file manager or PowerShell. Each test
 * passes a fake `run` that records or checks its arguments and reports exit code 1, so the failure
 * paths are taken. The path under test is a real file, because a missing one is refused before
 * anything runs.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { onWindows } from '../../../tests/lacking.ts';
import { openPath, revealPath } from './desktop.ts';
import type { RunProgram } from './run-program.ts';

/** A file whose name a shell would split or expand. */
function oddFile() {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-'));
  const path = join(folder, "a, b & $(c) 'é'.txt");
  writeFileSync(path, '');
  return { folder, path };
}

test('a file that the file manager cannot select is shown in its folder', {
  skip: onWindows && 'the handler is a shell script',
}, async (t) => {
  const { folder, path } = oddFile();
  const handler = join(folder, 'xdg-open');
  writeFileSync(handler, `#!/bin/sh\nprintf %s "$1" >> '${folder}/opened'\n`);
  chmodSync(handler, 0o755);
  const search = process.env.PATH;
  process.env.PATH = `${folder}${delimiter}${search}`;
  t.after(() => {
    process.env.PATH = search;
  });

  const asked: unknown[] = [];
  const run: RunProgram = async (_program, args) => {
    // The second to last argument is the JSON list of file URLs; an empty string argument follows
    // it.
    asked.push(args.at(-2));
    return { code: 1, output: '', complaint: '' };
  };
  await revealPath(path, { platform: 'linux', run });
  assert.deepEqual(asked, [`["file://${folder}/a,%20b%20&%20$(c)%20'%C3%A9'.txt"]`]);
  // The handler writes no line break, so a second call would also break this equality.
  assert.equal(readFileSync(join(folder, 'opened'), 'utf8'), folder);
});

test('on Windows a path is never part of a command, and a failure is told', async () => {
  const { path } = oddFile();
  for (const [act, code] of [
    [openPath, 'FILE_NOT_OPENED'],
    [revealPath, 'FILE_NOT_SHOWN'],
  ] as const) {
    const run: RunProgram = async (program, args, needs) => {
      assert.match(program, /^[A-Z]:\\.*\\powershell\.exe$/);
      assert.ok(!args.join(' ').includes('a, b'));
      assert.equal(needs?.environment?.KESTRUNE_PATH, path);
      return { code: 1, output: '', complaint: '' };
    };
    await assert.rejects(act(path, { platform: 'win32', run }), { code });
    // The missing file must be refused before `run`, whose check of the path would otherwise fail
    // with another error.
    await assert.rejects(act(`${path}.gone`, { platform: 'win32', run }), { code: 'FILE_MISSING' });
  }
});
