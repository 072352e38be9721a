/**
 * The file-naming template. The host's stored names, the names that File Intake proposes and the preview in the
 * settings are all built from these pieces; they differ only in the values that they fill in.
 */
import type { FileNameDateFormat, FileNamePart, FileNamingSettings } from '../settings/file-naming.ts';
import { initials } from '../text.ts';
import { localDateOf, startOfLocalDate } from '../values/local-date.ts';

export type NameScheme = Pick<
  FileNamingSettings,
  'templateOrder' | 'separator' | 'includeTime' | 'joinLocationCase'
>;

/** The document type has no place of its own in the template: it always follows the description. */
export type NameValues = { readonly [Part in FileNamePart | 'docType']?: string };

export interface NameSegment {
  readonly part: FileNamePart;
  readonly text: string;
}

/** The values in template order, without the empty ones and without a time that is switched off. */
export const nameSegments = (values: NameValues, { templateOrder, includeTime }: NameScheme): NameSegment[] =>
  templateOrder
    .filter((part) => part !== 'time' || includeTime)
    .flatMap((part) =>
      [values[part], part === 'description' && values.docType].flatMap((text) =>
        text ? { part, text } : [],
      ),
    );

const isLocationOrCase = (part: FileNamePart): boolean => part === 'location' || part === 'case';

/** The separator in front of a part; none in front of the first. */
export function separatorBefore(
  part: FileNamePart,
  previous: FileNamePart | undefined,
  scheme: NameScheme,
): string {
  if (!previous) return '';
  return scheme.joinLocationCase && isLocationOrCase(part) && isLocationOrCase(previous)
    ? ''
    : scheme.separator;
}

/** A file name without its extension. */
export const joinNameSegments = (segments: readonly NameSegment[], scheme: NameScheme): string =>
  segments
    .map(({ part, text }, index) => separatorBefore(part, segments[index - 1]?.part, scheme) + text)
    .join('');

/** The letters that Unicode doesn't decompose into a base letter and an accent. */
// biome-ignore format: one pair of letters after the other
const ASCII_SPELLINGS: Readonly<Record<string, string>> = {
  ß: 'ss', ẞ: 'SS', æ: 'ae', Æ: 'AE', œ: 'oe', Œ: 'OE', ø: 'o', Ø: 'O', ł: 'l', Ł: 'L', đ: 'd', Đ: 'D',
};

/** Spells accented letters without their accents. Letters of other scripts stay. */
export const toAscii = (text: string): string =>
  [...text]
    .map((letter) => ASCII_SPELLINGS[letter] ?? letter)
    .join('')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '');

/** In ASCII letters, digits and "-"; every run of other characters becomes one "_". */
export const sanitizeToken = (value = ''): string =>
  toAscii(value)
    .replace(/[^A-Za-z\d-]+/g, '_')
    .replace(/^_|_$/g, '');

/**
 * The initials in a file's name: those of whoever takes the file in. The default of the settings is for users whose name
 * gives none, and without it names bear no initials at all.
 */
export const initialsInNames = (defaultInitials: string, displayName: string): string =>
  defaultInitials && (sanitizeToken(initials(displayName)) || defaultInitials);

/** In ASCII letters, digits, "_" and "-"; every run of other characters becomes one space. */
export const sanitizeDescriptionToken = (value = ''): string =>
  toAscii(value)
    .replace(/[^\w-]+/g, ' ')
    .trim();

/** The local calendar day in the given format. A missing or unreadable date gives today. */
export function qelFormatFileNamingDateToken(
  input: Date | string | undefined,
  format: FileNameDateFormat,
): string {
  const given = typeof input === 'string' ? parseDate(input.trim()) : input;
  const date = localDateOf(given && !Number.isNaN(given.getTime()) ? given : new Date());
  if (format === 'YYYY-MM-DD') return date;
  const fields = date.split('-');
  return (format === 'DDMMYYYY' ? fields.reverse() : fields).join('');
}

function parseDate(text: string): Date {
  const [, year, , month, day] = /^(\d{4})(-?)(\d{2})\2(\d{2})$/.exec(text) ?? [];
  return year ? startOfLocalDate(`${year}-${month}-${day}`) : new Date(text);
}

/** The local time of day as "HHMM". */
export const formatTimeToken = (time: Date): string =>
  String(time.getHours() * 100 + time.getMinutes()).padStart(4, '0');

/** Splits at the last dot. A leading dot doesn't start an extension. */
export function splitExtension(name: string): readonly [stem: string, extension: string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

/**
 * Tries `nameWith('')`, then the suffixes "_001" to "_999", and returns the first name that is free. If all are
 * taken, the unnumbered name is returned. `isTaken` gets each name in lower case.
 */
export function firstFreeName(
  nameWith: (sequenceSuffix: string) => string,
  separator: string,
  isTaken: (lowerCaseName: string) => boolean,
): string {
  for (let number = 0; number <= 999; number++) {
    const name = nameWith(number ? separator + String(number).padStart(3, '0') : '');
    if (!isTaken(name.toLowerCase())) return name;
  }
  return nameWith('');
}
