/** A text as the page sent it, blanks included; null when it sent none. */
export const sentText = (value: unknown): string | null =>
  typeof value === 'string' || typeof value === 'number' ? String(value) : null;
