import { basename } from 'node:path';
import type { TestContext } from 'node:test';
import { buildProgram } from '../build-program.ts';
import { openApp } from '../open-app.ts';
import type { MapTools } from './map-tools.ts';

declare global {
  /** Exists in the page that `openMapTools` opens. */
  const mapTools: MapTools;
}

/** Builds the script that provides `mapTools`. Returns its name beside the page's document. */
export async function buildMapTools(): Promise<string> {
  const name = `map-tools.${basename(import.meta.filename, '.js')}`; // Test bundles run in parallel.
  await buildProgram(`renderer/${name}`, `import './tests/maps/map-tools.ts';`, {
    platform: 'browser',
    packages: 'bundle',
  });
  return `${name}.js`;
}

/** Opens the application with the basemap's modules as `mapTools`, and the map renderer loaded. */
export async function openMapTools(t: Pick<TestContext, 'after'>, environment: NodeJS.ProcessEnv = {}) {
  const tools = await buildMapTools();
  const app = await openApp(t, { environment });
  await app.page.evaluate(async (script) => {
    await import(new URL(script, document.baseURI).href);
    await mapTools.loadBasemapRuntime();
  }, tools);
  return app;
}
