import { qelCaseWatch } from './case-watch.ts';
import { qelSettingChanges } from './change-setting.ts';
import { qelCommandPalette } from './command-palette.ts';
import type { PageModule } from './context.ts';
import { qelNavigationUi } from './navigation.ts';
import { qelOpenCase } from './open-case.ts';
import { qelOperations } from './operation-center/operation-center.ts';
import { qelPanesUi } from './panes.ts';
import { qelRefusedEditsUi } from './refused-edits.ts';
import { qelRevealPathUi } from './reveal-path.ts';
import { qelShortcutsUi } from './shortcuts.ts';
import { qelTagChipsUi } from './tag-chips.ts';
import { qelThemeUi } from './theme.ts';
import { qelToasts } from './toasts.ts';
import { qelLateModules } from './view-work.ts';
import { qelWorkspaceState } from './workspace.ts';

/** The frame that all views use. */
export const frameModules: readonly PageModule[] = [
  qelLateModules,
  qelWorkspaceState,
  qelSettingChanges,
  qelNavigationUi,
  qelRevealPathUi,
  qelOperations,
  qelRefusedEditsUi,
  qelThemeUi,
  qelToasts,
  qelPanesUi,
  qelTagChipsUi,
  qelCommandPalette,
  qelShortcutsUi,
  qelOpenCase,
  qelCaseWatch,
];
