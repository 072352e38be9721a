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
    args: ['--no-sandbox'],
    pipe: true,
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  });
  t.after(() => browser.close());
  const page = await browser.newPage();
  await page.goto(pathToFileURL(path).href);
  return page;
}

/** Chooses a ZIP or a folder, and returns the page's verdict or error. */
export async function verifyInPage(page: Page, path: string): Promise<string> {
  await page.$eval('button#verify-another', (button) => button.click());
  const input = await page.$(path.endsWith('.zip') ? '#zip-input' : '#folder-input');
  await (input as ElementHandle<HTMLInputElement>).uploadFile(path);
  const answer = await page.waitForSelector('#verdict > :last-child, #error:not([hidden])', {
    timeout: 120_000,
  });
  return (await answer?.evaluate(({ textContent }) => textContent)) ?? '';
}
