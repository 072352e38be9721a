/*
 * Keeps the document types that an item can have and derives export folders from them. Codes are
 * normalized before they are compared or looked up, so configured types and items meet in one
 * spelling. A filter "doc:CODE" ties a type to a folder: the route groups name the filters, and a
 * group becomes a folder rule only if at least one of its filters applies. Two checks recognize
 * older default data, one for a single type and one for a whole set of folders.
 */
import { readList, readRecord, readText } from './values/read.ts';

export interface DocumentType {
  /** Upper-case letters, digits, "_" and "-". */
  readonly code: string;
  readonly name: string;
  readonly category: string;
}

export const DEFAULT_DOCUMENT_TYPES: readonly DocumentType[] = [
  { code: 'EVD', name: 'Evidence', category: 'Evidence' },
  { code: 'IMG', name: 'Forensic image', category: 'Image' },
  { code: 'VID', name: 'Video', category: 'Video' },
  { code: 'AUD', name: 'Audio', category: 'Audio' },
  { code: 'DOC', name: 'Document', category: 'Document' },
  { code: 'PHO', name: 'Photo', category: 'Image' },
  { code: 'CHN', name: 'Chain of custody', category: 'Evidence' },
  { code: 'MAN', name: 'Manifest', category: 'Document' },
  { code: 'LGL', name: 'Legal', category: 'Legal' },
  { code: 'MIS', name: 'Miscellaneous', category: 'Other' },
  { code: 'LOG', name: 'Log file', category: 'Log' },
];

/** Former defaults. Items may still carry their codes, which then route as documents. */
export const RETIRED_DEFAULT_DOCUMENT_TYPES: readonly DocumentType[] = [
  { code: 'STM', name: 'Statement', category: 'Document' },
  { code: 'REP', name: 'Report', category: 'Document' },
];

/**
 * The keys must be normalized codes, because the lookup comes after normalization. A code without
 * an entry routes as itself.
 */
export const LEGACY_DOCUMENT_ROUTE_CODE_MAP: ReadonlyMap<string, string> = new Map([
  ['STM', 'DOC'],
  ['REP', 'DOC'],
]);

/**
 * Upper case comes first, because the replacement deletes lower-case letters: "vid.1" becomes
 * "VID1". Text without a permitted character gives '', which callers have to treat as no code.
 */
export const normalizeDocumentTypeCode = (value: unknown): string =>
  readText(value)
    .toUpperCase()
    .replace(/[^A-Z0-9_-]/g, '');

/**
 * Code, name and category must all match, the last two regardless of case. A type with the code
 * STM but the name "Interview" is therefore not a retired default.
 */
export function isRetiredDefaultDocumentType(item: unknown): boolean {
  const { code, name, category } = readRecord(item);
  return RETIRED_DEFAULT_DOCUMENT_TYPES.some(
    (retired) =>
      normalizeDocumentTypeCode(code) === retired.code &&
      isSameText(name, retired.name) &&
      isSameText(category, retired.category),
  );
}

/** The code by which an item is routed when no folder rule names its own. */
export function resolveDocumentTypeRouteCode(value: unknown): string {
  const code = normalizeDocumentTypeCode(value);
  return LEGACY_DOCUMENT_ROUTE_CODE_MAP.get(code) ?? code;
}

/** The configured types with clean codes, the first of each code; the defaults when none are configured. */
export function normalizeDocumentTypes(value: unknown): DocumentType[] {
  const given = readList(value);
  const byCode = new Map<string, DocumentType>();
  // The defaults step in only for an empty list. A list whose entries all lack a usable code gives
  // an empty result instead.
  for (const entry of given.length ? given : DEFAULT_DOCUMENT_TYPES) {
    const item = readRecord(entry);
    const code = normalizeDocumentTypeCode(item.code);
    // Comparing clean codes makes "vid" and "VID" duplicates, of which the earlier entry stays.
    if (!code || byCode.has(code)) continue;
    byCode.set(code, { code, name: readText(item.name) || code, category: readText(item.category) });
  }
  return [...byCode.values()];
}

/** How reports name a document type: "Video (VID)", or the code alone when there is no other name. */
export function describeDocumentTypeCode(value: unknown, documentTypes?: unknown): string {
  const code = normalizeDocumentTypeCode(value);
  // An unknown code has no type and stands for itself, as does a type whose name equals its code,
  // so "XYZ (XYZ)" never appears.
  const name = normalizeDocumentTypes(documentTypes).find((type) => type.code === code)?.name ?? code;
  return name === code ? code : `${name} (${code})`;
}

/** Takes the items of one document type ("doc:VID"), all of them, or those that no other folder took. */
export type FolderFilter = string;

export interface ExportFolderRule {
  readonly id: string;
  readonly name: string;
  /**
   * Null for the root, otherwise the id of the folder above.
   */
  readonly parentId: string | null;
  readonly accepts: readonly FolderFilter[];
  readonly createIfEmpty: boolean;
}

export interface ExportRouteGroup {
  readonly id: string;
  readonly label: string;
  readonly folderName: string;
  readonly accepts: readonly FolderFilter[];
}

const routeGroup = (id: string, name: string, ...accepts: FolderFilter[]): ExportRouteGroup => ({
  id,
  label: name,
  folderName: name,
  accepts,
});

/**
 * Each default type's code stands in exactly one group. A code that no group names, such as a
 * custom one, has no folder of its own and is left to "unmatched".
 */
export const DEFAULT_EXPORT_ROUTE_GROUPS: readonly ExportRouteGroup[] = [
  routeGroup('evidence', 'Evidence', 'doc:EVD', 'doc:CHN'),
  routeGroup('images', 'Images', 'doc:IMG', 'doc:PHO'),
  routeGroup('video', 'Video', 'doc:VID'),
  routeGroup('audio', 'Audio', 'doc:AUD'),
  routeGroup('documents', 'Documents', 'doc:DOC', 'doc:MAN', 'doc:LGL'),
  routeGroup('logs', 'Logs', 'doc:LOG'),
  routeGroup('other', 'Other', 'doc:MIS', 'unmatched'),
];

/** A folder for each route group that the document types can fill, below one root. */
export function buildDefaultExportFolderRules(
  documentTypes: unknown = DEFAULT_DOCUMENT_TYPES,
): ExportFolderRule[] {
  // "unmatched" is in the set whatever the types are, so the folder "Other" is built even without
  // MIS. With VID as the only type, the result is "Files", "Video" and "Other", the last accepting
  // just "unmatched".
  const filters = new Set([
    'unmatched',
    ...normalizeDocumentTypes(documentTypes).map(({ code }) => `doc:${code}`),
  ]);
  const folders = DEFAULT_EXPORT_ROUTE_GROUPS.map(({ id, folderName, accepts }) => ({
    id: `r_route_${id}`,
    name: folderName,
    parentId: 'r0',
    accepts: accepts.filter((filter) => filters.has(filter)),
    createIfEmpty: false,
  }));
  return [
    { id: 'r0', name: 'Files', parentId: null, accepts: ['all'], createIfEmpty: true },
    ...folders.filter(({ accepts }) => accepts.length),
  ];
}

/**
 * Computed while the module loads, so the constants that the builder reads must be declared above
 * this line.
 */
export const DEFAULT_EXPORT_FOLDER_RULES: readonly ExportFolderRule[] = buildDefaultExportFolderRules();

/**
 * The order counts, because rules are compared by position. Names and filters are in lower case to
 * match the lowered text of a rule.
 */
const LEGACY_FOLDERS: readonly { id: string; names: readonly string[]; accepts: FolderFilter }[] = [
  { id: 'r0', names: ['files', 'evidence'], accepts: 'all' },
  { id: 'r1', names: ['images'], accepts: 'images' },
  { id: 'r2', names: ['video'], accepts: 'video' },
  { id: 'r2a', names: ['audio'], accepts: 'audio' },
  { id: 'r3', names: ['documents'], accepts: 'documents' },
  { id: 'r4', names: ['spreadsheets'], accepts: 'spreadsheets' },
  { id: 'r5', names: ['other'], accepts: 'unmatched' },
];

/** Whether the rules are the default set of earlier versions, which readers replace with the current one. */
export function isLegacyDefaultExportFolderRules(rules: unknown): boolean {
  // The length check is needed because the loop runs over the legacy folders: a list with an
  // eighth folder at its end would otherwise pass.
  const given = readList(rules);
  return (
    given.length === LEGACY_FOLDERS.length &&
    LEGACY_FOLDERS.every((legacy, index) => {
      const rule = readRecord(given[index]);
      // A filter may be stored as a list or as a single value, and a missing one counts as "all",
      // which only the root can match.
      const accepts = Array.isArray(rule.accepts) ? rule.accepts : [rule.accepts ?? 'all'];
      const isRoot = index === 0;
      return (
        rule.id === legacy.id &&
        (rule.parentId ?? null) === (isRoot ? null : 'r0') &&
        accepts.length === 1 &&
        String(accepts[0]).toLowerCase() === legacy.accepts &&
        rule.createIfEmpty === isRoot &&
        legacy.names.includes(readText(rule.name).toLowerCase())
      );
    })
  );
}

const isSameText = (value: unknown, text: string): boolean =>
  readText(value).toLowerCase() === text.toLowerCase();
