/** The folder rules as a tree. Every change returns a new list; the list's order is the order of siblings. */
import {
  DEFAULT_EXPORT_FOLDER_RULES,
  DEFAULT_EXPORT_ROUTE_GROUPS,
  type ExportFolderRule,
  type FolderFilter,
  isLegacyDefaultExportFolderRules,
} from '../../../src/shared/document-types.ts';
import { formatLocalDateStamp } from '../../../src/shared/values/local-date.ts';
import { readList, readRecord, readText } from '../../../src/shared/values/read.ts';
import { changedMembers } from '../../page/changed-members.ts';

export type Rules = readonly ExportFolderRule[];

export interface TreeRow {
  readonly rule: ExportFolderRule;
  readonly depth: number;
}

export const FILTER_CHOICES = [
  { value: 'all', label: 'All files', accepts: ['all'] as readonly FolderFilter[] },
  ...DEFAULT_EXPORT_ROUTE_GROUPS.map(({ id, label, accepts }) => ({ value: `route:${id}`, label, accepts })),
];

const LEGACY_DOCUMENTS = ['doc:DOC', 'doc:LGL', 'doc:MAN', 'doc:REP', 'doc:STM'];

export const isSystemRoot = ({ id, parentId }: ExportFolderRule): boolean => id === 'r0' && parentId === null;

export const efAcceptsForFilter = (choice: string): FolderFilter[] => [
  ...(FILTER_CHOICES.find(({ value }) => value === choice)?.accepts ?? ['all']),
];

/** The choice that stands for these filters, or null if the editor can't express them. */
export function efNormalizeFilter(accepts: unknown): string | null {
  const words = [accepts ?? []].flat().map(readText);
  if (words.some((word) => !/^(all$|unmatched$|doc:)/.test(word))) return null;
  if (!words.length || words.includes('all')) return 'all';
  if (words.includes('unmatched')) return 'route:other';
  const codes = new Set(words);
  const isExactly = (filters: readonly string[]) =>
    filters.length === codes.size && filters.every((filter) => codes.has(filter));
  if (isExactly(LEGACY_DOCUMENTS)) return 'route:documents';
  const choice = FILTER_CHOICES.find(
    (one) => isExactly(one.accepts) || (words.length === 1 && one.accepts.some((code) => codes.has(code))),
  );
  return choice?.value ?? null;
}

/** The rules to edit, or null for a stored set with filters that the editor can't express. Unknown fields are kept. */
export function readStoredRules(stored: unknown): Rules | null {
  const saved = readList(stored).map(readRecord);
  if (!saved.length || isLegacyDefaultExportFolderRules(stored)) return DEFAULT_EXPORT_FOLDER_RULES;
  const rules: ExportFolderRule[] = [];
  for (const rule of saved) {
    const choice = efNormalizeFilter(rule.accepts);
    if (!choice) return null;
    rules.push({ ...(rule as unknown as ExportFolderRule), accepts: efAcceptsForFilter(choice) });
  }
  return rules;
}

/** The rules below a parent, depth first. A rule whose parent is missing isn't listed. */
export function efBuildOrdered(rules: Rules, parentId: string | null = null): TreeRow[] {
  const seen = new Set<ExportFolderRule>(); // Stored rules with a repeated id could form a loop.
  const below = (id: string | null, depth: number): TreeRow[] =>
    rules.flatMap((rule) => {
      if (rule.parentId !== id || seen.has(rule)) return [];
      seen.add(rule);
      return [{ rule, depth }, ...below(rule.id, depth + 1)];
    });
  return below(parentId, 0);
}

export const efGetDescendants = (id: string, rules: Rules): string[] =>
  efBuildOrdered(rules, id).map(({ rule }) => rule.id);

export const findRule = (rules: Rules, id: string | null) => rules.find((rule) => rule.id === id);

export const changeRule = (rules: Rules, id: string, change: Partial<ExportFolderRule>): Rules =>
  rules.map((rule) => (rule.id === id ? { ...rule, ...change } : rule));

/** Adds the parent's last subfolder, or the last top-level folder. */
export function addFolder(rules: Rules, id: string, parentId: string | null): Rules {
  const branch = new Set(parentId === null ? [] : [parentId, ...efGetDescendants(parentId, rules)]);
  const at = branch.size ? rules.findLastIndex((rule) => branch.has(rule.id)) + 1 : rules.length;
  return rules.toSpliced(at, 0, { id, name: 'new-folder', parentId, accepts: ['all'], createIfEmpty: false });
}

export function removeFolder(rules: Rules, id: string): Rules {
  const branch = new Set([id, ...efGetDescendants(id, rules)]);
  return rules.filter((rule) => !branch.has(rule.id));
}

/** The nearest earlier row of the same depth, which Indent makes the parent. */
export function findRowAbove(rows: readonly TreeRow[], id: string): TreeRow | undefined {
  const at = rows.findIndex(({ rule }) => rule.id === id);
  return rows.slice(0, at).findLast(({ depth }) => depth === rows[at]?.depth);
}

export function indentFolder(rules: Rules, id: string): Rules {
  const above = findRowAbove(efBuildOrdered(rules), id);
  return above ? changeRule(rules, id, { parentId: above.rule.id }) : rules;
}

export function outdentFolder(rules: Rules, id: string): Rules {
  const parent = findRule(rules, findRule(rules, id)?.parentId ?? null);
  return parent ? changeRule(rules, id, { parentId: parent.parentId }) : rules;
}

/** Makes a folder the target's sibling. Returns the same list if the target lies in the folder's own branch. */
export function moveFolder(rules: Rules, id: string, targetId: string, side: 'before' | 'after'): Rules {
  const [moved, target] = [findRule(rules, id), findRule(rules, targetId)];
  if (!moved || !target || moved === target || efGetDescendants(id, rules).includes(targetId)) return rules;
  const others = rules.filter((rule) => rule !== moved);
  const at = others.indexOf(target) + (side === 'after' ? 1 : 0);
  return others.toSpliced(at, 0, { ...moved, parentId: target.parentId });
}

/**
 * The user's rules together with what another administrator has stored since `shown` was read. Of a folder that both
 * have changed, each keeps their own changes.
 */
export function mergeFolders(shown: Rules, stored: Rules, mine: Rules): Rules {
  const changesOf = (rule: ExportFolderRule) => changedMembers(rule, findRule(shown, rule.id) ?? rule);
  const kept = mine.flatMap((rule) => {
    if (!findRule(shown, rule.id)) return [rule];
    const theirs = findRule(stored, rule.id);
    if (theirs) return [{ ...theirs, ...changesOf(rule) }];
    return Object.keys(changesOf(rule)).length ? [rule] : [];
  });
  const added = stored.filter(({ id }) => !findRule(shown, id));
  const merged = [...kept, ...added];
  const known = [...shown, ...added];
  // A folder whose parent the other has removed moves to the top, where it can be seen.
  return merged.map((rule) =>
    findRule(known, rule.parentId) && !findRule(merged, rule.parentId) ? { ...rule, parentId: null } : rule,
  );
}

/** "→ " and the name with a sample case's values; '' for a name without a token. */
export function efResolvePreview(name: string, now = new Date()): string {
  const date = formatLocalDateStamp(now).replaceAll('-', '');
  const samples = new Map(
    Object.entries({
      caseNo: 'INV-00001',
      year: date.slice(0, 4),
      month: date.slice(4, 6),
      date,
      investigator: 'A.Sample',
      status: 'Active',
      location: 'HQ',
      priority: 'High',
    }),
  );
  const tokens = /\{([A-Za-z]+)\}/g;
  return name.match(tokens) ? `→ ${name.replace(tokens, (token, key) => samples.get(key) ?? token)}` : '';
}
