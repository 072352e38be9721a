/**
 * Lets the window show its first frame before the page's code runs. A window that shows none, since it is covered or
 * minimised, doesn't wait for one.
 */
const firstFrame = new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
const patience = new Promise((resolve) => setTimeout(resolve, 100));
Promise.race([firstFrame, patience]).then(() => import('./main.ts'));
