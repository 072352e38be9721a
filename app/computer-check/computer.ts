/*
 * Reports the facts about the computer on which the application depends: versions, memory, rights,
 * some Windows settings, browser policies and the start times of processes. A step returns a text,
 * returns `ONLY_WINDOWS` where the question makes no sense, or throws, which the report turns into
 * a line. The helpers for PowerShell and for the platform are exported, because the checks of
 * files and dialogs use them too.
 */
import { cpus, release, totalmem, version } from 'node:os';
import { APP_BUILD_LABEL, APP_VERSION, IS_PACKAGED } from '../src/shared/app-meta.ts';
import { readBrowserPolicies } from '../src/shell/browser-policies.ts';
import { findBrowser } from '../src/shell/find-browser.ts';
import { readRegistry } from '../src/shell/registry.ts';
import { runPowerShell, runProgram } from '../src/shell/run-program.ts';
import { processStartedAt } from '../src/utils/process-identity.ts';
import type { Finding, Report } from './report.ts';

export const onWindows = process.platform === 'win32';
export const ONLY_WINDOWS = { skipped: 'only on Windows' };

/** Returns what a PowerShell script writes. */
export async function askPowerShell(script: string, environment = {}): Promise<string> {
  const { code, output, complaint } = await runPowerShell(runProgram, script, { environment });
  // PowerShell's own complaint is the better reason. The exit code stands in when it wrote none.
  if (code !== 0) throw new Error(complaint.trim() || `PowerShell ended with code ${code}.`);
  if (!output.trim()) throw new Error('PowerShell answered nothing.');
  return output.trim();
}

/** One value of the registry, with the words for its numbers. */
async function setting(key: string, name: string, words: readonly string[] = []): Promise<Finding> {
  if (!onWindows) return ONLY_WINDOWS;
  const { [name]: value } = await readRegistry(key);
  // A missing value is a finding, not a failure. The number is an index into the words: with
  // "off", "on" and "evaluating", 2 becomes "2 (evaluating)". A number without a word is told
  // bare.
  return value === undefined
    ? 'not set'
    : `${value}${words[Number(value)] ? ` (${words[Number(value)]})` : ''}`;
}

/** Policies that decide whether the browser serves us. Of the others only the number is told. */
const TELLING =
  /^(DeveloperTools|RemoteDebugging|Headless|BrowserSignin|UserDataDir|URLBlocklist|URLAllowlist|Disable3DAPIs|InPrivateMode|Incognito)/;

export async function checkComputer({ heading, step }: Report): Promise<void> {
  heading('The computer');
  await step(
    'Kestrune',
    () => `${APP_VERSION} ${APP_BUILD_LABEL}, ${IS_PACKAGED ? 'packaged' : 'from its sources'}`,
  );
  await step('System', () => `${version()} ${release()}, ${process.arch}, Node.js ${process.version}`);
  await step(
    'Memory and processors',
    () => `${Math.round(totalmem() / 2 ** 30)} GB, ${cpus().length} x ${cpus()[0]?.model}`,
  );
  await step('PowerShell', () =>
    onWindows
      ? askPowerShell("'{0}, {1}' -f $PSVersionTable.PSVersion, $ExecutionContext.SessionState.LanguageMode")
      : ONLY_WINDOWS,
  );
  await step('Rights', async () => {
    if (!onWindows) return ONLY_WINDOWS;
    const { output } = await runProgram('whoami', ['/groups']);
    // Windows lists the integrity level as a group whose id ends in the level: "S-1-16-8192" gives
    // 8192. Ids are the same in every display language, while the names of groups are translated.
    const level = /S-1-16-(\d+)/.exec(output)?.[1];
    if (!level) throw new Error('Windows does not tell.');
    return `integrity level ${level}, ${output.includes('S-1-5-32-544') ? 'a member' : 'no member'} of the administrators`;
  });
  await step('Screen scaling', () => setting('HKCU\\Control Panel\\Desktop\\WindowMetrics', 'AppliedDPI'));
  await step('Smart App Control', () =>
    setting('HKLM\\SYSTEM\\CurrentControlSet\\Control\\CI\\Policy', 'VerifiedAndReputablePolicyState', [
      'off',
      'on',
      'evaluating',
    ]),
  );
  await step('Fast Startup', () =>
    setting('HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Power', 'HiberbootEnabled', [
      'off',
      'on',
    ]),
  );
  await step("The browser's policies", async () => {
    const policies = Object.entries(await readBrowserPolicies(findBrowser()));
    // The pattern is bound to the start of a name but not to its end, so "Headless" also finds
    // "HeadlessMode".
    const told = policies.filter(([name]) => TELLING.test(name));
    return `${policies.length} in all ${JSON.stringify(Object.fromEntries(told))}`;
  });
  await step('When this process started', () => {
    const started = processStartedAt(process.pid);
    if (!started) throw new Error('The system does not tell.');
    // Near zero when both clocks agree. If the system tells a start 35 ms earlier than Node.js
    // does, the result is -35.
    return `${Math.round(Date.parse(started) - performance.timeOrigin)} ms from the time that Node.js tells`;
  });
  await step('When a service started', async () => {
    const started = processStartedAt(await idOfService());
    if (!started) throw new Error('The system does not tell.');
    return started;
  });
}

async function idOfService(): Promise<number> {
  // Outside Windows, process 1 is the first one of the system and takes the place of a service.
  if (!onWindows) return 1;
  const { output } = await runProgram('tasklist', ['/fi', 'imagename eq services.exe', '/fo', 'csv', '/nh']);
  // A line such as `"services.exe","812",...` gives 812. The `m` flag lets the match begin at a
  // later line of the output, and without a match the result is NaN.
  return Number(/^"services\.exe","(\d+)"/im.exec(output)?.[1]);
}
