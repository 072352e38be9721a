import { parseArgs } from 'node:util';
import { IS_PACKAGED } from '../shared/app-meta.ts';

/** What a developer or a test can choose at start. A packaged build has none of it. */
export interface LaunchOptions {
  /** No window on screen; everything else is as always. */
  readonly headless: boolean;
  /** The folder that stands for the machine's shared workspace folder. */
  readonly workspace: string | undefined;
  /** The folder that stands for the user's own local folder. */
  readonly local: string | undefined;
  /** Prints an address through which a developer's tools can drive the page. */
  readonly devtools: boolean;
  /** A JSON file with the answers to system dialogs, in order. */
  readonly dialogs: string | undefined;
}

export function readLaunchOptions(args: readonly string[], isPackaged: boolean): LaunchOptions {
  const { values } = parseArgs({
    args: isPackaged ? [] : [...args],
    strict: false,
    options: {
      headless: { type: 'boolean' },
      workspace: { type: 'string' },
      local: { type: 'string' },
      devtools: { type: 'boolean' },
      dialogs: { type: 'string' },
    },
  });
  const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined);
  return {
    headless: values.headless === true,
    workspace: text(values.workspace),
    local: text(values.local),
    devtools: values.devtools === true,
    dialogs: text(values.dialogs),
  };
}

export const launchOptions = readLaunchOptions(process.argv.slice(2), IS_PACKAGED);
