import { el, make } from './elements.ts';

/** Names the product and its version on the screens that show before anyone has signed in. */
export function applyStaticBranding(): void {
  document.title = qelMeta.shortName;
  el('sidebar-product-name').textContent = qelMeta.productName;
  el('auth-login-version').replaceChildren('Version ', make('b', {}, qelMeta.version));
}
