/*
 * Checks what the page does when it switches to a view: which of several visits is drawn, what a
 * failure leaves behind, and what must be loaded first. One page serves all the subtests, and
 * their order matters, as later ones build on the shown view and the open case that earlier ones
 * have left. The test's views write to the log `seen`, and work that waits puts its release into
 * `finish`. A step switches views or calls a release, lets the page settle, and empties the log,
 * so that each check sees only what is new.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settled } from '../open-app.ts';
import { openPageScript } from './open-page-modules.ts';
import type { ViewModules } from './view-modules.ts';

/**
 * `var` makes `seen` and `finish` properties of `globalThis` for the type checker, which `const`
 * would not, so the test can assign them there.
 */
declare global {
  const viewModules: ViewModules;
  /** The log of the test's views, and the functions that let each waiting `enter` finish. */
  var seen: string[];
  var finish: (() => void)[];
}

test('a view is filled for whoever still waits for it', async (t) => {
  const page = await openPageScript(t, 'view-modules', {
    'cases:list': () => [],
    'case:countArchived': () => 0,
    'tasks:overdue': () => [],
    'tasks:overdueCount': () => 0,
  });
  await page.evaluate(() => {
    globalThis.seen = [];
    globalThis.finish = [];
    const { provide, provideView } = viewModules;
    provideView('timeline', {
      async enter({ isCurrent }) {
        // Holds this visit until the test calls the stored function. `isCurrent` is asked only
        // after that, when another visit may have taken its place.
        await new Promise<void>((resolve) => finish.push(resolve));
        seen.push(isCurrent() ? 'drawn' : 'dropped');
      },
      leave: () => void seen.push('left'),
    });
    provideView('graph', {
      enter() {
        throw new Error('No graph today');
      },
    });
    provideView('maps', { needsCase: true, enter: () => void seen.push('map') });
    let hasCase = false;
    provide({
      ensureActiveCaseOrRedirect() {
        seen.push(hasCase ? 'has a case' : 'has no case');
        return hasCase;
      },
      async loadActiveCaseBundle() {
        seen.push('bundle');
      },
    });
    // `hasCase` lives inside this call and is out of reach for later ones, so a later step sends
    // this event to change it.
    addEventListener('open-case', () => {
      hasCase = true;
    });
  });

  /** Switches to the view, or lets a waiting `enter` finish. Returns what has happened since the last call. */
  async function happenedAt(view: string, ended?: number) {
    await page.evaluate(
      (name, index) => {
        // An empty name switches nothing, so that a step can just release or just read. The index
        // is compared with `undefined` because 0, the first visit, is a valid one.
        if (name) viewModules.switchView(name);
        if (index !== undefined) finish[index]?.();
      },
      view,
      ended,
    );
    await settled(page);
    // `splice(0)` returns the entries and empties the log in one go, ready for the next step.
    return page.evaluate(() => seen.splice(0));
  }
  const isCovered = () =>
    page.$eval('#view-timeline', (view) => view.classList.contains('qel-view-is-loading'));

  await t.test('of two visits, only the later one is drawn', async () => {
    assert.deepEqual(await happenedAt('timeline'), []);
    // The view is told that it is left even though its `enter` has not finished.
    assert.deepEqual(await happenedAt('reports'), ['left']);
    assert.deepEqual(await happenedAt('timeline'), []);
    // Release 0 belongs to the first visit. The timeline is on show again, but for the second
    // visit, so the first one must find that it is no longer current.
    assert.deepEqual(await happenedAt('', 0), ['dropped']);
    // The second visit still waits, so the end of the first must not uncover the view.
    assert.equal(await isCovered(), true);
    assert.deepEqual(await happenedAt('', 1), ['drawn']);
    assert.equal(await isCovered(), false);
  });

  await t.test('a view that fails leaves the others in order', async () => {
    await happenedAt('graph');
    // `enter` threw, yet the view must not stay marked as busy.
    assert.equal(await page.$eval('#view-graph', ({ ariaBusy }) => ariaBusy), 'false');
    await happenedAt('reports');
    assert.equal(await page.$eval('#topbar-title', (title) => title.textContent), 'Reports & Analytics');
  });

  await t.test('a view of a case is drawn from fresh data, or not at all', async () => {
    // Without a case, neither the bundle is loaded nor the view entered.
    assert.deepEqual(await happenedAt('maps'), ['has no case']);
    await page.evaluate(() => dispatchEvent(new Event('open-case')));
    assert.deepEqual(await happenedAt('maps'), ['has a case', 'bundle', 'map']);
  });

  await t.test('after a large change, the shown view is drawn again', async () => {
    // The maps are still on show from the step before, so no switch is needed for them to be drawn
    // again.
    await page.evaluate(() => viewModules.refreshAppStateAfterOpen());
    assert.deepEqual(await happenedAt(''), ['has a case', 'bundle', 'map']);
  });

  /** Visits the views in a row, then lets their areas load. */
  async function visit(...views: readonly string[]) {
    await page.evaluate((names) => {
      // Starts a new list, so that releases of earlier steps are not called again.
      finish = [];
      for (const name of names) viewModules.switchView(name);
    }, views);
    // The releases come in a second call, after all the switches, so that an area can finish
    // loading when its view has already been left.
    await page.evaluate(() => {
      for (const end of finish) end();
    });
    await settled(page);
    return page.evaluate(() => ({
      happened: seen.splice(0),
      buttons: [...document.querySelectorAll('#topbar-actions button')].map((button) => button.textContent),
      title: document.getElementById('topbar-title')?.textContent,
      toasts: [...document.querySelectorAll('.toast')].map((toast) => toast.textContent),
    }));
  }

  await t.test('an area loads once, and a view that was left meanwhile is not drawn', async () => {
    await page.evaluate(() => {
      const shared = {
        init() {
          seen.push('initialised');
          viewModules.onMarkup('data-qel-action', { 'recon-new-session'() {} });
        },
      };
      // Both views below get this one area, and with it the same `shared` module.
      const area = { modules: [shared], enter: () => void seen.push('entered') };
      const load = () => new Promise<typeof area>((resolve) => finish.push(() => resolve(area)));
      viewModules.provideView('recon', { load });
      viewModules.provideView('library', { load });
    });
    // Recon is visited twice while its area loads, yet the module is initialised once and only the
    // last visit enters.
    const { happened, buttons } = await visit('recon', 'reports', 'recon');
    assert.deepEqual([happened, buttons], [['initialised', 'entered'], ['New Session']]);
    // The library's area arrives after the view was left, so nothing is entered. No second
    // "initialised" appears either, since recon has already brought the module.
    assert.deepEqual((await visit('library', 'reports')).happened, []);
    assert.deepEqual((await visit('library')).happened, ['entered']);
  });

  await t.test('a view that cannot be entered is told, and leads back', async () => {
    await page.evaluate(() => {
      viewModules.provideView('global-search', { load: () => Promise.reject(new Error('No such file')) });
      viewModules.provideView('global-heatmap', {
        returnsOnFailure: true,
        enter: () => Promise.reject(new Error('No heat today')),
      });
    });
    const message = (title: string) => `${title} could not load. Please refresh QEL and try again.`;
    const { title, toasts } = await visit('reports', 'global-heatmap');
    assert.deepEqual([title, toasts], ['Reports & Analytics', [message('Global Heat Map')]]);
    // This time the view to return to has failed as well, so the page ends on the dashboard. The
    // heat map has now been visited twice, but its message is listed once.
    const afterBoth = await visit('global-search', 'global-heatmap');
    assert.deepEqual(
      [afterBoth.title, afterBoth.toasts],
      ['Dashboard', [message('Global Heat Map'), message('Search')]],
    );
  });
});
