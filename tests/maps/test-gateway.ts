/*
 * Stands in for the remote map service with an HTTP server in the test's own process. A request is
 * noted, checked for the token, and answered with a whole file or a slice of an archive. The
 * caller passes `environment` to the application and reads from `asked` what it requested.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import { drawnMap } from './map-package.ts';

export const GATEWAY_TOKEN = 'test-'.repeat(8);

/** A map gateway on loopback that serves a test package's files. The detail of Europe is the package's town. */
export async function openMapGateway(t: Pick<TestContext, 'after'>) {
  const files = drawnMap();
  const asked: string[] = [];
  const server = createServer(({ url = '', headers }, response) => {
    // Noted before the checks, so refused requests are listed too.
    asked.push(url);
    const { pathname, searchParams } = new URL(url, 'http://gateway');
    const isRange = pathname.startsWith('/ranges/');
    const archive = `ranges/${pathname.includes('europe') ? 'town' : 'world'}.pmtiles`;
    const file = files[isRange ? archive : decodeURIComponent(pathname.slice(1))];
    const isAllowed = headers.authorization === `Bearer ${GATEWAY_TOKEN}`;
    if (!isAllowed || !Buffer.isBuffer(file)) return response.writeHead(isAllowed ? 404 : 401).end();
    if (!isRange) return response.end(file);
    const start = Number(searchParams.get('start'));
    // `end` is inclusive: 0 to 126 gives 127 bytes. A range past the file's end is cut short, and
    // the headers report what was really sent.
    const bytes = file.subarray(start, Number(searchParams.get('end')) + 1);
    response.writeHead(200, {
      'Content-Length': bytes.length,
      'X-QEL-Range-Start': start,
      'X-QEL-Range-End': start + bytes.length - 1,
      'X-QEL-Range-Total': file.length,
    });
    return response.end(bytes);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close());
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { asked, environment: { MAP_GATEWAY_ORIGIN: origin, MAP_APP_ACCESS_TOKEN: GATEWAY_TOKEN } };
}
