/** The present moment as records keep it: ISO 8601 in UTC, with milliseconds. */
export const isoNow = (): string => new Date().toISOString();
