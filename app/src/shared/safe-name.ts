/** Replaces the characters that Windows forbids in a file name with "_". Returns "file" for a blank name. */
export const safeName = (name: unknown): string =>
  String(name ?? '')
    .replace(/[<>:"/\\|?*]|[^ -\uffff]/g, '_')
    .trim() || 'file';

/** Windows drops trailing dots and blanks from a name, and can't open a file that has them. */
export const withoutTrailingDots = (name: string): string => name.replace(/(?<![.\s])[.\s]+$/, '');
