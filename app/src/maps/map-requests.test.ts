/*
 * Runs the map request handler against a gateway function and a clock that each test controls, so
 * nothing touches the network. openMaps builds the handler and gathers its warnings; a test then
 * asks for addresses and compares status, text, headers and what was logged. The last test covers
 * takeMapGateway, which supplies the origin and token that such a handler needs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QelError } from '../shared/errors.ts';
import { takeMapGateway } from './map-gateway.ts';
import { createMapRequestHandler } from './map-requests.ts';

/**
 * 32 characters are the fewest that takeMapGateway accepts.
 */
const TOKEN = 'a'.repeat(32);
/**
 * The name must be among mapDatasetIds(), or the handler answers 404 before it looks at the range.
 */
const EUROPE = 'qel-map://online/ranges/protomaps-v4-20260821-europe-z0-15.pmtiles';
const RANGE = { 'X-QEL-Range-Start': '0', 'X-QEL-Range-End': '2', 'X-QEL-Range-Total': '3' };

type Gateway = (url: string, init: RequestInit) => Response | Promise<Response>;

function openMaps(gateway: Gateway = () => new Response('data'), isConfigured = true) {
  const warnings: unknown[] = [];
  let time = 0;
  const answer = createMapRequestHandler({
    gateway: isConfigured ? { origin: 'https://maps.example', token: TOKEN } : undefined,
    logger: { warn: (_message, detail) => warnings.push(detail) },
    fetchImpl: async (url, init) => gateway(String(url), init as RequestInit),
    // Reads the variable at each call, so that pass() also moves the time of a handler that
    // already exists.
    now: () => time,
  });
  const ask = async (url: string, headers: Record<string, string> = {}, method = 'GET') => {
    const response = await answer(new Request(url, { headers, method }));
    return { status: response.status, text: await response.text(), headers: response.headers };
  };
  return {
    ask,
    answer,
    warnings,
    pass: (ms: number) => {
      time += ms;
    },
  };
}

test('serves the known routes and refuses every other request with its code', async () => {
  const { ask } = openMaps();
  // Several cases sit just past a limit: a glyph folder of 97 characters where 96 are allowed, a
  // number of seven digits instead of six, and a range of 16777217 bytes, one more than 16 MiB.
  // The escape %E0%A4 is half a character, whose decoding throws, and that counts as an unknown
  // route.
  const cases: readonly (readonly [string, number, Record<string, string>?, string?])[] = [
    ['qel-map://online/sprites/v4/light@2x.png', 200],
    ['qel-map://online/glyphs/Noto%20Sans%20Regular/0-255.pbf', 200],
    [`qel-map://online/glyphs/${'a'.repeat(97)}/0-255.pbf`, 404],
    ['qel-map://online/glyphs/Noto/0-1234567.pbf', 404],
    ['qel-map://online/glyphs/%E0%A4/0-255.pbf', 404],
    ['qel-map://online/sprites/v4/light.json?a', 404],
    ['qel-map://online/sprites/v4/light.json#a', 404],
    ['qel-map://online:80/sprites/v4/light.json', 404],
    ['qel-map://offline/sprites/v4/light.json', 404],
    ['qel-map://online/sprites/a%2Fb', 404],
    ['qel-map://online/sprites/a..b', 404],
    ['https://online/sprites/v4/light.json', 404],
    ['qel-map://online/ranges/other.pmtiles', 404],
    [EUROPE, 416],
    ...['bytes=10-5', 'bytes=0-', 'bytes=-5', 'bytes=0-1,4-5', 'bytes=0-16777216'].map(
      (Range) => [EUROPE, 416, { Range }] as const,
    ),
    ['qel-map://online/sprites/v4/light.json', 405, {}, 'POST'],
  ];
  for (const [url, status, headers, method] of cases) {
    const answer = await ask(url, headers, method);
    assert.equal(answer.status, status, `${url} ${JSON.stringify(headers)}`);
    if (status !== 200) assert.match(answer.text, /^QEL_MAP_[A-Z_]+$/);
  }
});

test('asks the gateway for a range in its query, and checks what comes back', async () => {
  const asked: [string, Headers][] = [];
  // readRange replaces it before each request, because the body of a Response can be read only
  // once.
  let reply = new Response();
  const { ask } = openMaps((url, { headers }) => {
    asked.push([url, new Headers(headers)]);
    return reply;
  });
  const readRange = (headers: Record<string, string>, status = 200) => {
    reply = new Response('abc', { status, headers: { 'Content-Length': '3', ...headers } });
    // This is the largest range allowed. Its leading zeros must be gone from the query, which is
    // built from the parsed numbers.
    return ask(EUROPE, { Range: 'bytes=0-0016777215', 'If-None-Match': '"x"' });
  };

  const good = await readRange(RANGE);
  // Three bytes are a valid answer to a request for 16 MiB, since the total of 3 shows that the
  // archive ends there.
  assert.deepEqual([good.status, good.text], [206, 'abc']);
  assert.equal(good.headers.get('Content-Range'), 'bytes 0-2/3');
  assert.equal(good.headers.get('X-QEL-Range-Total'), null);
  const [url, headers] = asked[0] ?? assert.fail();
  assert.equal(url, `${EUROPE.replace('qel-map://online', 'https://maps.example')}?start=0&end=16777215`);
  // Neither Range nor If-None-Match is sent on; a validator goes along only when no range is asked
  // for.
  assert.deepEqual([...headers], [['authorization', `Bearer ${TOKEN}`]]);

  // In turn: another start, an end that makes 2 bytes where Content-Length says 3, a total that
  // does not lie beyond the end, a wrong Content-Length, and no range headers, which read as NaN
  // and fail each comparison.
  const lies = [
    { ...RANGE, 'X-QEL-Range-Start': '1' },
    { ...RANGE, 'X-QEL-Range-End': '1' },
    { ...RANGE, 'X-QEL-Range-Total': '2' },
    { ...RANGE, 'Content-Length': '4' },
    {},
  ];
  for (const lie of lies) assert.equal((await readRange(lie as Record<string, string>)).status, 502);
  // Even with matching headers, a range must come back as 200; the handler itself turns it into
  // 206.
  assert.equal((await readRange(RANGE, 206)).text, 'QEL_MAP_RANGE_RESPONSE_INVALID');
});

test('refuses a reply that breaks off, has no end or is longer than it says', async () => {
  const reply = (pull: (stream: ReadableStreamDefaultController<Uint8Array>) => void) =>
    openMaps(() => new Response(new ReadableStream({ pull })));
  // The seventeenth chunk of 1 MiB exceeds the limit of 16 MiB, and reading stops there.
  const endless = reply((stream) => stream.enqueue(new Uint8Array(1024 ** 2)));
  const broken = reply((stream) => stream.error(new TypeError('terminated')));
  for (const { ask, warnings } of [endless, broken]) {
    const { status, text } = await ask('qel-map://online/sprites/v4/light.json');
    assert.deepEqual([status, text, warnings.length], [502, 'QEL_MAP_SERVICE_UNAVAILABLE', 1]);
  }
  // The headers agree with each other and with the request, so only counting the body's 4 bytes
  // reveals the mismatch.
  const inflated = openMaps(() => new Response('abcd', { headers: { 'Content-Length': '3', ...RANGE } }));
  assert.equal((await inflated.ask(EUROPE, { Range: 'bytes=0-2' })).status, 502);
});

test('logs each kind of failure once a minute', async () => {
  const { ask, warnings, pass } = openMaps(() => new Response('no', { status: 404 }));
  const sprite = 'qel-map://online/sprites/v4/light.json';
  for (let count = 0; count < 3; count++) assert.equal((await ask(sprite)).text, 'no');
  // A failure is held back only while less than 60000 ms have passed, so at exactly that age the
  // next one is logged, with the 2 held back before it.
  pass(60_000);
  await ask(sprite);
  const warning = { code: 'QEL_MAP_GATEWAY_RESPONSE', status: 404, routeType: 'sprites' };
  assert.deepEqual(warnings, [warning, { ...warning, repeatedFailuresSuppressed: 2 }]);

  // 304 is not an ok status, yet it answers a validator and must not be logged as a failure.
  const unchanged = openMaps(() => new Response(null, { status: 304 }));
  assert.equal((await unchanged.ask(sprite, { 'If-None-Match': '"x"' })).status, 304);
  assert.deepEqual(unchanged.warnings, []);
});

test('sends nothing without a gateway, or while an installed map answers', async () => {
  const sprite = 'qel-map://online/sprites/v4/light.json';
  const alone = openMaps(() => assert.fail('A request has left the computer.'), false);
  // The route is checked first, then the lack of a gateway ends the request before fetchImpl is
  // reached.
  assert.deepEqual((await alone.ask(sprite)).text, 'QEL_MAP_SERVICE_UNAVAILABLE');

  const answer = createMapRequestHandler({
    gateway: { origin: 'https://maps.example', token: TOKEN },
    offlineMaps: {
      async respond({ url }) {
        if (url.endsWith('.png')) throw new QelError('map_content_integrity', 'The map asset changed.');
        return new Response('Offline maps are enabled.', { status: 403 });
      },
    },
    logger: { warn() {} },
    fetchImpl: () => assert.fail('A request has left the computer.'),
  });
  // A refusal by the installed map is still an answer, so the gateway is not asked in its place.
  assert.equal((await answer(new Request(sprite))).status, 403);
  // An error from the installed map doesn't lead to the gateway either. It carries no status, so
  // the page gets 502 with the error's own code.
  const failed = await answer(new Request('qel-map://online/sprites/v4/light.png'));
  assert.deepEqual([failed.status, await failed.text()], [502, 'map_content_integrity']);
});

test('does not answer a request that the page has given up', async () => {
  // The signal given to fetch combines the page's with a time limit, so it is already aborted
  // here.
  const { answer, warnings } = openMaps((_url, { signal }) => {
    signal?.throwIfAborted();
    return new Response();
  });
  const request = new Request('qel-map://online/sprites/v4/light.json', { signal: AbortSignal.abort() });
  await assert.rejects(answer(request), { name: 'AbortError' });
  assert.deepEqual(warnings, []);
});

test('takes the token out of the environment, and starts only with a safe gateway', () => {
  const read = (origin: string, token = ` ${TOKEN} `, isPackaged = true) => {
    const environment = { MAP_GATEWAY_ORIGIN: origin, MAP_APP_ACCESS_TOKEN: token };
    try {
      return takeMapGateway(environment, { isPackaged })?.origin;
    } catch {
      return 'refused';
    } finally {
      // Runs after a return and after a throw alike: the token must be gone whatever the outcome.
      assert.equal(environment.MAP_APP_ACCESS_TOKEN, undefined);
    }
  };
  // Without an address there is no gateway, and the token is not even checked.
  assert.equal(read('', 'short'), undefined);
  assert.equal(read('https://maps.example:8443/'), 'https://maps.example:8443');
  // Port 80 is the default for HTTP, so URL drops it from both the origin and the address compared
  // with it.
  assert.equal(read('http://127.0.0.1:80', TOKEN, false), 'http://127.0.0.1');
  // The first two fail for plain HTTP, as a packaged application has no exemption for loopback. A
  // user name or a path makes the address differ from its bare origin, and the last is no URL.
  const refused = [
    'http://maps.example',
    'http://127.0.0.1',
    'https://a@maps.example',
    'https://maps.example/x',
    'maps',
  ];
  for (const origin of refused) assert.equal(read(origin), 'refused', origin);
  assert.equal(read('https://maps.example', 'a'.repeat(31)), 'refused');
  // Outside a package, plain HTTP is still accepted for loopback hosts only.
  assert.equal(read('http://maps.example', TOKEN, false), 'refused');
});
