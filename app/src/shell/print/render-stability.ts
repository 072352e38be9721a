/**
 * Runs in a loaded document, before printing. The load event has waited for the images but not for the fonts, and
 * with scripts off nothing else can change. Timers don't fire in such a document, so the script uses none.
 */
export const buildRenderSettlingScript = (): string =>
  'document.documentElement.getBoundingClientRect(), document.fonts.ready.then(() => true)';
