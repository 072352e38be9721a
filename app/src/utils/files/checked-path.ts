declare const checkedByHost: unique symbol;

/**
 * A file that the page may load: an original that matches its baseline, a copy that the host has made, or an image in the
 * workspace. Any other path is a plain string, which doesn't compile here.
 */
export type CheckedPath = string & { readonly [checkedByHost]: true };

/** Only for the functions that check or make such files; `scripts/floors.mjs` lists them. */
export const vouchChecked = (path: string): CheckedPath => path as CheckedPath;
