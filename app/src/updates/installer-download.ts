import { promises } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { dirname, extname, join } from 'node:path';
import { codeOf } from '../shared/errors.ts';
import { ensureDir, removeFileIfExists, renamePath } from '../utils/files/index.ts';
import { httpsGet, isApprovedDownloadUrl, limitBytes } from './https-get.ts';
import { updatesFolder } from './installer-record.ts';
import { updateRefused } from './refusal.ts';

const REDIRECT_LIMIT = 5;
const REDIRECT_STATUSES = [301, 302, 303, 307, 308];
const DOWNLOAD_TIMEOUT_MS = 120_000;
const MAX_UPDATE_INSTALLER_BYTES = 1024 ** 3;

export interface Download {
  readonly url: string;
  /** The published size; 0 when there is none. */
  readonly expectedSize: number;
  readonly approvedDomain: string;
  readonly signal: AbortSignal;
  readonly idleTimeoutMs?: number;
}

let lastStamp = 0;

/** The published name without anything that could form a path, and a path that no other download uses. */
export function nameInstallerFile(publishedName: string): {
  readonly fileName: string;
  readonly filePath: string;
} {
  const fileName = publishedName.replace(/[^\w.\-() ]+/g, '_');
  const extension = extname(fileName);
  const base = fileName.slice(0, fileName.length - extension.length);
  lastStamp = Math.max(Date.now(), lastStamp + 1);
  return {
    fileName,
    filePath: join(updatesFolder(), `${base}-${lastStamp}-${process.pid}${extension || '.exe'}`),
  };
}

/** The file gets its name only once it is complete. A failed download leaves nothing behind. */
export async function downloadToFile(download: Download, destination: string): Promise<void> {
  const { expectedSize, signal } = download;
  const limit =
    Number.isInteger(expectedSize) && expectedSize > 0 ? expectedSize : MAX_UPDATE_INSTALLER_BYTES;
  if (limit > MAX_UPDATE_INSTALLER_BYTES) {
    throw updateRefused('Published installer size exceeds the permitted update size limit.');
  }
  const tooLarge = updateRefused('Installer download exceeded the permitted size limit.');
  const partial = `${destination}.part`;
  let response: IncomingMessage | undefined;
  try {
    ensureDir(dirname(destination));
    response = await followRedirects(download);
    const { statusCode = 0, headers } = response;
    if (statusCode < 200 || statusCode > 299) throw updateRefused(`Download failed (${statusCode}).`);
    if (Number(headers['content-length']) > limit) throw tooLarge;
    await writeNewFile(partial, limitBytes(response, limit, tooLarge));
    await renamePath(partial, destination);
  } catch (error) {
    response?.destroy();
    removeFileIfExists(partial);
    if (signal.aborted) throw signal.reason;
    // Node's message for a connection that ends in the middle of a body is just "aborted".
    throw codeOf(error) === 'ECONNRESET'
      ? updateRefused('Installer download was interrupted. Try again.')
      : error;
  }
}

/** The file is closed by the time this settles, so that the caller can remove it. */
async function writeNewFile(path: string, chunks: AsyncIterable<Buffer>): Promise<void> {
  const file = await promises.open(path, 'wx');
  try {
    await promises.writeFile(file, chunks);
  } finally {
    await file.close();
  }
}

/** Every address on the way must be approved before it is asked. */
async function followRedirects(download: Download): Promise<IncomingMessage> {
  const { approvedDomain, signal, idleTimeoutMs = DOWNLOAD_TIMEOUT_MS } = download;
  const idle = { ms: idleTimeoutMs, error: updateRefused('Installer download timed out.') };
  let { url } = download;
  if (!isApprovedDownloadUrl(url, approvedDomain)) {
    throw updateRefused(
      'Installer download was rejected because it did not use an approved HTTPS host of the release service.',
    );
  }
  for (let redirects = 0; redirects <= REDIRECT_LIMIT; redirects++) {
    const response = await httpsGet(url, { signal, idle });
    const { location } = response.headers;
    if (!location || !REDIRECT_STATUSES.includes(response.statusCode ?? 0)) return response;
    response.destroy();
    url = URL.parse(location, url)?.href ?? '';
    if (!isApprovedDownloadUrl(url, approvedDomain)) {
      throw updateRefused(
        'Installer redirect was rejected because it did not stay on an approved host of the release service.',
      );
    }
  }
  throw updateRefused('Too many download redirects.');
}
