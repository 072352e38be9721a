/**
 * Windows' own Node.js under Wine, for `./test --windows`. Wine brings Windows paths, names without regard to case,
 * refusals for open files, hard links and named pipes. It lacks symbolic links, PowerShell (which also tells when a
 * process started) and read-only files, and nobody installs FFmpeg or archive programs there. The tests that need one of
 * these are skipped, and say why.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installPackagesFor, installPrograms, run } from './prepare.mjs';
import { doInTurn } from './turn.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const folder = join(root, 'build', 'windows');

/** The Debian packages of each program. */
const PROGRAMS = { wine: ['wine', 'wine64'], 'x86_64-w64-mingw32-ld': 'binutils-mingw-w64-x86-64' };

/** The tests that need neither a browser nor a desktop. */
export const runsOnWindows = (bundle) =>
  /^(shared|db|utils|media|updates|ipc|tests-backup-(interrupted-)?restore)\b/.test(basename(bundle));

/** Installs Wine and the packages for Windows, outside `node_modules`. */
export async function prepareWindows() {
  await installPrograms(PROGRAMS);
  await installPackagesFor('win32');
  const maker = join(root, 'scripts', 'windows-prefix.sh');
  const stamp = join(folder, '.made');
  const isMade = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === readFileSync(maker, 'utf8');
  await doInTurn(join(root, 'build', '.making-windows'), isMade, async (holdFor) => {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true });
    await run(maker, [join(folder, 'prefix')], holdFor);
    cpSync(maker, stamp);
  });
}

const INSTALLED = 'C:\\Program Files\\Kestrune';
const IN_PLACE = /Using authoritative shared ProgramData workspace.*Kestrune needs Microsoft Edge/s; // Wine has none.
const NOT_IN_PLACE = /Kestrune cannot read its installer-managed workspace location/;

/** What the check of a computer tells under Wine, which has no browser and only a PowerShell that says nothing. */
const CHECKED =
  /ok .*An encrypted database: opens with its key.*ok .*Writing there: works.*FAILED .*Its start: QEL_BROWSER_MISSING.*ok .*Tidying up/s;

/**
 * Packages the application and starts it where it would be installed, without and with the marker of its workspace. Then
 * lets `check.cmd`'s program check the computer.
 */
export function checkInstalledStart() {
  const packager = join(root, 'scripts', 'package.mjs');
  const made = execFileSync(process.execPath, [packager, 'windows'], { encoding: 'utf8' }).trim();
  const drive = mkdtempSync(join(folder, 'drive-'));
  const program = join(drive, 'Program Files', 'Kestrune');
  cpSync(made, program, { recursive: true });
  mkdirSync(join(drive, 'ProgramData', 'Kestrune'), { recursive: true });
  const tells = (expected, script = 'main.js') => {
    const start = [`${INSTALLED}\\Kestrune.exe`, `${INSTALLED}\\app\\${script}`];
    const { stdout, stderr } = spawnSync(join(root, 'scripts', 'windows-run.sh'), start, {
      env: { ...process.env, KESTRUNE_DRIVE: drive },
      encoding: 'utf8',
      timeout: 120_000,
    });
    const isExpected = expected.test(stdout + stderr);
    if (!isExpected) console.error(`The installed application should tell ${expected}:\n${stdout}${stderr}`);
    return isExpected;
  };
  try {
    const refuses = tells(NOT_IN_PLACE);
    writeFileSync(join(program, 'qel-workspace-root.txt'), 'C:\\ProgramData\\Kestrune');
    return [tells(IN_PLACE), tells(CHECKED, 'check-computer.js'), refuses].every(Boolean);
  } finally {
    rmSync(drive, { recursive: true });
  }
}
