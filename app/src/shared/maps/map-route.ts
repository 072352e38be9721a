/**
 * The browser doesn't know the scheme `qel-map:`. A page asks for such an address below this folder instead, where the
 * host answers every request.
 */
export const MAP_FOLDER = 'qel-map';

/** Encoded twice: the path of a file URL may hold no encoded slash. */
export const mapRoute = (address: string): string =>
  `${MAP_FOLDER}/${encodeURIComponent(encodeURIComponent(address))}`;
