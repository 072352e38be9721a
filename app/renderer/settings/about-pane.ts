/*
 * Shows the product's name, version and build each time the pane opens, and has the host open a
 * legal document when its button is pressed. Both handlers read the `context` that init stores, so
 * init must run before either can.
 */
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { provideSettingsPane } from './settings-shell.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;

/** The product's name and version, and its legal documents. */
export const qelAboutUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('about', {
      open() {
        const version = qelMeta.version || '0.0.0';
        el('about-app-name-settings').textContent = qelMeta.productName;
        el('about-app-version-settings').textContent = `Version ${version}`;
        // Without a build label the version stands here as well, down to its own fallback '0.0.0'.
        el('about-build-s').textContent = qelMeta.buildLabel || version;
      },
    });
    onMarkup('data-qel-action', {
      'about-open-legal': (button) =>
        runOnce(button, () => aboutOpenLegalDocument(button.dataset.legalDoc ?? '')),
    });
  },
});

async function aboutOpenLegalDocument(docId: string): Promise<void> {
  try {
    const answer = await context.api.legalOpenDocument(docId);
    // Thrown so that a refusal and a rejected call end in the same toast.
    if (!answer.ok) throw new Error(answer.error);
  } catch (error) {
    context.showToast(hostMessageOf(error) || 'Could not open the selected legal document.', 'error', 8000);
  }
}
