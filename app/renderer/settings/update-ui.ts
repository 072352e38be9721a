/*
 * Runs the update checks, downloads, installation and preferences behind the Updates pane. All
 * state lives in an object made for one sign-in, and the end of the session replaces it with a
 * fresh one. Answers from the host pass through draw, which stores them as the shown update and
 * repaints the pane, so later steps read the latest result from there. Actions run inside
 * whileBusy, which keeps the main button busy, and failures end as toasts, as an error state in
 * the pane or as console warnings.
 */
import { CHECK_FAILED, idleCheck, type UpdateCheckResult } from '../../src/shared/settings/update-status.ts';
import { readRecord } from '../../src/shared/values/read.ts';
import { changeSettingOrThrow } from '../page/change-setting.ts';
import type { PageContext } from '../page/context.ts';
import { confirmAsync } from '../page/dialogs.ts';
import { setSwitch } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { onMarkup } from '../page/markup.ts';
import { provide } from '../page/operations.ts';
import { settleEdits } from '../page/pending-edits.ts';
import { onSessionEnd } from '../page/session.ts';
import { provideSettingsPane } from './settings-shell.ts';
import { drawPrimaryButton, drawUpdatePane, readUpdatePreferences, type ShownUpdate } from './update-pane.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** The silent update check after a sign-in. Never rejects. */
    updatesInitAfterAuth(): Promise<void>;
  }
}

type Context = Pick<PageContext, 'api' | 'state' | 'showToast'>;

/** The Updates pane, and the check after sign-in. */
export const qelUpdateUi = Object.freeze({
  init(context: Context): void {
    // The handlers below read this variable at each call. Passing them the object's methods
    // directly would tie them to the first session.
    let updates = createSessionUpdates(context);
    onSessionEnd(() => {
      updates.end();
      updates = createSessionUpdates(context);
    });
    provideSettingsPane('updates', { open: () => updates.loadPane() });
    provide({ updatesInitAfterAuth: () => updates.initAfterAuth() });
    onMarkup('data-qel-action', {
      'updates-primary-action': () => updates.primaryAction(),
      'updates-save-preferences': () => updates.savePreferences(),
      'updates-toggle-auto': (toggle) => setSwitch(toggle, !toggle.classList.contains('on')),
    });
  },
});

/**
 * A function and not a constant, so that the product version is read when needed and each session
 * starts with its own object.
 */
const nothingKnown = (): ShownUpdate => ({
  check: idleCheck(qelMeta.version, '', 'stable'),
  settings: { autoCheck: true, channel: 'stable', lastCheckedAt: null },
  lastDownloaded: null,
});

/** The state and the actions of one sign-in. Once it has ended, late answers draw and announce nothing. */
function createSessionUpdates({ api, state, showToast }: Context) {
  let shown = nothingKnown();
  // Tells the button whether it is busy and keeps a second primary action from starting.
  let runningActions = 0;
  let autoCheckRan = false;
  // The version last announced by the silent check, so that checking again before an installation
  // doesn't repeat the toast.
  let notifiedVersion: string | null = null;
  let hasEnded = false;

  // Once the session has ended, the left side is true and the toast is skipped.
  const toast: typeof showToast = (...notice) => void (hasEnded || showToast(...notice));

  function draw(next: ShownUpdate): void {
    if (hasEnded) return;
    shown = next;
    drawUpdatePane(shown);
    drawPrimaryButton(shown, runningActions > 0);
  }

  /** Counted, because the check inside an installation must not end the installation's busy state. */
  async function whileBusy(action: () => Promise<unknown>): Promise<void> {
    // A preference save may overlap a running check: the count goes from 1 to 2, and the first to
    // finish leaves 1, so the button stays busy until the other is done too.
    runningActions++;
    drawPrimaryButton(shown, true);
    try {
      await action();
    } finally {
      runningActions--;
      // After the end the button belongs to the next session, and this one must not repaint it.
      if (!hasEnded) drawPrimaryButton(shown, runningActions > 0);
    }
  }

  async function loadPane(): Promise<void> {
    // Shows what is already known at once, so the pane isn't blank or stale while the host
    // answers.
    draw(shown);
    try {
      draw(await api.updatesGetStatus());
    } catch (error) {
      const unknown = nothingKnown();
      const message = hostMessageOf(error) || 'Unable to load update status right now.';
      // Built on the empty state, so a failed read also withdraws an update or installer shown
      // before, and the button returns to Check Now.
      draw({ ...unknown, check: { ...unknown.check, ok: false, state: 'error', message } });
    }
  }

  async function checkAndAnnounce(): Promise<void> {
    try {
      draw(await api.updatesCheckNow());
      // Reads the result that draw has just stored. If the session ended meanwhile, draw stored
      // nothing, but then the toast is silent as well.
      announce(shown.check);
    } catch (error) {
      toast(hostMessageOf(error) || CHECK_FAILED, 'error');
    }
  }

  function announce({ state: outcome, message }: UpdateCheckResult): void {
    if (outcome === 'update_available') toast(message, 'info', 7000);
    else if (outcome === 'up_to_date') toast(message, 'info');
    else if (outcome === 'unavailable') toast(message, 'warning', 9000);
    else toast(message, 'error');
  }

  /** Announces only a new version, and each version once. */
  async function checkSilently(): Promise<void> {
    try {
      // A failure leaves the earlier result on display, since nobody asked for this check and an
      // error would only disturb.
      draw(await api.updatesCheckNow());
    } catch (error) {
      console.warn('The update check failed.', error);
      return;
    }
    const { updateAvailable, latestVersion } = shown.check;
    // The same version is announced once per sign-in; a different one found later is announced
    // again.
    if (!updateAvailable || latestVersion === notifiedVersion) return;
    notifiedVersion = latestVersion;
    toast(`Update available: ${qelMeta.productName} ${latestVersion}`, 'info', 8000);
  }

  async function downloadAndInstall(): Promise<void> {
    // The check may be out of date or not ready for a download, so it is renewed first. This can
    // withdraw the update, which is why the next line tests for one again.
    if (!shown.check.downloadReady) await checkSilently();
    if (hasEnded || !shown.check.updateAvailable) return;
    let installer = shown.lastDownloaded;
    if (!installer) {
      installer = await api.updatesDownloadInstaller();
      // Redraws the pane with the new installer, so the button offers the installation even if the
      // question below is declined. The installer itself is kept in the local variable and doesn't
      // depend on this read.
      await loadPane();
    }
    if (hasEnded) return;

    // The installer's own version comes first, since it is the one that will be launched; the
    // check's version stands in if it has none.
    const version = installer.releaseVersion ?? shown.check.latestVersion;
    const label = version ? `${qelMeta.productName} ${version}` : 'the update';
    const warning = `QEL will close and launch the installer for ${label}. Save any work before continuing.`;
    if (!(await confirmAsync('Install update now?', warning))) {
      toast(
        'Installer is ready. Use "Install Downloaded Update" in the Updates tab whenever you are ready.',
        'info',
        8000,
      );
      return;
    }
    await settleEdits(); // The host quits without asking the page again.
    await api.updatesLaunchInstaller(installer.filePath);
  }

  async function install(): Promise<void> {
    try {
      await downloadAndInstall();
    } catch (error) {
      toast(hostMessageOf(error) || 'Could not install the update right now.', 'error', 9000);
      // The host may have dropped the installer; the button must then offer a new download.
      if (!hasEnded) await api.updatesGetStatus().then(draw, console.warn);
    }
  }

  async function save(): Promise<void> {
    const preferences = readUpdatePreferences();
    try {
      // Spreads the stored setting first, so its other members survive and only channel and
      // autoCheck are replaced. A falsy answer means that nothing was changed, and the pane is
      // left as it is.
      if (!(await changeSettingOrThrow('updates', (stored) => ({ ...readRecord(stored), ...preferences }))))
        return;
      await loadPane();
      toast('Update preferences saved.', 'success');
    } catch (error) {
      toast(hostMessageOf(error) || 'Could not save update preferences.', 'error');
    }
  }

  return {
    loadPane,
    savePreferences: () => whileBusy(save),
    async primaryAction(): Promise<void> {
      // The busy button still takes clicks, so this count is what stops a second action. The
      // choice between checking and installing follows the same flag as the button's label.
      if (runningActions === 0) await whileBusy(shown.check.updateAvailable ? install : checkAndAnnounce);
    },
    async initAfterAuth(): Promise<void> {
      if (autoCheckRan) return;
      // Set before the first await, so a second call during the check returns at once.
      autoCheckRan = true;
      // Only an explicit false turns the check off; a missing preference counts as on. With it
      // off, the pane's status is loaded without asking for a new check.
      await (readRecord(state.settings.updates).autoCheck === false ? loadPane() : whileBusy(checkSilently));
    },
    end(): void {
      // The reset must come before the flag, because draw does nothing once the session has ended.
      draw(nothingKnown());
      hasEnded = true;
    },
  };
}
