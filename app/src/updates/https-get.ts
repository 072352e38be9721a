import type { IncomingMessage } from 'node:http';
import { get } from 'node:https';

interface Options {
  readonly signal: AbortSignal;
  /** After this long without activity, the request or its body fails with the error. */
  readonly idle?: { readonly ms: number; readonly error: Error };
}

/** Sends one GET and follows no redirect. The caller reads or destroys the response. */
export const httpsGet = (url: string, { signal, idle }: Options): Promise<IncomingMessage> =>
  new Promise((resolve, reject) => {
    let response: IncomingMessage | undefined;
    // Stated explicitly, so that NODE_TLS_REJECT_UNAUTHORIZED can't switch the certificate check off.
    const options = { signal, rejectUnauthorized: true, timeout: idle?.ms };
    const request = get(url, options, (arrived) => {
      response = arrived;
      resolve(arrived);
    });
    request.on('error', reject);
    if (idle) request.on('timeout', () => (response ?? request).destroy(idle.error));
  });

/** Passes the chunks on, and throws as soon as their total exceeds the limit. */
export async function* limitBytes(
  body: AsyncIterable<Buffer>,
  limit: number,
  tooLarge: Error,
): AsyncGenerator<Buffer> {
  let total = 0;
  for await (const chunk of body) {
    total += chunk.length;
    if (total > limit) throw tooLarge;
    yield chunk;
  }
}

/** True for an HTTPS address on the domain or one of its subdomains. An empty domain approves nothing. */
export function isApprovedDownloadUrl(address: string, approvedDomain: string): boolean {
  const url = URL.parse(address);
  const domain = approvedDomain.toLowerCase();
  if (!domain || url?.protocol !== 'https:') return false;
  return url.hostname === domain || url.hostname.endsWith(`.${domain}`);
}
