/**
 * What page and shell tell each other. It travels as JSON: an absent value stays absent, a date arrives as its
 * ISO text, and bytes don't survive, so that whoever has some sends them as text.
 */
export type PageMessage =
  | { readonly kind: 'request'; readonly id: number; readonly channel: string; readonly payload: unknown }
  /** The next piece of such a request's JSON, for one that would take too long at once. */
  | { readonly kind: 'part'; readonly id: number; readonly text: string; readonly isLast: boolean }
  /** Asks where the file lies that the page holds under this id. */
  | { readonly kind: 'path'; readonly id: number }
  | { readonly kind: 'focus'; readonly isFocused: boolean }
  /** Offers a text for the user to keep. */
  | { readonly kind: 'file'; readonly name: string; readonly text: string }
  | { readonly kind: 'denied'; readonly url: string }
  | { readonly kind: 'broken'; readonly message: string; readonly stack: string | null };

export type ShellMessage =
  | { readonly kind: 'answer'; readonly id: number; readonly answer?: unknown }
  /** `code` is '' for an error that has none. */
  | { readonly kind: 'refusal'; readonly id: number; readonly code: string; readonly message: string }
  | { readonly kind: 'notice'; readonly event: string; readonly data?: unknown };
