/** Replaces the characters that Windows forbids in a file name with "_". Returns "file" for a blank name. */
export const safeName = (name: unknown): string =>
  String(name ?? '')
    .replace(/[<>:"/\\|?*]|[^ -\uffff]/g, '_')
    .trim() || 'file';
