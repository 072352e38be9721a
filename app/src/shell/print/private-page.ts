import { once } from 'node:events';
import { QelError } from '../../shared/errors.ts';
import { withTimeout } from '../../utils/flow.ts';
import type { BrowserConnection, BrowserSession } from '../browser-connection.ts';
import { explainPolicies, readBrowserPolicies } from '../browser-policies.ts';

export interface PrivatePage {
  readonly page: BrowserSession;
  /** The page's top frame. */
  readonly frame: string;
  /** Also true after a crash. */
  readonly isClosed: boolean;
  /** Settles as the work does, or rejects with this error once the page has crashed. */
  untilCrash<Result>(work: Promise<Result>, toError: (reason?: string) => Error): Promise<Result>;
  close(): Promise<void>;
}

const CLOSE_LIMIT_MS = 5000;

/** Opens a hidden page in a private context, which writes no history or cache of its documents to disk. */
export async function openPrivatePage(
  connection: BrowserConnection,
  size: { readonly width: number; readonly height: number },
): Promise<PrivatePage> {
  const { browser } = connection;
  const context = await browser.send<{ browserContextId: string }>('Target.createBrowserContext');
  const { targetId } = await browser
    .send<{ targetId: string }>('Target.createTarget', { ...context, url: 'about:blank', ...size })
    .catch(async (error) => {
      throw await nameForbidden(connection, error);
    });
  const target = { targetId, flatten: true };
  const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', target);

  let isClosed = false;
  const failures = new Set<(reason?: string) => void>();
  function onCrash(crash: { readonly targetId: string; readonly status?: string }): void {
    if (crash.targetId !== targetId) return;
    isClosed = true;
    for (const fail of failures) fail(crash.status);
  }
  browser.on('Target.targetCrashed', onCrash);
  void connection.closed.then(() => onCrash({ targetId }));

  return {
    page: connection.session(sessionId),
    frame: targetId,
    get isClosed() {
      return isClosed;
    },
    untilCrash: (work, toError) =>
      new Promise((resolve, reject) => {
        const fail = (reason?: string) => reject(toError(reason));
        failures.add(fail);
        work
          .then(resolve, (error) => (connection.isClosed ? fail() : reject(error)))
          .finally(() => failures.delete(fail)); // Otherwise the page would keep the result in memory.
      }),
    async close() {
      isClosed = true;
      browser.off('Target.targetCrashed', onCrash);
      for (const fail of failures) fail('closed'); // The browser doesn't answer for a page that has gone.
      // A browser that can't close a page is ended; the next one to need it starts a new one.
      await withTimeout(browser.send('Target.disposeBrowserContext', context), CLOSE_LIMIT_MS).catch(() =>
        connection.close(),
      );
    },
  };
}

/** A policy that forbids a page only makes its creation or its session fail. */
export async function nameForbidden({ executable }: BrowserConnection, cause: unknown): Promise<unknown> {
  const state = { isHeadless: true, isWithoutPage: false, needsAll: true };
  const explanation = explainPolicies(await readBrowserPolicies(executable), state);
  return explanation ? new QelError('QEL_BROWSER_FORBIDDEN', explanation, { cause }) : cause;
}

/** Loads a document with all that it refers to. Returns what went wrong, or '' if nothing did. */
export async function loadDocument(page: BrowserSession, url: string): Promise<string> {
  const { errorText } = await page.send<{ errorText?: string }>('Page.navigate', { url });
  if (errorText) return errorText;
  // The page is asked, because a load event alone could still be that of the document before.
  for (;;) {
    const stopped = once(page, 'Page.frameStoppedLoading');
    const { result } = await page.send<{ result: { value?: boolean } }>('Runtime.evaluate', {
      expression: `location.protocol === "${new URL(url).protocol}" && document.readyState === "complete"`,
    });
    if (result.value) return '';
    await stopped;
  }
}
