/**
 * Where the page can start the worker of this file from. The window's page may start none from a file, so it takes a
 * copy; the map renderer takes the ending to mean a classic script.
 */
export async function workerAddress(file: string): Promise<string> {
  const address = new URL(file, document.baseURI).href;
  if (location.protocol !== 'file:') return address;
  const script = await (await fetch(address)).text();
  return `${URL.createObjectURL(new Blob([script], { type: 'text/javascript' }))}#.cjs`;
}
