/**
 * Messages between page and shell, sent as JSON: undefined members vanish, dates become ISO strings, and binary data
 * must be sent as text.
 */
export type PageMessage =
  | { readonly kind: 'request'; readonly id: number; readonly channel: string; readonly payload: unknown }
  /** One chunk of a request too large to send at once. */
  | { readonly kind: 'part'; readonly id: number; readonly text: string; readonly isLast: boolean }
  /** Asks for the local path of the File that the page holds under this id. */
  | { readonly kind: 'path'; readonly id: number }
  | { readonly kind: 'focus'; readonly isFocused: boolean }
  /** Offers a text for the user to save. */
  | { readonly kind: 'file'; readonly name: string; readonly text: string }
  | { readonly kind: 'denied'; readonly url: string }
  | { readonly kind: 'broken'; readonly message: string; readonly stack: string | null };

export type ShellMessage =
  | { readonly kind: 'answer'; readonly id: number; readonly answer?: unknown }
  /** `code` is '' for an error that has none. */
  | { readonly kind: 'refusal'; readonly id: number; readonly code: string; readonly message: string }
  | { readonly kind: 'notice'; readonly event: string; readonly data?: unknown };
