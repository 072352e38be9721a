/*
 * Compares offline maps in the application with the same map page in a bare browser, and a range
 * read from an installed archive with a plain file read. Both pages use the same map files and the
 * same script, so the ratios show what the application adds. The package has to be installed
 * first, because the reference page is given the configuration that the application then reports.
 * The reads also need its installation id.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import puppeteer, { type Page, type Viewport } from 'puppeteer-core';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import type { HostMeta } from '../app/src/shared/host-meta.ts';
import { findBrowser } from '../app/src/shell/find-browser.ts';
import { builtFile } from '../app/src/utils/build-folder.ts';
import { drawnMap, TEST_KEYS, writeMapPackage } from '../tests/maps/map-package.ts';
import { buildMapTools } from '../tests/maps/open-map.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { type Comparison, measure } from './measure.ts';

declare const qelApi: QelApi;
declare const qelMeta: HostMeta;

const WORLD = { lat: 30, lng: 10, zoom: 3 };
const TOWN = { lat: 46.95, lng: 7.45, zoom: 13 };
const RANGE_BYTES = 16 * 1024;
const READS = 200;

const ends: (() => unknown)[] = [];
/**
 * Collects cleanup work for the helpers, which run it in the order of registration at the end of
 * the run.
 */
const t = { after: (end: () => unknown) => void ends.push(end) };
const files = drawnMap();
const script = await buildMapTools();

/** The application with an installed package, and its configuration. */
async function openAppWithPackage() {
  const folder = newFolder('maps');
  const keys = join(folder, 'keys.json');
  writeFileSync(keys, JSON.stringify(TEST_KEYS));
  const file = await writeMapPackage(join(folder, 'world.qelmap'), { files });
  const { page } = await openSignedIn(t, { dialogs: [[file]], environment: { KESTRUNE_MAP_KEYS: keys } });
  await page.evaluate(async () => {
    await qelApi.mapsImport();
    await qelApi.mapsSetEnabled(true);
  });
  // `qelMeta` is read from a document loaded after the import and the switch, so that it describes
  // the installed map.
  await page.reload();
  return { page, offlineMaps: await page.evaluate(() => qelMeta.offlineMaps) };
}

/** A bare browser that gets the same page, and the package's files, from a server on this computer. */
async function openReference(offlineMaps: unknown, size: Viewport): Promise<Page> {
  const server = createServer(async ({ url = '', headers }, response) => {
    const [, folder = '', name = ''] = url.split('/');
    if (folder !== 'qel-map') {
      const type = url.endsWith('.js') ? 'text/javascript' : url.endsWith('.css') ? 'text/css' : 'text/html';
      // Only the root address gets this small document. Other paths are read from the built
      // renderer folder, and a file that can't be read gives an empty answer.
      const page = url === '/' ? '<!doctype html><link rel="stylesheet" href="map-runtime/basemap.css">' : '';
      response.setHeader('Content-Type', type);
      return response.end(page || (await readFile(builtFile('renderer', url)).catch(() => '')));
    }
    // The replaced `fetch` below encodes the address twice, which keeps its slashes from splitting
    // the path. Two decodings undo that, and the third undoes escapes within the address itself.
    const address = decodeURIComponent(decodeURIComponent(decodeURIComponent(name)));
    const file = files[address.split('/').slice(4).join('/')] as Buffer;
    const [, start, end] = /(\d+)-(\d+)/.exec(headers.range ?? '') ?? [];
    // `start` is still text, so a range from "0" counts as given. Without a range the whole file
    // is sent.
    if (!start) return response.end(file);
    // The end of an HTTP range is inclusive, so 0-16383 means 16,384 bytes. A range past the end
    // of the file is cut short, and the header below states the length actually sent.
    const bytes = file.subarray(Number(start), Number(end) + 1);
    const range = `bytes ${start}-${Number(start) + bytes.length - 1}/${file.length}`;
    return response.writeHead(206, { 'Content-Range': range, 'Content-Length': bytes.length }).end(bytes);
  });
  // Port 0 lets the system pick a free one, which `goto` asks for below.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: ['--enable-unsafe-swiftshader', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])],
  });
  // Registered before the server, so the browser's open connections are gone when the server
  // closes.
  t.after(() => browser.close());
  t.after(() => server.close());
  const page = await browser.newPage();
  // Runs before the page's own scripts in each new document, so it still holds after the reload in
  // `timeMap`.
  await page.evaluateOnNewDocument((maps) => {
    Object.assign(globalThis, { qelMeta: { offlineMaps: maps } });
    // The original has to be taken before the replacement, which would otherwise call itself
    // without end.
    const { fetch } = globalThis;
    globalThis.fetch = (input, init) => {
      const isMap = String(input).startsWith('qel-map:');
      return fetch(isMap ? `qel-map/${encodeURIComponent(encodeURIComponent(String(input)))}` : input, init);
    };
  }, offlineMaps);
  // The same size as the application's window, so both draw the same area of map.
  await page.setViewport(size);
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  return page;
}

/** Milliseconds until the first map is drawn in a new document, and after a jump to another place. */
async function timeMap(page: Page): Promise<{ readonly first: number; readonly jump: number }> {
  await page.reload();
  return page.evaluate(
    async (tools, first, next) => {
      // Loaded before the clock starts, so the tools themselves aren't timed.
      await import(new URL(tools, document.baseURI).href);
      const drawn = async () => {
        // `splice(0)` empties the list while reading it, so the `ready` of the first map can't
        // pass for that of the jump.
        while (!mapTools.events.splice(0).includes('ready')) await new Promise(requestAnimationFrame);
        return performance.now();
      };
      const start = performance.now();
      await mapTools.loadBasemapRuntime();
      mapTools.drawMap(first);
      const atFirst = await drawn();
      mapTools.map.setView(next);
      return { first: atFirst - start, jump: (await drawn()) - atFirst };
    },
    script,
    WORLD,
    TOWN,
  );
}

/** Milliseconds for a range of the installed archive, and for a whole file of that size beside the document. */
async function timeRange(page: Page, installationId: unknown): Promise<Comparison> {
  writeFileSync(builtFile('renderer', 'range.bin'), Buffer.alloc(RANGE_BYTES));
  const address = `qel-map://offline/${installationId}/ranges/world.pmtiles`;
  const [ours, reference] = await page.evaluate(
    async (archive, bytes, count) => {
      const timed = async (read: () => Promise<Response>) => {
        const start = performance.now();
        // One read after another, so both results are totals for 200 reads. Their ratio is the
        // same as for a single one.
        for (let turn = 0; turn < count; turn++) {
          const { byteLength } = await (await read()).arrayBuffer();
          // Stops the run when an error or the whole archive comes back instead of the range, as
          // its time would mean nothing.
          if (byteLength !== bytes) throw new Error(`${byteLength} bytes`);
        }
        return performance.now() - start;
      };
      const headers = { Range: `bytes=0-${bytes - 1}` };
      return [
        await timed(() => fetch(archive, { headers })),
        await timed(() => fetch('range.bin', { cache: 'no-store' })),
      ] as const;
    },
    address,
    RANGE_BYTES,
    READS,
  );
  return { ours, reference };
}

const { page, offlineMaps } = await openAppWithPackage();
const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
const reference = await openReference(offlineMaps, size);
await measure(
  'a range of 16 KiB from an installed map',
  { reference: 'fetch of an own file', limit: 2.5 },
  () => timeRange(page, offlineMaps.installationId),
);
for (const [name, kind, limit] of [
  ['a first map', 'first', 1.3],
  ['a jump on the map', 'jump', 1.2],
] as const) {
  await measure(name, { reference: 'the same page in a bare browser', limit }, async () => ({
    ours: (await timeMap(page))[kind],
    reference: (await timeMap(reference))[kind],
  }));
}
for (const end of ends) await end();
