import type { QelApi } from '../src/shared/channels/bridge.ts';
import type { HostMeta } from '../src/shared/host-meta.ts';
import { startSignIn } from './access/sign-in.ts';
import { qelActiveCaseUi } from './cases/active-case-hero.ts';
import { qelAllCasesUi } from './cases/all-cases.ts';
import { qelCaseChanges } from './cases/case-changes.ts';
import { qelCaseHeroUi } from './cases/case-header.ts';
import { qelCaseNotesUi } from './cases/case-notes.ts';
import { qelCaseReferencesUi } from './cases/case-references.ts';
import { qelCaseStatusUi } from './cases/case-status.ts';
import { qelCaseWorkspaceUi } from './cases/case-workspace.ts';
import { qelCloseCaseUi } from './cases/close-case.ts';
import { qelConclusionUi } from './cases/conclusion.ts';
import { qelDashboardCasesUi } from './cases/dashboard.ts';
import { qelEditCaseDetailsUi } from './cases/edit-case-details.ts';
import { qelIncidentTimingUi } from './cases/incident-timing.ts';
import { qelLossImpactUi } from './cases/loss-impact.ts';
import { qelCaseWizardUi } from './cases/new-case-wizard.ts';
import { qelNotesToolbarUi } from './cases/notes-toolbar.ts';
import { qelPartyChanges } from './cases/party-changes.ts';
import { qelPartyDetailsUi } from './cases/party-details.ts';
import { qelPeopleAssetsUi } from './cases/people-assets.ts';
import { qelWorkstreamPanelUi } from './cases/workstream-panel.ts';
import { applyStaticBranding } from './page/branding.ts';
import { qelCommandPalette } from './page/command-palette.ts';
import type { PageContext } from './page/context.ts';
import { listenToMarkup } from './page/markup-listeners.ts';
import { qelModalAccessibility } from './page/modal-accessibility.ts';
import { qelNavigationUi } from './page/navigation.ts';
import { qelOpenCase } from './page/open-case.ts';
import { qelOperations } from './page/operation-center/operation-center.ts';
import { qelPanesUi } from './page/panes.ts';
import { settleBeforeClosing } from './page/pending-edits.ts';
import { qelRevealPathUi } from './page/reveal-path.ts';
import { qelRoleActions } from './page/role-actions.ts';
import { withSettingsWrites } from './page/settings-writes.ts';
import { qelShortcutsUi } from './page/shortcuts.ts';
import { createPageState } from './page/state.ts';
import { startStyleHydration } from './page/style-hydration.ts';
import { switchView } from './page/switch-view.ts';
import { qelTagChipsUi } from './page/tag-chips.ts';
import { qelThemeUi } from './page/theme.ts';
import { showToast } from './page/toasts.ts';
import { qelWorkspaceState } from './page/workspace.ts';

declare global {
  const qelApi: QelApi;
  const qelMeta: HostMeta;
}

const context: PageContext = {
  api: withSettingsWrites(qelApi, showToast),
  state: createPageState(),
  showToast,
  switchView,
  roles: qelRoleActions,
  modals: qelModalAccessibility,
  reveal: qelRevealPathUi,
  operations: qelOperations,
};

// The only listeners whose order matters: they hear of an event one after the other.
listenToMarkup();
startStyleHydration();

qelModalAccessibility.init();
qelRoleActions.init();
const modules = [
  qelWorkspaceState,
  qelNavigationUi,
  qelRevealPathUi,
  qelOperations,
  qelThemeUi,
  qelPanesUi,
  qelTagChipsUi,
  qelCommandPalette,
  qelShortcutsUi,
  qelOpenCase,
  qelCaseChanges,
  qelCaseWorkspaceUi,
  qelActiveCaseUi,
  qelCaseHeroUi,
  qelCaseStatusUi,
  qelIncidentTimingUi,
  qelCaseReferencesUi,
  qelNotesToolbarUi,
  qelCaseNotesUi,
  qelConclusionUi,
  qelWorkstreamPanelUi,
  qelPartyChanges,
  qelPartyDetailsUi,
  qelPeopleAssetsUi,
  qelLossImpactUi,
  qelCaseWizardUi,
  qelEditCaseDetailsUi,
  qelCloseCaseUi,
  qelDashboardCasesUi,
  qelAllCasesUi,
];
for (const module of modules) module.init(context);
applyStaticBranding();
startSignIn(context);

// The window may close in the middle of a sentence.
addEventListener('pagehide', settleBeforeClosing);

// The sign-in screens don't use these. Loaded now, no icon comes late and no case number jumps afterwards.
for (const font of ['400 1em "IBM Plex Mono"', '500 1em "IBM Plex Mono"', '900 1em "Font Awesome 7 Free"']) {
  void document.fonts.load(font);
}
