import { readList } from '../shared/values/read.ts';

/** A column that holds JSON. Returns null for an empty column and for text that is no JSON. */
export function readJsonValue(text: string | null): unknown {
  try {
    return JSON.parse(text || 'null');
  } catch {
    return null;
  }
}

/** Reads a JSON list column. Returns an empty list for null, invalid JSON or any other value. */
export const readJsonList = (text: string | null): readonly unknown[] => readList(readJsonValue(text));
