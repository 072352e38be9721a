import { mkdirSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { HostPart } from './src/ipc/start-host.ts';
import { takeMapGateway } from './src/maps/map-gateway.ts';
import { APP_PRODUCT_NAME, IS_PACKAGED } from './src/shared/app-meta.ts';
import { codeOf, messageOf, QelError } from './src/shared/errors.ts';
import { readRecord } from './src/shared/values/read.ts';
import { deadProxyPort } from './src/shell/dead-proxy.ts';
import { openSystemDialogs } from './src/shell/dialogs/system-dialogs.ts';
import { openShell } from './src/shell/open-shell.ts';
import type { ShellWindow } from './src/shell/shell.ts';
import { takeSingleInstance } from './src/shell/single-instance.ts';
import { type AppLocalPaths, appLocalPaths } from './src/utils/app-local-paths.ts';
import {
  buildStartupOperatorMessage,
  createFatalProcessHandlers,
} from './src/utils/fatal-process-handler.ts';
import { singleFlight } from './src/utils/flow.ts';
import { launchOptions } from './src/utils/launch-options.ts';
import { getQelTempRoot } from './src/utils/qel-temp-root.ts';
import { logFor } from './src/utils/rolling-log.ts';
import { provideUnicodeLocale } from './src/utils/unicode-locale.ts';
import { showWorkspaceAccessRecovery } from './src/utils/workspace/workspace-access-recovery.ts';

const log = logFor('main');
const dialogs = openSystemDialogs({ headless: launchOptions.headless, answers: launchOptions.dialogs });

let mainWindow: ShellWindow | undefined;
let isQuitting = false;

/**
 * The order of the shutdown. The window goes first, so that no more requests arrive; the lease is released only after
 * the databases are closed.
 */
const SHUTDOWN_ORDER = [
  'window',
  'background work',
  'pending work',
  'case database',
  'system log',
  'user database',
  'workspace lease',
  'single instance',
] as const satisfies readonly (HostPart | 'window' | 'single instance')[];
const shutdownSteps = new Map<(typeof SHUTDOWN_ORDER)[number], () => unknown>();

const shutDown = singleFlight(runShutdownSteps);

const fatal = createFatalProcessHandlers({
  logger: log,
  showFatalError,
  closeSystemLogDb: () => shutdownSteps.get('system log')?.(),
  closeDb: () => shutdownSteps.get('case database')?.(),
});
process.on('uncaughtException', fatal.handleUncaughtException);
process.on('unhandledRejection', fatal.handleUnhandledRejection);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit());

try {
  await start();
} catch (error) {
  // A shutdown during the start closes the browser, which makes the start fail: that is no error to report.
  if (isQuitting || codeOf(error) === 'WINDOW_CLOSED') quit();
  else await reportFailedStart(error);
}

/** Each step depends on the ones before it. */
async function start(): Promise<void> {
  provideUnicodeLocale();
  const local = prepareLocalState();
  const mapGateway = takeMapGateway(process.env, { isPackaged: IS_PACKAGED }); // Before any child process starts.
  // The browser needs it, and the first socket takes a moment to open. If it fails, the browser's start reports that.
  deadProxyPort().catch(() => {});
  const release = await takeSingleInstance({
    folder: local.root,
    onSecondLaunch(launch) {
      log.warn('Second instance launch blocked.', { mode: IS_PACKAGED ? 'packaged' : 'unpacked', ...launch });
      // Undefined while this process is still starting: its window is about to appear anyway.
      return mainWindow?.focus();
    },
  });
  if (!release) return; // Another process is running and has come to the front.
  shutdownSteps.set('single instance', release);

  // The browser takes longest to start, so it goes first.
  const shell = openShell({ ...launchOptions, dialogs, localFolder: local.root });
  shutdownSteps.set('window', () => shell.close());

  // The rest of the host loads while the browser starts. Loading blocks the event loop, so let the spawn go first.
  await setImmediate();
  enableCompileCache(join(local.cacheRoot, 'compiled-code'));
  const { startHost } = await import('./src/ipc/start-host.ts');
  mainWindow = await startHost({
    shell,
    local,
    mapGateway,
    quit: () => quit(),
    atEnd: (part, step) => shutdownSteps.set(part, step),
  });
}

/** Creates the user's local folders and points the temporary folder of this process and its workers into them. */
function prepareLocalState(): AppLocalPaths {
  try {
    const local = appLocalPaths();
    mkdirSync(local.sessionData, { recursive: true, mode: 0o700 });
    const temporary = getQelTempRoot();
    for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = temporary;
    return local;
  } catch (cause) {
    log.error('Could not initialize QEL local state in LocalAppData.', {
      code: codeOf(cause),
      error: messageOf(cause),
    });
    throw new QelError(
      'QEL_LOCAL_APP_DATA_UNAVAILABLE',
      `${APP_PRODUCT_NAME} cannot initialize its LocalAppData state. Verify this Windows profile has access to LocalAppData, then start the app again.`,
      { cause, causeCode: codeOf(cause) || null },
    );
  }
}

/** Shuts down and exits. Calls during a shutdown join it. */
function quit(code = 0): void {
  isQuitting = true;
  void shutDown().then(() => process.exit(code));
}

async function runShutdownSteps(): Promise<void> {
  log.info('Application quitting.');
  for (const what of SHUTDOWN_ORDER) {
    try {
      await shutdownSteps.get(what)?.();
    } catch (error) {
      log.warn('A step of the shutdown failed.', { what, error: messageOf(error) });
    }
  }
}

async function reportFailedStart(error: unknown): Promise<void> {
  const { causeCode = null, workspacePath = null } = readRecord(error);
  log.error('Fatal startup initialization error.', {
    code: codeOf(error) || null,
    causeCode,
    workspacePath,
    error: messageOf(error),
  });
  const logPath = log.getDiagnostics().currentLog;
  const wasShown = await showWorkspaceAccessRecovery(error, { dialog: dialogs, logPath }).catch(() => false);
  if (!wasShown) await showFatalError(error).catch(() => {});
  quit(1);
}

function showFatalError(error: unknown): Promise<void> {
  const text = buildStartupOperatorMessage(error, log.getDiagnostics().currentLog);
  return dialogs.showErrorBox(`${APP_PRODUCT_NAME} - Error`, text);
}
