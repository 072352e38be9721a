import { join } from 'node:path';
import { after } from 'node:test';
import type { Page } from 'puppeteer-core';
import { createAuthDb } from '../app/src/ipc/access/auth-db.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import type { Role } from '../app/src/shared/channels/define.ts';
import { type Lifetime, newFolder, openApp, type RunningApp, settled } from './open-app.ts';

declare const qelApi: QelApi;

export interface TestUser {
  readonly username: string;
  readonly displayName: string;
  readonly password: string;
  readonly role: Role;
}

export const ADMIN: TestUser = {
  username: 'ada',
  displayName: 'Ada Lovelace',
  password: 'engine-1843',
  role: 'admin',
};

type Options = NonNullable<Parameters<typeof openApp>[1]> & {
  /** The role of the user who signs in. Defaults to administrator. */
  readonly role?: Role;
};

/** Starts the application past its first-run set-up and signs a user in. */
export async function openSignedIn(
  t: Lifetime,
  { role = 'admin', workspace = newFolder('workspace'), ...options }: Options = {},
): Promise<RunningApp & { readonly user: TestUser }> {
  const user = role === 'admin' ? ADMIN : { ...ADMIN, username: role, displayName: `The ${role}`, role };
  await addUser(workspace, user);
  const app = await openApp(t, { ...options, workspace });
  await signIn(app.page, user);
  await settled(app.page);
  return { ...app, user };
}

export const COLLEAGUE: TestUser = {
  ...ADMIN,
  username: 'ben',
  displayName: 'Ben Ray',
  role: 'investigator',
};

/**
 * Two people at one workspace, each with an application of their own: the administrator, who gets the answers to system
 * dialogs, and an investigator.
 */
export async function openForTwo(
  t: Lifetime,
  { dialogs = [] }: Pick<Options, 'dialogs'> = {},
): Promise<{ readonly page: Page; readonly colleague: Page; readonly workspace: string }> {
  const workspace = newFolder('workspace');
  await addUser(workspace, COLLEAGUE);
  const [here, there] = await Promise.all([openApp(t, { workspace, dialogs }), openApp(t, { workspace })]);
  await Promise.all([signIn(here.page, ADMIN), signIn(there.page, COLLEAGUE)]);
  await Promise.all([settled(here.page), settled(there.page)]);
  return { page: here.page, colleague: there.page, workspace };
}

/**
 * Starts the application once for all tests of a file, which takes much longer than emptying its workspace. Call it
 * outside of the tests; each gets what `openSignedIn` returns. Only the last test may close the application.
 */
export function shareApp(options?: Options): () => ReturnType<typeof openSignedIn> {
  let app: ReturnType<typeof openSignedIn> | undefined;
  const endings: (() => Promise<unknown>)[] = [];
  after(() => Promise.all(endings.map((end) => end())));
  return async () => {
    if (app) await startAfresh(await app);
    else app = openSignedIn({ after: (end) => void endings.push(end) }, options);
    return app;
  };
}

async function startAfresh({ page, user }: Awaited<ReturnType<typeof openSignedIn>>): Promise<void> {
  await page.evaluate(() => {
    // The page would ask about text that the last test has left unsaved.
    addEventListener('beforeunload', (event) => event.stopImmediatePropagation(), true);
    return qelApi.dbReset();
  });
  await page.reload();
  await signIn(page, user);
  await settled(page);
}

/** Types into the sign-in screen, without signing in. */
export async function fillSignIn(page: Page, { username, password }: TestUser): Promise<void> {
  await page.waitForSelector('#auth-screen-login:not([hidden])');
  await page.type('#auth-login-user', username);
  await page.type('#auth-login-pass', password);
}

/** Types into the sign-in screen and waits for the dashboard. */
export async function signIn(page: Page, user: TestUser): Promise<void> {
  await fillSignIn(page, user);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#view-dashboard.active');
}

/** Leaves through the sidebar and waits for the sign-in screen of the page that is then loaded. */
export async function signOut(page: Page): Promise<void> {
  await page.click('#nav-logout');
  const confirm = await page.waitForSelector('#db-modal-confirm', { visible: true });
  await Promise.all([page.waitForNavigation(), confirm?.click()]);
  await page.waitForSelector('#auth-screen-login:not([hidden])');
}

/** Adds the user and an administrator, unless they exist. No application may have the workspace open. */
export async function addUser(workspace: string, user: TestUser): Promise<void> {
  const users = createAuthDb({ password: 4, recoveryCode: 4 }); // The lowest bcrypt cost.
  users.initAuthDb(join(workspace, 'qel-data'));
  try {
    if (!users.hasAnyUsers()) await users.createInitialAdmin(ADMIN);
    if (users.listUsers().some(({ username }) => username === user.username)) return;
    const admin = await users.verifyLogin(ADMIN.username, ADMIN.password);
    if (!admin.ok) throw new Error(admin.error);
    await users.createUser(admin.token, user);
    const first = await users.verifyLogin(user.username, user.password);
    if (!first.ok) throw new Error(first.error);
    await users.changePassword(first.token, user.password); // Or the first sign-in would demand a new password.
  } finally {
    users.closeAuthDb();
  }
}
