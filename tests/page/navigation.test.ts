/*
 * Takes a signed-in page with sample cases through its views and checks titles, focus, keyboard
 * use, layout and a role's limits. The subtests share one page and depend on their order: the
 * small window set midway stays for those after it, and the last one signs in as another user.
 * Most steps switch views through the sidebar and wait for the focus to arrive; a temporary button
 * asks for views by name instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { VIEW_NAMES, VIEWS, type ViewName } from '../../app/renderer/page/view-table.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { inBothThemes } from '../pictures.ts';
import { ADMIN, addUser, openSignedIn, signIn, signOut } from '../signed-in.ts';
import { findFlaws } from './find-flaws.ts';

declare const qelApi: QelApi;

const VIEWER = { ...ADMIN, username: 'vera', displayName: 'Vera Rubin', role: 'viewer' } as const;
const SMALLEST_WINDOW = { width: 1100, height: 700 };

/** Reads every place in which the page names the current view. */
const whereabouts = (page: Page) =>
  page.evaluate(() => {
    // A missing element gives undefined here, which shows up as a difference in the comparison
    // instead of an exception.
    const textOf = (selector: string) => document.querySelector(selector)?.textContent;
    const focused = document.activeElement?.closest('.view');
    return {
      shown: [...document.querySelectorAll<HTMLElement>('.view:not([hidden])')].map(({ id }) => id),
      reachable: [...document.querySelectorAll<HTMLElement>('.view:not([inert])')].map(({ id }) => id),
      main: document.querySelector('[role="main"]')?.ariaLabel,
      current: [...document.querySelectorAll('.nav-item[aria-current="page"]')].map(({ id }) => id),
      title: textOf('#topbar-title'),
      label: textOf('#page-label'),
      window: document.title,
      focused: focused?.id,
    };
  });

async function goTo(page: Page, name: ViewName): Promise<void> {
  await page.click(`#${VIEWS[name].navItem}`);
  // Focus inside the view marks the end of the switch, so callers don't look at a page halfway
  // through. If the focus never arrives, the wait times out and the test fails.
  await page.waitForFunction((id) => document.activeElement?.closest('.view')?.id === id, {}, `view-${name}`);
}

/** Clicks a temporary button that switches to the view. */
const askFor = (page: Page, view: string) =>
  page.evaluate((name) => {
    const button = document.createElement('button');
    // The key qelAction becomes the attribute data-qel-action, the same one that the markup uses.
    Object.assign(button.dataset, { qelAction: 'switch-view', view: name });
    // The button has to be in the document while it is clicked, or the click would not bubble to
    // listeners further up.
    document.querySelector('.view.active')?.append(button);
    button.click();
    button.remove();
  }, view);

test('the views and the way to them', async (t) => {
  const workspace = newFolder('workspace');
  // The viewer is added before the app opens this workspace, and signs in only in the last
  // subtest.
  await addUser(workspace, VIEWER);
  const { page, user } = await openSignedIn(t, { workspace });
  const { burglary } = await addSampleCases(page);
  // The host is told directly which case is active. The page then starts afresh, which calls for a
  // second sign-in.
  await page.evaluate((caseId) => qelApi.caseSetActive(caseId), burglary);
  await page.reload();
  await signIn(page, user);

  await t.test('a list of tabs is one stop for Tab, with the arrow keys within', async () => {
    await goTo(page, 'case');
    // Lists each tab that Tab can reach, with its selected state. A single entry proves both that
    // there is one stop and that it is the selected tab.
    const stops = () =>
      page.$$eval('.notes-tabs button', (tabs) =>
        tabs.flatMap(({ id, tabIndex, ariaSelected }) => (tabIndex === 0 ? `${id} ${ariaSelected}` : [])),
      );
    await page.focus('#ntab-intake');
    assert.deepEqual(await stops(), ['ntab-intake true']);
    // The keys build on each other: End goes to the last tab, statements, and one more step to the
    // right wraps round to intake.
    for (const [key, shown] of [
      ['ArrowRight', 'investigation'],
      ['End', 'statements'],
      ['ArrowRight', 'intake'],
    ] as const) {
      await page.keyboard.press(key);
      assert.deepEqual(await stops(), [`ntab-${shown} true`]);
    }
  });

  await t.test('each item of the sidebar leads to its view, and the page says so everywhere', async () => {
    for (const name of VIEW_NAMES) {
      await goTo(page, name);
      const { label, navItem } = VIEWS[name];
      // The page's title for workstream is expected to be Findings, whatever the table says. The
      // label, the window title and the main region follow from the same value.
      const title = name === 'workstream' ? 'Findings' : VIEWS[name].title;
      assert.deepEqual(await whereabouts(page), {
        shown: [`view-${name}`],
        reachable: [`view-${name}`],
        main: title,
        current: [navItem],
        title,
        label: `View: ${label ?? title}`,
        window: `${title} | Kestrune`,
        focused: `view-${name}`,
      });
    }
  });

  await t.test('nothing in a view jumps while it is filled', async () => {
    await page.evaluate(() => {
      const jumps: string[] = [];
      // The list hangs on the window so that a later evaluate call can read it.
      Object.assign(window, { jumps });
      new PerformanceObserver((list) => {
        const shifts = list.getEntries() as unknown as {
          readonly sources: { readonly node: Node | null }[];
        }[];
        // A moved node may be a text node, which has no outerHTML, so its parent element is
        // reported. Shifts outside the views are ignored.
        const moved = shifts.flatMap(({ sources }) => sources.map(({ node }) => node?.parentElement));
        for (const place of moved) if (place?.closest('.view')) jumps.push(place.outerHTML);
      }).observe({ type: 'layout-shift' });
    });
    for (const name of VIEW_NAMES) await goTo(page, name);
    // One more frame gives shifts in the last view a chance to be reported before the list is
    // read.
    await page.evaluate(() => new Promise(requestAnimationFrame));
    assert.deepEqual(await page.evaluate('jumps'), []);
  });

  await t.test('in the smallest window, nothing of any view is cut, pale or nameless', async () => {
    await page.setViewport(SMALLEST_WINDOW);
    for (const name of VIEW_NAMES) {
      await goTo(page, name);
      // The view and the theme go into the message, since the flaws alone don't say where they
      // were found.
      await inBothThemes(page, async (theme) =>
        assert.deepEqual(await findFlaws(page), [], `${name}, ${theme}`),
      );
    }
  });

  await t.test('the sidebar works by keyboard', async () => {
    await goTo(page, 'dashboard');
    await page.focus('#nav-reports');
    await page.keyboard.press('Enter');
    // Once it is filled, a view takes the focus.
    await page.waitForFunction(() => document.activeElement?.id === 'view-reports');
    await page.focus('#nav-settings');
    await page.keyboard.press('Space');
    await page.waitForSelector('#view-settings.active');
  });

  await t.test('a name that is no view changes nothing', async () => {
    await goTo(page, 'reports');
    const there = await whereabouts(page);
    await askFor(page, 'help');
    assert.deepEqual(await whereabouts(page), there);
  });

  await t.test('of two switches in a row, the second one stays', async () => {
    // Both clicks happen in one script without a pause, so the second switch begins before any
    // asynchronous work of the first can go on.
    await page.evaluate(() => {
      document.getElementById('nav-maps')?.click();
      document.getElementById('nav-graph')?.click();
    });
    await page.waitForFunction(() => document.activeElement?.id === 'view-graph');
    assert.equal((await whereabouts(page)).title, 'Link Analysis');
  });

  await t.test('a viewer is told that the system logs are not for them', async () => {
    await signOut(page);
    await signIn(page, VIEWER);
    // The view is asked for by name, so the refusal is tested without relying on an item in the
    // sidebar.
    await askFor(page, 'syslogs');
    const toast = await page.waitForSelector('.toast.warning');
    assert.equal(
      await toast?.evaluate(({ textContent }) => textContent),
      'Your role (Viewer) cannot view system logs.',
    );
    // The refused switch must leave the viewer on the dashboard, not on an empty view.
    assert.deepEqual((await whereabouts(page)).shown, ['view-dashboard']);
  });
});
