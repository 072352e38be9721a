/*
 * Reads the map items of all cases as two tables, one of items and one of the cases they belong
 * to, so that a case's values are not repeated on each item. Names and selected columns come from
 * the same object, which keeps them in the same order. Each item row begins with its case id,
 * which ties it to its group.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { GlobalHeatMapItem } from '../../shared/cases/map-records.ts';
import { OUTSIDE_COVERAGE } from '../../shared/maps/provider-policy.ts';
import type { GroupedList } from '../../shared/packed-rows.ts';

/** The SQL of each value. */
type Values<Name extends keyof GlobalHeatMapItem> = Readonly<Record<Name, string>>;

const text = (column: string) => `coalesce(${column}, '')`;

const OF_CASE = {
  caseId: 'id',
  caseNo: text('case_no'),
  caseTitle: text('title'),
  caseType: text('type'),
  casePriority: text('priority'),
  incidentStartAt: text('incident_start_at'),
  incidentEndAt: text('incident_end_at'),
  reportedAt: text('reported_at'),
  openedAt: text('opened_at'),
} satisfies Partial<Values<keyof GlobalHeatMapItem>>;

/**
 * The weight, the icon size and the two flags keep their NULL, so that an item without a weight
 * differs from one with weight 0.
 */
const OF_ITEM: Values<Exclude<keyof GlobalHeatMapItem, keyof typeof OF_CASE>> = {
  id: 'id',
  type: "coalesce(nullif(item_type, ''), 'pin')",
  label: text('label'),
  iconKey: text('icon_key'),
  iconSize: 'icon_size',
  lat: 'coalesce(lat, 0)',
  lng: 'coalesce(lng, 0)',
  weight: 'weight',
  lockedWithoutMap: 'locked_without_map',
  drawnOnMap: 'drawn_on_map',
  createdAt: text('created_at'),
  updatedAt: text('updated_at'),
};

/** Whether there was no map data under each workspace's last lock. Worked out once, not for each item. */
const LAST_LOCKS = `
  WITH last_locks AS MATERIALIZED (
    SELECT workspace_id AS locked_id,
      iif(json_valid(scene_json), coalesce(json_extract(scene_json, '$.source.datasetId'), '') = '${OUTSIDE_COVERAGE}', 0)
        AS locked_without_map
    FROM case_map_artifacts WHERE (workspace_id, lock_sequence) IN (
      SELECT workspace_id, max(lock_sequence) FROM case_map_artifacts GROUP BY workspace_id))`;

/** The map items of all cases, archived ones too, the last changed first. For a worker: there can be 100,000. */
export function listHeatItems(db: Database): GroupedList {
  // The template turns the column list into text joined by commas. Raw rows are plain arrays, so
  // only the order of the columns tells which value is which.
  const read = (columns: readonly string[], rest: string, tables = '') =>
    db.prepare<[], unknown[]>(`${tables} SELECT ${columns} ${rest}`).raw().all();
  // One transaction gives both reads the same state. Otherwise a case deleted between them could
  // leave items without a group.
  const list = db.transaction(() => ({
    names: Object.keys(OF_ITEM),
    rows: read(
      ['case_id', ...Object.values(OF_ITEM)],
      'FROM case_map_items LEFT JOIN last_locks ON locked_id = workspace_id ORDER BY coalesce(updated_at, created_at) DESC, id DESC',
      LAST_LOCKS,
    ),
    groupNames: Object.keys(OF_CASE),
    groups: read(Object.values(OF_CASE), 'FROM cases WHERE id IN (SELECT case_id FROM case_map_items)'),
  }));
  return list();
}
