/*
 * Turns checksum text into an algorithm with a lowercase digest. One reader answers null for text
 * it doesn't recognise; the stricter one throws a refusal instead.
 */
import { readText } from '../shared/values/read.ts';
import { updateRefused } from './refusal.ts';

export interface Checksum {
  readonly algorithm: 'sha256' | 'sha512';
  readonly digest: string;
}

/**
 * The digit count decides the algorithm, and a prefix has to agree with it: "sha512:" before 64
 * digits matches neither half.
 */
const CHECKSUM = /^(?:sha-?256 *: *)?([0-9a-f]{64})$|^(?:sha-?512 *: *)?([0-9a-f]{128})$/;

/** Reads a bare digest or one with its algorithm ("SHA-512: …"). Returns null for anything else. */
export function parseChecksum(raw: unknown): Checksum | null {
  const [, sha256, sha512] = CHECKSUM.exec(readText(raw).toLowerCase()) ?? [];
  if (sha256) return { algorithm: 'sha256', digest: sha256 };
  return sha512 ? { algorithm: 'sha512', digest: sha512 } : null;
}

export function normalizeRequiredChecksum(raw: unknown): Checksum {
  if (!readText(raw)) throw updateRefused('A SHA-256 or SHA-512 checksum is required for update installers.');
  const checksum = parseChecksum(raw);
  if (!checksum) throw updateRefused('Update installer checksum must be a valid SHA-256 or SHA-512 digest.');
  return checksum;
}
