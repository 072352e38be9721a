import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import { codeOf, messageOf } from '../shared/errors.ts';
import { isBrokenPipeError, type RollingLogger } from './rolling-log.ts';

export interface FatalHandlerOptions {
  readonly logger: Pick<RollingLogger, 'error'>;
  /** Tells the user; settles when the box is closed. */
  readonly showFatalError: (error: unknown) => Promise<void>;
  readonly closeSystemLogDb: () => void;
  readonly closeDb: () => void;
  readonly terminate?: (code: number) => void;
}

/** What the host does with a failure that nothing else caught: log it, show it, close the databases, end. */
export function createFatalProcessHandlers({
  logger,
  showFatalError,
  closeSystemLogDb,
  closeDb,
  terminate = process.exit,
}: FatalHandlerOptions) {
  let hasTerminationStarted = false;

  async function handle(kind: string, error: unknown): Promise<void> {
    if (isBrokenPipeError(error)) return;
    logger.error('Fatal main-process failure.', {
      kind,
      error: messageOf(error) || 'Unknown error',
      stack: error instanceof Error ? error.stack : null,
    });
    const shown = attempt(() => showFatalError(error));
    if (hasTerminationStarted) return;
    hasTerminationStarted = true;
    // Close the databases now: the error box may stay open for hours.
    await attempt(closeSystemLogDb);
    await attempt(closeDb);
    await shown;
    terminate(1);
  }

  return Object.freeze({
    handleUncaughtException: (error: unknown) => handle('uncaughtException', error),
    handleUnhandledRejection: (reason: unknown) => handle('unhandledRejection', reason),
    isTerminationStarted: () => hasTerminationStarted,
  });
}

/** A failing shutdown step must not stop the next one. */
async function attempt(step: () => unknown): Promise<void> {
  try {
    await step();
  } catch {
    // The failure that ends the process is already in the log.
  }
}

/** Failures whose own message tells the user what to do. */
const STARTUP_CODES = new Set([
  'QEL_WORKSPACE_ACCESS_DENIED',
  'QEL_WORKSPACE_DISK_FULL',
  'QEL_WORKSPACE_MAINTENANCE_ACTIVE',
  'QEL_WORKSPACE_READ_ONLY',
  'QEL_WORKSPACE_UNAVAILABLE',
  'QEL_PROGRAMDATA_UNAVAILABLE',
  'QEL_LOCAL_APP_DATA_UNAVAILABLE',
  'QEL_RESTORE_RECOVERY_REQUIRED',
  'QEL_WORKSPACE_RESET_FAILED',
  'QEL_SCREEN_MISSING',
  'QEL_BROWSER_MISSING',
  'QEL_BROWSER_ENDED',
  'QEL_BROWSER_FORBIDDEN',
  'QEL_BROWSER_PROFILE_IN_USE',
  'QEL_MAP_GATEWAY_INVALID',
]);

/** For the code `ERR_DLOPEN_FAILED`. The system's own text is in the log. */
export const BLOCKED_MODULE = `The system refused to load a part of ${APP_PRODUCT_NAME}. On Windows, Smart App Control or a rule of your organisation may block programs that aren't signed. Ask your administrator to allow ${APP_PRODUCT_NAME}, or to install a signed copy.`;

export const buildFatalOperatorMessage = (logPath: string): string =>
  operatorMessage(
    `${APP_PRODUCT_NAME} encountered a fatal internal error and must close.`,
    'QEL_FATAL_MAIN_PROCESS',
    logPath,
  );

export function buildStartupOperatorMessage(error: unknown, logPath: string): string {
  const code = codeOf(error);
  if (code === 'ERR_DLOPEN_FAILED') return operatorMessage(BLOCKED_MODULE, 'QEL_MODULE_BLOCKED', logPath);
  if (!STARTUP_CODES.has(code)) return buildFatalOperatorMessage(logPath);
  return operatorMessage(
    messageOf(error) || `${APP_PRODUCT_NAME} could not open its workspace.`,
    code,
    logPath,
  );
}

const operatorMessage = (sentence: string, reference: string, logPath: string): string =>
  [sentence, '', `Support reference: ${reference}`, `Log file: ${logPath || 'the QEL application log'}`].join(
    '\n',
  );
