/*
 * Runs the dialog that adds or edits a sign-in account together with its investigator link.
 * Opening it fills the form and records an `Opening` with the values first shown; saving reads the
 * form again, checks it, and sends either a creation or the differences from those first values.
 * The module-level `opening` is the shared state: closing sets it to null, and a running save
 * compares it with its own copy before touching the dialog. After each attempt that reaches the
 * host, `onChanged` lets the caller reload its list.
 */
import type { UserSummary } from '../../../src/shared/channels/access.ts';
import type { Outcome } from '../../../src/shared/channels/outcome.ts';
import { getPasswordWriteError } from '../../../src/shared/password-rules.ts';
import { changedMembers } from '../../page/changed-members.ts';
import type { PageContext } from '../../page/context.ts';
import { dropDraft } from '../../page/dialog-drafts.ts';
import { el, setSwitch } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { holdDialog, qelModalAccessibility } from '../../page/modal-accessibility.ts';
import { currentSession, sessionToken } from '../../page/session.ts';
import { setSelectWithBlank } from '../settings-options.ts';
import {
  getConfiguredTeams,
  getUserInvestigatorAssociation,
  type InvestigatorAssociation,
  isConfiguredTeam,
  removeInvestigatorName,
  setUserInvestigatorAssociation,
} from './roster.ts';

/** One opening of the dialog. A save that outlives its opening no longer touches the dialog. */
interface Opening {
  /** The account as it was when the dialog opened; absent when adding one. */
  readonly user: UserSummary | undefined;
  /**
   * Decides later whether the whole link or only its changes are written, and whether a plain name
   * has to be removed.
   */
  readonly source: InvestigatorAssociation['source'];
  /** What the dialog showed first. */
  readonly shown: UserForm;
}

type UserForm = ReturnType<typeof readForm>;

let context: Pick<PageContext, 'api' | 'state' | 'showToast'> & { readonly onChanged: () => unknown };
let opening: Opening | null = null;

export function initUserDialog(given: typeof context): void {
  context = given;
  onMarkup('data-qel-action', {
    'users-save-modal': (button) => holdDialog(el('users-modal-overlay'), () => usersSaveModal(button)),
    'users-close-modal': usersCloseModal,
  });
}

/**
 * Identifies the dialog's draft. Opening the dialog and `dropDraft` after a save must use the same
 * text, such as "account of 7", or the draft of a saved form would not be dropped.
 */
const accountAbout = (user: UserSummary | undefined): string => `account of ${user?.id ?? 'a new user'}`;

const field = (name: string) => el<HTMLInputElement>(`um-${name}`);
const usersCloseModal = () => qelModalAccessibility.close(el('users-modal-overlay'));

/** Adds a user, or edits the given one. */
export function openUserDialog(user?: UserSummary): void {
  const { settings } = context.state;
  const association = user && getUserInvestigatorAssociation(settings, user.id, user.displayName);
  el('users-modal-title').textContent = user ? 'Edit User' : 'Add User';
  Object.assign(field('username'), { value: user?.username ?? '', disabled: Boolean(user) });
  field('display').value = user?.displayName ?? '';
  field('role').value = user?.role ?? 'investigator';
  field('active').value = user?.isActive === false ? '0' : '1';
  // A new user has no association yet, so the switch starts on.
  setSwitch(el('um-case-assignee'), association?.enabled ?? true);
  const teams = getConfiguredTeams(settings).map(({ id, name }) => ({ value: id, label: name }));
  setSelectWithBlank(el('um-team'), teams, association?.teamId ?? '', 'No team');
  const isSelf = user?.username === currentSession()?.username;
  Object.assign(field('reset-pw'), {
    disabled: isSelf,
    placeholder: isSelf ? 'Use Change Password in Users & Roles' : 'Leave blank to keep current password',
  });
  // Must follow the filling of all fields, because `readForm` takes the starting values from the
  // controls themselves. Read any earlier, they would belong to the previous opening, and
  // untouched fields would count as changes.
  opening = { user, source: association?.source ?? null, shown: readForm(user) };
  el('um-password-section').hidden = Boolean(user);
  el('um-reset-section').hidden = !user;
  showError('');
  // A save that outlived an earlier opening leaves the button busy, as it no longer touches the
  // dialog. Without this reset the new opening could not save.
  el('um-save-btn').ariaBusy = null;
  qelModalAccessibility.open(el('users-modal-overlay'), {
    labelledBy: 'users-modal-title',
    initialFocus: user ? '#um-display' : '#um-username',
    about: accountAbout(user),
    onClose() {
      opening = null;
      el<HTMLFormElement>('users-modal-form').reset(); // No password stays in the page.
    },
  });
}

function showError(message: string): void {
  Object.assign(el('um-error'), { textContent: message, hidden: !message });
  el('um-error').scrollIntoView({ block: 'nearest' });
}

/**
 * The password is taken as typed, without trimming, from the field that belongs to the current
 * mode.
 */
const readForm = (user: UserSummary | undefined) => ({
  username: field('username').value.trim(),
  displayName: field('display').value.trim(),
  role: field('role').value,
  password: field(user ? 'reset-pw' : 'password').value,
  isActive: field('active').value === '1',
  enabled: el('um-case-assignee').classList.contains('on'),
  teamId: field('team').value,
});

function findMistake(
  { user }: Opening,
  { username, displayName, password, teamId }: UserForm,
): string | null {
  if (!username) return 'Username is required.';
  if (!displayName) return 'Display name is required.';
  if (teamId && !isConfiguredTeam(context.state.settings, teamId)) return 'Select a configured team.';
  // When editing, a blank password means that the current one is kept; for a new user it goes
  // through the password rules like any other.
  return user && !password ? null : getPasswordWriteError(password);
}

async function usersSaveModal(button: HTMLElement): Promise<void> {
  // Kept for the whole save, so that each later step can tell whether the same opening is still on
  // screen.
  const mine = opening;
  if (!mine || button.ariaBusy) return;
  const form = readForm(mine.user);
  const mistake = findMistake(mine, form);
  showError(mistake ?? '');
  if (mistake) return;
  button.ariaBusy = 'true';
  try {
    await (mine.user ? updateUser(mine, mine.user, form) : createUser(form));
    dropDraft(accountAbout(mine.user));
    if (opening === mine) usersCloseModal();
  } catch (error) {
    const message = hostMessageOf(error) || 'Unexpected error. Please try again.';
    // If the dialog was closed or opened anew, the message goes to a toast naming the user. Once
    // the session has ended, it is not shown at all.
    if (opening === mine) showError(message);
    else if (currentSession())
      context.showToast(`Saving ${form.displayName} failed: ${message}`, 'error', 7000);
  }
  if (opening === mine) button.ariaBusy = null;
  await context.onChanged(); // A failed save may have completed some of its steps.
}

/**
 * Turns a refusal into an exception, so that refused and failed requests share one path in the
 * caller.
 */
function accepted<Success>(answer: Outcome<Success>, fallback: string): Success {
  if (!answer.ok) throw new Error(answer.error || fallback);
  return answer;
}

async function createUser({
  username,
  displayName,
  role,
  password,
  enabled,
  teamId,
}: UserForm): Promise<void> {
  const answer = await context.api.authCreateUser({ username, displayName, role, password });
  const { userId } = accepted(answer, 'Create failed.');
  try {
    // A failure here is caught rather than passed on, because the account already exists. Passing
    // it on would keep the dialog open, and a retry would try to create the same user again.
    await setUserInvestigatorAssociation({ userId, displayName, enabled, teamId });
  } catch (error) {
    console.error('A new user could not be linked to the investigators.', error);
    context.showToast('User created, but the investigator roster could not be updated.', 'warning', 7000);
  }
}

const profileIn = ({ displayName, role, isActive }: UserForm) => ({ displayName, role, isActive });
/**
 * The name and the active state belong to both the account and the link, so changing either one
 * for a linked user leads to two writes.
 */
const linkIn = ({ displayName, enabled, isActive, teamId }: UserForm) => ({
  displayName,
  enabled,
  accountActive: isActive,
  teamId,
});

/** Up to three requests, none of which is undone: a failure names the steps that were completed. */
async function updateUser(mine: Opening, user: UserSummary, form: UserForm): Promise<void> {
  const { displayName, password, enabled } = form;
  const { shown, source } = mine;
  const profile = changedMembers(profileIn(form), profileIn(shown));
  // A stored link gets only the changed members, which leaves the others as they are stored.
  // Without one there is nothing to merge with, so the full set is sent.
  const link = source === 'linked' ? changedMembers(linkIn(form), linkIn(shown)) : linkIn(form);
  const { api } = context;
  const token = sessionToken();
  const completed: string[] = [];
  let failure = 'Profile save did not complete.';
  try {
    if (password) {
      accepted(await api.authAdminResetPassword(token, user.id, password), 'Failed to reset password.');
      completed.push('Password changed.');
      // The new password is already in force. Emptying the field keeps a retry, after a later step
      // fails, from setting it again.
      if (opening === mine) field('reset-pw').value = '';
    }
    if (Object.keys(profile).length) {
      // Holds the earlier values of the members being changed. Turning an investigator into an
      // admin sends the role `admin` and expects `investigator`.
      const expected = changedMembers(profileIn(shown), profileIn(form));
      accepted(await api.authUpdateUser(token, user.id, { ...profile, expected }), 'Update failed.');
      completed.push('Profile saved.');
    }
    failure = 'Investigator association update did not complete.';
    if (Object.keys(link).length) await setUserInvestigatorAssociation({ userId: user.id, ...link });
  } catch (cause) {
    // If no step was completed, the original error says enough. Otherwise the message lists what
    // is done, then the step named by `failure`.
    if (!completed.length) throw cause;
    throw new Error([...completed, failure, 'Review the remaining changes before retrying.'].join(' '), {
      cause,
    });
  }
  // The plain name would stay assignable beside the renamed or withdrawn account.
  if (source === 'manual' && (!enabled || displayName !== user.displayName)) {
    // Removes the name from before the edit, since that is the one on the list: renaming Ann Lee
    // to Ann Cox removes "Ann Lee".
    await removeInvestigatorName(user.displayName);
  }
}
