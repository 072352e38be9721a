import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { projectFolder } from '../../../tests/build-program.ts';
import { addressBlocked, explainPolicies, readBrowserPolicies, TOOLS_ALLOWLIST } from './browser-policies.ts';
import type { RunProgram } from './run-program.ts';

const KEY = 'HKEY_LOCAL_MACHINE\\SOFTWARE\\Policies\\Microsoft\\Edge';

/** What `reg query … /s` prints. */
const registry = (values: string, allowed: readonly string[] = []) =>
  [
    '',
    KEY,
    values,
    '',
    `${KEY}\\DeveloperToolsAvailabilityAllowlist`,
    ...allowed.map((entry, index) => `    ${index + 1}    REG_SZ    ${entry}`),
    '',
  ].join('\r\n');

async function explain(output: string, { isHeadless = false, isWithoutPage = false, needsAll = false } = {}) {
  const run: RunProgram = async (program, [, key = '']) => {
    assert.match(program, /System32\\reg\.exe$/);
    if (key === 'HKCU\\Environment') return { code: 0, output: '', complaint: '' };
    const isThere = key === 'HKLM\\SOFTWARE\\Policies\\Microsoft\\Edge';
    return { code: isThere ? 0 : 1, output: isThere ? output : '', complaint: '' };
  };
  const policies = await readBrowserPolicies('C:\\Edge\\msedge.exe', 'win32', run);
  return explainPolicies(policies, { isHeadless, isWithoutPage, needsAll });
}

test('the policy that stops the browser is named, and no other', async () => {
  const noTools = '    DeveloperToolsAvailability    REG_DWORD    0x2';
  assert.match((await explain(registry(noTools))) ?? '', /DeveloperToolsAvailabilityAllowlist/);
  assert.match((await explain(registry(noTools, ['file://*']))) ?? '', /DeveloperToolsAvailabilityAllowlist/);
  const forWindow = registry(noTools, ['file://*', 'about:*']);
  assert.equal(await explain(forWindow), undefined);
  assert.match(
    (await explain(forWindow, { needsAll: true })) ?? '',
    /"blob:\*" and "https:\/\/map\.invalid"/,
  );
  for (const allowed of [TOOLS_ALLOWLIST, ['*'], ['file://*', 'about:*', 'blob:*', 'https://*']]) {
    assert.equal(await explain(registry(noTools, allowed), { needsAll: true }), undefined);
  }

  const noDebugging = '    RemoteDebuggingAllowed    REG_DWORD    0x0';
  assert.match((await explain(registry(noDebugging))) ?? '', /RemoteDebuggingAllowed .*KESTRUNE_BROWSER/);

  const noHeadless = '    HeadlessModeEnabled    REG_DWORD    0x0';
  assert.equal(await explain(registry(noHeadless)), undefined);
  assert.match((await explain(registry(noHeadless), { isHeadless: true })) ?? '', /HeadlessModeEnabled/);

  const onlyPrivate = '    InPrivateModeAvailability    REG_DWORD    0x2';
  assert.match(
    (await explain(registry(onlyPrivate), { isHeadless: true })) ?? '',
    /InPrivateModeAvailability/,
  );

  // Edge may sign in by itself, so this policy counts only if no page appears.
  const signIn = '    BrowserSignin    REG_DWORD    0x2';
  assert.equal(await explain(registry(signIn)), undefined);
  assert.match((await explain(registry(signIn), { isWithoutPage: true })) ?? '', /BrowserSignin/);

  // What is only recommended doesn't bind the browser.
  const recommended = `\r\n${KEY}\\Recommended\r\n${noDebugging}`;
  assert.equal(await explain(registry('') + recommended), undefined);
  assert.equal(await explain(''), undefined);
});

test('the instructions for administrators say the same as the messages', () => {
  const instructions = readFileSync(join(projectFolder(), 'docs/install-on-windows.md'), 'utf8');
  const state = { isHeadless: false, isWithoutPage: false };
  for (const message of [
    explainPolicies({ DeveloperToolsAvailability: 2 }, state) ?? '',
    addressBlocked().message,
  ]) {
    const [, addresses = '', policy] = /add (.*) to the policy (\w+)/.exec(message) ?? [];
    assert.ok(instructions.includes(`add ${addresses.replaceAll('"', '`')} to \`${policy}\``), message);
  }
});

test('where a policy forbids reg.exe, PowerShell reads the policies', async () => {
  const run: RunProgram = async (program, _args, needs) => {
    const isThere = needs?.environment?.KESTRUNE_KEY === 'HKLM:\\SOFTWARE\\Policies\\Microsoft\\Edge';
    const output = `${KEY}\r\n    DeveloperToolsAvailability    REG_SZ    2\r\n`;
    return /powershell/.test(program) && isThere
      ? { code: 0, output, complaint: '' }
      : { code: 1, output: '', complaint: '' };
  };
  const policies = await readBrowserPolicies('C:\\Edge\\msedge.exe', 'win32', run);
  const state = { isHeadless: false, isWithoutPage: false };
  assert.match(explainPolicies(policies, state) ?? '', /DeveloperToolsAvailability/);
});

test("Chromium isn't bound by Chrome's policies, though its program has the same name on Windows", async () => {
  const keysOf = async (browser: string) => {
    const keys: string[] = [];
    await readBrowserPolicies(browser, 'win32', async (_program, [, key = '']) => {
      keys.push(key);
      return { code: 1, output: '', complaint: '' };
    });
    return keys.join();
  };
  assert.match(await keysOf('C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'), /Google\\Chrome/);
  assert.match(await keysOf('C:\\Program Files\\Chromium\\chrome.exe'), /Policies\\Chromium/);
});
