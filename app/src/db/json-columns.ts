import { readList } from '../shared/values/read.ts';

/** A column that holds a JSON list. Nothing, text that is no JSON, and any other value read as an empty list. */
export function readJsonList(text: string | null): readonly unknown[] {
  try {
    return readList(JSON.parse(text || '[]'));
  } catch {
    return [];
  }
}
