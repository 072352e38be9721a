/*
 * Shows who is signed in and, to an administrator, the list of accounts with buttons to edit and
 * delete them. `loadUsersTab` is the centre: it runs when the pane opens, after a save in the user
 * dialog, after a deletion, and when an account to be edited can't be read. Account data comes
 * from the host on each load, while case assignment and team are looked up in the shared settings.
 * The `loads` counter ties an answer to its request, so only the latest one draws.
 */
import type { UserSummary } from '../../../src/shared/channels/access.ts';
import { readRole } from '../../../src/shared/session.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmIrreversible, showNotice } from '../../page/dialogs.ts';
import { el, icon, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { ROLE_LABELS } from '../../page/role-actions.ts';
import { currentRole, currentSession, onSessionEnd, sessionToken } from '../../page/session.ts';
import { refreshSettings } from '../../page/workspace.ts';
import { deleteButton, editButton } from '../row-buttons.ts';
import { provideSettingsPane } from '../settings-shell.ts';
import {
  getUserInvestigatorAssociation,
  removeInvestigatorName,
  setUserInvestigatorAssociation,
} from './roster.ts';
import { chip, drawRows, noticeRow, peopleRow } from './rows.ts';
import { initUserDialog, openUserDialog } from './user-dialog.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** Counts the loads of the list, so that a late answer draws nothing. */
let loads = 0;

/** The sign-in accounts. Only an administrator sees the list. */
export const qelUsersSettingsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('users', { open: loadUsersTab });
    initUserDialog({ ...given, onChanged: loadUsersTab });
    onMarkup('data-qel-action', { 'users-show-add-modal': () => openUserDialog() });
    onSessionEnd(() => {
      // Makes an answer still under way count as late, so it cannot refill the list after the
      // session has ended.
      loads++;
      list().replaceChildren();
    });
  },
});

const list = () => el('users-list-wrap');

function roleChip(text: string) {
  const role = readRole(text);
  // A role that `readRole` doesn't recognise is shown by its own text in the neutral tone.
  return chip(role ? ROLE_LABELS[role] : text, role === 'admin' ? 'tone-info' : 'tone-neutral');
}

async function loadUsersTab(): Promise<void> {
  const session = currentSession();
  if (!session) return;
  // Counted before the role check, so that an earlier administrator's answer cannot replace the
  // notice below.
  const load = ++loads;
  el('users-session-info').replaceChildren(
    peopleRow({ kind: 'person', name: session.displayName || 'Unknown', chips: [roleChip(session.role)] }),
  );
  if (currentRole() !== 'admin') {
    return list().replaceChildren(noticeRow(icon('lock'), 'Only admins can view the user list.'));
  }
  // The spinner appears only in an empty list. On a reload the old rows stay until the answer
  // comes, which lets `drawRows` find the focused button and restore its focus.
  if (!list().children.length) list().append(noticeRow(make('span', { class: 'spinner' }), 'Loading...'));
  const answer = await context.api.authListUsers(sessionToken()).catch(() => null);
  // If loads 1 and 2 overlap, the answer to load 1 finds the counter at 2 and is dropped,
  // whichever arrives first.
  if (load !== loads) return;
  if (answer?.ok) return drawRows(list(), answer.users.map(userRow), 'No users yet.');
  const failure = answer ? 'Failed to load users.' : 'Error loading users.';
  list().replaceChildren(make('div', { class: 'banner tone-danger', role: 'alert' }, failure));
}

function userRow(user: UserSummary): HTMLElement {
  const { id, username, displayName, role, isActive } = user;
  const { enabled, teamName } = getUserInvestigatorAssociation(context.state.settings, id, displayName);
  const isSelf = username === currentSession()?.username;
  const name = displayName || username;
  const edit = editButton({ title: 'Edit user', label: `Edit ${name}`, id: `users-edit-${id}` }, () =>
    usersShowEditModal(id),
  );
  const remove = deleteButton(
    { title: 'Delete user', label: `Delete ${name}`, id: `users-delete-${id}` },
    () => usersDeleteUser(user),
  );
  // The user's own row has no delete button.
  return peopleRow({
    kind: 'person',
    name,
    note: isSelf ? '(you)' : '',
    meta: `@${username}`,
    chips: [
      roleChip(role),
      enabled && chip('case assignee'),
      chip(teamName),
      !isActive && chip('inactive', 'tone-warning'),
    ],
    buttons: isSelf ? [edit] : [edit, remove],
  });
}

/** Reads the account and its link afresh: another administrator may have changed them. */
async function usersShowEditModal(userId: number): Promise<void> {
  const token = sessionToken();
  // Both are needed before the dialog opens: the account comes from the answer, its link from the
  // refreshed settings.
  const [answer] = await Promise.all([context.api.authListUsers(token).catch(() => null), refreshSettings()]);
  // The wait may have outlasted the session or the pane, or another dialog may have made the list
  // inert. The edit dialog must not open then.
  if (sessionToken() !== token || !list().checkVisibility() || list().closest('[inert]')) return;
  const user = answer?.ok && answer.users.find(({ id }) => id === userId);
  if (user) openUserDialog(user);
  else await loadUsersTab();
}

async function usersDeleteUser({ id, displayName }: UserSummary): Promise<void> {
  const isConfirmed = await confirmIrreversible(
    `Delete user "${displayName}"?`,
    'This is permanent - their login, role, and recovery codes will be removed. Case data they authored is preserved.',
    'Delete User',
  );
  if (!isConfirmed) return;

  const answer = await context.api.authDeleteUser(sessionToken(), id).catch(() => null);
  if (!answer) return showNotice('Unexpected error deleting user.');
  if (!answer.ok) return showNotice(answer.error || 'Could not delete user.');
  // Read before the link is removed. Afterwards a linked user whose name is also on the plain list
  // would count as manual, and that name would be removed as well.
  const { source } = getUserInvestigatorAssociation(context.state.settings, id, displayName);
  try {
    // Neither assignable nor in a team, the user's entry is dropped instead of being stored with
    // blank values.
    await setUserInvestigatorAssociation({ userId: id, displayName, enabled: false, teamId: '' });
  } catch (error) {
    console.error('The link of a deleted user could not be removed.', error);
    context.showToast('User deleted, but the case-assignment link could not be cleaned up.', 'warning', 7000);
  }
  if (source === 'manual') await removeInvestigatorName(displayName);
  await loadUsersTab();
}
