const SHA256 = /^[0-9a-f]{64}$/;

/** Whether the value is a SHA-256 as records keep it. Any other value is invalid, not absent. */
export const isSha256 = (value: unknown): value is string => typeof value === 'string' && SHA256.test(value);
