/*
 * Draws the settings pane with the teams and the names open to case assignment, and runs the
 * dialogs that change them. Drawing starts from the settings in the shared state, read through the
 * roster helpers. Edits go through `changeSetting`, whose callback receives the stored value and
 * returns the new one, or undefined to leave it alone. The rows are drawn when the pane opens and
 * again when the state is loaded while the pane is visible. `init` has to run first, since the
 * other functions use the `context` it sets.
 */
import {
  type InvestigatorLink,
  MAX_TEAMS,
  normalizeInvestigators,
  normalizeTeams,
  type Team,
} from '../../../src/shared/settings/roster.ts';
import { countOf } from '../../../src/shared/text.ts';
import { changeSetting } from '../../page/change-setting.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync, confirmOnEnter, showNotice } from '../../page/dialogs.ts';
import { el, make } from '../../page/elements.ts';
import { onMarkup } from '../../page/markup.ts';
import { provide } from '../../page/operations.ts';
import { getCurrentUser } from '../../page/session.ts';
import { hideDbModal, showDbModal } from '../../page/shared-dialog.ts';
import { onStateLoaded } from '../../page/workspace.ts';
import { deleteButton, editButton } from '../row-buttons.ts';
import { provideSettingsPane } from '../settings-shell.ts';
import {
  getConfiguredTeams,
  getInvestigatorLinks,
  removeInvestigatorName,
  setUserInvestigatorAssociation,
} from './roster.ts';
import { chip, drawRows, peopleRow } from './rows.ts';

let context: Pick<PageContext, 'state' | 'showToast'>;

/** The teams, and the names to which cases can be assigned. */
export const qelTeamsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('teams', { open: renderInvestigatorsPane });
    // A hidden pane is skipped, because opening it draws it anyway.
    onStateLoaded(() => el('stt-pane-teams').hidden || renderInvestigatorsPane());
    provide({ setUserInvestigatorAssociation });
    onMarkup('data-qel-action', {
      'add-team': () => openTeamEditor(),
      'add-investigator': openInvestigatorEditor,
    });
  },
});

function renderInvestigatorsPane(): void {
  const { settings } = context.state;
  const links = Object.values(getInvestigatorLinks(settings));
  const teamRows = getConfiguredTeams(settings).map((team) =>
    teamRow(team, links.filter(({ teamId }) => teamId === team.id).length),
  );
  drawRows(el('stt-teams-list'), teamRows, 'No teams added.');
  // Someone with a link is shown by that link alone, even if it is not enabled. With a link for
  // Ada and the plain names Ada and Zed, only Zed becomes a manual row.
  const manualNames = normalizeInvestigators(settings.investigators).filter(
    (name) => !links.some(({ displayName }) => displayName === name),
  );
  const investigatorRows = [...links.map(linkedRow), ...manualNames.map(manualRow)];
  drawRows(el('stt-investigators-list'), investigatorRows, 'No investigators added.');
}

const teamRow = (team: Team, memberCount: number): HTMLElement =>
  peopleRow({
    kind: 'team',
    name: team.name,
    meta: countOf(memberCount, 'member'),
    buttons: [
      editButton({ title: 'Rename team', label: `Rename ${team.name}`, id: `rename-${team.id}` }, () =>
        openTeamEditor(team),
      ),
      deleteButton({ title: 'Delete team', label: `Delete ${team.name}`, id: `delete-${team.id}` }, () =>
        deleteTeam(team),
      ),
    ],
  });

const activeChip = (name: string) => name === getCurrentUser() && chip('ACTIVE', 'tone-success');

/**
 * Has no buttons, unlike a manual row: a link is edited through its user account, not here.
 */
const linkedRow = (link: InvestigatorLink): HTMLElement =>
  peopleRow({
    kind: 'person',
    name: link.displayName,
    meta: describeLink(link),
    chips: [activeChip(link.displayName), chip('LOGIN USER'), chip(link.teamName)],
  });

/**
 * An inactive account is reported first, whatever `enabled` says.
 */
function describeLink({ accountActive, enabled }: InvestigatorLink): string {
  if (!accountActive) return 'Inactive account';
  return enabled ? 'Linked in Users & Roles' : 'Team member; not available for case assignment';
}

const manualRow = (name: string): HTMLElement =>
  peopleRow({
    kind: 'person',
    name,
    meta: 'Manual investigator',
    chips: [activeChip(name)],
    buttons: [
      deleteButton({ title: 'Remove', label: `Remove ${name}` }, async () => {
        if (await removeInvestigatorName(name)) context.showToast(`Removed ${name}`, 'info');
      }),
    ],
  });

async function deleteTeam({ id, name }: Team): Promise<void> {
  const consequence = 'Login users will remain active but will no longer belong to this team.';
  if (!(await confirmAsync(`Delete team "${name}"?`, consequence))) return;
  // Filters the list as it is stored now, not the one on screen, so teams added elsewhere in the
  // meantime survive. Only the `teams` setting is written here; user links are left alone and are
  // read against the configured teams by `getInvestigatorLinks`.
  const isStored = await changeSetting('teams', 'Deleting the team', (stored) =>
    normalizeTeams(stored).filter((team) => team.id !== id),
  );
  if (isStored) context.showToast(`Removed ${name}`, 'info');
}

function openTeamEditor(edited?: Team): void {
  function withTeam(teams: readonly Team[], name: string): readonly Team[] | undefined {
    // Names are compared without regard to case, and the edited team is left out of the
    // comparison. "Forensics" can thus be renamed to "forensics", but a second team of that name
    // cannot be added.
    if (teams.some((team) => team.id !== edited?.id && team.name.toLowerCase() === name.toLowerCase())) {
      return void showNotice('Duplicate', 'That team already exists.');
    }
    if (!edited) {
      // The host would drop the team without saying so.
      if (teams.length >= MAX_TEAMS) throw new Error(`A workspace can have at most ${MAX_TEAMS} teams.`);
      // The id comes from the clock in base 36, for example `team-loyw3v28` for 1700000000000
      // milliseconds. It does not depend on the name, so a rename leaves user links pointing at
      // the same team.
      return [...teams, { id: `team-${Date.now().toString(36)}`, name }];
    }
    // Without this check the `map` below would change nothing for a deleted team, and the rename
    // would still be reported as done.
    if (!teams.some(({ id }) => id === edited.id))
      throw new Error('Another administrator has deleted this team.');
    return teams.map((team) => (team.id === edited.id ? { id: team.id, name } : team));
  }

  openNameDialog({
    title: edited ? 'Rename Team' : 'Add Team',
    label: 'Team Name',
    field: { value: edited?.name, placeholder: 'e.g. Digital Forensics', maxlength: 100 },
    save: (name) =>
      changeSetting('teams', 'Saving the team', (stored) => withTeam(normalizeTeams(stored), name)),
  });
}

function openInvestigatorEditor(): void {
  openNameDialog({
    title: 'Add Investigator',
    label: 'Investigator Name',
    field: { placeholder: 'e.g. Jordan Reyes' },
    save: (name) =>
      changeSetting('investigators', 'Adding the investigator', (stored) => {
        const names = normalizeInvestigators(stored);
        // Unlike team names, these are compared exactly, so "ann lee" can stand beside "Ann Lee".
        if (!names.includes(name)) return [...names, name];
        return void showNotice('Duplicate', 'That investigator already exists.');
      }),
  });
}

interface NameDialog {
  readonly title: string;
  readonly label: string;
  /** The input's attributes; a `value` makes the dialog a rename. */
  readonly field: {
    readonly value?: string | undefined;
    readonly placeholder: string;
    readonly maxlength?: number;
  };
  /** Resolves to whether the name was stored. */
  readonly save: (name: string) => Promise<boolean>;
}

function openNameDialog({ title, label, field, save }: NameDialog): void {
  const input = make('input', { type: 'text', id: 'stt-name-input', autocomplete: 'off', ...field });
  confirmOnEnter(input);
  showDbModal({
    title,
    body: [make('div', { class: 'field' }, make('label', { for: input.id }, label), input)],
    confirmLabel: field.value ? 'Save' : 'Add',
    async onConfirm() {
      const name = input.value.trim();
      if (!name) return input.focus();
      // After a duplicate or a failed write the dialog stays open with the typed name, ready to be
      // corrected.
      if (!(await save(name))) return;
      // The dialog is shared, and it may have been closed or given other content while the save
      // ran. Hiding it is right only while this input is still on the page; the toast appears
      // either way.
      if (input.isConnected) hideDbModal('confirmed');
      context.showToast(field.value ? `Renamed team to ${name}` : `Added ${name}`, 'success');
    },
  });
  // Comes after the dialog is shown, as the input must be in the page to take the focus. In a
  // rename, typing then replaces the old name.
  input.select();
}
