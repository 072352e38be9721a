/*
 * Measures how long a user waits for the dashboard after signing in, and how much script a change
 * of view runs. Each round makes a workspace with 1,000 cases, opens the application on it,
 * reloads the page and signs in through the form. The password's check is timed separately and
 * subtracted. The medians of all rounds are reported at the end.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { prepareCaseDatabase } from '../app/src/db/case-database.ts';
import { openSqliteDatabase } from '../app/src/db/sqlite-driver.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

declare const qelApi: QelApi;

const CASES = 1_000;
const ROUNDS = 3;
const SWITCHES = 40;

function workspaceWithCases(): string {
  const workspace = newFolder('workspace');
  mkdirSync(join(workspace, 'qel-data'));
  const { db } = prepareCaseDatabase(openSqliteDatabase(join(workspace, 'qel-data', 'qel.sqlite'))).unit;
  const insert = db.prepare("INSERT INTO cases (case_no, title, status) VALUES (?, 'Case', 'Active')");
  db.transaction(() => {
    for (let number = 1; number <= CASES; number++) insert.run(`CASE-${number}`);
  })();
  // The file is complete and closed before the application gets the workspace, because this
  // function runs while the arguments of openSignedIn are evaluated.
  db.close();
  return workspace;
}

/** Milliseconds from the press of the button until the dashboard takes clicks, without the check of the password. */
async function signIn(): Promise<number> {
  const ends: (() => unknown)[] = [];
  const { page, user } = await openSignedIn(
    { after: (end) => ends.push(end as () => unknown) },
    { workspace: workspaceWithCases() },
  );
  // openSignedIn has already signed in, so the page is loaded again to get back to the login form.
  await page.reload();
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  await page.type('#auth-login-user', user.username);
  await page.type('#auth-login-pass', user.password);
  const { whole, check } = await page.evaluate(async ({ username, password }) => {
    const start = performance.now();
    document.getElementById('auth-login-btn')?.click();
    // Asks what lies at a point of the window, so a dashboard that is still covered does not count
    // as usable. It looks once a frame.
    while (!document.elementFromPoint(800, 400)?.closest('#view-dashboard')) {
      await new Promise(requestAnimationFrame);
    }
    const usable = performance.now();
    // The same login again, without the form. If the whole took 700 ms and this takes 450 ms, the
    // round counts as 250 ms.
    await qelApi.authLogin({ username, password });
    return { whole: usable - start, check: performance.now() - usable };
  }, user);
  const switches = await page.evaluate((count) => {
    const items = ['nav-reports', 'nav-settings'].map((id) => document.getElementById(id));
    // The two views alternate, so no click asks for the view that is already open. Nothing is
    // awaited, so the time holds just what runs inside the click.
    return Array.from({ length: count }, (_, turn) => {
      const start = performance.now();
      items[turn % 2]?.click();
      return performance.now() - start;
    });
  }, SWITCHES);
  switchTimes.push(median(switches));
  for (const end of ends) await end();
  return whole - check;
}

/**
 * signIn adds to this list, so it must be initialised before the first round below.
 */
const switchTimes: number[] = [];
const signIns: number[] = [];
for (let round = 0; round < ROUNDS; round++) signIns.push(await signIn());
report('sign-in to the dashboard', median(signIns), 300, `ms after the password's check, ${CASES} cases`);
report('switching between two views', median(switchTimes), 16, 'ms of script');
