import type { MapItem } from '../../src/shared/cases/map-records.ts';
import { draftedDetails } from './drafts.ts';
import { maps, openBundle } from './state.ts';

let known: { readonly parts: readonly unknown[]; readonly items: readonly MapItem[] } = {
  parts: [],
  items: [],
};

/** The items of the shown map, with the changes that the host has yet to store. An unchanged item stays the same object. */
export function mapItems(): readonly MapItem[] {
  const stored = openBundle()?.mapItems ?? [];
  const changes = [...draftedDetails(), ...maps.changing];
  if (!changes.length) return stored;
  const parts = [stored, ...changes.flat()];
  if (parts.length === known.parts.length && parts.every((part, index) => part === known.parts[index])) {
    return known.items;
  }
  const items = [...stored];
  for (const [id, change] of changes) {
    const index = items.findIndex((item) => item.id === id);
    if (items[index]) items[index] = { ...items[index], ...change };
  }
  known = { parts, items };
  return items;
}

export const selectedMapItem = (): MapItem | undefined =>
  maps.selectedItemId === null ? undefined : mapItems().find(({ id }) => id === maps.selectedItemId);
