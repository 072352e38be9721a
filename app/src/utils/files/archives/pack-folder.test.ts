/*
 * Tests the choice of a packing program and the running of one. The first group passes `win32` and
 * a fake runner that records commands, so no archive is made. The second starts real programs
 * through `commandRunner` and checks how failures and cancels come back. Both work in a
 * `sourceDir` that is new for each test.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { packFolder } from './pack-folder.ts';
import { type Command, commandRunner } from './run-command.ts';

let sourceDir: string;

beforeEach(() => {
  sourceDir = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'pack-')));
});

/**
 * The default `broken` matches only an empty program name, so nothing fails. A failing command
 * throws before it is recorded.
 */
async function pack(names: readonly string[], isStored: boolean, broken = /^$/) {
  for (const name of names) fs.writeFileSync(join(sourceDir, name), '');
  const commands: Command[] = [];
  const run = async (command: Command) => {
    if (broken.test(command.program)) throw new Error('No such program.');
    commands.push(command);
  };
  const packing = { sourceDir, archivePath: 'a.zip', file: 0, isStored };
  return { archiveMethod: await packFolder(packing, run, 'win32'), commands };
}

describe('on Windows a folder is packed', () => {
  // "photo number 0" to "photo number 999" have 15,890 characters, and 18,890 with the 3 that
  // `windowsTar` adds per name. That is over its limit of 16,000, so the names go through standard
  // input, or to the script if they aren't ASCII.
  const many = (name: string) => Array.from({ length: 1000 }, (_none, index) => `${name} number ${index}`);
  const rows: [how: string, names: readonly string[], isStored: boolean, method: string][] = [
    ['by tar, which gets the names', ['b', 'Ärger.txt'], false, 'windows-tar'],
    ['by tar, which gets many names as a list', many('photo'), true, 'windows-tar-store'],
    ['by the script when a list would garble them', many('Ärger'), false, 'powershell-dotnet-fallback'],
    ['by the script when tar would open one as an archive', ['@b'], false, 'powershell-dotnet-fallback'],
    ['by the script when tar would take one for an option', ['-b'], false, 'powershell-dotnet-fallback'],
  ];
  for (const [how, names, isStored, method] of rows) {
    test(how, async () => {
      const { archiveMethod, commands } = await pack(names, isStored);
      assert.equal(archiveMethod, method);
      assert.equal(commands.length, 1);
      const { args = [], input } = commands[0] ?? {};
      // Three spaces stand for the two quotes and the space that an argument may cost on the
      // command line.
      assert.ok(args.join('   ').length < 32_767);
      if (method.startsWith('windows-tar')) {
        const told = input?.split('\n') ?? args.slice(args.indexOf('--') + 1);
        assert.deepEqual([...told].sort(), [...names].sort());
      }
    });
  }

  test('by the script when tar fails, but not when files must stay as they are', async () => {
    const { archiveMethod } = await pack(['b'], false, /tar\.exe$/);
    assert.equal(archiveMethod, 'powershell-dotnet-fallback');
    // The script always compresses, so stored packing passes on tar's failure instead of falling
    // back.
    await assert.rejects(pack(['b'], true, /tar\.exe$/), /No such program/);
    await assert.rejects(pack(['@b'], true), /Windows ZIP Store support is unavailable/);
  });
});

describe('a command that makes an archive', () => {
  const run = commandRunner(new AbortController().signal);

  test('tells why it failed', async () => {
    const program = 'sh';
    await assert.rejects(run({ program, args: ['-c', 'echo "It  is\nbroken." >&2; exit 3'] }), {
      code: 'FILE_JOB_COMMAND_FAILED',
      message: 'Archive creation failed. It is broken.',
    });
    // The shell kills itself, so there is no exit code.
    await assert.rejects(run({ program, args: ['-c', 'kill -9 $$'] }), { code: 'FILE_JOB_KILLED' });
    await assert.rejects(
      run({ program: 'no-such-program', args: [] }),
      /no-such-program could not be started/,
    );
  });

  test('tells of a full disk', async () => {
    fs.writeFileSync(join(sourceDir, 'a'), 'a');
    // Every write to this device fails as if the disk were full. The error code comes from what
    // zip prints about it.
    const file = fs.openSync('/dev/full', 'w');
    const packing = packFolder({ sourceDir, archivePath: '', file, isStored: false }, run);
    await assert.rejects(packing, { code: 'ENOSPC' });
    fs.closeSync(file);
  });

  test('is stopped by a cancel, and no other begins', async () => {
    const controller = new AbortController();
    const runUntil = commandRunner(controller.signal);
    // Not awaited, so that the abort arrives while the program runs.
    const running = runUntil({ program: 'sleep', args: ['60'] });
    controller.abort(new Error('Canceled.'));
    await assert.rejects(running, /Canceled/);
    await assert.rejects(runUntil({ program: 'touch', args: [join(sourceDir, 'late')] }), /Canceled/);
    // The refused `touch` would have left a file here.
    assert.deepEqual(fs.readdirSync(sourceDir), []);
  });
});
