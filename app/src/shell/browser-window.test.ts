import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { cp, mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { documentLoaded } from '../../../tests/document-loaded.ts';
import { waitFor } from '../../../tests/wait-for.ts';
import { vouchChecked } from '../utils/files/checked-path.ts';
import { provideUnicodeLocale } from '../utils/unicode-locale.ts';
import { quietBrowserFlags } from './browser-flags.ts';
import { openWindow } from './browser-window.ts';
import { createChannels } from './channel-host.ts';
import { launchBrowser } from './launch-browser.ts';
import type { WindowNotices } from './shell.ts';

provideUnicodeLocale(); // As the host does at its start.

/** A window in a real browser, whose page has one picture beside it that may be granted and one that is private. */
async function showWindow(t: TestContext, answerMapRequest = async (_request: Request) => new Response()) {
  const folder = await mkdtemp(join(tmpdir(), 'window ü;,%#-'));
  const application = join(folder, 'application');
  await mkdir(application);
  await writeFile(join(application, 'index.html'), '<!doctype html><title>Kestrune</title>');
  await writeFile(join(application, 'own.txt'), 'own');
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>';
  await writeFile(join(folder, 'granted.svg'), picture);
  await cp(join(folder, 'granted.svg'), join(folder, 'private.svg'));

  const profileFolder = join(folder, 'profile');
  const browser = await launchBrowser({ profileFolder, headless: true, devtools: false });
  t.after(() => browser.connection.close());
  const channels = createChannels();
  let documents = 0;
  const window = await openWindow(
    browser,
    {
      documentPath: join(application, 'index.html'),
      readMeta: () => ({
        version: String(++documents),
        productName: 'Kestrune',
        shortName: 'Kestrune',
        buildLabel: '',
        offlineMaps: { enabled: false },
      }),
      answerMapRequest,
    },
    channels,
  );
  const loaded = () => documentLoaded(browser.page);
  await loaded();

  /** Runs a script as the page would. */
  const run = async (expression: string) => {
    const { result, exceptionDetails } = await browser.page.send<{
      result: { value: unknown };
      exceptionDetails?: { exception: { description: string } };
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
    return result.value;
  };
  const next = <Notice extends keyof WindowNotices>(notice: Notice) =>
    new Promise<WindowNotices[Notice]>((resolve) => window.on(notice, resolve));
  const addressOf = (name: string) => pathToFileURL(join(folder, name)).href;
  return { folder, browser, channels, window, run, next, loaded, addressOf };
}

test('a page reaches its own files and what it was granted, and nothing else', async (t) => {
  const { folder, window, run, addressOf } = await showWindow(t);
  window.grantFile(vouchChecked(join(folder, 'granted.svg')));
  const reads = (address: string) => run(`fetch('${address}').then(() => true, () => false)`);
  const shows = (name: string) =>
    run(`new Promise((done) => {
      const image = new Image();
      image.onload = () => done(true);
      image.onerror = () => done(false);
      image.src = '${addressOf(name)}';
    })`);
  const workerReads = (name: string) =>
    run(`new Promise((done, fail) => {
      const script = 'onmessage = ({ data }) => fetch(data).then(() => postMessage(true), () => postMessage(false));';
      const worker = new Worker(URL.createObjectURL(new Blob([script])));
      worker.onerror = fail;
      worker.onmessage = ({ data }) => done(data);
      worker.postMessage('${addressOf(name)}');
    })`);

  assert.equal(await reads('own.txt'), true);
  assert.equal(await shows('granted.svg'), true);
  assert.equal(await shows('private.svg'), false);
  assert.equal(await reads(addressOf('granted.svg')), true);
  assert.equal(await reads(addressOf('private.svg')), false);
  assert.equal(await workerReads('private.svg'), false);
  assert.equal(await reads('http://127.0.0.1/'), false);
  assert.equal(await run('typeof hostBinding'), 'undefined');
  assert.equal(
    await run(`document.body.append(document.createElement('iframe')), typeof frames[0].qelApi`),
    'undefined',
  );
});

test('the players of a page let go of their files', async (t) => {
  const { folder, window, run, addressOf } = await showWindow(t);
  window.grantFile(vouchChecked(join(folder, 'granted.svg')));
  const player = `document.querySelector('video')`;
  await run(
    `document.body.append(document.createElement('video')), ${player}.src = '${addressOf('granted.svg')}'`,
  );
  assert.notEqual(await run(`${player}.networkState`), 0);
  await window.releaseMedia();
  assert.equal(await run(`${player}.networkState`), 0);
});

test('a page cannot make the browser ask the user for anything', async (t) => {
  const { run } = await showWindow(t);
  const stateOf = (name: string) =>
    run(`navigator.permissions.query({ name: '${name}' }).then(({ state }) => state)`);
  for (const name of ['geolocation', 'clipboard-read', 'camera', 'microphone', 'display-capture']) {
    assert.equal(await stateOf(name), 'denied', name);
  }
  assert.equal(await stateOf('clipboard-write'), 'granted');
  assert.equal(await run('Notification.requestPermission()'), 'denied'); // No policy covers it.
});

test('a local file does not start as a worker, which would have no policy', async (t) => {
  const { folder, run, addressOf } = await showWindow(t);
  await writeFile(join(folder, 'application/file.js'), "postMessage('started')");
  const start = `new Promise((done) => {
    const worker = new Worker('${addressOf('application/file.js')}');
    worker.onmessage = ({ data }) => done(data);
    worker.onerror = () => done('refused');
  })`;
  assert.equal(await run(start), 'refused');
  const inWorker = `new Promise((done) => {
    const script = \`${start}.then(postMessage)\`;
    new Worker(URL.createObjectURL(new Blob([script]))).onmessage = ({ data }) => done(data);
  })`;
  assert.equal(await run(inWorker), 'refused');
});

test('a page fetches map data from the host, which sees the exact request', async (t) => {
  const seen: string[] = [];
  const { run } = await showWindow(t, async ({ url, method, headers }) => {
    seen.push(`${method} ${url} ${headers.get('Range')}`);
    if (url.includes('broken')) throw new Error('No map');
    return new Response(method === 'HEAD' ? null : new Uint8Array([0, 255, 7]), {
      status: 206,
      headers: { 'Content-Range': 'bytes 5-7/9', ETag: '"a"' },
    });
  });
  const address = 'qel-map://online/glyphs/Noto%20Sans/0-255.pbf';
  const fetches = (url: string, init: string) =>
    run(`fetch('${url}', ${init}).then(async (answer) => [
      answer.status, answer.headers.get('Content-Range'), answer.headers.get('ETag'),
      ...new Uint8Array(await answer.arrayBuffer()),
    ], () => 'refused')`);
  const head = [206, 'bytes 5-7/9', '"a"'];
  assert.deepEqual(await fetches(address, `{ headers: { Range: 'bytes=5-7' } }`), [...head, 0, 255, 7]);
  assert.deepEqual(await fetches(address, `{ method: 'HEAD' }`), head);
  assert.equal(await fetches('qel-map://online/broken', '{}'), 'refused');
  assert.equal(await fetches('qel-map://user:pass@online/', '{}'), 'refused');
  assert.deepEqual(seen, [
    `GET ${address} bytes=5-7`,
    `HEAD ${address} null`,
    'GET qel-map://online/broken null',
  ]);
  const asImage = `new Promise((done) => {
    const image = new Image();
    image.onload = () => done('shown');
    image.onerror = () => done('refused');
    image.src = 'qel-map/' + encodeURIComponent(encodeURIComponent('${address}'));
  })`;
  assert.equal(await run(asImage), 'refused');
  assert.equal(seen.length, 3);
});

test('a page stays at its document and opens no window, and the host hears of each attempt', async (t) => {
  const { window, run, addressOf } = await showWindow(t);
  const denied: WindowNotices['denied'][] = [];
  window.on('denied', (attempt) => denied.push(attempt));
  const document = addressOf('application/index.html');
  const places = ['https://example.com/', 'about:blank', 'mailto:a@example.com', addressOf('private.svg')];
  for (const url of [...places, `${document}?query`]) await run(`void (location = '${url}')`);
  await run(`void (location = '#place')`);
  assert.equal(await run(`open('https://example.com/') === null`), true);

  assert.equal(await run('location.href'), `${document}#place`);
  assert.deepEqual(denied, [
    ...[...places, `${document}?query`].map((url) => ({ kind: 'navigation', url })),
    { kind: 'new-window', url: 'https://example.com/' },
  ]);
});

test('a page can neither run nor download a file outside its folder', async (t) => {
  const { folder, browser, window, run, addressOf } = await showWindow(t);
  await writeFile(
    join(folder, 'private.js'),
    'self.postMessage?.(1); self.onconnect = (e) => e.ports[0].postMessage(1);',
  );
  await writeFile(join(folder, 'private.txt'), 'secret');
  const outcomeOf = (kind: string, name: string) =>
    run(`new Promise((done) => {
      const worker = new ${kind}('${addressOf(name)}');
      (worker.port ?? worker).onmessage = () => done('ran');
      worker.onerror = (event) => done(event.message ?? 'refused');
    })`);
  assert.equal(await outcomeOf('Worker', 'private.js'), 'refused');
  assert.equal(await outcomeOf('Worker', 'private.txt'), 'refused');
  assert.equal(await outcomeOf('SharedWorker', 'private.js'), 'refused');
  assert.equal(await outcomeOf('Worker', 'application/own.txt'), 'refused');
  const worklet = `new OfflineAudioContext(1, 1, 8000).audioWorklet.addModule('${addressOf('private.js')}')`;
  assert.equal(await run(`${worklet}.then(() => 'ran', () => 'refused')`), 'refused');

  // From a frame, where the bridge script doesn't run.
  const downloads: unknown[] = [];
  browser.page.on('Page.downloadWillBegin', (download) => downloads.push(download));
  await run(`{
    const link = document.body.appendChild(document.createElement('iframe')).contentDocument.createElement('a');
    Object.assign(link, { download: 'a.txt', href: '${addressOf('private.txt')}' }).click();
  }`);
  await window.reload(); // A download that had begun would be reported before this ends.
  assert.deepEqual(downloads, []);
});

test('WebRTC sends nothing, and no other program can become the proxy', async (t) => {
  const { run } = await showWindow(t);
  const server = createSocket('udp4').bind(0);
  t.after(() => server.close());
  await once(server, 'listening');
  const candidates = run(`new Promise(async (done) => {
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${server.address().port}' }] });
    peer.onicecandidate = ({ candidate }) => done(candidate?.candidate ?? 'none');
    peer.createDataChannel('');
    await peer.setLocalDescription();
  })`);
  assert.equal(await Promise.race([candidates, once(server, 'message').then(() => 'a packet')]), 'none');

  const [, port] = /--proxy-server=\S+:(\d+)/.exec((await quietBrowserFlags('')).join(' ')) ?? [];
  await assert.rejects(once(createServer().listen(Number(port), '127.0.0.1').unref(), 'listening'), {
    code: 'EADDRINUSE',
  });
});

test('developer tools are closed as they open, and F12 does not reach the browser', async (t) => {
  const { browser, run, next } = await showWindow(t);
  const { browser: session } = browser.connection;
  const denied = next('denied');
  session.send('Target.openDevTools', { targetId: browser.targetId }).catch(() => {}); // Closed before it answers.
  assert.match((await denied).url, /^devtools:/);
  await waitFor(
    'the tools to close',
    async () => !JSON.stringify(await session.send('Target.getTargets')).includes('devtools:'),
  );
  assert.equal(
    await run(`dispatchEvent(new KeyboardEvent('keydown', { key: 'F12', cancelable: true }))`),
    false,
  );
});

test('a logged object is reported with what it holds', async (t) => {
  const { run, next } = await showWindow(t);
  const said = next('console');
  await run(`console.warn('The map failed.', { code: 'QEL_MAP_RENDER_ERROR' })`);
  assert.equal((await said).message, 'The map failed. code: QEL_MAP_RENDER_ERROR');
});

test('the link survives malformed messages and a cleared console', async (t) => {
  const { browser, channels, run } = await showWindow(t);
  channels.handle('settings:get', () => 'alive');
  const malformed = [
    '{',
    'null',
    '{"kind":"constructor"}',
    '{"kind":"part","id":1,"text":"{","isLast":true}',
    '{"kind":"request","id":1,"channel":{"toString":0}}',
    '{"kind":"file","title":"","name":7,"text":""}',
  ];
  await run(`{
    const { stringify } = JSON;
    for (const text of ${JSON.stringify(malformed)}) {
      JSON.stringify = () => text;
      qelApi.settingsGet();
    }
    JSON.stringify = stringify;
  }`);
  await browser.page.send('Runtime.discardConsoleEntries');
  await run('console.clear()');
  assert.equal(await run('qelApi.settingsGet()'), 'alive');
});

test('requests, refusals and notices cross whole and in order, each to the document that is meant', async (t) => {
  const { channels, window, run } = await showWindow(t);
  const long = 'ä"\n😀'.repeat(200_000);
  channels.handle('settings:set', (_request, payload) => payload);
  channels.handle('settings:get', () => long);
  channels.handle('qel:paths', () => {
    throw Object.assign(new TypeError('Not now.'), { code: 'BUSY', path: '/private' });
  });

  assert.deepEqual(await run(`qelApi.settingsSet('a', { b: [null, 1.5], c: undefined })`), {
    key: 'a',
    value: { b: [null, 1.5] },
  });
  assert.equal(await run('qelApi.settingsGet()'), long);
  assert.equal(
    await run(`{
      const long = 'ä"\\n😀'.repeat(200_000);
      qelApi.settingsSet('a', long).then(({ value }) => value === long);
    }`),
    true,
  );
  const refusal = (member: string) =>
    run(`qelApi.${member}().catch((error) => ({ ...error, message: error.message }))`);
  assert.deepEqual(await refusal('getPaths'), {
    code: 'BUSY',
    message: "Error invoking remote method 'qel:paths': Error: Not now.",
  });
  assert.match(String(((await refusal('bootstrap')) as { message: string }).message), /'qel:bootstrap'/);

  await run(`void (globalThis.heard = new Promise((done) => {
    const sizes = [];
    qelApi.onFileJobProgress((data) => sizes.push(data.currentStep.length) === 3 && done(sizes));
  }))`);
  const progress = { jobId: '', type: 'copyFiles', operationId: '', kind: 'progress' } as const;
  for (const currentStep of ['a', long, 'bc']) window.send('file-job:progress', { ...progress, currentStep });
  assert.deepEqual(await run('heard'), [1, long.length, 2]);
});

test('a short answer does not wait for a long list', async (t) => {
  const { channels, run } = await showWindow(t);
  const cases = Array.from({ length: 5000 }, (_, id) => ({ id, title: `Case ${id}` }));
  channels.handle('cases:list', () => cases);
  channels.handle('case:countArchived', () => 7);
  const answers = await run(`(async () => {
    const answers = [];
    const keep = (answer) => answers.push(answer);
    await Promise.all([qelApi.casesList().then(keep), qelApi.caseCountArchived().then(keep)]);
    return answers;
  })()`);
  assert.deepEqual(answers, [7, cases]);
});

test('an answer for a document that has gone does not reach the next one', async (t) => {
  const { channels, run, loaded } = await showWindow(t);
  const answers: ((answer: string) => void)[] = [];
  channels.handle('cases:list', () => new Promise((resolve) => answers.push(resolve)));
  await run('void qelApi.casesList()');
  const again = loaded();
  await run('location.reload()');
  await again;
  assert.equal(await run('qelMeta.version'), '2');

  const answer = run('qelApi.casesList()');
  while (answers.length < 2) await setImmediate();
  answers[0]?.('old');
  answers[1]?.('new');
  assert.equal(await answer, 'new');
});

test('the host learns where a chosen file lies', async (t) => {
  const { folder, browser, run } = await showWindow(t);
  const files = [join(folder, 'private.svg')];
  const chooser = `(globalThis.chooser = document.createElement('input')).type = 'file', chooser`;
  const { result } = await browser.page.send<{ result: { objectId: string } }>('Runtime.evaluate', {
    expression: chooser,
  });
  await browser.page.send('DOM.setFileInputFiles', { files, objectId: result.objectId });
  assert.equal(await run('qelApi.getPathForDroppedFile(chooser.files[0])'), files[0]);
  assert.equal(await run(`qelApi.getPathForDroppedFile(new File(['text'], 'made-here.txt'))`), '');
});

test('a page whose process has died is loaded again', async (t) => {
  const { browser, next, loaded, run } = await showWindow(t);
  const crashed = next('crashed');
  const again = loaded();
  browser.page.send('Page.crash').catch(() => {});
  assert.equal((await crashed).reason, 'crashed');
  await again;
  assert.equal(await run('typeof qelApi.bootstrap'), 'function');
  const { entries } = await browser.page.send<{ entries: unknown[] }>('Page.getNavigationHistory');
  assert.equal(entries.length, 1, 'no way leads back to an empty page');
});

test('a document that the browser does not load is told, and one that a policy forbids says so', async (t) => {
  const { browser, window, next } = await showWindow(t);
  await window.assertAllowed();
  const send = browser.page.send.bind(browser.page);
  const errorText = 'net::ERR_BLOCKED_BY_ADMINISTRATOR';
  t.mock.method(browser.page, 'send', async (method: string, params?: object) =>
    method === 'Page.navigate' ? { errorText } : send(method, params),
  );
  const failed = next('loadFailed');
  await window.reload();
  await assert.rejects(window.assertAllowed(), { code: 'QEL_BROWSER_FORBIDDEN' });
  assert.equal((await failed).reason, errorText);
});
