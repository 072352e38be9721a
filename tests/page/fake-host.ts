import { readFileSync } from 'node:fs';
import { after, type TestContext } from 'node:test';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Browser } from 'puppeteer-core';
import type { PushEvents } from '../../app/src/shared/channels/events.ts';
import { codeOf } from '../../app/src/shared/errors.ts';
import type { PageMessage, ShellMessage } from '../../app/src/shared/page-messages.ts';
import { UNWANTED_FEATURES } from '../../app/src/shell/browser-flags.ts';
import { findBrowser } from '../../app/src/shell/find-browser.ts';
import { PORT_MARK } from '../../app/src/shell/page-link.ts';
import { WINDOW_LOOK } from '../../app/src/shell/window-look.ts';
import { builtFile } from '../../app/src/utils/build-folder.ts';
import { stopClock } from '../page-clock.ts';
import { PATIENCE_MS } from '../wait-for.ts';

/** A handler for each channel. An error that a handler throws arrives as the host's refusal. */
export type FakeAnswers = Record<string, (payload: Record<string, unknown>) => unknown>;

const CONSTANTS = `
  const hostPort = globalThis.hostPort = {};
  console.debug('${PORT_MARK}', hostPort);
  const hostBinding = (message) => void tellHost(message);
  const hostWindow = { minimumWidth: 0, minimumHeight: 0, allowsDevtools: false };
  const hostMeta = { version: '1.0.0', productName: 'Kestrune', shortName: 'Kestrune', buildLabel: '' };
`;

export type FakeHost = Awaited<ReturnType<typeof openPageWith>>;

/** The tests of one file share a browser; each gets a context with storage of its own. */
let browser: Promise<Browser> | undefined;
after(async () => (await browser)?.close());

const launchBrowser = () =>
  puppeteer.launch({
    executablePath: findBrowser(),
    waitForInitialPage: false,
    defaultViewport: { width: WINDOW_LOOK.width, height: WINDOW_LOOK.height },
    args: [
      '--allow-file-access-from-files',
      '--no-startup-window',
      `--disable-features=${UNWANTED_FEATURES}`,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  });

/**
 * Opens the page with a fake host, for states that a test can't bring about in the real one. The answers may change
 * while the page runs. The page's clock stands still, as with `openApp`.
 */
export async function openPageWith(
  t: Pick<TestContext, 'after'>,
  answers: FakeAnswers,
  document = builtFile('renderer', 'index.html'),
) {
  browser ??= launchBrowser();
  const context = await (await browser).createBrowserContext();
  t.after(() => context.close());
  const page = await context.newPage();
  page.setDefaultTimeout(PATIENCE_MS);
  /** The channel of each request so far. */
  const asked: string[] = [];

  const send = (message: ShellMessage) =>
    page.evaluate(`hostPort.receive(${JSON.stringify(JSON.stringify(message))}, true)`);
  await page.exposeFunction('tellHost', async (text: string) => {
    const message: PageMessage = JSON.parse(text);
    if (message.kind !== 'request') return;
    const { id, channel, payload } = message;
    asked.push(channel);
    try {
      const answer = answers[channel];
      if (!answer) throw new Error('Nothing here answers this request.');
      await send({ kind: 'answer', id, answer: await answer(payload as Record<string, unknown>) });
    } catch (error) {
      const said = `Error invoking remote method '${channel}': ${error}`;
      await send({ kind: 'refusal', id, code: codeOf(error), message: said });
    }
  });
  const bridge = readFileSync(builtFile('page-bridge.js'), 'utf8');
  await page.evaluateOnNewDocument(`{ ${CONSTANTS} ${bridge} }`);
  await stopClock(page);
  await page.goto(pathToFileURL(document).href);
  return {
    page,
    asked,
    notify: <Event extends keyof PushEvents>(event: Event, data: PushEvents[Event]) =>
      send({ kind: 'notice', event, data }),
  };
}
