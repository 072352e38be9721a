import { readList } from '../shared/values/read.ts';

/** A column that holds JSON. Returns null for an empty column and for text that is no JSON. */
export function readJsonValue(text: string | null): unknown {
  try {
    return JSON.parse(text || 'null');
  } catch {
    return null;
  }
}

/** A column that holds a JSON list. Nothing, text that is no JSON, and any other value read as an empty list. */
export const readJsonList = (text: string | null): readonly unknown[] => readList(readJsonValue(text));
