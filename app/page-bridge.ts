/*
 * Connects the page with its host: one link serves the window's behaviour, the context menu and
 * the bridge.
 */
import { installContextMenu } from './page-side/context-menu/context-menu.ts';
import { openHostLink } from './page-side/link.ts';
import { installWindowBehaviour } from './page-side/window-behaviour.ts';
import { createBridge } from './src/shared/channels/bridge.ts';
import { readQelMeta } from './src/shared/channels/qel-meta.ts';
import { installMapFetch } from './src/shared/maps/map-fetch.ts';

const link = openHostLink();
installWindowBehaviour(link.send);
installContextMenu(link);
installMapFetch();

const members = { qelMeta: readQelMeta(link.meta), qelApi: createBridge(link) };
for (const [name, value] of Object.entries(members)) {
  // Without `writable` and `configurable`, scripts of the page can neither replace nor delete
  // these globals.
  Object.defineProperty(globalThis, name, { value, enumerable: true });
}
