import type { Page } from 'puppeteer-core';
import type { SettingsTabId } from '../../app/renderer/settings/settings-tabs.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { settled } from '../open-app.ts';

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
  return page.$eval('.toast:last-child', (toast) => toast.textContent);
}
