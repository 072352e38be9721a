/** The present moment as records keep it: ISO 8601 in UTC, with milliseconds. */
export const isoNow = (): string => new Date().toISOString();

/** Whether the value is a time exactly as `isoNow` writes it. */
export const isRecordedTime = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value)) && new Date(value).toISOString() === value;
