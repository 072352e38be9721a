import type { Statement } from 'better-sqlite3-multiple-ciphers';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { readJsonList } from '../json-columns.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { CaseRow } from './case-statements.ts';
import { assetValues, personValues, placeValues } from './party-values.ts';
import { distinctTags, type Tag } from './tag-list.ts';

const READY_KEY = 'normalized_entities_v1_ready';

export interface LegacyEntities {
  /**
   * Copies the tags, assets, people and places that older databases keep as lists inside each case into
   * their own tables, once per database. Returns whether this call has copied any.
   */
  ensureNormalizedEntitiesReady(): boolean;
}

export function createLegacyEntities({ db, statements, unaudited }: CaseUnit): LegacyEntities {
  const casesWithLists = db
    .prepare<[], number>(
      `SELECT id FROM cases
       WHERE coalesce(tags_json, assets_json, people_json, places_json) IS NOT NULL ORDER BY id`,
    )
    .pluck();

  const isReady = () => statements.stmtGetMeta.get(READY_KEY)?.value === '1';

  function ensureNormalizedEntitiesReady(): boolean {
    if (isReady()) return false;
    return unaudited('The copies repeat what the case already holds.', () => {
      if (isReady()) return false; // Another session has copied them while this one waited for the lock.
      let hasCopied = false;
      for (const id of casesWithLists.all()) {
        const row = statements.stmtGetCase.get(id);
        if (row && copyLists(row)) hasCopied = true;
      }
      statements.stmtSetMeta.run(READY_KEY, '1');
      return hasCopied;
    });
  }

  function copyLists(row: CaseRow): boolean {
    const now = isoNow();
    const owned = { case_id: row.id, created_at: now, updated_at: now };
    const copies = [
      copyList(distinctTags(readJsonList(row.tags_json)), statements.stmtListCaseTagRows, (tag) =>
        statements.stmtInsertCaseTag.run(row.id, keepTag(tag, now), now),
      ),
      copyList(readParties(row.assets_json, 'name'), statements.stmtListCaseAssets, (asset) =>
        statements.stmtInsertCaseAsset.run({ ...owned, ...assetValues(asset) }),
      ),
      copyList(readParties(row.people_json, 'firstName'), statements.stmtListCasePeople, (person) =>
        statements.stmtInsertCasePerson.run({ ...owned, ...personValues(person) }),
      ),
      copyList(readParties(row.places_json, 'street'), statements.stmtListCasePlaces, (place) =>
        statements.stmtInsertCasePlace.run({ ...owned, ...placeValues(place) }),
      ),
    ];
    return copies.includes(true);

    /** A kind that already has rows is left alone: they are newer than the list. */
    function copyList<Entry>(
      entries: readonly Entry[],
      present: Statement<[caseId: number]>,
      insert: (entry: Entry) => void,
    ): boolean {
      if (!entries.length || present.get(row.id)) return false;
      for (const entry of entries) insert(entry);
      return true;
    }
  }

  function keepTag({ name, key, color }: Tag, now: string): number {
    const known = statements.stmtFindTagByNormalized.get(key);
    if (known) return known.id;
    const tag = { name, normalized_name: key, color, created_at: now, updated_at: now };
    return Number(statements.stmtInsertTag.run(tag).lastInsertRowid);
  }

  return { ensureNormalizedEntitiesReady };
}

/** The parties in a legacy list. The oldest are plain strings, which become the main field. */
const readParties = (json: string | null, mainField: string) =>
  readJsonList(json).map((entry) => (typeof entry === 'object' ? readRecord(entry) : { [mainField]: entry }));
