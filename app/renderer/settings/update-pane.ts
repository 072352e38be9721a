/*
 * Draws the Updates pane and its main button from a ShownUpdate, and reads the edited preferences
 * back from the controls. It keeps no state: the caller holds the shown update and passes it in on
 * each draw. Role checks are made anew each time, so the locks follow the current session. Pane
 * and button are drawn separately, which lets the button change its busy look without touching
 * unsaved preferences.
 */
import type { UpdateCheckResult, UpdateStatusAnswer } from '../../src/shared/settings/update-status.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { el, icon, make, setSwitch } from '../page/elements.ts';
import { currentRole } from '../page/session.ts';

/** What the Updates pane shows. */
export interface ShownUpdate extends Pick<UpdateStatusAnswer, 'check' | 'lastDownloaded'> {
  readonly settings: Pick<UpdateStatusAnswer['settings'], 'autoCheck' | 'channel' | 'lastCheckedAt'>;
}

/**
 * Keyed by the state of the check, so the type demands an entry here for every state that a check
 * can report.
 */
const STATUS: Record<UpdateCheckResult['state'], { text: string; tone: string; glyph: string }> = {
  update_available: { text: 'Update available', tone: 'tone-warning', glyph: 'fa-circle-up' },
  up_to_date: { text: 'Up to date', tone: 'tone-info', glyph: 'fa-circle-check' },
  unavailable: { text: 'Update service unavailable', tone: 'tone-info', glyph: 'fa-circle-info' },
  error: { text: 'Check failed', tone: 'tone-danger', glyph: 'fa-circle-exclamation' },
  idle: { text: 'Ready to check', tone: 'tone-info', glyph: 'fa-circle-info' },
};

const NEXT_STEPS = {
  check: { label: 'Check Now', title: 'Check for updates now.', glyph: 'rotate' },
  download: { label: 'Download Update', title: 'Download the approved update installer.', glyph: 'download' },
  install: {
    label: 'Install Downloaded Update',
    title: 'Launch the installer that is already downloaded.',
    glyph: 'box',
  },
} as const;

const channelSelect = () => el<HTMLSelectElement>('upd-channel');
const autoCheckToggle = () => el<HTMLButtonElement>('upd-toggle-auto');

export function drawUpdatePane({ check, settings, lastDownloaded }: ShownUpdate): void {
  const { text, tone, glyph } = STATUS[check.state];
  el('upd-status-icon').className = `fa-solid ${glyph} tone-text ${tone}`;
  el('upd-status-text').textContent = text;
  el('upd-status-desc').textContent = check.message;
  el('upd-current-version').textContent = check.currentVersion;
  // Without a version to show, the field says Up to date only if the check found that; in any
  // other state it shows a dash.
  el('upd-latest-version').textContent =
    check.latestVersion ?? (check.state === 'up_to_date' ? 'Up to date' : '-');
  el('stt-updates-badge').hidden = !check.updateAvailable;

  // A check that has no time of its own, such as one not yet made, falls back to the time kept in
  // the settings.
  const checkedAt = check.checkedAt ?? settings.lastCheckedAt;
  const shownTime = QelTimeFormat.formatLocalDateTime(checkedAt, { fallback: '-', includeSeconds: false });
  el<HTMLInputElement>('upd-last-checked').value = shownTime;
  el<HTMLInputElement>('upd-downloaded-installer').value = lastDownloaded?.fileName ?? '-';
  // From here the controls take the stored preferences, so choices not yet saved are lost whenever
  // the pane is redrawn.
  channelSelect().value = settings.channel;
  setSwitch(autoCheckToggle(), settings.autoCheck);

  const isLocked = currentRole() !== 'admin';
  el('upd-admin-note').hidden = !isLocked;
  for (const control of [channelSelect(), autoCheckToggle(), el<HTMLButtonElement>('upd-save-btn')]) {
    control.disabled = isLocked;
    control.title = isLocked ? 'Only administrators can change update preferences.' : '';
  }
}

/** The button offers the next step: check, download or install. A busy button keeps the focus. */
export function drawPrimaryButton({ check, lastDownloaded }: ShownUpdate, isBusy: boolean): void {
  // A downloaded installer turns the offer from download into install, but neither is offered
  // unless the check reports an update. Otherwise the button stays at Check Now.
  const offered = lastDownloaded ? NEXT_STEPS.install : NEXT_STEPS.download;
  const { label, title, glyph } = check.updateAvailable ? offered : NEXT_STEPS.check;
  const button = el<HTMLButtonElement>('upd-primary-btn');
  // Anyone may check for updates; only downloading and installing are kept to administrators.
  button.disabled = check.updateAvailable && currentRole() !== 'admin';
  button.title = button.disabled ? 'Only administrators can install updates on this workstation.' : title;
  button.ariaBusy = isBusy ? 'true' : null;
  // A button with aria-disabled still receives clicks, unlike one with disabled, so the caller has
  // to ignore clicks while it is busy.
  button.ariaDisabled = button.ariaBusy;
  button.replaceChildren(isBusy ? make('span', { class: 'spinner' }) : icon(glyph), label);
}

/**
 * The class `on` is the switch's state. Read these before any redraw of the pane, which would
 * overwrite them.
 */
export const readUpdatePreferences = () => ({
  channel: channelSelect().value,
  autoCheck: autoCheckToggle().classList.contains('on'),
});
