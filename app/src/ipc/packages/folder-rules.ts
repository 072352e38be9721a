/** The administrator's folder rules: which folders a package has, and which of them takes a file. */
import { join } from 'node:path';
import {
  type ExportFolderRule,
  type FolderFilter,
  normalizeDocumentTypeCode,
  resolveDocumentTypeRouteCode,
} from '../../shared/document-types.ts';
import { safeName } from '../../shared/safe-name.ts';
import { formatLocalDateStamp } from '../../shared/values/local-date.ts';
import { readText } from '../../shared/values/read.ts';
import { toStorableName } from '../../utils/storage/managed-names.ts';
import { fitNameBytes } from '../outputs/entries/package-names.ts';

/** The case values that a folder name may hold as tokens. */
export type TokenCase = {
  readonly [Field in 'caseNo' | 'investigator' | 'status' | 'locationCode' | 'priority']?: string | null;
};

export type RoutedEvidence = {
  readonly [Field in 'docType' | 'doc_type' | 'mimeType' | 'storedName' | 'originalName']?: string | null;
};

/** The longest name that any system stores. */
const MAX_FOLDER_NAME_BYTES = 255;

/** Filter words of earlier versions, which stored rules may still hold. */
const CATEGORIES: ReadonlyMap<string, readonly [mimeType: RegExp, name: RegExp]> = new Map([
  ['images', [/^image\//i, /\.(jpe?g|png|gif|bmp|webp|tiff?|heic)$/i]],
  ['video', [/^video\//i, /\.(mp4|mov|avi|mkv|wmv|m4v)$/i]],
  ['audio', [/^audio\//i, /\.(mp3|wav|m4a|aac|ogg|flac)$/i]],
  ['documents', [/^application\/pdf$|word|^text\//i, /\.(pdf|docx?|txt|rtf|odt)$/i]],
  ['spreadsheets', [/spreadsheet|csv/i, /\.(csv|xlsx?|ods)$/i]],
]);

export function normAccepts(value: unknown): FolderFilter[] {
  const words = [value].flat().filter(Boolean).map(readText);
  return words.length ? words : ['all'];
}

export const normalizeExportRelativePath = (value: string): string =>
  value.replaceAll('\\', '/').replace(/^\.?\/+/, '');

const codeOfFilter = (word: FolderFilter): string =>
  /^doc:/i.test(word) ? normalizeDocumentTypeCode(word.slice(4)) : '';

const codeOfEvidence = (item: RoutedEvidence): string =>
  normalizeDocumentTypeCode(item.docType || item.doc_type);

export const matchesAcceptsFilter = (accepts: unknown, item: RoutedEvidence): boolean =>
  normAccepts(accepts).some((word) => {
    if (word === 'all' || word === 'unmatched') return true;
    const code = codeOfFilter(word);
    if (code) return code === codeOfEvidence(item);
    const [mimeType, name] = CATEGORIES.get(word) ?? [];
    return mimeType?.test(item.mimeType ?? '') || name?.test(item.storedName || item.originalName || '');
  });

/** Replaces all tokens in one pass, so that a token inside a case value stays as it is. */
export function resolveExportFolderTokens(name: string, bundle: { readonly case: TokenCase }): string {
  const date = formatLocalDateStamp().replaceAll('-', '');
  const { caseNo, investigator, status, locationCode: location, priority } = bundle.case;
  const times = { date, year: date.slice(0, 4), month: date.slice(4, 6) };
  const values = new Map(
    Object.entries({ caseno: caseNo, investigator, status, location, priority, ...times }),
  );
  return name.replace(/\{([a-z]+)\}/gi, (token, key: string) =>
    values.has(key.toLowerCase()) ? safeName(values.get(key.toLowerCase())) : token,
  );
}

/** Each rule's folder, by rule id. A rule whose parent is missing, or whose parents form a loop, gets none. */
export function buildExportDirMap(
  rules: readonly ExportFolderRule[],
  baseDir: string,
  bundle?: { readonly case: TokenCase },
): Map<string, string> {
  const folders = new Map<string, string>();
  const waiting = new Set([...rules].reverse());
  for (let before = -1; before !== waiting.size; ) {
    before = waiting.size;
    for (const rule of waiting) {
      const parent = rule.parentId ? folders.get(rule.parentId) : baseDir;
      if (parent === undefined) continue;
      const name = bundle ? resolveExportFolderTokens(rule.name, bundle) : rule.name;
      const folderName = fitNameBytes(toStorableName(name, 'folder'), MAX_FOLDER_NAME_BYTES);
      folders.set(rule.id, join(parent, folderName));
      waiting.delete(rule);
    }
  }
  return folders;
}

interface RankedRules {
  /** The document types that some rule names. */
  readonly codes: ReadonlySet<string>;
  readonly specific: readonly ExportFolderRule[];
  /** Those for unmatched files, then those for all. */
  readonly general: readonly ExportFolderRule[];
}

/** A plan routes thousands of files by the same rules. */
const rankedRules = new WeakMap<readonly ExportFolderRule[], RankedRules>();

function rankRules(rules: readonly ExportFolderRule[]): RankedRules {
  const known = rankedRules.get(rules);
  if (known) return known;
  const deepest = deepestFirst(rules);
  const holding = (word: FolderFilter) =>
    deepest.filter(({ accepts }) => normAccepts(accepts).includes(word));
  const general = [...holding('unmatched'), ...holding('all')];
  const ranked = {
    codes: new Set(rules.flatMap(({ accepts }) => accepts.map(codeOfFilter))),
    specific: deepest.filter((rule) => !general.includes(rule)),
    general,
  };
  rankedRules.set(rules, ranked);
  return ranked;
}

/** The deepest rule that names the file's kind wins, then one for unmatched files, then a catch-all. */
export function routeEvidenceFile(
  item: RoutedEvidence,
  rules: readonly ExportFolderRule[],
  folderMap: ReadonlyMap<string, string>,
  fallbackFolder: string,
): string {
  const { codes, specific, general } = rankRules(rules);
  const ownCode = codeOfEvidence(item);
  const routed = { ...item, docType: codes.has(ownCode) ? ownCode : resolveDocumentTypeRouteCode(ownCode) };
  const chosen =
    specific.find(({ id, accepts }) => folderMap.has(id) && matchesAcceptsFilter(accepts, routed)) ??
    general.find(({ id }) => folderMap.has(id));
  return (chosen && folderMap.get(chosen.id)) ?? fallbackFolder;
}

function deepestFirst(rules: readonly ExportFolderRule[]): ExportFolderRule[] {
  const parents = new Map(rules.map(({ id, parentId }) => [id, parentId]));
  function depthOf(rule: ExportFolderRule): number {
    const above = new Set<string>();
    for (let id = rule.parentId; id && !above.has(id); id = parents.get(id) ?? null) above.add(id);
    return above.size;
  }
  return rules
    .map((rule) => ({ rule, depth: depthOf(rule) }))
    .sort((one, other) => other.depth - one.depth)
    .map(({ rule }) => rule);
}
