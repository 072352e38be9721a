import { pathToFileURL } from 'node:url';
import { APP_SHORT_NAME } from '../shared/app-meta.ts';
import { builtFile } from '../utils/build-folder.ts';
import { deadProxyPort } from './dead-proxy.ts';
import { WINDOW_LOOK } from './window-look.ts';

export const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'DialMediaRouteProvider',
  'GlobalMediaControls',
  // Or a playing video takes the keyboard's media keys, and Windows shows it in an overlay of its own.
  'HardwareMediaKeyHandling',
  'MediaSessionService',
  'OptimizationHints',
  'AutofillServerCommunication',
  'CertificateTransparencyComponentUpdater',
  'NetworkTimeServiceQuerying',
  'PasswordManagerOnboarding',
  // Preloading the address bar's popups and a spare renderer takes more than a third of the start's processor time.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'SpareRendererForSitePerProcess',
  // With these two, the step from the blank start page to our document builds a new frame, which delays the first paint.
  'BackForwardCache',
  'RenderDocument',
  'msForceBrowserSignIn',
  'msEdgeSidebarV2',
  'msImplicitSignin',
  'msEdgeShopping',
];

/** Shown until the application's document loads. Both are `file:` pages, so the browser reuses the renderer process. */
const PLAIN_PAGE = pathToFileURL(builtFile('assets', 'plain-page.html')).href;

/** Flags for the application's window: no tabs or address bar, or no window at all when headless. */
export function windowFlags(headless: boolean, address = PLAIN_PAGE): string[] {
  const { width, height } = WINDOW_LOOK;
  return [
    `--window-size=${width},${height}`,
    '--allow-file-access-from-files',
    `--class=${APP_SHORT_NAME}`,
    '--force-dark-mode', // Avoids a white flash before the first paint.
    ...(headless ? ['--headless=new', `--screen-info={${width}x${height}}`, address] : [`--app=${address}`]),
  ];
}

/**
 * Flags for every browser that we start: no prompts of its own and no network. Together they must stay longer than
 * 1,024 characters: a shorter command line Windows would run again after its updates, without us.
 */
export async function quietBrowserFlags(profileFolder: string): Promise<string[]> {
  const runsAsRoot = process.getuid?.() === 0;
  return [
    `--user-data-dir=${profileFolder}`,
    '--remote-debugging-pipe',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-field-trial-config',
    '--disable-breakpad',
    '--metrics-recording-only',
    '--no-pings',
    '--disable-extensions',
    '--disable-component-extensions-with-background-pages',
    '--disable-search-engine-choice-screen',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    '--hide-crash-restore-bubble',
    '--noerrdialogs',
    '--deny-permission-prompts',
    '--enable-unsafe-swiftshader', // Draws maps on computers without a graphics card.
    '--password-store=basic',
    `--disable-features=${UNWANTED_FEATURES.join(',')}`,
    // Blocks every address, loopback included. This covers WebSockets, which the page's wall can't see.
    `--proxy-server=http://127.0.0.1:${await deadProxyPort()}`,
    '--proxy-bypass-list=<-loopback>',
    '--host-resolver-rules=MAP * ~NOTFOUND', // A policy of the computer can name another proxy.
    '--webrtc-ip-handling-policy=disable_non_proxied_udp', // WebRTC would otherwise bypass the proxy.
    ...(process.platform === 'win32' ? ['--edge-skip-compat-layer-relaunch', '--do-not-de-elevate'] : []),
    '--test-type', // Hides the browser's warning bar about flags such as `--host-resolver-rules`.
    ...(runsAsRoot ? ['--no-sandbox'] : []), // The browser's sandbox can't start as root.
  ];
}
