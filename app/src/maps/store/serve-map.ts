/*
 * Answers a request out of the installed map package, so that while offline maps are on nothing is
 * fetched from the network. A request passes the checks of its address and installation id, then
 * its name is looked up among the verified files, its range is worked out, and the bytes are read
 * and checked against the stamp taken at verification. The open package is shared through
 * `InstalledMap`, which also owns the handles of tile archives. Refusals by address, name or range
 * become responses with a status, while damage and aborts reject the promise.
 */
import { createHash } from 'node:crypto';
import { fstatSync } from 'node:fs';
import { open as openFile } from 'node:fs/promises';
import { isSameStamp, stampOf } from '../../utils/files/index.ts';
import { offlineMapError } from '../offline-map-error.ts';
import { isNotice } from '../package/manifest.ts';
import { assertPlainPath } from '../plain-path.ts';
import { type InstalledMap, isUntouched, type VerifiedMapFile } from './installed-map.ts';
import type { MapStoreState } from './records.ts';

/** The most that one answer may hold, since it is put together in memory. */
const MAX_RESPONSE = 16 * 1024 ** 2;

/**
 * Both ends are inclusive, as in the HTTP header: 0 to 99 is 100 bytes.
 */
interface ByteRange {
  readonly start: number;
  readonly end: number;
}

const TYPES: Readonly<Record<string, string>> = { json: 'application/json', png: 'image/png' };

const refuse = (status: number, text: string) => new Response(text, { status });

/** Answers a request for a file of the installed package: `qel-map://offline/<installation id>/<name>`. */
export async function respondFromState(
  request: Request,
  state: MapStoreState,
  installed: InstalledMap,
): Promise<Response> {
  const { host, pathname } = new URL(request.url);
  const isRead = request.method === 'GET' || request.method === 'HEAD';
  // Online addresses, too, are refused here and never asked for.
  if (host !== 'offline' || !isRead || /[?#]/.test(request.url)) {
    return refuse(403, 'Offline maps are enabled.');
  }
  // The path starts with a slash, so the first part is empty and skipped. The name is only a key
  // among the manifest's files and never becomes a path on disk.
  const [, installationId, ...names] = decodeURIComponent(pathname).split('/');
  if (!installationId || installationId !== state.installationId) {
    return refuse(409, 'This offline map is no longer active.');
  }
  const file = await findFile(names.join('/'), state, installed);
  if (!file) return refuse(404, 'Map coverage or asset unavailable.');

  const asked = request.headers.get('Range');
  const range = readRange(asked, file.size);
  const isHead = request.method === 'HEAD';
  // With inclusive ends, 0 to 16777215 is exactly 16 MiB and still passes. A HEAD without a range
  // has no body to hold in memory, so it may describe a larger file.
  const isTooLong = range && range.end - range.start >= MAX_RESPONSE && (asked !== null || !isHead);
  if (!range || isTooLong) {
    return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${file.size}` } });
  }
  request.signal.throwIfAborted();
  return new Response(isHead ? null : await readVerified(file, range), {
    status: asked === null ? 200 : 206,
    headers: {
      'Cache-Control': 'no-store',
      ETag: `"${file.sha256}"`,
      'Accept-Ranges': 'bytes',
      'Content-Length': String(range.end - range.start + 1),
      'Content-Type': TYPES[file.name.split('.').at(-1) ?? ''] ?? 'application/octet-stream',
      ...(asked !== null && { 'Content-Range': `bytes ${range.start}-${range.end}/${file.size}` }),
    },
  });
}

async function findFile(
  name: string,
  state: MapStoreState,
  installed: InstalledMap,
): Promise<VerifiedMapFile | undefined> {
  if (isNotice(name)) return undefined;
  const find = async () => (await installed.open(state))?.files.get(name);
  const file = await find();
  // `open` compares only the folders and the manifest, so it would keep returning the old result
  // for a changed asset. Closing drops that result, and the second lookup verifies everything
  // again.
  if (!file || isUntouched(file)) return file;
  await installed.close();
  return find();
}

/** Accepts one range with both ends, and cuts it at the end of the file. Without a header it is the whole file. */
function readRange(header: string | null, size: number): ByteRange | null {
  if (header === null) return { start: 0, end: size - 1 };
  // A header of another form leaves both ends NaN, which ends in null and a 416. For a file of
  // 1000 bytes, `bytes=900-1999` becomes 900 to 999.
  const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(header) ?? [];
  const [start, end] = [Number(first), Number(last)];
  const isValid = Number.isSafeInteger(start) && Number.isSafeInteger(end) && start <= end && start < size;
  return isValid ? { start, end: Math.min(end, size - 1) } : null;
}

/** Returns the bytes only if they are those that were verified. */
export async function readVerified(
  { path, size, sha256, stamp, handle }: VerifiedMapFile,
  { start, end }: ByteRange = { start: 0, end: size - 1 },
): Promise<Uint8Array<ArrayBuffer>> {
  assertPlainPath(path);
  const source = handle ?? (await openFile(path));
  try {
    // Without an open handle the whole file is read, since its hash can't be checked from a part.
    // The range is cut out afterwards.
    const [from, length] = handle ? [start, end - start + 1] : [0, size];
    const bytes = new Uint8Array(length);
    const { bytesRead } = await source.read(bytes, 0, length, from);
    // Any write changes the stamp for good, so one look after the read is enough.
    const isSame = isSameStamp(stamp, stampOf(fstatSync(source.fd, { bigint: true })));
    if (!isSame || bytesRead < length) throw damaged('The installed map file changed.');
    if (handle) return bytes;
    if (createHash('sha256').update(bytes).digest('hex') !== sha256) throw damaged('The map asset changed.');
    return bytes.subarray(start, end + 1);
  } finally {
    // An archive's handle serves other requests too, so only a handle opened here is closed.
    if (!handle) await source.close();
  }
}

const damaged = (detail: string) => offlineMapError('map_content_integrity', { detail });
