/** Installs what is missing: npm packages, and on Debian the programs that Kestrune or its tests call. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Debian package by the program that it brings. */
const TO_BUILD = { 'g++': 'g++', make: 'make', python3: 'python3' };
const TO_RUN = {
  chromium: 'chromium',
  zenity: 'zenity',
  'xdg-open': 'xdg-utils',
  gdbus: 'libglib2.0-bin',
  zip: 'zip',
  unzip: 'unzip',
};
const TO_TEST = { 'xvfb-run': 'xvfb', ffmpeg: 'ffmpeg', pdftoppm: 'poppler-utils', '7z': 'p7zip-full' };

const isOnPath = (program) =>
  process.env.PATH.split(delimiter).some((folder) => folder && existsSync(join(folder, program)));

function run(command, args) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    stdio: ['ignore', 2, 2],
    shell: process.platform === 'win32',
  });
  if (error || status !== 0) fail(`\`${command} ${args.join(' ')}\` failed. What it says above tells why.`);
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

function installPrograms(programs) {
  const missing = Object.keys(programs).filter((program) => !isOnPath(program));
  if (!missing.length || process.platform !== 'linux') return;
  const packages = missing.map((program) => programs[program]);
  if (process.getuid() !== 0 || !isOnPath('apt-get')) {
    fail(`Some programs are missing. Install them with: sudo apt-get install ${packages.join(' ')}`);
  }
  process.env.DEBIAN_FRONTEND = 'noninteractive';
  run('apt-get', ['update', '-q']);
  run('apt-get', ['install', '-q', '-y', '--no-install-recommends', ...packages]);
}

function installPackages() {
  const lock = join(root, 'package-lock.json');
  const stamp = join(root, 'node_modules', '.installed');
  const state = `${process.version} ${process.arch} ${readFileSync(lock, 'utf8').length} ${statSync(lock).mtimeMs}`;
  const isInstalled = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === state;
  if (isInstalled()) return;
  installPrograms(TO_BUILD);
  waitForTurn(isInstalled);
  if (isInstalled()) return;
  run('npm', ['ci']);
  writeFileSync(stamp, state);
}

/** Two installs at once delete each other's files, so one process installs and the others wait for it. */
function waitForTurn(isInstalled) {
  const turn = join(root, 'build', '.installing');
  mkdirSync(dirname(turn), { recursive: true });
  while (!isInstalled()) {
    const holder = existsSync(turn) ? Number(readFileSync(turn, 'utf8')) : 0;
    if (holder === process.pid) return;
    if (!isRunning(holder)) writeFileSync(turn, String(process.pid));
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
  }
}

function isRunning(pid) {
  try {
    return pid > 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}

export function prepare({ forTests = false } = {}) {
  if (Number.parseInt(process.versions.node, 10) < 20) fail('Kestrune needs Node.js 20 or later.');
  installPackages();
  installPrograms(forTests ? { ...TO_RUN, ...TO_TEST } : TO_RUN);
}
