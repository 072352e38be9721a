/** Unpacks what the host has packed with `deflate` (`utils/deflate.ts`): `await inflate(packed).json()`. */
export function inflate(packed: string): Response {
  const characters = atob(packed);
  const bytes = new Uint8Array(characters.length);
  // `Uint8Array.from` would take a second for a large log.
  for (let place = 0; place < bytes.length; place++) bytes[place] = characters.charCodeAt(place);
  // A blob's stream would lead through another process of the browser.
  const { body } = new Response(bytes);
  return new Response(body?.pipeThrough(new DecompressionStream('deflate-raw')));
}
