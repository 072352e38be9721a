import type { Database } from 'better-sqlite3-multiple-ciphers';
import { prepareLinkRemoval } from './link-removal.ts';

/** What manual links call the records that live inside a case's row. */
const LINK_TYPES = { vehicle: ['vehicle'], organisation: ['org', 'organization'] } as const;
type Kind = keyof typeof LINK_TYPES;

interface Move {
  readonly types: string;
  /** The new id of each old one, as JSON. */
  readonly ids: string;
}

const ENDS = ['source', 'target'] as const;

/** The manual links and map pins of a case's vehicles and organisations. */
export function createEmbeddedLinks(db: Database) {
  // All at once, since one record's new id may be another's old one.
  const moveEnds = ENDS.map((end) =>
    db.prepare<[Move]>(`
      UPDATE case_entity_links SET ${end}_id = (SELECT value FROM json_each(:ids) WHERE key = ${end}_id)
      WHERE ${end}_id IN (SELECT key FROM json_each(:ids))
        AND lower(${end}_type) IN (SELECT value FROM json_each(:types))`),
  );
  const removalOf = {
    vehicle: prepareLinkRemoval(db, LINK_TYPES.vehicle),
    organisation: prepareLinkRemoval(db, LINK_TYPES.organisation),
  };
  const movePins = db.prepare<[{ readonly caseId: number; readonly ids: string }]>(`
    UPDATE case_map_items SET linked_entity_id = (SELECT value FROM json_each(:ids) WHERE key = linked_entity_id)
    WHERE case_id = :caseId AND lower(linked_entity_type) = 'vehicle'
      AND linked_entity_id IN (SELECT key FROM json_each(:ids))`);

  /** A link names a record by its case and its own id. */
  const nodeId = (caseId: number, id: string | number) => `${caseId}_${id}`;

  return {
    /** Rewrites links that name a record by its list position to name its identity. */
    nameByIdentity(kind: Kind, caseId: number, identities: ReadonlyMap<number, string>): void {
      if (!identities.size) return;
      const ids = [...identities].map(([place, id]) => [nodeId(caseId, place), nodeId(caseId, id)]);
      const move = { types: JSON.stringify(LINK_TYPES[kind]), ids: JSON.stringify(Object.fromEntries(ids)) };
      for (const statement of moveEnds) statement.run(move);
      if (kind === 'vehicle') {
        movePins.run({ caseId, ids: JSON.stringify(Object.fromEntries(identities)) });
      }
    },

    removeLinks(kind: Kind, caseId: number, removedIds: readonly string[]): void {
      if (removedIds.length) removalOf[kind](...removedIds.map((id) => nodeId(caseId, id)));
    },
  };
}
