/*
 * Subscribes to three kinds of browser event and turns each into one notice shape with level,
 * message, line and source. Console calls and uncaught errors pass their values through `textOf`,
 * while log entries already carry text. All three end in `reportAt`, which hands the notice to the
 * caller's `report`. The listeners are in place before `Log.enable` is sent, since enabling
 * delivers the entries collected so far.
 */
import type { BrowserSession } from './browser-connection.ts';
import { PORT_MARK } from './page-link.ts';
import type { WindowNotices } from './shell.ts';

interface Place {
  readonly url?: string;
  readonly lineNumber?: number;
}

interface ConsoleValue {
  readonly type: string;
  readonly value?: unknown;
  readonly unserializableValue?: string;
  readonly description?: string;
  readonly preview?: {
    readonly properties: readonly { readonly name: string; readonly value?: string }[];
  };
}

interface ConsoleCall {
  readonly type: string;
  readonly args: readonly ConsoleValue[];
  readonly stackTrace?: { readonly callFrames: readonly Place[] };
}

interface Exception extends Place {
  readonly text: string;
  readonly exception?: ConsoleValue;
}

interface LogEntry extends Place {
  readonly level: string;
  readonly text: string;
}

/**
 * Names missing here, such as `log` or `info`, get level 1; `??` keeps the 0 of `debug`, which
 * `||` would turn into 1.
 */
const LEVELS: Readonly<Record<string, number>> = { debug: 0, verbose: 0, warning: 2, error: 3, assert: 3 };
const levelOf = (name: string): number => LEVELS[name] ?? 1;

/** A harmless warning that our own sandbox policy causes at every load. */
const OWN_POLICY = /^An iframe which has both allow-scripts and allow-same-origin/;

/** Reports everything in the page's console: logged messages, uncaught errors and the browser's own warnings. */
export async function watchConsole(
  page: BrowserSession,
  report: (notice: WindowNotices['console']) => void,
): Promise<void> {
  const reportAt = (level: number, message: string, place: Place = {}) =>
    report({
      level,
      message,
      line: place.lineNumber === undefined ? null : place.lineNumber + 1,
      source: place.url || null,
    });

  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }: ConsoleCall) => {
    // A call that starts with this mark is not reported as console output.
    if (args[0]?.value === PORT_MARK) return;
    reportAt(levelOf(type), args.map(textOf).join(' '), stackTrace?.callFrames[0]);
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }: { exceptionDetails: Exception }) => {
    const { text, exception } = exceptionDetails;
    reportAt(levelOf('error'), exception ? `${text} ${textOf(exception)}` : text, exceptionDetails);
  });
  page.on('Log.entryAdded', ({ entry }: { entry: LogEntry }) => {
    if (!OWN_POLICY.test(entry.text)) reportAt(levelOf(entry.level), entry.text, entry);
  });
  await page.send('Log.enable');
}

function textOf({ type, value, unserializableValue, description, preview }: ConsoleValue): string {
  // Null is a value too and gives "null"; only undefined moves on to the other fields.
  if (value !== undefined) return String(value);
  // A plain object with a preview is written as "a: 1, b: 2"; `NaN` comes from
  // `unserializableValue`, and undefined falls through to its type.
  if (description !== 'Object' || !preview) return unserializableValue ?? description ?? type;
  return preview.properties.map((property) => `${property.name}: ${property.value}`).join(', ');
}
