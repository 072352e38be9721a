import type { BrowserSession } from './browser-connection.ts';

/** A request that a page has made, and that waits for the host's answer. */
export interface PausedRequest {
  readonly requestId: string;
  readonly frameId: string;
  readonly resourceType: string;
  readonly request: {
    readonly url: string;
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
  };
}

/** Answers a request with what the host returns for it. If the host throws, the request fails in the page, too. */
export async function answerRequest(
  page: BrowserSession,
  { requestId, request }: PausedRequest,
  answer: (init: RequestInit) => Promise<Response>,
): Promise<unknown> {
  let fulfilment: object;
  try {
    const { method, headers } = request;
    const response = await answer({ method, headers });
    fulfilment = {
      responseCode: response.status,
      responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    };
  } catch {
    return refuseRequest(page, requestId); // Without an answer, the page would wait for ever.
  }
  return page.send('Fetch.fulfillRequest', { requestId, ...fulfilment });
}

/** `Aborted` leaves the page as it is; `BlockedByClient` would replace it with an error page. */
export const refuseRequest = (page: BrowserSession, requestId: string): Promise<unknown> =>
  page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
