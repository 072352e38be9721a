const SHA256 = /^[0-9a-f]{64}$/;

/** Whether the value is a SHA-256 as records keep it. Any other value is invalid, not absent. */
export const isSha256 = (value: unknown): value is string => typeof value === 'string' && SHA256.test(value);

/** The hash as records keep it, if the value is a SHA-256 in any letter case; else null. */
export function normalizeSha256(value: unknown): string | null {
  const hash = typeof value === 'string' ? value.trim().toLowerCase() : null;
  return isSha256(hash) ? hash : null;
}
