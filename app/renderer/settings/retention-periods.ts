/*
 * Shows the stored retention periods in their selects and saves a select as soon as it changes. A
 * save that would start purging or bring it forward first asks for confirmation, with a preview of
 * the cases concerned. Whatever the outcome, the select ends up showing what the settings hold.
 */
import { PURGE_PAUSE_DAYS } from '../../src/shared/cases/retention-sweep.ts';
import { countOf, listNames } from '../../src/shared/text.ts';
import { readRecord, readText } from '../../src/shared/values/read.ts';
import { changeSettingOrThrow } from '../page/change-setting.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { refreshSettings } from '../page/workspace.ts';

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** The two selects of the retention policy. Each is named after its member of the setting, and saves at once. */
export const qelRetentionUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-change', { 'save-retention-settings': saveRetentionSettings });
  },
});

const storedDays = (member: string): string => readText(readRecord(context.state.settings.retention)[member]);

export function drawRetentionPeriods(): void {
  for (const select of el('st-retention').querySelectorAll('select')) select.value = storedDays(select.name);
}

async function saveRetentionSettings(select: HTMLSelectElement): Promise<void> {
  const { name, value } = select;
  // The blank option stands for no period and is stored as null; "90" becomes the number 90.
  const days = value ? Number(value) : null;
  try {
    if (name === 'archived_to_purge_days' && !(await confirmEarlierPurge(days))) return;
    // Spreading the stored record keeps the other period, as both live in one setting.
    if (await changeSettingOrThrow('retention', (stored) => ({ ...readRecord(stored), [name]: days }))) {
      context.showToast('Retention settings saved.', 'success');
    }
  } catch (error) {
    context.showToast(`Failed to save retention settings: ${hostMessageOf(error)}`, 'error', 7000);
  } finally {
    // Also runs after a declined confirmation or an error, putting the earlier choice back.
    select.value = storedDays(name);
  }
}

/** Asks only when the period enables purging or makes it happen sooner. */
async function confirmEarlierPurge(days: number | null): Promise<boolean> {
  if (days === null) return true;
  await refreshSettings(); // Another administrator may have lengthened the period.
  const stored = Number(storedDays('archived_to_purge_days'));
  // With 365 days stored, choosing 730 passes without a question, while 180 asks. If no period is
  // stored, the number is 0 and any choice asks.
  if (stored && days >= stored) return true;
  const due = await context.api.retentionCasesToPurge(days);
  const first = due.length
    ? `The first ${countOf(due.length, 'case')} will go in ${PURGE_PAUSE_DAYS} days: ${listNames(due)}. Give those that must stay another status before then.`
    : `No case is due in the next ${PURGE_PAUSE_DAYS} days.`;
  return confirmAsync(
    `Enable automatic permanent purge after ${days} days?`,
    `Eligible archived cases and their QEL-managed files will be deleted without another confirmation. ${first}`,
  );
}
