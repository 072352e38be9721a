import { chmodSync, statSync, writeFileSync } from 'node:fs';

/** Overwrites an original as somebody could who first takes off the read-only attribute that it has on Windows. */
export function alterOriginal(path: string, bytes: string | Uint8Array): void {
  chmodSync(path, 0o600);
  writeFileSync(path, bytes);
}

export const isReadOnly = (path: string): boolean => (statSync(path).mode & 0o200) === 0;
