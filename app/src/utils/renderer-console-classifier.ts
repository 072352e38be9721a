import { pathToFileURL } from 'node:url';
import { MAP_FOLDER } from '../shared/maps/map-fetch.ts';
import { builtFile } from './build-folder.ts';
import type { LogLevel } from './rolling-log.ts';

export interface ConsoleClass {
  readonly severity: LogLevel;
  readonly event: string;
  /** Nothing is wrong, whatever level the browser gave the message. */
  readonly benign: boolean;
}

/** Words that identify harmless console messages. */
const BENIGN = [
  // `frame-ancestors` is ignored in a meta element.
  ['frame-ancestors', 'ignored', 'meta'],
  // The browser's editing adds inline styles to moved or pasted text. Notes keep no styles anyway.
  ['inline style', 'style-src-attr'],
  // Drawing a map without a graphics card is slow, but works.
  ['gl driver message', 'performance'],
  ['software webgl'],
] as const;

/** Decides how a console message of the page is logged. Levels rise from 0; 2 is a warning, 3 an error. */
export function classifyRendererConsoleMessage(level: number, message: string): ConsoleClass {
  const said = message.toLowerCase();
  if (BENIGN.some((words) => words.every((word) => said.includes(word)))) {
    return { severity: 'info', event: 'Renderer console notice.', benign: true };
  }
  if (level >= 3) return { severity: 'error', event: 'Renderer console error.', benign: false };
  if (level === 2) return { severity: 'warn', event: 'Renderer console warning.', benign: false };
  return { severity: 'info', event: 'Renderer console message.', benign: false };
}

/**
 * The map renderer warns of each letter that has no font, and the browser of each tile that failed. The host logs such
 * failures itself, once a minute.
 */
export const isMapFailure = (message: string, source: string | null): boolean =>
  message.startsWith('Unable to load glyph range') || Boolean(source?.includes(`/${MAP_FOLDER}/`));

const OWN_FILES = `${pathToFileURL(builtFile('renderer'))}/`;

/** Names a file of the application as where a message comes from, but no video or photo: the log outlives their case. */
export const nameSource = (source: string | null): string | null =>
  source?.startsWith(OWN_FILES) ? source : null;
