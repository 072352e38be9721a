/**
 * The browser doesn't know the scheme `qel-map:`. A page asks for such an address below this folder instead, where the
 * host answers every request.
 */
export const MAP_FOLDER = 'qel-map';

/** Lets the page fetch `qel-map:` addresses. */
export function installMapFetch(): void {
  const { fetch } = globalThis;
  globalThis.fetch = async (input, init) => {
    const address = input instanceof Request ? input.url : String(input);
    if (!address.startsWith('qel-map:')) return fetch(input, init);
    const { url, method, headers, signal } = new Request(input, init);
    // Encoded twice: the path of a file URL may hold no encoded slash.
    const name = encodeURIComponent(encodeURIComponent(url));
    return fetch(`${MAP_FOLDER}/${name}`, { method, headers, signal });
  };
}
