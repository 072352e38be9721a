import { readAppMeta } from '../app-meta.ts';
import type { HostMeta } from '../host-meta.ts';
import { readRecord } from '../values/read.ts';

/** What the host said of the application, with a default for each thing that didn't arrive. */
export function readQelMeta(given: unknown): HostMeta {
  const host = readRecord(given);
  const { version, productName, shortName, buildLabel } = readAppMeta(host);
  const offlineMaps = Object.freeze({ enabled: false, ...readRecord(host.offlineMaps) });
  return Object.freeze({ version, productName, shortName, buildLabel, offlineMaps });
}
