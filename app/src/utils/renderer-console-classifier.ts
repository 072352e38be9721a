import type { LogLevel } from './rolling-log.ts';

export interface ConsoleClass {
  readonly severity: LogLevel;
  readonly event: string;
  /** Nothing is wrong, whatever level the browser gave the message. */
  readonly benign: boolean;
}

/** Decides how a console message of the page is logged. Levels rise from 0; 2 is a warning, 3 an error. */
export function classifyRendererConsoleMessage(level: number, message: string): ConsoleClass {
  // Browsers complain that a policy in the document can't say who may frame it.
  if (['frame-ancestors', 'ignored', 'meta'].every((word) => message.toLowerCase().includes(word))) {
    return { severity: 'info', event: 'Renderer console notice.', benign: true };
  }
  if (level >= 3) return { severity: 'error', event: 'Renderer console error.', benign: false };
  if (level === 2) return { severity: 'warn', event: 'Renderer console warning.', benign: false };
  return { severity: 'info', event: 'Renderer console message.', benign: false };
}
