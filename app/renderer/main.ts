import './add-views.ts'; // First, because modules look for their elements.
import type { QelApi } from '../src/shared/channels/bridge.ts';
import type { HostMeta } from '../src/shared/host-meta.ts';
import { setOfflineState } from '../src/shared/maps/provider-policy.ts';
import { startSignIn } from './access/sign-in.ts';
import { caseModules } from './cases/modules.ts';
import { custodyModules } from './custody/modules.ts';
import { evidenceModules } from './evidence/modules.ts';
import { graphModules } from './graph/modules.ts';
import { heatModules } from './heat/modules.ts';
import { mapsModules } from './maps/modules.ts';
import { packageModules } from './packages/modules.ts';
import { applyStaticBranding } from './page/branding.ts';
import type { PageContext } from './page/context.ts';
import { confirmDiscard } from './page/dialogs.ts';
import { giveBack } from './page/give-back.ts';
import { listenToMarkup } from './page/markup-listeners.ts';
import { qelModalAccessibility } from './page/modal-accessibility.ts';
import { frameModules } from './page/modules.ts';
import { qelOperations } from './page/operation-center/operation-center.ts';
import { settleBeforeClosing } from './page/pending-edits.ts';
import { qelRevealPathUi } from './page/reveal-path.ts';
import { qelRoleActions } from './page/role-actions.ts';
import { withSettingsWrites } from './page/settings-writes.ts';
import { createPageState } from './page/state.ts';
import { startStyleHydration } from './page/style-hydration.ts';
import { switchView } from './page/switch-view.ts';
import { showToast } from './page/toasts.ts';
import { reconModules } from './recon/modules.ts';
import { reportModules } from './reports/modules.ts';
import { searchModules } from './search/modules.ts';
import { settingsModules } from './settings/modules.ts';
import { statementModules } from './statements/modules.ts';
import { workstreamModules } from './workstream/modules.ts';

declare global {
  const qelApi: QelApi;
  const qelMeta: HostMeta;
}

setOfflineState(qelMeta.offlineMaps);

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

qelModalAccessibility.init({ confirmDiscard, giveBack });
qelRoleActions.init();
// One line for each area; an area lists its modules in its own `modules.ts`.
const areas = [
  frameModules,
  caseModules,
  evidenceModules,
  custodyModules,
  workstreamModules,
  statementModules,
  packageModules,
  graphModules,
  mapsModules,
  reconModules,
  heatModules,
  reportModules,
  searchModules,
  settingsModules,
];
for (const module of areas.flat()) module.init(context);
applyStaticBranding();
startSignIn(context);

// The window may close in the middle of a sentence.
addEventListener('pagehide', settleBeforeClosing);

// The sign-in screens don't use these. Loaded now, no icon comes late and no case number jumps afterwards.
for (const font of ['400 1em "IBM Plex Mono"', '500 1em "IBM Plex Mono"', '900 1em "Font Awesome 7 Free"']) {
  void document.fonts.load(font);
}
