/*
 * Gives the statement tests one set of actions on the Statements pane, so that they name fields
 * and actions instead of selectors. Clicks wait until the page has settled, typing waits for the
 * autosave, and `stored` asks the application for its records instead of reading the screen.
 */
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { openCase } from '../cases/sample-cases.ts';
import { passTime, settled } from '../open-app.ts';

declare const qelApi: QelApi;

/** Drives the Statements pane. */
export function statementPage(page: Page) {
  const click = async (selector: string) => {
    await page.click(selector);
    await settled(page);
  };
  // Reads visible elements only. Editors put in non-breaking spaces, which become plain ones here
  // so that texts can be compared.
  const texts = (selector: string) =>
    page.$$eval(selector, (all) =>
      all
        .filter((one) => one.checkVisibility())
        .map((one) => one.textContent.replaceAll('\u00a0', ' ').trim()),
    );
  return {
    click,
    texts,
    // Undefined if no such element is visible.
    text: async (name: string) => (await texts(`#statement-${name}`))[0],
    act: (action: string) => click(`[data-statement-action="${action}"]`),
    confirm: () => click('#db-modal-confirm'),
    async open(caseTitle: string) {
      await openCase(page, caseTitle);
      await click('#ntab-statements');
    },
    /** Types at the end of a field and waits for the autosave. */
    async type(name: string, text: string) {
      await page.focus(`#statement-${name}`);
      await page.keyboard.press('End');
      await page.keyboard.type(text);
      await passTime(page, 500);
    },
    /** Returns the toasts, and lets them expire so that they cover no button. */
    async takeToasts() {
      const shown = await page.$$eval('.toast', (all) => all.map(({ textContent }) => textContent?.trim()));
      await passTime(page, 9000);
      return shown;
    },
    stored: (caseId: number) => page.evaluate((id) => qelApi.statementList(id), caseId),
  };
}
