import type { Page } from 'puppeteer-core';
import type { SettingsTabId } from '../../app/renderer/settings/settings-tabs.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { passTime, settled } from '../open-app.ts';

declare const qelApi: QelApi;

export async function openSettings(page: Page, tab: SettingsTabId): Promise<void> {
  await page.click('#nav-settings');
  await page.click(`#stt-nav-${tab}`);
  await settled(page);
}

/** The value that the host has once the page's requests are answered. */
export async function storedSetting(page: Page, key: string): Promise<unknown> {
  await settled(page);
  return (await page.evaluate(() => qelApi.settingsGet()))[key];
}

export async function newestToast(page: Page): Promise<string | null> {
  await settled(page);
  return page.$eval('.toast:last-child > span', (toast) => toast.textContent);
}

/** Presses the control, once no toast covers it, and waits for what that starts. */
export async function press(page: Page, selector: string): Promise<void> {
  await passTime(page, 15_000);
  await page.click(selector);
  await settled(page);
}

/** Replaces the text of each field, by its selector. */
export async function fill(page: Page, fields: Readonly<Record<string, string>>): Promise<void> {
  for (const [selector, text] of Object.entries(fields)) {
    await page.$eval(selector, (field) => (field as HTMLInputElement).select());
    await page.type(selector, text);
  }
}

export const textsOf = (page: Page, selector: string): Promise<(string | null)[]> =>
  page.$$eval(selector, (all) => all.map((one) => one.textContent));

/** Fills the fields and presses Enter in the last one. */
export async function submit(page: Page, fields: Readonly<Record<string, string>>): Promise<void> {
  await fill(page, fields);
  await page.keyboard.press('Enter');
  await settled(page);
}

/** What a pane of lists shows. */
export async function shownNames(page: Page): Promise<string[]> {
  await settled(page);
  return page.$$eval('.stt-pane.active .stt-list-name', (cells) => cells.map((cell) => cell.textContent));
}

/** Types the texts into the dialog's fields in turn, and presses Enter. */
export async function add(page: Page, ...texts: readonly string[]): Promise<void> {
  await page.click('.stt-pane.active .btn-primary');
  for (const [index, text] of texts.entries()) {
    await page.keyboard.type(text);
    await page.keyboard.press(index < texts.length - 1 ? 'Tab' : 'Enter');
  }
  await settled(page);
}
