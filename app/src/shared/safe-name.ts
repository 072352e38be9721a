/** With one of these in its name, a program can pass for a document in the file manager. */
export const DIRECTION_CONTROLS = /[\u202a-\u202e\u2066-\u2069]/g;

/** Replaces the characters that Windows forbids in a file name with "_". Returns "file" for a blank name. */
export const allowedName = (name: unknown): string =>
  String(name ?? '')
    .replace(/[<>:"/\\|?*]|[^ -\uffff]/g, '_')
    .trim() || 'file';

/** The same for a file that gets its name now. Files of earlier versions may still have direction controls in theirs. */
export const safeName = (name: unknown): string =>
  allowedName(String(name ?? '').replace(DIRECTION_CONTROLS, '_'));

/** Windows drops trailing dots and blanks from a name, and can't open a file that has them. */
export const withoutTrailingDots = (name: string): string => name.replace(/(?<![.\s])[.\s]+$/, '');
