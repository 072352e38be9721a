/*
 * Wraps the global `fetch` so that a `qel-map:` address is fetched from the route that `mapRoute`
 * gives, while other requests go through as they came.
 */
import { mapRoute } from '../src/shared/maps/map-route.ts';

/** Lets the page fetch `qel-map:` addresses. */
export function installMapFetch(): void {
  const { fetch } = globalThis;
  globalThis.fetch = async (input, init) => {
    const address = input instanceof Request ? input.url : String(input);
    if (!address.startsWith('qel-map:')) return fetch(input, init);
    const { url, method, headers, signal } = new Request(input, init);
    return fetch(mapRoute(url), { method, headers, signal });
  };
}
