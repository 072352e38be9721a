import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { onWindows } from '../../../../tests/lacking.ts';
import { QelError } from '../../shared/errors.ts';
import { resolveRegistryProgramDataRoot, resolveWindowsWorkspaceRoot } from './windows-workspace-location.ts';

const ROOT = 'C:\\ProgramData\\Kestrune';
const MARKER = 'C:\\Program Files\\Kestrune\\qel-workspace-root.txt';

/**
 * What a case leaves out is taken from a correct installation, so a row names only what differs.
 */
interface Machine {
  executable?: string;
  /** The marker's text, or null where a link stands in its place. */
  marker?: string | null;
  registry?: string;
  /** Where the workspace root really leads. */
  realPath?: string;
  isFolder?: boolean;
  /**
   * The path at which `lstat` throws EPERM.
   */
  refuses?: string;
}

/**
 * Shaped like the output of reg.exe, with CRLF line ends and the name in lower case, which the
 * reader must accept. An empty value leaves nothing after the type, so no line matches.
 */
const programData = (value: string, type = 'REG_EXPAND_SZ') =>
  `\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\\ProfileList\r\n    programdata    ${type}    ${value}\r\n\r\n`;

function resolveOn({
  executable = 'C:\\Program Files\\Kestrune\\Kestrune.exe',
  marker = `${ROOT}\r\n`,
  registry = programData('%SystemDrive%\\ProgramData'),
  realPath,
  isFolder = true,
  refuses,
}: Machine): string {
  return resolveWindowsWorkspaceRoot({
    isPackaged: true,
    executablePath: executable,
    queryRegistry: () => registry,
    files: {
      lstat(path) {
        if (path === refuses) throw new QelError('EPERM', 'no');
        // Only the marker can be a file, and null makes it none, as `lstat` doesn't follow links.
        // `isFolder` matters for the root alone.
        return { isFile: () => path === MARKER && marker !== null, isDirectory: () => isFolder };
      },
      readText: (path) => (path === MARKER ? (marker ?? '') : assert.fail(`read ${path}`)),
      realPath: (path) => realPath ?? path,
    },
  });
}

describe('the workspace root of an installed build', () => {
  // The third entry is needed where the result isn't ROOT. The root comes back as the marker
  // spells it, once normalised: `c:/programdata/x/../kestrune` gives `c:\programdata\kestrune`,
  // though the registry says `C:\ProgramData`.
  const accepted: [what: string, machine: Machine, root?: string][] = [
    ['as installed', {}],
    ['a byte-order mark before the marker', { marker: `\uFEFF${ROOT}\\` }],
    ['letter case', { executable: 'c:\\program files\\KESTRUNE\\k.exe', realPath: ROOT.toUpperCase() }],
    ['the marker’s own spelling', { marker: 'c:/programdata/x/../kestrune' }, 'c:\\programdata\\kestrune'],
    [
      'a plain registry value on another drive',
      { marker: 'D:\\Data\\Kestrune', registry: programData('D:\\Data', 'REG_SZ') },
      'D:\\Data\\Kestrune',
    ],
  ];
  for (const [what, machine, root = ROOT] of accepted) {
    test(`accepted: ${what}`, () => assert.equal(resolveOn(machine), root));
  }

  // The message shows which rule refused. The first row also blocks the marker, so looking at it
  // before the program's folder would give the wrong message.
  const refused: [what: string, machine: Machine, message: RegExp][] = [
    [
      'a copy of the program, before anything is read',
      { executable: 'D:\\Kestrune\\Kestrune.exe', refuses: MARKER },
      /must run from its installer-managed/,
    ],
    ['a marker that is a link', { marker: null }, /cannot read its installer-managed/],
    ['a marker that can’t be read', { refuses: MARKER }, /cannot read its installer-managed/],
    ['an empty marker', { marker: ' \r\n' }, /invalid shared-workspace/],
    ['a share', { marker: '\\\\server\\share\\Kestrune' }, /invalid shared-workspace/],
    ['a share with slashes', { marker: '//server/share/Kestrune' }, /invalid shared-workspace/],
    ['a path without a drive', { marker: '\\ProgramData\\Kestrune' }, /invalid shared-workspace/],
    ['another folder', { marker: 'C:\\ProgramData\\Other' }, /unexpected shared-workspace/],
    ['another place for the right folder', { marker: 'D:\\Data\\Kestrune' }, /does not match the protected/],
    ['a registry without the value', { registry: programData('', 'REG_SZ') }, /invalid Windows ProgramData/],
    ['a variable that any user can set', { registry: programData('%ProgramFiles%\\x') }, /cannot expand/],
    ['a share in the registry', { registry: programData('\\\\server\\x') }, /invalid local Windows path/],
    ['a root that is a junction', { isFolder: false }, /redirected/],
    ['a root that leads elsewhere', { realPath: 'D:\\Kestrune' }, /redirected/],
  ];
  for (const [what, machine, message] of refused) {
    // `causeCode` stays null even where the marker gave EPERM, so the caller doesn't take a broken
    // installation for an account without access.
    test(`refused: ${what}`, () =>
      assert.throws(() => resolveOn(machine), {
        code: 'QEL_PROGRAMDATA_UNAVAILABLE',
        message,
        causeCode: null,
      }));
  }

  test('a root that may not be looked at tells why and where', () => {
    // Here the cause and the path are passed on, because `dataDirOnWindows` builds its refusal
    // from both.
    const expected = { code: 'QEL_PROGRAMDATA_UNAVAILABLE', causeCode: 'EPERM', workspacePath: ROOT };
    assert.throws(() => resolveOn({ refuses: ROOT }), expected);
  });
});

test('a development build asks neither marker nor registry', () => {
  // The fixed ProgramData folder is returned before the executable's path is compared, so the test
  // runs on every system.
  assert.equal(resolveWindowsWorkspaceRoot({ isPackaged: false }), ROOT);
});

test('where a policy forbids reg.exe, PowerShell tells the place', {
  skip: onWindows && 'the PowerShell is a shell script',
}, (t) => {
  // On other systems a Windows path is a plain name, which is looked up in PATH.
  const folder = mkdtempSync(join(tmpdir(), 'system-'));
  // No reg.exe is put beside it, so the first query fails and the fallback is reached.
  const powershell = join(folder, 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  // The shell turns the two backslashes it gets into one. The drive comes from the SYSTEMDRIVE
  // that the query sets, so `C:` and `\Data` make `C:\Data`.
  writeFileSync(powershell, '#!/bin/sh\necho "ProgramData REG_SZ $SYSTEMDRIVE\\\\Data"\n', { mode: 0o755 });
  const { PATH } = process.env;
  t.after(() => Object.assign(process.env, { PATH }));
  process.env.PATH = `${folder}:${PATH}`;
  assert.equal(resolveRegistryProgramDataRoot(), 'C:\\Data');
});
