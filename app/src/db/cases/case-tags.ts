import { applyListChange, readListChange } from '../../shared/cases/list-change.ts';
import { assertListMayGrow } from '../../shared/values/payload-limits.ts';
import { readId } from '../../shared/values/read.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { distinctTags, type Tag, tagKey } from './tag-list.ts';

export interface CaseTags {
  listCaseTags(caseId: number): string[];
  /** The tags of many cases in one query. Every case has its list, an empty one too. */
  listCaseTagsByCaseIds(caseIds: readonly unknown[]): Map<number, string[]>;
  /** `tags` is the whole new list or a `ListChange`. Returns the tags that the case now has. */
  setCaseTags(caseId: number, tags: unknown, actor: string): string[];
}

/** Tags are shared by all cases, so a tag keeps the spelling and colour that it was last given. */
export function createCaseTags({ db, statements, changeCase }: CaseUnit): CaseTags {
  /** One row a tag, since there are far more cases than tags. */
  const taggedCases = db.prepare<[], { readonly name: string; readonly caseIds: string }>(`
    SELECT trim(tags.name) AS name, json_group_array(case_tags.case_id) AS caseIds
    FROM tags JOIN case_tags ON case_tags.tag_id = tags.id
    WHERE trim(tags.name) <> '' GROUP BY tags.id ORDER BY lower(tags.name), tags.id`);

  function listCaseTags(caseId: number): string[] {
    return statements.stmtListCaseTagRows
      .all(caseId)
      .map((row) => row.name)
      .filter(Boolean);
  }

  function listCaseTagsByCaseIds(caseIds: readonly unknown[]): Map<number, string[]> {
    const names: Record<number, string[]> = {};
    for (const tag of taggedCases.all()) {
      for (const caseId of JSON.parse(tag.caseIds)) {
        names[caseId] ??= [];
        names[caseId].push(tag.name);
      }
    }
    const tags = new Map<number, string[]>();
    for (const given of caseIds) {
      const id = readId(given);
      if (id) tags.set(id, names[id] ?? []);
    }
    return tags;
  }

  function setCaseTags(caseId: number, given: unknown, actor: string): string[] {
    const change = readListChange(given);
    return changeCase(caseId, actor, { category: 'Case', requireEditable: true }, (now) => {
      const before = listCaseTags(caseId);
      const tags = distinctTags(change ? applyListChange(before, change, tagKey) : given);
      const names = tags.map((tag) => tag.name);
      assertListMayGrow('tags', before, names); // Everyone's start loads them.
      statements.stmtDeleteCaseTags.run(caseId);
      for (const tag of tags) statements.stmtInsertCaseTag.run(caseId, keepTag(tag, now), now);
      return {
        result: names,
        message: names.length ? `Case tags updated (${names.length})` : 'Case tags updated',
        meta: { before, after: names },
      };
    });
  }

  function keepTag({ name, key, color }: Tag, now: string): number {
    const known = statements.stmtFindTagByNormalized.get(key);
    if (!known) {
      const row = { name, normalized_name: key, color, created_at: now, updated_at: now };
      return Number(statements.stmtInsertTag.run(row).lastInsertRowid);
    }
    if (known.name !== name || (color && known.color !== color)) {
      statements.stmtUpdateTag.run({ id: known.id, name, color, updated_at: now });
    }
    return known.id;
  }

  return { listCaseTags, listCaseTagsByCaseIds, setCaseTags };
}
