import { mkdirSync } from 'node:fs';
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { HostPart } from './src/ipc/start-host.ts';
import { APP_PRODUCT_NAME, IS_PACKAGED } from './src/shared/app-meta.ts';
import { codeOf, messageOf, QelError } from './src/shared/errors.ts';
import { readRecord } from './src/shared/values/read.ts';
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
import { showWorkspaceAccessRecovery } from './src/utils/workspace/workspace-access-recovery.ts';

const log = logFor('main');
const dialogs = openSystemDialogs({ headless: launchOptions.headless, answers: launchOptions.dialogs });

let mainWindow: ShellWindow | undefined;

/**
 * How the end goes: without the window nobody asks for the databases any more, and only an instance that has closed
 * them may give up its lease.
 */
const END = [
  'window',
  'background work',
  'pending work',
  'case database',
  'system log',
  'user database',
  'workspace lease',
  'single instance',
] as const satisfies readonly (HostPart | 'window' | 'single instance')[];
const undo = new Map<(typeof END)[number], () => unknown>();

const end = singleFlight(undoAll);

const fatal = createFatalProcessHandlers({
  logger: log,
  showFatalError,
  closeSystemLogDb: () => undo.get('system log')?.(),
  closeDb: () => undo.get('case database')?.(),
});
process.on('uncaughtException', fatal.handleUncaughtException);
process.on('unhandledRejection', fatal.handleUnhandledRejection);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit());

try {
  await start();
} catch (error) {
  if (codeOf(error) === 'WINDOW_CLOSED') quit();
  else await endFailedStart(error);
}

/** Each step needs the ones before it. */
async function start(): Promise<void> {
  const local = prepareLocalState();
  const release = await takeSingleInstance({
    folder: local.root,
    onSecondLaunch(launch) {
      log.warn('Second instance launch blocked.', { mode: IS_PACKAGED ? 'packaged' : 'unpacked', ...launch });
      // During our own start there is nothing to do: the window is about to come.
      return mainWindow?.focus();
    },
  });
  if (!release) return; // The application is running, and has come to the front.
  undo.set('single instance', release);

  // The browser takes longest, so it comes first.
  const shell = openShell({ ...launchOptions, dialogs, localFolder: local.root });
  undo.set('window', () => shell.close());

  // The rest of the host loads while the browser starts. Loading blocks the event loop, so let the spawn go first.
  await setImmediate();
  enableCompileCache(join(local.cacheRoot, 'compiled-code'));
  const { startHost } = await import('./src/ipc/start-host.ts');
  mainWindow = await startHost({
    shell,
    local,
    quit: () => quit(),
    atEnd: (part, step) => undo.set(part, step),
  });
}

/** The user's own folders, and the temporary folder of this process and its workers. */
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

/** Ends the process once, however often it is asked to. */
function quit(code = 0): void {
  end().then(() => process.exit(code));
}

async function undoAll(): Promise<void> {
  log.info('Application quitting.');
  for (const what of END) {
    try {
      await undo.get(what)?.();
    } catch (error) {
      log.warn('A step of the shutdown failed.', { what, error: messageOf(error) });
    }
  }
}

async function endFailedStart(error: unknown): Promise<void> {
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
