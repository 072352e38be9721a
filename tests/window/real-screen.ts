import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { TestContext } from 'node:test';
import { promisify } from 'node:util';
import type { Page } from 'puppeteer-core';
import { waitFor } from '../wait-for.ts';

export type RealScreen = Awaited<ReturnType<typeof openRealScreen>>;

/**
 * An X screen with a window manager, for real windows, keys and clicks. Input sent through the debugging connection
 * bypasses the browser's own shortcuts and menus, so it can't show whether they are blocked.
 */
export async function openRealScreen(t: Pick<TestContext, 'after'>) {
  const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1360x900x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  t.after(() => void server.kill());
  const [number] = await once(server.stdout, 'data');
  const environment = { DISPLAY: `:${String(number).trim()}` };
  const env = { ...process.env, ...environment };
  const manager = spawn('openbox', ['--sm-disable'], { env, stdio: 'ignore' });
  t.after(() => void manager.kill());

  const xdotool = async (...args: (string | number)[]) =>
    (await promisify(execFile)('xdotool', args.map(String), { env })).stdout.trim();
  await waitFor('the window manager', () => xdotool('get_desktop').catch(() => ''));

  return {
    environment,
    xdotool,
    /** Keys in xdotool's spelling, such as "ctrl+shift+r". */
    press: (...keys: string[]) => xdotool('key', ...keys),
    type: (text: string) => xdotool('type', text),
    /** Clicks near the start of the element's first line. Button 3 is the right one. */
    async click(page: Page, selector: string, button = 1) {
      const [x, y] = await page.$eval(selector, (element) => {
        const { left, top, height } = element.getBoundingClientRect();
        const pageTop = screenY + outerHeight - innerHeight;
        return [screenX + left + 20, pageTop + top + Math.min(height / 2, 20)].map(Math.round);
      });
      await xdotool('mousemove', Number(x), Number(y), 'click', button);
    },
    /** The ids of all visible windows. Each menu of the browser is a window too. */
    async windows() {
      // The search fails if a window disappears meanwhile.
      const search = () => xdotool('search', '--onlyvisible', '--name', '').catch(() => '');
      return (await waitFor('the list of windows', search)).split('\n');
    },
  };
}
