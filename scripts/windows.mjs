/**
 * Windows' own Node.js under Wine, for `./test --windows`. Wine brings Windows paths, names without regard to case,
 * refusals for open files, hard links and named pipes. It lacks symbolic links, PowerShell and read-only files.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installPrograms, run } from './prepare.mjs';
import { doInTurn } from './turn.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const folder = join(root, 'build', 'windows');

/** The Debian packages of each program. */
const PROGRAMS = { wine: ['wine', 'wine64'], 'x86_64-w64-mingw32-ld': 'binutils-mingw-w64-x86-64' };

/** The rooms whose tests need neither a browser nor a desktop. */
export const runsOnWindows = (bundle) => /^(shared|db|utils|media|updates|ipc)\b/.test(basename(bundle));

/** Installs Wine and the packages for Windows, outside `node_modules`. */
export async function prepareWindows() {
  await installPrograms(PROGRAMS);
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const stamp = join(folder, '.installed');
  const isInstalled = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === lock;
  await doInTurn(join(root, 'build', '.installing-windows'), isInstalled, async (holdFor) => {
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true });
    for (const name of ['package.json', 'package-lock.json']) cpSync(join(root, name), join(folder, name));
    await run('npm', ['ci', '--prefix', folder, '--os=win32', '--cpu=x64', '--ignore-scripts'], holdFor);
    await run(join(root, 'scripts', 'windows-prefix.sh'), [join(folder, 'prefix')], holdFor);
    writeFileSync(stamp, lock);
  });
}
