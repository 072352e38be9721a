import type { PageContext } from '../page/context.ts';
import { showDbModal } from '../page/shared-dialog.ts';

/** Shown when nobody can sign in until the application is restarted. */
export function askForRestart(
  api: Pick<PageContext['api'], 'appRelaunch'>,
  title: string,
  body: string,
): void {
  showDbModal({
    title,
    body,
    tone: 'danger',
    confirmLabel: 'Restart QEL',
    onConfirm: () => api.appRelaunch(),
    dismissible: false,
    restoreFocus: false,
  });
}
