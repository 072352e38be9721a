import { codeOf, QelError } from '../shared/errors.ts';
import { mapDatasetIds } from '../shared/maps/provider-policy.ts';
import { readRecord } from '../shared/values/read.ts';
import type { RequestHandler } from '../shell/shell.ts';
import type { RollingLogger } from '../utils/rolling-log.ts';
import type { MapGateway } from './map-gateway.ts';
import type { OfflineMapStore } from './offline-map-store.ts';

export interface MapRequestOptions {
  readonly gateway: MapGateway | undefined;
  readonly offlineMaps?: Pick<OfflineMapStore, 'respond'>;
  readonly logger: Pick<RollingLogger, 'warn'>;
  readonly fetchImpl?: typeof fetch;
  readonly now?: () => number;
}

interface ByteRange {
  readonly start: number;
  readonly end: number;
}

/** The largest range that a page may ask for, and the largest reply. */
const MAX_RANGE_BYTES = 16 * 1024 * 1024;
/** Failures of one kind are logged once in this time: a renderer asks for many tiles, and again for each that fails. */
const DIAGNOSTIC_REPEAT_WINDOW_MS = 60_000;
/** A gateway that hangs must not keep a map waiting for ever. */
const GATEWAY_TIMEOUT_MS = 60_000;

const SPRITES = /^\/sprites\/[\w.@/-]+$/;
const GLYPHS = /^\/glyphs\/[\w. -]{1,96}\/\d{1,6}-\d{1,6}\.pbf$/;
const ARCHIVE = /^\/ranges\/([\w.-]+)\.pmtiles$/;

const UNAVAILABLE = 'QEL_MAP_SERVICE_UNAVAILABLE';

const refusal = (status: number, code: string): QelError => new QelError(code, code, { status });

/** Returns what answers a page's `qel-map:` requests. It rejects only if the request was aborted. */
export function createMapRequestHandler({
  gateway,
  offlineMaps,
  logger,
  fetchImpl = fetch,
  now = Date.now,
}: MapRequestOptions): RequestHandler {
  const reportFailure = createFailureReports(logger, now);

  async function askGateway(request: Request): Promise<Response> {
    const { method, path, range, validator } = normalizeProtocolRequest(request);
    if (!gateway) throw refusal(502, UNAVAILABLE);
    const headers = new Headers({ Authorization: `Bearer ${gateway.token}` });
    if (!range && validator) headers.set('If-None-Match', validator);
    // The gateway takes ranges from the query, not from a header.
    const query = range ? `?start=${range.start}&end=${range.end}` : '';
    const response = await fetchImpl(gateway.origin + path + query, {
      method,
      headers,
      redirect: 'error',
      signal: AbortSignal.any([request.signal, AbortSignal.timeout(GATEWAY_TIMEOUT_MS)]),
    });
    const body = await readBody(response);
    if (response.ok && range) return toPartialContent(response, body, range);
    if (!response.ok && response.status !== 304) {
      reportFailure('QEL_MAP_GATEWAY_RESPONSE', response.status, request.url);
    }
    return passOn(response, body);
  }

  return async (request) => {
    try {
      return (await offlineMaps?.respond(request)) ?? (await askGateway(request));
    } catch (error) {
      if (request.signal.aborted || readRecord(error).name === 'AbortError') throw error;
      const code = codeOf(error) || UNAVAILABLE;
      const given = error instanceof QelError ? readRecord(error).status : undefined;
      const status = Number.isInteger(given) ? Number(given) : 502;
      reportFailure(code, status, request.url);
      return new Response(code, {
        status,
        headers: { 'Cache-Control': 'no-store', 'Content-Type': 'text/plain; charset=utf-8' },
      });
    }
  };
}

/** Checks an online request against the few routes that the gateway serves. */
export function normalizeProtocolRequest(request: Request) {
  const method = request.method.toUpperCase();
  if (method !== 'GET' && method !== 'HEAD') throw refusal(405, 'QEL_MAP_METHOD_NOT_ALLOWED');
  const { protocol, host, pathname: path } = new URL(request.url);
  const isPlain = !/[?#]|\.\.|%(2f|5c|00)/i.test(request.url);
  const archive = ARCHIVE.exec(path)?.[1];
  const isRoute = archive ? mapDatasetIds().includes(archive) : SPRITES.test(path) || isGlyphRoute(path);
  if (protocol !== 'qel-map:' || host !== 'online' || !isPlain || !isRoute) {
    throw refusal(404, 'QEL_MAP_ROUTE_NOT_ALLOWED');
  }
  const range = validateRange(request.headers.get('Range'));
  if (archive && !range) throw refusal(416, 'QEL_MAP_RANGE_INVALID');
  const given = request.headers.get('If-None-Match')?.trim() ?? '';
  return { method, path, range, validator: given.length <= 256 ? given : '' };
}

function isGlyphRoute(path: string): boolean {
  try {
    return GLYPHS.test(decodeURIComponent(path));
  } catch {
    return false;
  }
}

/** Accepts one range with both ends. */
function validateRange(header: string | null): ByteRange | undefined {
  if (!header) return undefined;
  const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(header.trim()) ?? [];
  const [start, end] = [Number(first), Number(last)];
  const isValid = Number.isSafeInteger(start) && Number.isSafeInteger(end) && start <= end;
  if (!isValid || end - start >= MAX_RANGE_BYTES) throw refusal(416, 'QEL_MAP_RANGE_INVALID');
  return { start, end };
}

type Body = Uint8Array<ArrayBuffer> | null;

/** A reply crosses to the page as a whole. One that breaks off is a failure, and one without an end must not fill the memory. */
async function readBody({ body }: Response): Promise<Body> {
  if (!body) return null;
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_RANGE_BYTES) throw refusal(502, UNAVAILABLE);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

const RANGE_HEADERS = ['X-QEL-Range-Start', 'X-QEL-Range-End', 'X-QEL-Range-Total'];

/** Checks that the gateway has sent the range that was asked for, or its beginning where the archive ends. */
function toPartialContent(response: Response, body: Body, asked: ByteRange): Response {
  const numberIn = (name: string) => {
    const text = response.headers.get(name)?.trim() ?? '';
    return /^\d+$/.test(text) ? Number(text) : Number.NaN;
  };
  const [start, end, total] = RANGE_HEADERS.map(numberIn) as [number, number, number];
  const isAsked = start === asked.start && end >= start && end <= asked.end && total > end;
  const length = end - start + 1;
  const isWhole = numberIn('Content-Length') === length && (body?.length ?? length) === length;
  if (response.status !== 200 || !isAsked || !isWhole) throw refusal(502, 'QEL_MAP_RANGE_RESPONSE_INVALID');
  const headers = new Headers(response.headers);
  for (const name of RANGE_HEADERS) headers.delete(name);
  headers.set('Accept-Ranges', 'bytes');
  headers.set('Content-Range', `bytes ${start}-${end}/${total}`);
  return new Response(body, { status: 206, headers });
}

/** The body is no longer compressed, and its headers must not say that it is. */
function passOn(response: Response, body: Body): Response {
  const headers = new Headers(response.headers);
  if (headers.has('Content-Encoding')) {
    headers.delete('Content-Encoding');
    headers.delete('Content-Length');
  }
  return new Response(body, { status: response.status, statusText: response.statusText, headers });
}

function createFailureReports(logger: Pick<RollingLogger, 'warn'>, now: () => number) {
  const reported = new Map<string, { readonly at: number; suppressed: number }>();
  return (givenCode: string, status: number, address: string): void => {
    const code = /^QEL_MAP_[A-Z0-9_]+$/.test(givenCode) ? givenCode : UNAVAILABLE;
    const routeType = /^qel-map:\/\/[^/]*\/(sprites|glyphs|ranges)\//.exec(address)?.[1] ?? 'unknown';
    const key = `${code}:${status}:${routeType}`;
    const last = reported.get(key);
    if (last && now() - last.at < DIAGNOSTIC_REPEAT_WINDOW_MS) {
      last.suppressed += 1;
      return;
    }
    reported.set(key, { at: now(), suppressed: 0 });
    logger.warn('QEL map request failed.', {
      code,
      status,
      routeType,
      ...(last?.suppressed && { repeatedFailuresSuppressed: last.suppressed }),
    });
  };
}
