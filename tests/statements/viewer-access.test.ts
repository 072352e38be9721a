/*
 * Checks that a viewer can read what others entered but gets no usable control to change it. An
 * administrator first stores a draft, a finding, a task and a comment, then the application is
 * closed and opened again with a viewer signed in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { openSignedIn } from '../signed-in.ts';
import { statementPage } from './statement-page.ts';

declare const qelApi: QelApi;

test("a viewer can read a draft and the workstream's entries, and change neither", async (t) => {
  const app = await openSignedIn(t);
  const { burglary } = await addSampleCases(app.page);
  await app.page.evaluate(async (id) => {
    await qelApi.statementCreateDraft(id, { bodyHtml: '<div>A van.</div>' });
    await qelApi.findingsAdd(id, { title: 'Gate left open' });
    await qelApi.tasksAdd(id, { title: 'Call the owner' });
    await qelApi.commentsAdd(id, { body: 'Seen on camera' });
  }, burglary);
  // Closed first, because the viewer is added to the workspace before the next start.
  await app.close();
  const { page } = await openSignedIn(t, { ...app, role: 'viewer' });
  const pane = statementPage(page);
  // Returns the markup of each control that is visible and enabled, so a failure shows which one
  // it was.
  const usable = (scope: string, controls: string) =>
    page.$$eval(`${scope} :is(:read-write, ${controls})`, (all) =>
      all
        .filter((one) => one.checkVisibility() && !one.matches(':disabled, [aria-disabled="true"]'))
        .map((one) => one.outerHTML),
    );

  await pane.open('Warehouse');
  await pane.click('#statement-list > button');
  assert.equal(await pane.text('editor'), 'A van.');
  // The entries of the list are left out, as a viewer needs them to choose a statement.
  assert.deepEqual(await usable('#npane-statements', 'select, button:not(#statement-list > *)'), []);

  const changes =
    'select, .task-check, .btn-primary, [data-bridge-action^="delete"], [data-bridge-action$="reply"]';
  for (const [tab, entry] of [
    ['findings', /Gate left open/],
    ['tasks', /Call the owner/],
    ['comments', /Seen on camera/],
  ] as const) {
    await pane.click(`#nav-${tab}`);
    assert.match((await pane.texts(`#wkst-${tab}`)).join(), entry);
    // Opens the entry, so that controls inside it are visible and get counted.
    if (tab !== 'comments') await pane.click(`#wkst-${tab} [aria-expanded]`);
    assert.deepEqual(await usable('#wkst', changes), []);
  }
});
