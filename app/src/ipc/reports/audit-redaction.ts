/** Clears audit metadata of absolute paths, which tell a recipient about the investigator's computer. */

const ABSOLUTE_PATH_START = /^(?:[a-z]:)?[\\/]/i;
/** What may stand before a slash that joins two words of any script: "Mr./Mrs.", "24./25.", "3,-/day", "(01)/555", "C++/C#". */
const WORD_END = String.raw`[\p{L}\p{M}\p{N}_.!?%‰°′″+#®™\p{Pd}\p{Pe}\p{Sc}]`;
/** Behind a word, a quote ends it. Before a path, it begins one. */
const QUOTE = String.raw`["'\u0060´\p{Pi}\p{Pf}‚„]`;
/** A drive or URL scheme, a network share, or a rooted path. */
const ABSOLUTE_PATH_INSIDE = new RegExp(
  String.raw`[a-z]:[\\/]|\\\\[^\\/\s]+[\\/…]|(?<!${WORD_END}|${WORD_END}${QUOTE})\/[^/\s'"<>()[\]{}]`,
  'iu',
);

/** Ends before a path that follows without a space. */
const WEB_ADDRESS = /\bhttps?:\/\/(?:(?![a-z]:\\|[,;|]\/)[^\s\\'"<>])*/gi;

/** Where a long text was cut within "https://" or "red / blue". */
const SLASH_BEFORE_CUT = /(?<=\s|\bhttps?:)\/(?=…(?:\s|$))/gi;

const OMITTED = '[absolute path omitted]';
/** What people write may begin with a path, and would be false without all up to its last slash. */
const WRITTEN = /^(?:description|notes?|title)$/;

const containsAbsolutePath = (text: string): boolean =>
  ABSOLUTE_PATH_START.test(text) ||
  ABSOLUTE_PATH_INSIDE.test(text.replace(WEB_ADDRESS, '').replace(SLASH_BEFORE_CUT, ''));

/** Returns a copy in which a path is cut to its file name, and a text that mentions a path is replaced. */
export function sanitizeAuditExportValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sanitizeAuditExportValue);
  if (typeof value === 'string') return sanitizeText(value);
  if (typeof value !== 'object' || value === null) return value;
  const copy = new Map<string, unknown>();
  const changedField = 'field' in value ? String(value.field) : '';
  for (const [givenKey, member] of Object.entries(value)) {
    const base = containsAbsolutePath(givenKey) ? '[absolute path omitted key]' : givenKey;
    let key = base;
    for (let number = 2; copy.has(key); number++) key = `${base} ${number}`;
    const name = /^(?:before|after)$/.test(key) ? changedField : key;
    // A comment is what someone has typed, and would be false with a part left out.
    copy.set(key, key === 'body' ? member : sanitizeMember(name, member));
  }
  return Object.fromEntries(copy);
}

function sanitizeMember(name: string, value: unknown): unknown {
  const isSentence = typeof value === 'string' && /^\S\S+\s+\S/.test(value);
  if (isSentence && WRITTEN.test(name) && ABSOLUTE_PATH_START.test(value)) return OMITTED;
  return sanitizeAuditExportValue(value);
}

function sanitizeText(text: string): string {
  const list = sanitizeList(text);
  if (list !== null) return list;
  if (!ABSOLUTE_PATH_START.test(text)) return containsAbsolutePath(text) ? OMITTED : text;
  return text.replace(ABSOLUTE_PATH_START, '').split(/[\\/]/).filter(Boolean).at(-1) ?? '';
}

/**
 * Organisations are logged as JSON text, in which the signs for quotes and line breaks would feign or hide a path. Returns
 * null for any other text.
 */
function sanitizeList(text: string): string | null {
  if (!/^\s*\[\s*[{"]/.test(text)) return null;
  try {
    const list: unknown = JSON.parse(text);
    const [given, sanitized] = [list, sanitizeAuditExportValue(list)].map((one) => JSON.stringify(one));
    return given === sanitized ? text : String(sanitized);
  } catch {
    return null; // Also for a list that is nested too deeply to be read.
  }
}

export function sanitizeAuditMetaJson(value: unknown): string {
  try {
    const json = typeof value === 'string' ? value : JSON.stringify(value ?? null);
    return JSON.stringify(sanitizeAuditExportValue(JSON.parse(json)));
  } catch {
    return JSON.stringify({ unavailable: 'Metadata could not be safely parsed for export.' });
  }
}
