import type { PackedAnswer, PackedStretch } from './packed-rows.ts';
import { readRecord } from './values/read.ts';

/** A text that the page asks the user to save. */
export interface OfferedFile {
  /** The title of the save dialog. */
  readonly title: string;
  readonly name: string;
  readonly text: string;
}

/**
 * What the page sends to the shell. Messages travel as JSON: `undefined` is dropped, a date arrives as its ISO text,
 * and bytes must be encoded as text.
 */
export type PageMessage =
  | { readonly kind: 'request'; readonly id: number; readonly channel: string; readonly payload: unknown }
  /** The next piece of the JSON of a request that is too long to send at once. */
  | { readonly kind: 'part'; readonly id: number; readonly text: string; readonly isLast: boolean }
  /** Asks for the local path of the `File` that the page holds under this id. */
  | { readonly kind: 'path'; readonly id: number }
  /** Answered with a `SpellingSuggestions`. */
  | { readonly kind: 'spelling'; readonly id: number; readonly word: string }
  | { readonly kind: 'add-word'; readonly id: number; readonly word: string }
  | { readonly kind: 'paste'; readonly isPlainText: boolean }
  | { readonly kind: 'focus'; readonly isFocused: boolean }
  | ({ readonly kind: 'file' } & OfferedFile)
  | { readonly kind: 'close' }
  | { readonly kind: 'denied'; readonly url: string }
  | { readonly kind: 'broken'; readonly message: string; readonly stack: string };

/** Null for a word that is spelled correctly. */
export type SpellingSuggestions = readonly string[] | null;

/** What the shell sends to the page. */
export type ShellMessage =
  | ({ readonly kind: 'answer'; readonly id: number } & (PackedStretch | PackedAnswer))
  /** `code` is '' for an error that has none. */
  | { readonly kind: 'refusal'; readonly id: number; readonly code: string; readonly message: string }
  | { readonly kind: 'notice'; readonly event: string; readonly data?: unknown };

/** A request's payload is missing here: its handler validates it. */
const FIELD_TYPES: {
  readonly [Message in PageMessage as Message['kind']]: Record<
    Exclude<keyof Message, 'kind' | 'payload'>,
    'string' | 'number' | 'boolean'
  >;
} = {
  request: { id: 'number', channel: 'string' },
  part: { id: 'number', text: 'string', isLast: 'boolean' },
  path: { id: 'number' },
  spelling: { id: 'number', word: 'string' },
  'add-word': { id: 'number', word: 'string' },
  paste: { isPlainText: 'boolean' },
  focus: { isFocused: 'boolean' },
  file: { title: 'string', name: 'string', text: 'string' },
  close: {},
  denied: { url: 'string' },
  broken: { message: 'string', stack: 'string' },
};

/** Returns undefined for anything but a well-formed message: a script in the page can send any text. */
export function parsePageMessage(text: string): PageMessage | undefined {
  let message: Readonly<Record<string, unknown>>;
  try {
    message = readRecord(JSON.parse(text));
  } catch {
    return undefined;
  }
  const [, fields] = Object.entries(FIELD_TYPES).find(([kind]) => kind === message.kind) ?? [];
  const isWellFormed =
    fields && Object.entries(fields).every(([name, type]) => typeof message[name] === type);
  return isWellFormed ? (message as PageMessage) : undefined;
}
