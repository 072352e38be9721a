/*
 * Manages the offline map package and the choice between offline and online maps. `refresh` asks
 * the host for a status, and `draw` keeps it in `shown` and renders it. Apart from the cancel,
 * actions run through `act`, which applies the returned configuration, tells the outcome and
 * refreshes. A configuration from any of these ways goes through `configure`, which updates the
 * state shared with the maps and announces it by an event. Two flags, for loading and for
 * switching, disable controls until the host has answered.
 */
import type { OfflineMapConfiguration } from '../../src/shared/maps/offline-map-configuration.ts';
import type { OfflineMapActionResult, OfflineMapStatus } from '../../src/shared/maps/offline-map-results.ts';
import { offlineState, setOfflineState } from '../../src/shared/maps/provider-policy.ts';
import type { PageContext } from '../page/context.ts';
import { el, setSwitch } from '../page/elements.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import { createNewestAnswer } from '../page/newest-answer.ts';
import { followSession, onSessionEnd, onSessionStart } from '../page/session.ts';
import { provideSettingsPane } from './settings-shell.ts';

const POLL_MS = 750;
const BYTES_PER_GB = 1e9;

let context: Pick<PageContext, 'api' | 'showToast'>;
/** The host's last answer. */
let shown: OfflineMapStatus | null = null;
let isLoading = false;
let isSwitching = false;
const newestStatus = createNewestAnswer(followSession);
let knownConfiguration = '';

/** The Maps pane. It also tells every map of the page where maps come from. */
export const qelOfflineMapsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    configure(qelMeta.offlineMaps);
    context.api.onMapsChanged((configuration) => {
      configure(configuration);
      // A hidden pane is not redrawn, since `open` refreshes it as soon as it is shown.
      if (el('stt-pane-maps').classList.contains('active')) void refresh();
    });
    provideSettingsPane('maps', { open });
    onMarkup('data-qel-action', {
      'offline-maps-toggle': toggle,
      'offline-maps-load': load,
      'offline-maps-cancel': cancel,
      'offline-maps-recover': () => act(() => context.api.mapsRecover()),
      'offline-maps-remove': () => act(() => context.api.mapsRemove()),
      'offline-maps-notices': () => act(() => context.api.mapsViewNotices()),
    });
    // The host verifies the whole package before its first use, which can take a minute: better now than at the first map.
    onSessionStart(() => offlineState().enabled && refresh());
    onSessionEnd(() => {
      shown = null;
      isLoading = false;
    });
  },
});

/**
 * Compares by JSON text, because equal configurations can arrive as different objects, and an
 * unchanged one should not make the maps react. An action may also return no configuration, which
 * leaves the present one in force.
 */
function configure(configuration: OfflineMapConfiguration | undefined): void {
  const text = JSON.stringify(configuration);
  if (!configuration || text === knownConfiguration) return;
  knownConfiguration = text;
  // Has to precede the event, so that listeners read the new state.
  setOfflineState(configuration);
  dispatchEvent(new Event('qel:map-source-changed'));
}

/** The first status can take a minute, in which the host verifies a large package. */
async function open(): Promise<void> {
  // If an earlier status exists, it stays on screen while the new one is fetched.
  if (!shown) {
    setSwitch(el('offline-maps-enabled'), offlineState().enabled);
    drawControls();
    describe('Checking the loaded map…');
  }
  await refresh();
}

async function refresh(): Promise<void> {
  if (isSwitching) return; // An answer now could show the former mode; the switch ends with a refresh.
  await newestStatus.draw(context.api.mapsGetStatus(), draw, (error) => {
    console.warn('The state of the offline maps could not be read.', error);
    // After an earlier success its summary is left standing, and only the status line tells of the
    // failure.
    if (!shown) describe('Loaded map unavailable');
    el('offline-maps-status').textContent = 'Map status unavailable.';
  });
}

function describe(summary: string, details = '', status = '', tone = ''): void {
  el('offline-maps-summary').textContent = summary;
  el('offline-maps-details').textContent = details;
  // An empty tone gives an empty class name, which also removes the tone of the previous status.
  Object.assign(el('offline-maps-status'), {
    textContent: status,
    className: tone && `tone-text tone-${tone}`,
  });
}

function draw(answer: OfflineMapStatus): void {
  shown = answer;
  const { enabled, recoveryNeeded, map, digest, progress, error, cleanupWarning } = answer;
  setSwitch(el('offline-maps-enabled'), enabled);
  drawControls();
  // The first match decides: a map that can be described, then a selection in need of recovery,
  // then a digest without a map, and last no package.
  const summary = map
    ? `${map.name} · ${map.version}`
    : recoveryNeeded
      ? 'Map selection unavailable'
      : digest
        ? 'Loaded map unavailable'
        : 'No map loaded';
  // Counts in decimal gigabytes with at most two decimals: 1,250,000,000 bytes are shown as 1.25
  // GB, with the decimal mark of the user's locale.
  const details = map
    ? `Map data: ${map.dataDate} · ${(map.size / BYTES_PER_GB).toLocaleString(undefined, { maximumFractionDigits: 2 })} GB`
    : 'Load a QEL map package to use maps without an internet connection.';
  // Follows the order in `describeStatus`, so that colour and text speak of the same thing:
  // running progress hides an error, and an error hides a cleanup warning.
  const tone = progress ? '' : error ? 'danger' : cleanupWarning ? 'warning' : '';
  describe(summary, details, describeStatus(answer), tone);
}

function drawControls(): void {
  const { busy = false, ready = false, recoveryNeeded = false } = shown ?? {};
  for (const id of ['enabled', 'load', 'recover', 'remove']) {
    // The two local flags cover the time between the press and the first status in which the host
    // itself reports that it is busy.
    el<HTMLButtonElement>(`offline-maps-${id}`).disabled = isLoading || isSwitching || busy;
  }
  el('offline-maps-recover').hidden = !recoveryNeeded;
  // Depends on the local flag and not on the host's `busy`, so the cancel button appears only for
  // a load begun from this page.
  el('offline-maps-cancel').hidden = !isLoading;
  Object.assign(el('offline-maps-notices'), {
    disabled: isLoading || !ready,
    title: ready ? '' : 'Load a verified map to view its notices.',
  });
}

function describeStatus({ enabled, ready, progress, error, cleanupWarning }: OfflineMapStatus): string {
  // Rounds down, so that 100% does not appear too early: 996 of 1000 gives 99%.
  if (progress) return `Loading map… ${Math.floor((progress.done / progress.total) * 100)}%`;
  const problem = error ?? cleanupWarning;
  if (problem) return enabled ? problem : `Online maps enabled. ${problem}`;
  if (ready) return enabled ? 'Ready · Offline maps enabled' : 'Ready · Online maps enabled';
  return enabled ? 'No map loaded' : 'Online maps enabled · No map loaded';
}

async function load(): Promise<void> {
  isLoading = true;
  drawControls();
  const isSameSession = followSession();
  // The import answers once, at its end, so progress on the way comes from these polls. After a
  // change of session they do nothing, until `finish` stops the timer.
  const poll = setInterval(() => isSameSession() && refresh(), POLL_MS);
  await act(() => context.api.mapsImport(), {
    success: 'Map loaded.',
    failure: 'The map could not be loaded.',
    finish() {
      clearInterval(poll);
      isLoading = false;
    },
  });
}

async function toggle(): Promise<void> {
  // Reverses the last status, or the shared configuration if no status has arrived yet.
  const enabled = !(shown ?? offlineState()).enabled;
  isSwitching = true;
  // Discards a status requested before the switch, which could still carry the former mode and
  // turn the switch back.
  newestStatus.drop();
  // Shows the new position at once. If the host refuses, the refresh at the end of `act` draws the
  // mode that really holds.
  setSwitch(el('offline-maps-enabled'), enabled);
  drawControls();
  await act(() => context.api.mapsSetEnabled(enabled), {
    failure: 'Map mode could not be changed.',
    finish() {
      isSwitching = false;
    },
  });
}

/**
 * Does not go through `act`, where the load that it stops is still waiting. That call stops the
 * polls and refreshes when the import answers.
 */
async function cancel(): Promise<void> {
  try {
    await context.api.mapsCancelImport();
  } catch (error) {
    console.warn('The map load could not be cancelled.', error);
    context.showToast('The map load could not be cancelled.', 'error');
  }
}

interface Outcome {
  readonly success?: string;
  /** For a failure without a sentence of its own. */
  readonly failure?: string;
  /** Runs before the new state is read. */
  finish?(): void;
}

/** Runs an action of the host, tells its outcome, and shows what holds then. */
async function act(
  request: () => Promise<OfflineMapActionResult>,
  { success, failure = 'Map action failed.', finish }: Outcome = {},
): Promise<void> {
  const isSameSession = followSession();
  const pressed = document.activeElement;
  const tell = (...notice: Parameters<typeof context.showToast>) =>
    void (isSameSession() && context.showToast(...notice));
  try {
    const { ok, cancelled, error, configuration } = await request();
    // Applied whatever the outcome and even after a change of session, because the maps of the
    // page must follow the host.
    configure(configuration);
    if (ok && success) tell(success, 'success');
    else if (!ok && !cancelled) tell(error || failure, 'error');
  } catch (error) {
    console.warn('A map action failed.', error);
    tell(failure, 'error');
  } finally {
    // Has to run after a failure too, and before the refresh: `refresh` returns at once while
    // `isSwitching` holds, and the controls stay disabled while `isLoading` does.
    finish?.();
  }
  if (!isSameSession()) return;
  await refresh();
  keepFocus(pressed); // It was disabled.
}
