import type { BrowserSession } from '../app/src/shell/browser-connection.ts';

/** Settles when the window's next document has loaded. The plain page before it may finish loading at any time. */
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
