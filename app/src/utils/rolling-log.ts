import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Writable } from 'node:stream';
import { format } from 'node:util';
import { codeOf, messageOf } from '../shared/errors.ts';
import { isoNow } from '../shared/values/time.ts';
import { appLocalPaths } from './app-local-paths.ts';

export const MAX_LOG_BYTES = 10 * 1024 * 1024;
export const MAX_LOG_FILES = 10;

export type LogLevel = 'info' | 'warn' | 'error' | 'debug';
type WriteLine = (message: string, detail?: unknown) => void;

export interface LogFileOptions {
  readonly fileName?: string;
  readonly maxBytes?: number;
  readonly maxFiles?: number;
}

/** Where a logger writes; `currentLog` is '' while the logs folder can't be told. */
export interface LogDiagnostics {
  readonly logsDir: string;
  readonly currentLog: string;
  readonly maxBytes: number;
  readonly maxFiles: number;
}

/** Writes whole lines, each on disk before the call returns. A line that can't be written is lost silently. */
export interface RollingLogger extends Readonly<Record<LogLevel, WriteLine>> {
  write(level: LogLevel, message: string, detail?: unknown): void;
  getDiagnostics(): LogDiagnostics;
}

export function createLogger(moduleName: string, options: LogFileOptions = {}): RollingLogger {
  const { fileName = 'app.log', maxBytes = MAX_LOG_BYTES, maxFiles = MAX_LOG_FILES } = options;
  const logsDir = logsDirOrNone();
  const currentLog = logsDir && join(logsDir, fileName);

  function write(level: LogLevel, message: string, detail?: unknown): void {
    if (currentLog) {
      const line = `${isoNow()} [${level.toUpperCase()}] [${moduleName}] ${message}${detailText(detail)}\n`;
      try {
        mkdirSync(logsDir, { recursive: true });
        rotate(currentLog, maxBytes, maxFiles);
        appendFileSync(currentLog, line);
      } catch {
        // A failure to log must not fail the work.
      }
    }
    echo(level, `[${moduleName}] ${message}`, detail);
  }

  return Object.freeze({
    write,
    info: (message, detail) => write('info', message, detail),
    warn: (message, detail) => write('warn', message, detail),
    error: (message, detail) => write('error', message, detail),
    debug: (message, detail) => write('debug', message, detail),
    getDiagnostics: () => ({ logsDir, currentLog, maxBytes, maxFiles }),
  } satisfies RollingLogger);
}

/** The logger of one module; all of them write `app.log`. */
export const logFor = (moduleName: string): RollingLogger => createLogger(moduleName);

export function resolveLogsDir(): string {
  const { root, logs } = appLocalPaths();
  return process.platform === 'win32' ? logs : join(root, 'qel-data', 'logs');
}

/** Loggers are created while modules load, too early to report a missing folder. */
function logsDirOrNone(): string {
  try {
    return resolveLogsDir();
  } catch {
    return '';
  }
}

function detailText(detail: unknown): string {
  if (detail == null) return '';
  const json = jsonOf(detail);
  return json ? ` ${json}` : '';
}

function jsonOf(detail: unknown): string | undefined {
  try {
    if (!(detail instanceof Error)) return JSON.stringify(detail);
    return JSON.stringify({ name: detail.name, message: detail.message, stack: detail.stack });
  } catch {
    try {
      return JSON.stringify(String(detail));
    } catch {
      return '"[unserializable]"';
    }
  }
}

/** Moves a full log to `.1`, what was `.1` to `.2` and so on; the oldest goes. */
function rotate(log: string, maxBytes: number, maxFiles: number): void {
  const state = statSync(log, { throwIfNoEntry: false });
  if (!state || state.size < maxBytes) return;
  for (let generation = maxFiles - 1; generation >= 1; generation--) {
    const newer = generation === 1 ? log : `${log}.${generation - 1}`;
    try {
      rmSync(`${log}.${generation}`, { force: true });
      renameSync(newer, `${log}.${generation}`);
    } catch {
      // Missing, or held by another program. A log line must not wait for a retry: the next line tries again.
    }
  }
}

/** Echoes log lines to the console until it is closed. */
export function createConsoleEcho(output: Writable, errors: Writable) {
  let isBroken = false;
  const noticeBreak = (error: unknown) => {
    isBroken ||= isBrokenPipeError(error);
  };
  // Without a listener, a closed console would end the process.
  for (const stream of [output, errors]) stream.on('error', noticeBreak);

  return (level: LogLevel, text: string, detail: unknown): void => {
    const stream = level === 'error' || level === 'warn' ? errors : output;
    if (isBroken || !stream.writable) return;
    try {
      stream.write(`${detail === undefined ? text : format('%s', text, detail)}\n`);
    } catch (error) {
      noticeBreak(error);
    }
  };
}

const echo = createConsoleEcho(process.stdout, process.stderr);

export const isBrokenPipeError = (error: unknown): boolean =>
  codeOf(error).toUpperCase() === 'EPIPE' || /broken pipe/i.test(messageOf(error));
