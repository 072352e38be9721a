import type { MapItem } from '../../src/shared/cases/map-records.ts';
import { draftOf, hasDrafts } from './drafts.ts';
import { maps, openBundle } from './state.ts';

/** The items of the shown map, with the changes that the host has yet to store. */
export function mapItems(): readonly MapItem[] {
  const items = openBundle()?.mapItems ?? [];
  if (!maps.moved.size && !hasDrafts()) return items;
  return items.map((item) => {
    const [typed, moved] = [draftOf(item.id), maps.moved.get(item.id)];
    return typed || moved ? { ...item, ...typed, ...moved } : item;
  });
}

export const selectedMapItem = (): MapItem | undefined =>
  maps.selectedItemId === null ? undefined : mapItems().find(({ id }) => id === maps.selectedItemId);
