import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { BrowserConnection } from '../src/shell/browser-connection.ts';
import { findBrowser } from '../src/shell/find-browser.ts';
import { type LaunchedBrowser, launchBrowser } from '../src/shell/launch-browser.ts';
import { createPrintBrowser } from '../src/shell/print/print-browser.ts';
import { isProfileHeld } from '../src/shell/profile-lock.ts';
import type { Report } from './report.ts';

interface Targets {
  readonly targetInfos: readonly { readonly type: string; readonly url: string }[];
}

/** Resolves when the page has drawn a frame. */
const DESCRIBE_PAGE = `new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(
  'painted ' + Math.round(performance.now()) + ' ms after its start, ' + innerWidth + ' x ' + innerHeight +
  ' at a scale of ' + devicePixelRatio + ', ' + (document.hasFocus() ? 'with' : 'WITHOUT') + ' the keyboard'))))`;

/** Maps need WebGL, and most videos of cameras hold H.264. */
const DESCRIBE_MEDIA = `(() => {
  const gl = document.createElement('canvas').getContext('webgl2');
  const names = gl?.getExtension('WEBGL_debug_renderer_info');
  const painter = gl ? gl.getParameter(names ? names.UNMASKED_RENDERER_WEBGL : gl.RENDERER) : 'NOTHING';
  const plays = document.createElement('video').canPlayType('video/mp4; codecs="avc1.640028, mp4a.40.2"');
  return 'maps with ' + painter + '; H.264 ' + (plays ? 'plays' : 'DOES NOT PLAY');
})()`;

export async function checkBrowser(
  { heading, step }: Report,
  folder: string,
  isHeadless: boolean,
): Promise<void> {
  const profileFolder = join(folder, 'profile');
  const document = join(folder, 'page.html');
  writeFileSync(document, '<!doctype html><title>Kestrune</title><h1>Kestrune checks this computer</h1>');
  let browser: LaunchedBrowser | undefined;

  heading('The browser');
  await step('Its start', async () => {
    browser = await launchBrowser({ profileFolder, headless: isHeadless, devtools: false });
    const { product } = await browser.connection.browser.send<{ product: string }>('Browser.getVersion');
    return `${findBrowser()}, ${product}`;
  });
  const running = () => {
    if (!browser) throw new Error('The browser is not running.');
    return browser;
  };
  const ask = async (expression: string) => {
    const question = { expression, awaitPromise: true };
    const { result } = await running().page.send<{ result: { value: string } }>('Runtime.evaluate', question);
    return result.value;
  };
  await step('Its window', async () => {
    const address = { url: pathToFileURL(document).href };
    const { errorText } = await running().page.send<{ errorText?: string }>('Page.navigate', address);
    if (errorText) throw new Error(errorText);
    return ask(DESCRIBE_PAGE);
  });
  await step('What it can show', () => ask(DESCRIBE_MEDIA));
  const listPages = async () => {
    const { targetInfos } = await running().connection.browser.send<Targets>('Target.getTargets');
    return targetInfos
      .map(({ type, url }) => `${type} ${url.slice(url.lastIndexOf('/') + 1) || url}`)
      .join(', ');
  };
  await step('What it has opened', listPages);
  await step('Another start with its profile', async () => {
    const { executable, flags } = running().connection;
    const isHeld = isProfileHeld(profileFolder);
    const exitCode = await new BrowserConnection(executable, flags).closed;
    return `the profile ${isHeld ? 'is known to be held' : 'SEEMS FREE'}, the second ends with ${exitCode}; open now: ${await listPages()}`;
  });
  await step('Its end', async () => {
    const exitCode = await running().connection.close();
    return `exit code ${exitCode}, the profile is ${isProfileHeld(profileFolder) ? 'STILL HELD' : 'free'}`;
  });
  await step('A PDF', async () => {
    const printer = createPrintBrowser(join(folder, 'print-profile'));
    try {
      const window = await printer.openPrintWindow();
      const pdf = await window.print(document, {
        landscape: false,
        headerTemplate: '',
        footerTemplate: '',
        isTagged: true,
        picture: undefined,
        margins: { top: 1, bottom: 1, sides: 1 },
      });
      return `${pdf.length} bytes that begin with ${pdf.toString('latin1', 0, 5)}`;
    } finally {
      await printer.close();
    }
  });
}
