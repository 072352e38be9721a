/*
 * Opens a window on the built page through the shell, supplies it with the app's metadata and
 * answers to map requests, and turns the window's events into log entries. The caller gets the
 * window once the listeners are attached; the listeners themselves only log.
 */
import type { HostMaps } from '../../maps/open-maps.ts';
import { APP_BUILD_LABEL, APP_PRODUCT_NAME, APP_SHORT_NAME, APP_VERSION } from '../../shared/app-meta.ts';
import type { Shell, ShellWindow } from '../../shell/shell.ts';
import { builtFile } from '../../utils/build-folder.ts';
import {
  classifyRendererConsoleMessage,
  isMapFailure,
  nameSource,
} from '../../utils/renderer-console-classifier.ts';
import { logFor } from '../../utils/rolling-log.ts';

/** The one document that the window shows, and the one that may ask the host for anything. */
export const mainDocument = builtFile('renderer', 'index.html');

const log = logFor('main');

/** Opens the main window and logs its events. */
export async function createMainWindow(shell: Shell, maps: HostMaps): Promise<ShellWindow> {
  const window = await shell.createWindow({
    documentPath: mainDocument,
    // A function, so the map configuration is read when it's called, not fixed when the window is
    // created.
    readMeta: () => ({
      version: APP_VERSION,
      productName: APP_PRODUCT_NAME,
      shortName: APP_SHORT_NAME,
      buildLabel: APP_BUILD_LABEL,
      offlineMaps: maps.configuration(),
    }),
    answerMapRequest: maps.answerRequest,
  });

  window.on('console', ({ level, line, source, message }) => {
    // Left out before classification, so a map failure gets no entry from this listener.
    if (isMapFailure(message, source)) return;
    const { severity, event, benign } = classifyRendererConsoleMessage(level, message);
    // The benign key is added only if it's set; other entries lack it instead of carrying false.
    log.write(severity, event, {
      level,
      line,
      sourceId: nameSource(source),
      message,
      ...(benign && { benign }),
    });
  });
  window.on('bridgeFailed', (detail) => log.error('The bridge script failed.', detail));
  window.on('loadFailed', (detail) => log.error('Renderer failed to load.', detail));
  window.on('crashed', (detail) => log.error('Render process gone.', detail));
  window.on('unresponsive', () => log.error('Main window became unresponsive.'));
  window.on('responsive', () => log.info('Main window became responsive again.'));
  window.on('denied', (detail) => log.warn('Blocked renderer navigation.', detail));
  // An exit code other than 0 adds a warning; the info entry follows either way.
  window.on('closed', ({ exitCode }) => {
    if (exitCode !== 0) log.warn('Child process gone.', { exitCode });
    log.info('Main window closed. Clearing reference.');
  });
  return window;
}
