import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Refusal } from '../../shared/channels/outcome.ts';
import { type PickedPath, targetPathKey, vouchNotNamedByPage } from '../../utils/files/index.ts';

/** What the user has chosen a file for. */
export type TrustPurpose = 'evidence_import' | 'package_verify' | 'db_restore' | 'branding_logo';

const TRUST_TTL_MS = 15 * 60_000;

/** The page may name only files that the user picked in a host dialog, once each. */
const selections = new Map<string, { readonly purpose: string; readonly expiresAt: number }>();

export function registerTrustedFileSelection(filePaths: readonly PickedPath[], purpose: string): void {
  forgetExpired();
  const expiresAt = Date.now() + TRUST_TTL_MS;
  for (const path of filePaths) selections.set(keyOf(path), { purpose, expiresAt });
}

/** Returns the paths as given. If any of them wasn't picked for this purpose, none is consumed. */
export function consumeTrustedFileSelection(
  filePaths: readonly string[],
  purpose: TrustPurpose,
): { readonly ok: true; readonly filePaths: readonly PickedPath[] } | (Refusal & { untrustedCount: number }) {
  forgetExpired();
  const given = filePaths.filter((path) => path.trim());
  const keys = given.map(keyOf);
  const untrustedCount = keys.filter((key) => selections.get(key)?.purpose !== purpose).length;
  if (untrustedCount) {
    const error = 'Files must be selected through the QEL file picker before import.';
    return { ok: false, error, untrustedCount };
  }
  for (const key of keys) selections.delete(key);
  return { ok: true, filePaths: given.map(vouchNotNamedByPage) };
}

function forgetExpired(): void {
  for (const [key, { expiresAt }] of selections) {
    if (expiresAt <= Date.now()) selections.delete(key);
  }
}

function keyOf(path: string): string {
  const resolved = resolve(path.trim());
  try {
    return targetPathKey(realpathSync.native(resolved));
  } catch {
    return targetPathKey(resolved);
  }
}
