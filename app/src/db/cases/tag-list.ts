import { readList, readRecord, readText } from '../../shared/values/read.ts';

export interface Tag {
  readonly name: string;
  /** The name in lower case. Two tags with one key are the same tag, in every case. */
  readonly key: string;
  readonly color: string | null;
}

export const tagKey = (name: string): string => name.replace(/\s+/g, ' ').toLocaleLowerCase();

/** The tags in a list from the page or an old case: blank ones left out, and of two with one key the first kept. */
export function distinctTags(given: unknown): Tag[] {
  const byKey = new Map<string, Tag>();
  for (const entry of readList(given)) {
    const record = readRecord(entry);
    const label = typeof entry === 'object' ? record.name || record.label || record.title : entry;
    const name = readText(label).replace(/\s+/g, ' ');
    const key = tagKey(name);
    if (key && !byKey.has(key)) byKey.set(key, { name, key, color: readText(record.color) || null });
  }
  return [...byKey.values()];
}
