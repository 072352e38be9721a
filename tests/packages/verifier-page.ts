import type { TestContext } from 'node:test';
import { pathToFileURL } from 'node:url';
import puppeteer, { type ElementHandle, type Page } from 'puppeteer-core';
import { findBrowser } from '../../app/src/shell/find-browser.ts';
import { builtFile } from '../../app/src/utils/build-folder.ts';

/** Opens the standalone verification page in a plain browser: the built one, or a package's own copy. */
export async function openVerifierPage(
  t: Pick<TestContext, 'after'>,
  path = builtFile('assets/verify_integrity.html'),
): Promise<Page> {
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: ['--no-sandbox', '--js-flags=--expose-gc'],
    pipe: true,
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  });
  t.after(() => browser.close());
  const page = await browser.newPage();
  await page.goto(pathToFileURL(path).href);
  return page;
}

export async function choosePackage(page: Page, path: string): Promise<void> {
  const input = await page.$(path.endsWith('.zip') ? '#zip-input' : '#folder-input');
  await (input as ElementHandle<HTMLInputElement>).uploadFile(path);
}

/** Drops a ZIP or a folder on the page's heading. */
export async function dropPackage(page: Page, path: string): Promise<void> {
  const session = await page.createCDPSession();
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: 300, y: 100, data });
  await session.detach();
}

/** Chooses a ZIP or a folder, or drops it, and returns the page's verdict or error. */
export async function verifyInPage(page: Page, path: string, hand = choosePackage): Promise<string> {
  await page.$eval('button#verify-another', (button) => button.click());
  await hand(page, path);
  const answer = await page.waitForSelector('#verdict > :last-child, #error:not([hidden])', {
    timeout: 120_000,
  });
  return (await answer?.evaluate(({ textContent }) => textContent)) ?? '';
}
