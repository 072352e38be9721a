import { lstatSync, readFileSync } from 'node:fs';
import { assertArtifactPathIdentity, captureArtifactPathIdentity } from '../artifact-path-identity.ts';

/** Reads a small record. Returns null if it is too large or not a regular file. */
export function readPlainFile(path: string, maxBytes: number): Buffer | null {
  const identity = captureArtifactPathIdentity(path);
  const stats = lstatSync(path);
  if (!stats.isFile() || stats.size > maxBytes) return null;
  const bytes = readFileSync(path);
  assertArtifactPathIdentity(identity);
  return bytes;
}
