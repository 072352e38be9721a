/*
 * Turns a stored record of file naming settings into a complete one, replacing whatever is missing
 * or unusable with a default. The template order gets a step of its own: its entries are
 * translated through the alias map, and the parts it lacks are appended. Nothing here throws
 * because of an unknown format or part.
 */
import { readList, readRecord, readText } from '../values/read.ts';
import { firstCharacterOf } from './setting-values.ts';

/**
 * Matched exactly: "yyyymmdd" is not recognised and gives the default.
 */
const DATE_FORMATS = ['YYYYMMDD', 'DDMMYYYY', 'YYYY-MM-DD'] as const;

/**
 * This is also the default order. A part added here joins the type `FileNamePart` and is appended
 * to every stored order that lacks it.
 */
const TEMPLATE_PARTS = [
  'location',
  'case',
  'date',
  'time',
  'description',
  'priority',
  'classification',
  'initials',
] as const;

export type FileNameDateFormat = (typeof DATE_FORMATS)[number];
export type FileNamePart = (typeof TEMPLATE_PARTS)[number];

/** How evidence files are named, and what happens to them at intake and export. */
export interface FileNamingSettings {
  readonly defaultLocation: string;
  readonly defaultInitials: string;
  readonly dateFormat: FileNameDateFormat;
  /**
   * A single character; an empty one is replaced by the default.
   */
  readonly separator: string;
  readonly includeTime: boolean;
  readonly autoSequence: boolean;
  /** Whether export folders are made automatically. */
  readonly autoFolders: boolean;
  readonly lockAfterIntake: boolean;
  readonly joinLocationCase: boolean;
  /** Every part once. */
  readonly templateOrder: readonly FileNamePart[];
}

export const DEFAULT_FILE_NAMING_SETTINGS: FileNamingSettings = {
  defaultLocation: '',
  defaultInitials: '',
  dateFormat: 'YYYYMMDD',
  separator: '_',
  includeTime: true,
  autoSequence: false,
  autoFolders: true,
  lockAfterIntake: true,
  joinLocationCase: false,
  templateOrder: TEMPLATE_PARTS,
};

/** What a template may call a part, in lower case. */
export const FILE_NAMING_TEMPLATE_ALIASES: ReadonlyMap<string, FileNamePart> = new Map([
  ['loc', 'location'],
  ['location', 'location'],
  ['case', 'case'],
  ['casefolder', 'case'],
  ['case_no', 'case'],
  ['date', 'date'],
  ['time', 'time'],
  ['desc', 'description'],
  ['description', 'description'],
  ['pri', 'priority'],
  ['priority', 'priority'],
  ['class', 'classification'],
  ['classification', 'classification'],
  ['classification_code', 'classification'],
  ['init', 'initials'],
  ['initials', 'initials'],
]);

/** Unknown members are kept as stored. */
export function normalizeFileNamingSettings(stored: unknown): FileNamingSettings {
  const given = readRecord(stored);
  const defaults = DEFAULT_FILE_NAMING_SETTINGS;
  // The spread comes first so that the checked members overwrite the stored ones. Switches
  // compared with `false` are on unless exactly `false` is stored, so 0 leaves them on. Those read
  // with `Boolean` are off when missing, and any text that isn't empty turns them on.
  return {
    ...given,
    defaultLocation: readText(given.defaultLocation),
    defaultInitials: readText(given.defaultInitials).toUpperCase(),
    dateFormat: DATE_FORMATS.find((format) => format === given.dateFormat) ?? defaults.dateFormat,
    separator: firstCharacterOf(given.separator) || defaults.separator,
    includeTime: given.includeTime !== false,
    autoSequence: Boolean(given.autoSequence),
    autoFolders: given.autoFolders !== false,
    lockAfterIntake: given.lockAfterIntake !== false,
    joinLocationCase: Boolean(given.joinLocationCase),
    templateOrder: qelNormalizeFileNamingTemplateOrder(given.templateOrder),
  };
}

/** Every part once: those that the stored order names come first, the others follow in the default order. */
export function qelNormalizeFileNamingTemplateOrder(stored: unknown): readonly FileNamePart[] {
  // `['Case', 'loc', 'case_no', 'bogus']` becomes case, location, case and undefined. A `Map` has
  // no inherited keys, so even "constructor" is unknown.
  const wanted = readList(stored).map((part) =>
    FILE_NAMING_TEMPLATE_ALIASES.get(readText(part).toLowerCase()),
  );
  const known = wanted.filter((part) => part !== undefined);
  // A `Set` keeps the first place of each part, so the example goes on as case, location, date,
  // time and the rest.
  return [...new Set([...known, ...TEMPLATE_PARTS])];
}
