/*
 * Runs the host check on sample addresses and the downloader against a local HTTPS server. The
 * download test sets up a chain of numbered redirects once, then swaps the route behind /file for
 * each failing case. These cases share one folder, which has to be empty again after each.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { globalAgent } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { isApprovedDownloadUrl } from './https-get.ts';
import { type Download, downloadToFile } from './installer-download.ts';
import { INSTALLER, openHttpsServer, type Route } from './test-releases.ts';

test('only HTTPS on the approved domain or a subdomain is approved', () => {
  const approved = ['https://example.org/a', 'https://CDN.Example.org:8443/a'];
  const others = [
    'http://example.org',
    'https://badexample.org',
    'https://example.org@evil.test',
    'example.org',
  ];
  assert.deepEqual(
    [...approved, ...others].filter((url) => isApprovedDownloadUrl(url, 'example.org')),
    approved,
  );
  // This host ends in a dot, which is all that the subdomain suffix amounts to for an empty
  // domain, so the suffix test alone would approve it.
  assert.equal(isApprovedDownloadUrl('https://evil.test./a', ''), false);
});

test('a download is complete and within its limits, or leaves nothing', async (t) => {
  const { routes, requested, origin } = await openHttpsServer(t);
  const folder = mkdtempSync(join(tmpdir(), 'download-'));
  const usual = { approvedDomain: 'localhost', expectedSize: INSTALLER.length, signal: t.signal };
  const download = (change: Partial<Download>) =>
    downloadToFile({ url: `${origin}/file`, ...usual, ...change }, join(folder, 'Setup.exe'));
  const redirect =
    (location: string): Route =>
    (response) =>
      response.writeHead(302, { location }).end();
  const send: Route = (response) => response.end(INSTALLER);
  // Each write waits for the callback of the one before, and the error after the client hangs up
  // ends the chain.
  const sendForever: Route = (response) => response.write('more', (error) => error || sendForever(response));
  routes['/0'] = send;
  // From /5 it takes exactly the five permitted redirects to reach /0; going from /file to /5
  // first makes a sixth.
  for (let hops = 1; hops <= 5; hops++) routes[`/${hops}`] = redirect(`${hops - 1}`);

  const rows: [Route, RegExp, Partial<Download>?][] = [
    [redirect('/5'), /Too many download redirects/],
    [redirect(`${origin.replace('localhost', '127.0.0.1')}/0`), /did not stay on an approved host/],
    [(response) => response.writeHead(302).end(), /Download failed \(302\)/],
    [send, /exceeded the permitted size limit/, { expectedSize: INSTALLER.length - 1 }],
    [sendForever, /exceeded the permitted size limit/],
    [send, /Published installer size exceeds/, { expectedSize: 1024 ** 3 + 1 }],
    [(response) => response.write('half', () => response.destroy()), /was interrupted/],
    [() => {}, /Installer download timed out/, { idleTimeoutMs: 50 }],
    [(response) => response.write('half'), /Installer download timed out/, { idleTimeoutMs: 50 }],
  ];
  for (const [route, refusal, change = {}] of rows) {
    routes['/file'] = route;
    await assert.rejects(download(change), refusal);
    assert.deepEqual(readdirSync(folder), [], String(refusal));
  }
  assert.ok(!requested.includes('/0'));

  await download({ url: `${origin}/5` });
  assert.equal(readFileSync(join(folder, 'Setup.exe'), 'utf8'), INSTALLER);
  // From here on the server's own certificate is unknown to the client, so the route that just
  // worked has to fail.
  delete globalAgent.options.ca;
  await assert.rejects(download({ url: `${origin}/0` }), /self-signed certificate/);
});
