/*
 * Builds one settings pane for each entry of TAXONOMIES and connects its add button, plus the
 * button that resets the case types. Opening a pane draws its list at once with the counts already
 * held, and starts the count request if this visit has made none. The answer redraws whichever
 * list is open by then. Switching the view or ending the session forgets the open list, the counts
 * and the request together.
 */
import { DEFAULT_CASE_TYPES } from '../../../src/shared/settings/case-types.ts';
import { changeSetting } from '../../page/change-setting.ts';
import type { PageContext } from '../../page/context.ts';
import { confirmAsync } from '../../page/dialogs.ts';
import { onMarkup } from '../../page/markup.ts';
import { onSessionEnd } from '../../page/session.ts';
import { afterSwitchView } from '../../page/switch-view.ts';
import { onStateLoaded } from '../../page/workspace.ts';
import { provideSettingsPane } from '../settings-shell.ts';
import { openEntryDialog } from './entry-dialog.ts';
import { createTaxonomyList } from './taxonomy-list.ts';
import { CASE_TYPES, TAXONOMIES } from './taxonomy-table.ts';
import { tallyCases, type Usage } from './usage-counts.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
let openList: ReturnType<typeof createTaxonomyList> | undefined;
/** Read once for each visit of Settings; all five lists share it. */
let usage: Usage | null = null;
/**
 * Also serves as the mark of the current visit: an answer is used only while its own promise is
 * still stored here.
 */
let usageRequest: Promise<unknown> | null = null;

/** The panes of the five lists from which cases and files are labelled. */
export const qelSettingsTaxonomyUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    for (const taxonomy of TAXONOMIES) {
      const list = createTaxonomyList(taxonomy, context.state);
      provideSettingsPane(taxonomy.tab, {
        open() {
          openList = list;
          list.draw(usage);
          // Tests the request and not the counts, so opening a second pane while the first request
          // is pending doesn't send another. A failed read isn't repeated until the next visit
          // either.
          if (!usageRequest) void refreshSettingsUsageCounters();
        },
      });
      onMarkup('data-qel-action', {
        [taxonomy.addAction]: () => openEntryDialog(taxonomy, { readCodesInUse }),
      });
    }
    onMarkup('data-qel-action', { 'case-type-reset': caseTypeReset });
    onStateLoaded(() => openList?.draw(usage));
    afterSwitchView(forgetVisit);
    onSessionEnd(forgetVisit);
  },
});

const readCodesInUse = () =>
  Promise.all([context.api.settingsCodesInUse(), context.api.settingsGet()] as const);

function forgetVisit(): void {
  openList = undefined;
  usage = null;
  usageRequest = null;
}

async function refreshSettingsUsageCounters(): Promise<void> {
  const { api } = context;
  // Each read catches its own failure, so one that fails becomes null and the counts of the other
  // are still shown.
  const unavailable = (error: unknown) => {
    console.error('Usage counts could not be read.', error);
    return null;
  };
  const request = Promise.all([
    api.settingsCaseUsage().catch(unavailable),
    api.evidenceUsageCounts().catch(unavailable),
  ]);
  usageRequest = request;
  const [cases, files] = await request;
  // After forgetVisit this is null or the promise of a newer visit, and the late answer must not
  // fill that visit's counts.
  if (usageRequest !== request) return;
  usage = { cases: cases && tallyCases(cases), files };
  openList?.draw(usage);
}

async function caseTypeReset(): Promise<void> {
  if (!(await confirmAsync('Reset case types to defaults?'))) return;
  if (await changeSetting(CASE_TYPES.key, 'Resetting the case types', () => DEFAULT_CASE_TYPES)) {
    context.showToast('Case types reset to defaults.', 'success');
  }
}
