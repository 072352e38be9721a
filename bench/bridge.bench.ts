/*
 * Measures two costs of the bridge between page and host. The first part calls a registered
 * handler directly, with no browser, to see what a request costs before any work is done. The
 * second opens a real window and times a very large answer on its way into the page. Both report
 * medians, which a few slow calls hardly move.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { registerIpcHandlers } from '../app/src/ipc/handlers.ts';
import { openOfflineMaps } from '../app/src/ipc/maps/open-offline-maps.ts';
import { mainDocument } from '../app/src/ipc/workspace/main-window.ts';
import { openMaps } from '../app/src/maps/open-maps.ts';
import { openWindow } from '../app/src/shell/browser-window.ts';
import { createChannels } from '../app/src/shell/channel-host.ts';
import { launchBrowser } from '../app/src/shell/launch-browser.ts';
import type { Answerer, ChannelHost, PageRequest, Shell } from '../app/src/shell/shell.ts';
import { documentLoaded } from '../tests/document-loaded.ts';
import { newFolder } from '../tests/open-app.ts';
import { median, report, timed } from './measure.ts';

const CALLS = 1_000;
const ANSWER = 'x'.repeat(10_000_000);

async function timeOfTheDoor(): Promise<number> {
  const answerers = new Map<string, Answerer>();
  const channels: ChannelHost = { handle: (channel, answer) => answerers.set(channel, answer) };
  const shell = { channels } as Shell;
  const folders = { dataDir: newFolder('data'), localStateDir: newFolder('local') };
  registerIpcHandlers({
    shell,
    ...folders,
    maps: openMaps(shell, undefined, openOfflineMaps(folders.dataDir)),
    quit() {},
  });
  // Carries just a window and the address of the main document; the cast covers the rest.
  const request = { window: {}, url: pathToFileURL(mainDocument).href } as PageRequest;
  const ask = (channel: string, payload: object) => answerers.get(channel)?.(request, payload);
  const account = { username: 'ann', displayName: 'Ann', password: 'a long password' };
  // Setting up the account yields the token that the timed calls below send along.
  const { token } = (await ask('auth:setup', account)) as { token: string };

  const times: number[] = [];
  // There is no such job, so that the door is all that takes time.
  for (let call = 0; call < CALLS; call++) {
    times.push(await timed(() => ask('fileJob:cancel', { token, jobId: 'none' })));
  }
  return median(times);
}

async function timeOfALargeAnswer(): Promise<number> {
  const options = { profileFolder: join(newFolder('bridge'), 'profile'), headless: true, devtools: false };
  const browser = await launchBrowser(options);
  const channels = createChannels();
  // Registered before the window opens, so the handler is there when the page first asks.
  channels.handle('settings:get', () => ANSWER);
  const readMeta = () => ({
    version: '',
    productName: '',
    shortName: '',
    buildLabel: '',
    offlineMaps: { enabled: false },
  });
  const answerMapRequest = async () => new Response();
  await openWindow(browser, { documentPath: mainDocument, readMeta, answerMapRequest }, channels);
  await documentLoaded(browser.page);
  // The clock runs inside the page, so the trip of `Runtime.evaluate` isn't counted. An answer of
  // the wrong length gives NaN in place of a time.
  const expression = `(async () => {
    const start = performance.now();
    const { length } = await qelApi.settingsGet();
    return length === ${ANSWER.length} ? performance.now() - start : NaN;
  })()`;
  const times: number[] = [];
  for (let call = 0; call < 5; call++) {
    // `awaitPromise` makes the call wait for the async function's number instead of returning its
    // promise.
    const { result } = await browser.page.send<{ result: { value: number } }>('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    times.push(result.value);
  }
  await browser.connection.close();
  return median(times);
}

report('the door before a handler', await timeOfTheDoor(), 0.2, `ms, the median of ${CALLS} calls`);
// The times are in milliseconds; 800 would be reported as 0.8 s.
report('an answer of 10 MB', (await timeOfALargeAnswer()) / 1000, 1, 's');
process.exit(); // The host's databases and timers are still there.
