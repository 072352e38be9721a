/** Installs what is missing: npm packages, and on Debian the programs that Kestrune or its tests call. */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findLinuxBrowsers } from '../app/src/shell/linux-browsers.mjs';
import { findRuntime } from './runtime.mjs';
import { doInTurn } from './turn.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Not even warnings: npm holds the packages against the system's Node.js, which doesn't run them. */
const NPM_INSTALL = ['ci', '--loglevel=error', '--no-fund', '--no-update-notifier'];

/** The Debian package of each program. */
const TO_RUN = {
  chromium: 'chromium',
  zenity: 'zenity',
  'xdg-open': 'xdg-utils',
  gdbus: 'libglib2.0-bin',
  ffmpeg: 'ffmpeg',
};
const TO_TEST = {
  'xvfb-run': 'xvfb',
  xdotool: 'xdotool',
  openbox: 'openbox',
  pdftoppm: 'poppler-utils',
  zip: 'zip',
  unzip: 'unzip',
  '7z': 'p7zip-full',
  sqlite3: 'sqlite3',
};

const CHROME_ADVICE =
  "Google Chrome can replace chromium. On Ubuntu it has to: Chromium is a snap there, which can't reach hidden folders.";

/** Debian package by a font that it brings. Without them a PDF prints Arabic, CJK or emoji as boxes. */
const FONTS = {
  '/usr/share/fonts/truetype/noto/NotoSansArabic-Regular.ttf': 'fonts-noto-core',
  '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc': 'fonts-noto-cjk',
  '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf': 'fonts-noto-color-emoji',
};

const isOnPath = (program) =>
  process.env.PATH.split(delimiter).some((folder) => folder && existsSync(join(folder, program)));

/** Whether the application would find a browser, which need not be Chromium. */
const hasBrowser = () =>
  existsSync(process.env.KESTRUNE_BROWSER ?? '') || findLinuxBrowsers(process.env).length > 0;

export async function run(command, args, onStart = () => {}) {
  const child = spawn(command, args, {
    cwd: root,
    stdio: ['ignore', 2, 2],
    shell: process.platform === 'win32',
  });
  onStart(child.pid);
  const [code] = await once(child, 'close').catch((error) => [error.code]);
  if (code === 'ENOENT') {
    const advice = isOnPath('apt-get') ? ` Install it with: sudo apt-get install ${command}` : '';
    fail(`The program ${command} is missing.${advice}`);
  }
  if (code !== 0) fail(`\`${command} ${args.join(' ')}\` failed. What it says above tells why.`);
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

export async function installPrograms(programs) {
  if (process.platform !== 'linux') return;
  const lacking = (table, isThere) => Object.keys(table).filter((key) => !isThere(key));
  const missing = lacking(programs, (name) => (name === 'chromium' ? hasBrowser() : isOnPath(name)));
  const fonts = isOnPath('apt-get') ? lacking(FONTS, existsSync) : [];
  const packages = [...missing.flatMap((name) => programs[name]), ...fonts.map((file) => FONTS[file])];
  if (!packages.length) return;
  const choice = missing.includes('chromium') ? `\n${CHROME_ADVICE}` : '';
  if (!isOnPath('apt-get')) fail(`Some programs are missing: ${missing.join(', ')}${choice}`);
  if (process.getuid() !== 0) {
    const advice = `Install them with: sudo apt-get install ${packages.join(' ')}`;
    if (missing.length) fail(`Some programs are missing. ${advice}${choice}`);
    return console.error(`Some fonts are missing, so PDFs may show boxes for letters. ${advice}`);
  }
  process.env.DEBIAN_FRONTEND = 'noninteractive';
  await run('apt-get', ['update', '-q']);
  await run('apt-get', ['install', '-q', '-y', '--no-install-recommends', ...packages]);
}

async function installPackages() {
  const lock = readFileSync(join(root, 'package-lock.json'));
  const stamp = join(root, 'node_modules', '.installed');
  // The runtime and the native packages fit one platform only.
  const state = `${process.platform} ${process.arch} ${createHash('sha256').update(lock).digest('hex')}`;
  const isInstalled = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === state;
  if (isInstalled()) return;
  await doInTurn(join(root, 'build', '.installing'), isInstalled, async (holdFor) => {
    console.error('Installing the packages that Kestrune needs. This takes about a minute.');
    // An interrupted npm keeps cleaning up for a while, so the lock names npm's process, not ours.
    await run('npm', NPM_INSTALL, holdFor);
    writeFileSync(stamp, state);
  });
}

/** Installs the packages for another platform (`win32`) in a folder of their own. Returns that of the packages. */
export async function installPackagesFor(system) {
  const folder = join(root, 'build', `packages-${system}`);
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const stamp = join(folder, '.installed');
  const isInstalled = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === lock;
  await doInTurn(join(root, 'build', `.installing-${system}`), isInstalled, async (holdFor) => {
    mkdirSync(folder, { recursive: true });
    for (const name of ['package.json', 'package-lock.json']) cpSync(join(root, name), join(folder, name));
    const options = ['--prefix', folder, `--os=${system}`, '--cpu=x64', '--ignore-scripts'];
    await run('npm', [...NPM_INSTALL, ...options], holdFor);
    writeFileSync(stamp, lock);
  });
  return join(folder, 'node_modules');
}

/**
 * Returns the path of the Node.js that runs the application, and a promise that waits for the system's programs:
 * building and checking need only the npm packages.
 */
export async function prepare({ forTests = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 15)) fail('Kestrune needs Node.js 20.15 or later.');
  const programs = installPrograms(forTests ? { ...TO_RUN, ...TO_TEST } : TO_RUN);
  await installPackages();
  const runtime = findRuntime();
  if (!runtime) fail('On this platform Kestrune needs Node.js 22.17 or a later 22, or 24.13.1 or later.');
  return { runtime, programs };
}
