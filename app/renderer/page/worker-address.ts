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

const START_LIMIT_MS = 20_000;

/** Ends the messages about what could not be drawn. */
export const MAY_BE_FORBIDDEN =
  'A rule of your organisation for the browser may forbid it; ask your administrator.';

/** False where a policy forbids workers: the browser then holds each one for ever, and nothing else tells. */
export async function canStartWorkers(): Promise<boolean> {
  const script = URL.createObjectURL(new Blob(['postMessage(0)']));
  const worker = new Worker(script);
  const hasStarted = await new Promise<boolean>((resolve) => {
    worker.onmessage = () => resolve(true);
    setTimeout(() => resolve(false), START_LIMIT_MS);
  });
  worker.terminate();
  URL.revokeObjectURL(script);
  return hasStarted;
}
