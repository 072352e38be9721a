export function fmtBytes(bytes: number | null): string {
  if (bytes === null) return '-';
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** Local time with its zone, since the recipient may be in another one. Text that is not a time is shown as it is. */
export const fmtDate = (text: string): string =>
  Number.isNaN(Date.parse(text))
    ? text
    : new Date(text).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'long' });
