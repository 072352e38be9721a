import { openHostLink } from './page-side/link.ts';
import { createBridge } from './src/shared/channels/bridge.ts';

const link = openHostLink();
const members = { qelMeta: link.meta, qelApi: createBridge(link) };
for (const [name, value] of Object.entries(members)) {
  Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
}
