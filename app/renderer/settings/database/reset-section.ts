/*
 * Leads from the reset button through two questions to the deletion of the workspace, and then to
 * a reload of the page. A failure ends in a dialog and leaves the page as it is. A reset that left
 * files behind still counts as done, so it lists them and reloads once that dialog is hidden.
 * `init` must have run, because the host calls and the paths in the first question come from its
 * context.
 */
import type { DbResetResult } from '../../../src/shared/channels/backup.ts';
import type { PageContext } from '../../page/context.ts';
import { ask } from '../../page/dialogs.ts';
import { make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { allowUnload } from '../../page/refused-edits.ts';
import { hideDbModal, showDbModal } from '../../page/shared-dialog.ts';
import { describeKeptCopies } from '../data-folder.ts';
import { drawNotes } from './notes.ts';

let api: PageContext['api'];
let state: PageContext['state'];

/** Deletes the whole workspace, after two questions. */
export const qelDatabaseResetUi = Object.freeze({
  init(context: Pick<PageContext, 'api' | 'state'>): void {
    // Wrapped in parentheses because a statement that starts with a brace would be read as a
    // block.
    ({ api, state } = context);
    onMarkup('data-qel-action', { 'db-reset-confirm': dbResetConfirm1 });
  },
});

const strong = (text: string): HTMLElement => make('p', {}, make('b', {}, text));

async function dbResetConfirm1(): Promise<void> {
  const isSure = await ask(
    {
      title: 'Reset Database - Are you sure?',
      tone: 'warning',
      body: [
        strong('This will permanently delete all local case-workspace data.'),
        make('p', {}, 'Sign-in accounts and installation state are not reset.'),
        make('p', {}, 'Reset does not create a backup. Use Backup Now first.'),
        make(
          'p',
          {},
          'Case and exhibit numbers start at 1 again, and may repeat those on papers and labels.',
        ),
        make(
          'p',
          {},
          `Safety snapshots of earlier restores stay, with their evidence, in ${describeKeptCopies(state.paths)}`,
        ),
      ],
      confirmLabel: 'Continue',
    },
    () => true,
  );
  if (isSure) dbResetConfirm2();
}

/**
 * The confirm handler is the reset itself, and the dialog isn't hidden beforehand. resetDatabase
 * either hides it or shows its own result in the shared dialog.
 */
function dbResetConfirm2(): void {
  showDbModal({
    title: 'Final confirmation - Reset Database',
    tone: 'danger',
    body: [
      make('p', { class: 'tone-danger tone-text' }, make('b', {}, 'Last chance.')),
      make('p', {}, 'This will delete all local case-workspace data and database security state.'),
    ],
    confirmLabel: 'Reset',
    onConfirm: resetDatabase,
  });
}

async function resetDatabase(): Promise<void> {
  let answer: DbResetResult;
  try {
    answer = await api.dbReset();
    // A refusal is thrown so that it takes the same path as a failed call, with one dialog for
    // both.
    if (!answer.ok) throw new Error(answer.reason);
  } catch (error) {
    showDbModal({
      title: 'Reset failed',
      tone: 'danger',
      body: hostMessageOf(error) || 'Reset failed.',
      confirmLabel: 'OK',
      showCancel: false,
      onConfirm: () => hideDbModal('confirmed'),
    });
    // Leaves before startAfresh, so neither the session storage nor the page is touched after a
    // failure.
    return;
  }
  // The workspace has been reset at this point, and what failed is the removal of old files. The
  // list of errors may be missing, in which case the dialog appears without one.
  if (answer.cleanupIncomplete) return showLeftovers(answer.cleanupErrors ?? []);
  hideDbModal('confirmed');
  await startAfresh();
}

/** The page still shows the deleted workspace, so it is loaded anew. */
async function startAfresh(): Promise<void> {
  // Session storage survives a reload, so entries about the deleted workspace would otherwise
  // reach the new page. allowUnload also has to come before the reload that it is meant for.
  sessionStorage.clear();
  allowUnload();
  await api.appReloadRenderer();
}

const SHOWN_LEFTOVERS = 3;

function showLeftovers(leftovers: NonNullable<DbResetResult['cleanupErrors']>): void {
  const lines = leftovers
    .slice(0, SHOWN_LEFTOVERS)
    .map(({ quarantinePath, error }) => `${quarantinePath || 'unknown path'}: ${error || 'Unknown error'}`);
  // Five leftovers give three lines and 'and 2 more.'; three give no such line, and an empty list
  // drops the heading as well.
  const more = leftovers.length - lines.length;
  showDbModal({
    title: 'Reset completed with warnings',
    tone: 'warning',
    body: [
      strong('QEL reset the workspace, but some quarantined files could not be deleted.'),
      make('p', {}, 'Reload QEL to continue with the fresh workspace.'),
      ...(lines.length ? [make('p', {}, 'Leftover quarantined files:'), drawNotes(lines)] : []),
      ...(more > 0 ? [make('p', {}, `and ${more} more.`)] : []),
    ],
    confirmLabel: 'Reload QEL',
    showCancel: false,
    // Confirming just hides the dialog. The reload hangs on `onHidden`, so that closing the dialog
    // in another way doesn't leave the user on a page of deleted data.
    onConfirm: () => hideDbModal('confirmed'),
    onHidden: startAfresh,
  });
}
