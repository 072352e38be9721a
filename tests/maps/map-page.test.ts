/*
 * Renders map documents in a print browser and checks their pictures, their failures and the text
 * that gets into them. The request handler given to openPage answers what a page asks for, so a
 * test decides whether map data arrives, is refused or never comes. The offline state belongs to
 * the module and outlasts a test, so each test sets it before relying on it.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { createMapPages, type MapPageOptions } from '../../app/src/maps/map-page.ts';
import { createMapRequestHandler } from '../../app/src/maps/map-requests.ts';
import { buildVectorMapHeadHtml, buildVectorMapHtml } from '../../app/src/maps/map-snapshot-runtime.ts';
import { setOfflineState } from '../../app/src/shared/maps/provider-policy.ts';
import { type Html, html } from '../../app/src/shared/reports/html.ts';
import { createPrintBrowser } from '../../app/src/shell/print/print-browser.ts';
import type { RequestHandler } from '../../app/src/shell/shell.ts';
import { newFolder } from '../open-app.ts';
import { GATEWAY_TOKEN, openMapGateway } from './test-gateway.ts';

const browser = createPrintBrowser(newFolder('print'));
after(() => browser.close());

const FRAME = { width: 600, height: 300 };

/**
 * The style finds the container by its ID, so the two must stay equal. Stretching it to the edges
 * gives it a height, which an empty body wouldn't.
 */
function mapDocument(): Html {
  const view = { lat: 30, lng: 10, zoom: 3 };
  const { container, script } = buildVectorMapHtml({ containerId: 'map', view });
  return html`<!doctype html>
    <head>${buildVectorMapHeadHtml()}<style>body { margin: 0 } #map { position: absolute; inset: 0 }</style></head>
    <body>${container}${script}</body>`;
}

const openPage = (answer: RequestHandler, options: Partial<MapPageOptions> = {}) =>
  createMapPages(browser, answer)({ ...FRAME, html: mapDocument(), ...options });

async function takeWholePicture(answer: RequestHandler, scale: number) {
  const page = await openPage(answer, { scale });
  const picture = await page.takePicture({ x: 0, y: 0, ...FRAME });
  // A fetch that fails counts as false, so false means that the page couldn't reach the address.
  const reads = (address: string) => page.evaluate(`fetch('${address}').then(() => true, () => false)`);
  const leaks = await Promise.all(['file:///etc/hosts', 'https://example.com/'].map(reads));
  await page.close();
  assert.deepEqual(leaks, [false, false]);
  // A PNG keeps its width at byte 16 and its height at byte 20. Scale 2 turns 600 by 300 into 1200
  // by 600.
  assert.deepEqual([picture.readUInt32BE(16), picture.readUInt32BE(20)], [600 * scale, 300 * scale]);
  return picture;
}

test('draws a map for a picture, and plain ground where there is none', async (t) => {
  const { environment } = await openMapGateway(t);
  const logger = { warn() {} };
  const gateway = { origin: environment.MAP_GATEWAY_ORIGIN, token: GATEWAY_TOKEN };
  setOfflineState({ enabled: false });
  const map = await takeWholePicture(createMapRequestHandler({ gateway, logger }), 2);
  // Without a gateway the page has nothing to ask for, so this handler throws on any request.
  setOfflineState({ enabled: false, hasGateway: false });
  const ground = await takeWholePicture(() => assert.fail('Plain ground needs no data.'), 2);
  // Flat ground compresses far better than drawn lines and areas, so the size of the picture tells
  // whether a map was drawn.
  assert.ok(map.length > 5 * ground.length, 'The map is as empty as the ground.');
});

test('rejects when the map fails, takes too long or was never begun', async () => {
  setOfflineState({ enabled: false });
  const refuse = async () => new Response('no', { status: 502 });
  await assert.rejects(openPage(refuse), { code: 'QEL_MAP_RENDER_ERROR', message: /502/ });
  // This answer never settles, so only the limit of 3000 ms can end the wait.
  await assert.rejects(
    openPage(() => new Promise(() => {}), { mapWaitMs: 3000 }),
    {
      message: 'QEL_MAP_RENDER_TIMEOUT',
    },
  );
  await assert.rejects(openPage(refuse, { html: html`<!doctype html>` }), {
    message: 'QEL_MAP_RUNTIME_UNAVAILABLE',
  });
});

test('puts no foreign text into the document', () => {
  const view = { lat: 0, lng: 0, zoom: 3 };
  for (const containerId of ['1a', 'a b', 'a'.repeat(65), '"><script>']) {
    assert.throws(
      () => buildVectorMapHtml({ containerId, view }),
      /A safe vector map container ID is required\./,
    );
  }
  // Two opening script tags are expected. If this ID were written unescaped, its own tag would
  // make a third.
  setOfflineState({ enabled: true, installationId: '</script><script>' });
  assert.equal(
    buildVectorMapHtml({ containerId: 'map', view })
      .script.toString()
      .match(/<script/g)?.length,
    2,
  );
});
