/*
 * Starts the browser with a profile in the check's folder, asks its page what it can draw and
 * play, tries a second start on the same profile, and closes it. A separate print browser then
 * makes a PDF and a picture. The steps share `browser`, which the first one sets: if that start
 * fails, the steps that use it fail one by one with a reason, while the two print steps still run.
 * The close has to stay behind the steps that talk to the page.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BrowserConnection } from '../src/shell/browser-connection.ts';
import { explainPolicies, readBrowserPolicies } from '../src/shell/browser-policies.ts';
import { findBrowser } from '../src/shell/find-browser.ts';
import { type LaunchedBrowser, launchBrowser } from '../src/shell/launch-browser.ts';
import { createPrintBrowser } from '../src/shell/print/print-browser.ts';
import { isProfileHeld } from '../src/shell/profile-lock.ts';
import { buildWorkerWall } from '../src/shell/worker-wall.ts';
import { withTimeout } from '../src/utils/flow.ts';
import type { Report } from './report.ts';

interface Targets {
  readonly targetInfos: readonly { readonly type: string; readonly url: string }[];
}

/** Resolves when the page has drawn a frame. */
const DESCRIBE_PAGE = `new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(
  'painted ' + Math.round(performance.now()) + ' ms after its start, ' + innerWidth + ' x ' + innerHeight +
  ' at a scale of ' + devicePixelRatio + ', ' + (document.hasFocus() ? 'with' : 'WITHOUT') + ' the keyboard'))))`;

/** Maps need WebGL. */
const DESCRIBE_MAPS = `(() => {
  const gl = document.createElement('canvas').getContext('webgl2');
  const names = gl?.getExtension('WEBGL_debug_renderer_info');
  return 'maps with ' + (gl ? gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER) : 'NOTHING');
})()`;

/** Most videos of cameras hold H.264. */
const DESCRIBE_VIDEOS = `'H.264 ' + (document.createElement('video')
  .canPlayType('video/mp4; codecs="avc1.640028, mp4a.40.2"') ? 'plays' : 'DOES NOT PLAY')`;

/** Maps are drawn by workers. One that a policy forbids never starts. */
const START_WORKER = `new Promise((resolve) => {
  const script = URL.createObjectURL(new Blob(['postMessage("starts")']));
  new Worker(script).onmessage = ({ data }) => resolve(data);
})`;
/**
 * A worker that never starts sends no message, so the promise above would stay pending. This limit
 * ends before the 60 seconds of a step, and the report then gets the policy as a reason instead of
 * a plain timeout.
 */
const WORKER_LIMIT_MS = 10_000;

export async function checkBrowser(
  { heading, step }: Report,
  folder: string,
  isHeadless: boolean,
): Promise<void> {
  const profileFolder = join(folder, 'profile');
  // Serves twice: the window opens it as a `file:` address, and the print browser later turns it
  // into the PDF.
  const document = join(folder, 'page.html');
  writeFileSync(document, '<!doctype html><title>Kestrune</title><h1>Kestrune checks this computer</h1>');
  let browser: LaunchedBrowser | undefined;

  heading('The browser');
  await step('Its start', async () => {
    // Assigned before the version is asked: should that question fail, later steps can still use
    // the browser.
    browser = await launchBrowser({ profileFolder, headless: isHeadless, devtools: false });
    const { product } = await browser.connection.browser.send<{ product: string }>('Browser.getVersion');
    return `${findBrowser()}, ${product}`;
  });
  const running = () => {
    if (!browser) throw new Error('The browser is not running.');
    return browser;
  };
  // Evaluates an expression in the page. `awaitPromise` makes the protocol wait for the frame or
  // the worker. Without `returnByValue`, it sends a `value` for primitives but not for objects, so
  // an expression has to end in a string.
  const ask = async (expression: string) => {
    const question = { expression, awaitPromise: true };
    const { result } = await running().page.send<{ result: { value: string } }>('Runtime.evaluate', question);
    return result.value;
  };
  await step('Its window', async () => {
    const address = { url: pathToFileURL(document).href };
    // The protocol tells a failed navigation in `errorText` and does not reject for it, so the
    // step throws by itself.
    const { errorText } = await running().page.send<{ errorText?: string }>('Page.navigate', address);
    if (errorText) throw new Error(errorText);
    return ask(DESCRIBE_PAGE);
  });
  await step('What it can show', async () => `${await ask(DESCRIBE_MAPS)}; ${await ask(DESCRIBE_VIDEOS)}`);
  await step('A worker', async () => {
    const { connection, page } = running();
    await buildWorkerWall(connection, page);
    const needs = { isHeadless: false, isWithoutPage: false, needsAll: true };
    const reason = explainPolicies(await readBrowserPolicies(connection.executable), needs);
    return withTimeout(ask(START_WORKER), WORKER_LIMIT_MS, `It does not start. ${reason ?? ''}`);
  });
  // Shortens an address to what follows its last slash: a page at `.../page.html` becomes "page
  // page.html". One that ends in a slash would leave nothing and is told whole, as is
  // `about:blank`, which has no slash.
  const listPages = async () => {
    const { targetInfos } = await running().connection.browser.send<Targets>('Target.getTargets');
    return targetInfos
      .map(({ type, url }) => `${type} ${url.slice(url.lastIndexOf('/') + 1) || url}`)
      .join(', ');
  };
  await step('What it has opened', listPages);
  await step('Another start with its profile', async () => {
    const { executable, flags } = running().connection;
    // Asked before the second process starts, so that the answer is about the first browser alone.
    const isHeld = isProfileHeld(profileFolder);
    const exitCode = await new BrowserConnection(executable, flags).closed;
    return `the profile ${isHeld ? 'is known to be held' : 'SEEMS FREE'}, the second ends with ${exitCode}; open now: ${await listPages()}`;
  });
  await step('Its end', async () => {
    const exitCode = await running().connection.close();
    return `exit code ${exitCode}, the profile is ${isProfileHeld(profileFolder) ? 'STILL HELD' : 'free'}`;
  });
  const printer = createPrintBrowser(join(folder, 'print-profile'));
  await step('A PDF', async () => {
    const window = await printer.openPrintWindow();
    const pdf = await window.print(document, {
      landscape: false,
      headerTemplate: '',
      footerTemplate: '',
      isTagged: true,
      picture: undefined,
      margins: { top: 1, bottom: 1, sides: 1 },
    });
    // A PDF begins with "%PDF-", so these five characters show whether the bytes are one.
    return `${pdf.length} bytes that begin with ${pdf.toString('latin1', 0, 5)}`;
  });
  await step('A picture of a map', async () => {
    const size = { width: 100, height: 100 };
    const html = new Response('<!doctype html>', { headers: { 'Content-Type': 'text/html' } });
    const page = await printer.openPicturePage({ ...size, answerRequest: async () => html });
    const picture = await page.takePicture({ x: 0, y: 0, ...size });
    return `${picture.length} bytes; ${await page.evaluate(DESCRIBE_MAPS)}`;
  });
  await printer.close();
}
