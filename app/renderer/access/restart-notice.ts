import type { PageContext } from '../page/context.ts';
import { showDbModal } from '../page/shared-dialog.ts';

/** For a state in which nobody can sign in: only a new start of the application leads on. */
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
