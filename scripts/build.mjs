/**
 * Builds the application, and on request the tests or the benches, into one flat folder:
 *   node scripts/build.mjs [tests | bench] [part of a path ...]
 * KESTRUNE_BUILD names a folder below `build/` to use instead, so that two runs don't disturb each other.
 */
import { existsSync, readFileSync } from 'node:fs';
import { cp, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { buildMapRuntime } from './build-map-runtime.mjs';
import { buildVerifierPage } from './build-verifier.mjs';
import { writeThirdPartyNotices } from './third-party-notices.mjs';
import { doInTurn } from './turn.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
export const buildFolder = join(root, 'build', process.env.KESTRUNE_BUILD ?? '');

/** Tells the application that it is packaged, which switches the development options off. */
const packagedDescription = {
  name: 'packaged-description',
  setup({ onLoad }) {
    onLoad({ filter: /package\.json$/ }, async ({ path }) => {
      const description = JSON.parse(await readFile(path, 'utf8'));
      return { contents: JSON.stringify({ ...description, packaged: true }), loader: 'json' };
    });
  },
};

const common = {
  absWorkingDir: root,
  bundle: true,
  charset: 'utf8',
  legalComments: 'none',
  logLevel: 'warning',
};
const host = {
  ...common,
  platform: 'node',
  target: 'node22',
  format: 'esm',
  packages: 'external',
  // Becomes part of the worker that uses it, unlike the packages that are loaded as they are.
  alias: { 'pdf-lib': './node_modules/pdf-lib/dist/pdf-lib.esm.min.js' },
  sourcemap: true,
  // Each test and each of its workers reads its map at start. The sources are in the checkout.
  sourcesContent: false,
};
const page = { ...common, platform: 'browser', target: 'chrome120' };

async function filesBelow(folder) {
  const entries = await readdir(join(root, folder), { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => relative(root, join(entry.parentPath, entry.name)).replaceAll('\\', '/'));
}

async function newestChange(files) {
  const states = await Promise.all(files.map((file) => stat(join(root, file))));
  return `${files.length} ${Math.max(...states.map((state) => state.mtimeMs))}`;
}

/** Returns the HTML with each `<!-- fragment: path -->` replaced by that file; the path is relative to its includer. */
async function assemble(file) {
  const text = await readFile(file, 'utf8');
  const parts = text.split(/<!-- fragment: (\S+) -->/);
  const whole = parts.map((part, index) => (index % 2 ? assemble(resolve(dirname(file), part)) : part));
  return (await Promise.all(whole)).join('');
}

/** Gives a script the assembled text of the markup that it imports. */
const assembledMarkup = {
  name: 'assembled-markup',
  setup({ onLoad }) {
    onLoad({ filter: /\.html$/ }, async ({ path }) => ({ contents: await assemble(path), loader: 'text' }));
  },
};

/** Drops the rules of unused icons: a sheet with thousands of them delays the first frame. */
const usedIconsOnly = {
  name: 'used-icons-only',
  setup({ onLoad }) {
    onLoad({ filter: /fontawesome\.min\.css$/ }, async ({ path }) => {
      const texts = await Promise.all(
        (await filesBelow('app/renderer')).map((file) => readFile(join(root, file), 'utf8')),
      );
      const words = new Set(texts.join(' ').match(/[a-z0-9]+(-[a-z0-9]+)*/g));
      const isUsed = (selectors) =>
        selectors.split(',').some((one) => words.has(one.slice(1)) || words.has(one.slice('.fa-'.length)));
      const sheet = await readFile(path, 'utf8');
      const contents = sheet.replace(/((?:\.fa-[a-z0-9-]+,?)+)\{--fa:[^}]*\}/g, (rule, selectors) =>
        isUsed(selectors) ? rule : '',
      );
      return { contents, loader: 'css' };
    });
  },
};

async function buildApplication({ isPackaged = false } = {}) {
  const sources = await filesBelow('app');
  const state = await newestChange([...sources, ...(await filesBelow('scripts')), 'package.json']);
  const stamp = join(buildFolder, '.built');
  const isBuilt = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === state;
  await doInTurn(join(buildFolder, '.building'), isBuilt, async () => {
    await buildFrom(sources, { plugins: isPackaged ? [packagedDescription] : [] });
    await writeFile(stamp, state);
  });
}

async function buildFrom(sources, forHost) {
  const renderer = join(buildFolder, 'renderer');
  await rm(renderer, { recursive: true, force: true });
  await mkdir(renderer, { recursive: true });
  const left = (await readdir(buildFolder)).filter((name) => name.startsWith('chunk-'));
  await Promise.all(left.map((name) => rm(join(buildFolder, name))));
  const workers = sources.filter((file) => file.endsWith('-worker.ts'));
  await Promise.all([
    // The host loads most of itself while the browser starts.
    build({
      ...host,
      ...forHost,
      entryPoints: ['app/main.ts'],
      outdir: buildFolder,
      splitting: true,
      chunkNames: 'chunk-[hash]',
    }),
    build({
      ...host,
      ...forHost,
      entryPoints: [...workers, 'app/computer-check/check-computer.ts'].map((file) => ({
        in: file,
        out: basename(file, '.ts'),
      })),
      outdir: buildFolder,
    }),
    build({ ...page, format: 'iife', entryPoints: ['app/page-bridge.ts'], outdir: buildFolder }),
    buildPage(renderer),
    // A worker of the page is one file that needs nothing else.
    build({ ...page, format: 'iife', entryPoints: ['app/renderer/heat/heat-painter.ts'], outdir: renderer }),
    buildMapRuntime(root, join(renderer, 'map-runtime')),
    // A printed document can load no file, so it carries the page's fonts as data URIs.
    build({
      ...page,
      entryPoints: ['app/renderer/styles/fonts.css'],
      outfile: join(buildFolder, 'print-fonts.css'),
      loader: { '.woff2': 'dataurl' },
      minify: true,
    }),
    cp(join(root, 'app/renderer/images'), join(renderer, 'images'), { recursive: true }),
    // A test that builds a script of its own takes the views from here.
    assemble(join(root, 'app/renderer/views.html')).then((views) =>
      writeFile(join(renderer, 'views.html'), views),
    ),
    cp(join(root, 'app/assets'), join(buildFolder, 'assets'), { recursive: true }).then(() =>
      Promise.all([
        writeThirdPartyNotices(root, join(buildFolder, 'assets/legal/QEL_Third_Party_Notices.txt')),
        buildVerifierPage(root, join(buildFolder, 'assets/verify_integrity.html')),
      ]),
    ),
    ...['index.aff', 'index.dic', 'license'].map((name) =>
      cp(join(root, 'node_modules/dictionary-en', name), join(buildFolder, 'dictionary', name)),
    ),
  ]);
}

/**
 * Lets each module that is imported with `import()` import `main.ts`, too. All code of the start then stays in one file;
 * otherwise it would be split into one for each group of areas that share some of it.
 */
const lateAreas = {
  name: 'late-areas',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^\./ }, ({ kind, path, resolveDir }) =>
      kind === 'dynamic-import' ? { path: resolve(resolveDir, path), namespace: 'late' } : undefined,
    );
    onLoad({ filter: /./, namespace: 'late' }, ({ path }) => ({
      contents: `import './app/renderer/main.ts'; export * from ${JSON.stringify(path)};`,
      resolveDir: root,
    }));
  },
};

async function buildPage(folder) {
  const { metafile } = await build({
    ...page,
    format: 'esm',
    entryPoints: ['app/renderer/main.ts', 'app/renderer/styles/main.css'],
    entryNames: '[name]',
    outdir: folder,
    splitting: true,
    chunkNames: 'chunk-[hash]',
    assetNames: 'files/[name]',
    loader: { '.woff2': 'file', '.svg': 'file' },
    plugins: [usedIconsOnly, assembledMarkup, lateAreas],
    metafile: true,
  });
  const document = await assemble(join(root, 'app/renderer/index.html'));
  // `main.js` then only imports that file. The browser asks for both at once.
  const main = Object.entries(metafile.outputs).find(([path]) => basename(path) === 'main.js')[1];
  const shared = main.imports.filter(({ kind }) => kind === 'import-statement');
  const links = shared.map(({ path }) => `<link rel="modulepreload" href="${basename(path)}">`);
  await writeFile(join(folder, 'index.html'), document.replace('</head>', `${links.join('')}</head>`));
}

/** Gives each entry point named `bundle:…` its source. */
const withSources = (sources) => ({
  name: 'with-sources',
  setup({ onResolve, onLoad }) {
    onResolve({ filter: /^bundle:/ }, ({ path }) => ({ path, namespace: 'bundle' }));
    onLoad({ filter: /.*/, namespace: 'bundle' }, ({ path }) => ({
      contents: sources.get(path.slice('bundle:'.length)),
      resolveDir: root,
    }));
  },
});

/** Bundles the tests or benches. Returns the bundles' paths. */
async function buildBundles(ending, folders, wanted) {
  const files = (await Promise.all(folders.map(filesBelow)))
    .flat()
    .filter(
      (file) => file.endsWith(ending) && (!wanted.length || wanted.some((part) => file.includes(part))),
    );
  const bundles = new Map();
  for (const file of files) {
    const name = `${bundleNameOf(file)}${ending.replace('.ts', '')}`;
    bundles.set(name, `${bundles.get(name) ?? ''}import './${file}';\n`);
  }
  // One build for all bundles reads each module once.
  await build({
    ...host,
    entryPoints: [...bundles.keys()].map((name) => ({ in: `bundle:${name}`, out: name })),
    outdir: buildFolder,
    plugins: [withSources(bundles)],
  });
  return [...bundles.keys()].map((name) => join(buildFolder, `${name}.js`));
}

/**
 * Quick tests share a bundle with their folder (`app/src/db/cases/x.test.ts` goes into `db-cases`), because starting
 * a process takes longer than they do. Each file of `tests/` and each bench gets a bundle of its own.
 */
function bundleNameOf(file) {
  if (file.startsWith('bench/')) return basename(file, '.bench.ts');
  if (file.startsWith('tests/')) return file.replace('.test.ts', '').replaceAll('/', '-');
  const folders = dirname(file)
    .replace(/^app\/(src\/)?/, '')
    .split('/');
  return folders.slice(0, 2).join('-');
}

/** Builds the application as users get it. */
export const buildForPackage = () => buildApplication({ isPackaged: true });

/** Builds what is asked for and returns the bundles to run. */
export async function buildProject(kind, wanted = []) {
  await buildApplication();
  if (kind === 'tests') return buildBundles('.test.ts', ['app', 'tests', 'scripts'], wanted);
  if (kind === 'bench') return buildBundles('.bench.ts', ['bench'], wanted);
  return [];
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [kind, ...wanted] = process.argv.slice(2);
  await buildProject(kind, wanted);
}
