/** Builds the map renderer, which the page and the host's map pictures load when they first need it. */
import { createHash } from 'node:crypto';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const PACKAGES = ['maplibre-gl', 'pmtiles', '@protomaps/basemaps'];

export async function buildMapRuntime(root, outdir) {
  const common = { absWorkingDir: root, bundle: true, minify: true, target: 'chrome120', outdir };
  // The worker is built apart from the other entry points, because it needs the `iife` format and
  // they need `esm`.
  const worker = 'node_modules/maplibre-gl/dist/maplibre-gl-worker.mjs';
  await Promise.all([
    build({
      ...common,
      format: 'esm',
      entryPoints: [
        'app/renderer/maps/map-snapshot-page.ts',
        'app/renderer/maps/runtime/map-renderer.ts',
        'app/renderer/maps/runtime/protomaps-style-layers.ts',
        'app/renderer/styles/basemap.css',
      ],
      entryNames: '[name]',
    }),
    build({ ...common, format: 'iife', entryPoints: [{ in: worker, out: 'map-worker' }] }),
  ]);
  // Has to wait for both builds, since it hashes the files that they wrote. The folder is read
  // before this file is written, so in a fresh folder the list doesn't include `provenance.json`
  // itself.
  await writeFile(join(outdir, 'provenance.json'), JSON.stringify(await provenanceOf(root, outdir), null, 2));
}

/** What a locked map records about the software that drew it. */
async function provenanceOf(root, folder) {
  const packages = PACKAGES.map(async (name) => {
    const { version } = JSON.parse(await readFile(join(root, 'node_modules', name, 'package.json'), 'utf8'));
    return { name, version };
  });
  // Sorted names, together with `Promise.all`, which keeps their order, make the list independent
  // of which file is read first. Each entry must be a file: `readFile` fails on a folder.
  const files = (await readdir(folder)).sort().map(async (name) => {
    const bytes = await readFile(join(folder, name));
    return {
      name,
      sha256: createHash('sha256').update(bytes).digest('hex').toUpperCase(),
      bytes: bytes.length,
    };
  });
  return { packages: await Promise.all(packages), files: await Promise.all(files) };
}
