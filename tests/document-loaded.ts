import type { BrowserSession } from '../app/src/shell/browser-connection.ts';

/** Resolves when the next `index.html` has loaded. Ignores the load event of the plain page before it. */
export function documentLoaded(page: BrowserSession): Promise<void> {
  return new Promise((resolve) => {
    const onNavigated = ({ frame }: { frame: { url: string } }) => {
      if (!frame.url.endsWith('/index.html')) return;
      page.off('Page.frameNavigated', onNavigated);
      page.once('Page.loadEventFired', () => resolve());
    };
    page.on('Page.frameNavigated', onNavigated);
  });
}
