import { readFileSync } from 'node:fs';
/** Whoever distributes the application fills in this file: the public key of each publisher of maps, by its id. */
import shippedKeys from './offline-map-keys.json';
import type { PublisherKeys } from './package/manifest.ts';

/** The keys of trusted publishers. `KESTRUNE_MAP_KEYS` names another key file, in unpackaged builds only. */
export function readPublisherKeys(
  { KESTRUNE_MAP_KEYS: file }: NodeJS.ProcessEnv,
  { isPackaged }: { readonly isPackaged: boolean },
): PublisherKeys {
  return file && !isPackaged ? JSON.parse(readFileSync(file, 'utf8')) : shippedKeys;
}
