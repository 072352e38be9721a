import type { Database } from 'better-sqlite3-multiple-ciphers';

/**
 * Returns a function that deletes the manual links of removed records, also those of other cases, and returns their
 * number. `types` are what such links call the records.
 */
export function prepareLinkRemoval(db: Database, types: readonly string[]) {
  const endsAtOne = (end: 'source' | 'target') => `
    ${end}_id IN (SELECT value FROM json_each(:ids)) AND lower(${end}_type) IN (SELECT value FROM json_each(:types))`;
  const remove = db.prepare<[{ readonly ids: string; readonly types: string }]>(
    `DELETE FROM case_entity_links WHERE ${endsAtOne('source')} OR ${endsAtOne('target')}`,
  );
  return (...ids: readonly (string | number)[]): number =>
    remove.run({ ids: JSON.stringify(ids.map(String)), types: JSON.stringify(types) }).changes;
}
