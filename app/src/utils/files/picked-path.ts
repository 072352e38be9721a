declare const notNamedByPage: unique symbol;

/**
 * A path that the host may read from for the user. The page could name any file of the computer, so its paths are
 * plain strings, which don't compile here.
 */
export type PickedPath = string & { readonly [notNamedByPage]: true };

/** Call it only where the user picked the path in a host dialog, or where the host has written the file itself. */
export const vouchNotNamedByPage = (path: string): PickedPath => path as PickedPath;
