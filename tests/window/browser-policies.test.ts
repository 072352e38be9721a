/*
 * Runs the program with a Chromium that obeys managed policies, and checks that its features work
 * under them or that it tells the user why not. The policies go into a temporary folder together
 * with a start script, and that script's path reaches the program as `KESTRUNE_BROWSER`. The
 * script lays the folder over the settings folder in a mount namespace of its own, so both tests
 * are skipped where such a mount fails.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { TOOLS_ALLOWLIST, URL_ALLOWLIST } from '../../app/src/shell/browser-policies.ts';
import { findBrowser } from '../../app/src/shell/find-browser.ts';
import { openMapGateway } from '../maps/test-gateway.ts';
import { newFolder, passTime } from '../open-app.ts';
import { press } from '../settings/open-settings.ts';
import { openSignedIn } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';

/**
 * Exists only inside the page. The functions given to `page.evaluate` run there, so this line
 * gives them types and no value.
 */
declare const qelApi: QelApi;

const SETTINGS = '/etc/chromium';

/** Only root may show one process other files than all others see. */
const noPolicies =
  spawnSync('unshare', ['-m', 'mount', '--bind', SETTINGS, SETTINGS]).status !== 0 &&
  'policies can’t be set here for one browser alone';

/** A program that starts the browser with these policies. */
function browserWith(policies: object): string {
  // Chromium on Linux reads mandatory policies from `policies/managed` below its settings folder,
  // so the temporary folder copies that layout.
  const folder = newFolder('settings');
  mkdirSync(join(folder, 'policies', 'managed'), { recursive: true });
  writeFileSync(join(folder, 'policies', 'managed', 'test.json'), JSON.stringify(policies));
  const program = join(folder, 'chromium');
  // The mount happens inside the new namespace, so other processes go on seeing the real folder.
  // `exec` puts the browser in the place of the shell, so a signal to the started process reaches
  // the browser itself.
  const start = `mount --bind "${folder}" ${SETTINGS} && exec "${findBrowser()}" "$@"`;
  // The single quotes leave `"$@"` to the inner shell. The word `sh` after them becomes its `$0`;
  // without it, the first argument meant for the browser would be lost.
  writeFileSync(program, `#!/bin/sh\nexec unshare -m sh -c '${start}' sh "$@"\n`, { mode: 0o755 });
  return program;
}

test('where policies allow what the messages ask for, maps and exports work and no proxy is reached', {
  skip: noPolicies,
}, async (t) => {
  let proxied = 0;
  const proxy = createServer((socket) => {
    // A single connection is enough to fail the test. It is cut at once, so that whatever used the
    // proxy fails quickly instead of hanging.
    proxied++;
    socket.destroy();
  });
  // Port 0 lets the system pick a free one, which `address()` can tell only once the server
  // listens.
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  t.after(() => proxy.close());
  const browser = browserWith({
    DeveloperToolsAvailability: 2,
    DeveloperToolsAvailabilityAllowlist: TOOLS_ALLOWLIST,
    URLBlocklist: ['*'],
    URLAllowlist: URL_ALLOWLIST,
    ProxyMode: 'fixed_servers',
    ProxyServer: `127.0.0.1:${(proxy.address() as AddressInfo).port}`,
  });
  const { environment } = await openMapGateway(t);
  const pdf = join(newFolder('output'), 'heat.pdf');
  const { page } = await openSignedIn(t, {
    environment: { ...environment, KESTRUNE_BROWSER: browser },
    dialogs: [pdf],
  });
  const artifact = await page.evaluate(async () => {
    const { caseId } = await qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' });
    await qelApi.caseMapItemAdd(caseId, { type: 'pin', lat: 46.95, lng: 7.43, iconKey: 'theft' });
    const view = { lat: 46.95, lng: 7.43, zoom: 14, width: 1000, height: 500 };
    const locked = await qelApi.caseMapStateSet(caseId, { workspaceId: null, locked: true, ...view });
    return locked.mapState.currentArtifact;
  });
  assert.ok(artifact?.pngSizeBytes);

  await page.click('#nav-global-heatmap');
  await page.waitForFunction(() => document.querySelector('#ghm-hotspots')?.textContent === '1');
  await page.click('#ghm-export-pdf-topbar');
  // The path is the answer queued in `dialogs` above, so the file appears only if the export got
  // as far as saving.
  await waitFor('the PDF', async () => existsSync(pdf));

  await page.evaluate(
    () =>
      new Promise((resolve) => {
        // Waits for the attempt to fail before the connections are counted. An address outside the
        // program is what a browser would normally hand to the proxy that the policy sets.
        new WebSocket('ws://example.org/').onerror = resolve;
      }),
  );
  assert.equal(proxied, 0);
});

test('where a policy forbids the workers of the page, the Incident Map tells why it is blank', {
  skip: noPolicies,
}, async (t) => {
  // The same list as above but for `blob:*`, so a difference in behaviour comes from that one
  // entry.
  const browser = browserWith({
    DeveloperToolsAvailability: 2,
    DeveloperToolsAvailabilityAllowlist: TOOLS_ALLOWLIST.filter((address) => address !== 'blob:*'),
  });
  const { page } = await openSignedIn(t, { environment: { KESTRUNE_BROWSER: browser } });
  await page.evaluate(() => qelApi.caseCreate({ autoCaseNumber: true, title: 'Burglary' }));
  await press(page, '#nav-cases');
  await press(page, '#allcases-tbody [data-case-id]');
  await press(page, '#nav-maps');
  await page.waitForSelector('#maps-tile-layer.maplibregl-map');
  await passTime(page, 20_000);
  await page.waitForFunction(() =>
    document.querySelector('#maps-status-strip')?.textContent?.includes('A rule of your organisation'),
  );
});
