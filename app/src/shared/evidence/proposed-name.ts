/** The names that the page proposes for files already in a case. The host has the last word when it renames. */
import type { EvidenceItem } from '../cases/evidence-item.ts';
import { type FileNamingSettings, normalizeFileNamingSettings } from '../settings/file-naming.ts';
import { QelTimeFormat, typedTimeOf } from '../time-format.ts';
import { localDateOf, startOfLocalDate } from '../values/local-date.ts';
import { readRecord, readText } from '../values/read.ts';
import {
  firstFreeName,
  formatTimeToken,
  joinNameSegments,
  nameSegments,
  qelFormatFileNamingDateToken,
  sanitizeDescriptionToken,
  sanitizeToken,
  splitExtension,
} from './name-template.ts';

/** The values of the naming form in File Intake. */
export interface IntakeConfig {
  readonly location: string;
  readonly caseFolder: string;
  readonly desc: string;
  /** "YYYY-MM-DD", or empty for today. */
  readonly date: string;
  /** "HHMM". */
  readonly time: string;
  readonly docType: string;
  readonly initials: string;
  readonly priority: string;
  readonly classification: string;
  readonly includeTime: boolean;
  readonly autoSequence: boolean;
  readonly autoFolders: boolean;
}

export type NamedEvidence = Pick<
  EvidenceItem,
  | 'originalName'
  | 'storedName'
  | 'eventAt'
  | 'createdAt'
  | 'docType'
  | 'priorityTag'
  | 'classificationCode'
  | 'namingLocationCode'
>;

interface NameRequest {
  readonly evidence: NamedEvidence;
  readonly caseNo: string;
  readonly cfg: IntakeConfig;
  /** False: description, codes, date and time are the item's own; the form gives only the rest. */
  readonly useFormDesc: boolean;
  readonly naming: FileNamingSettings;
  /** Whether another item of the case has this name. Asked only while auto sequence is on. */
  readonly isReserved: (lowerCaseName: string) => boolean;
}

/**
 * The saved `file_naming` of the page's settings, with defaults for missing fields. An editor passes its unsaved
 * values, such as a dragged order, as the override.
 */
export function qelGetMergedFileNamingSettings(
  settings: Readonly<Record<string, unknown>>,
  override: Partial<FileNamingSettings> = {},
): FileNamingSettings {
  const merged = { ...readRecord(settings.file_naming), ...override };
  return {
    ...normalizeFileNamingSettings(merged),
    defaultInitials: readText(merged.defaultInitials), // Only the host writes initials in upper case.
    autoSequence: merged.autoSequence === true,
    joinLocationCase: merged.joinLocationCase === true,
  };
}

/** Returns "HHMM" for "HHMM", "H:MM" or "HH:MM", and '' for anything else. */
export const normalizeCompact24Hour = (value: string): string =>
  QelTimeFormat.normalizeCompactTimeOfDay(value) ?? '';

/**
 * When the item came in, or what was entered instead, as the naming form holds it. A date without a time is that day in
 * every time zone, at 0000; an item without a date gives now.
 */
export function deriveEvidenceDateTime({ eventAt, createdAt }: NamedEvidence) {
  const stored = eventAt || createdAt || '';
  const day = QelTimeFormat.normalizeDateOnly(stored);
  const time = day ? startOfLocalDate(day) : new Date(Date.parse(stored) || Date.now());
  const typed = typedTimeOf(stored)?.slice(0, 5).replace(':', '');
  return { date: localDateOf(time), time: typed ?? formatTimeToken(time) };
}

/** The form's date and time as an item keeps them: without a zone, so that they are the same on every computer. */
export function enteredEventTime(item: NamedEvidence, entered: Pick<IntakeConfig, 'date' | 'time'>): string {
  const known = deriveEvidenceDateTime(item);
  return `${entered.date || known.date}T${QelTimeFormat.normalizeTimeOfDay(entered.time || known.time)}`;
}

/** Splits the item's original name at its last dot, even a leading one: ".gitignore" has an empty stem. */
export function splitSourceName({ originalName, storedName }: NamedEvidence) {
  const name = originalName || storedName || 'file';
  const dot = name.includes('.') ? name.lastIndexOf('.') : name.length;
  return { stem: name.slice(0, dot), extension: name.slice(dot + 1).toLowerCase() };
}

/**
 * The date, time and description that stand in the item's name, which may have been typed there: no record holds them.
 * Returns nothing for a name that this template, case and item don't give.
 */
export function valuesInName(
  item: NamedEvidence,
  caseNo: string,
  naming: FileNamingSettings,
): Partial<Pick<IntakeConfig, 'date' | 'time' | 'desc'>> {
  const values = {
    location: sanitizeToken(item.namingLocationCode),
    case: sanitizeToken(caseNo),
    date: '(?<date>[\\d-]{8,10})',
    time: '(?<time>(?:[01]\\d|2[0-3])[0-5]\\d)',
    description: '(?<desc>.+)',
    docType: sanitizeToken(item.docType),
    priority: sanitizeToken(item.priorityTag),
    classification: sanitizeToken(item.classificationCode),
  };
  const separator = naming.separator.replace(/\W/, '\\$&');
  for (const includeTime of [true, false]) {
    for (const initials of ['', '[A-Za-z\\d-]+']) {
      const scheme = { ...naming, separator, includeTime };
      const stem = joinNameSegments(nameSegments({ ...values, initials }, scheme), scheme);
      const found = new RegExp(`^${stem}(\\D\\d{1,3})?\\.[^.]*$`).exec(item.storedName)?.groups;
      const date = found?.date && readDateToken(found.date, naming.dateFormat);
      if (date) return { date, ...(found.time && { time: found.time }), desc: found.desc ?? '' };
    }
  }
  return {};
}

/** The inverse of `qelFormatFileNamingDateToken`; '' for a token that isn't written so. */
function readDateToken(token: string, format: FileNamingSettings['dateFormat']): string {
  const digits = token.replaceAll('-', '');
  const day = format === 'DDMMYYYY' ? digits.replace(/(..)(..)(.+)/, '$3$2$1') : digits;
  const date = day.replace(/(....)(..)(..)/, '$1-$2-$3');
  // The format may have been another one when the file was named: 20 March 2026 is no day of the year 320.
  return date > '19' && qelFormatFileNamingDateToken(date, format) === token ? date : '';
}

export function buildTemplatedName(request: NameRequest): string {
  const { evidence, caseNo, cfg, useFormDesc, naming, isReserved } = request;
  const { stem, extension } = splitSourceName(evidence);
  const event = deriveEvidenceDateTime(evidence);
  const { docType, priorityTag: priority, classificationCode: classification } = evidence;
  const own = { ...event, desc: '', ...valuesInName(evidence, caseNo, naming) };
  const chosen = useFormDesc ? cfg : { ...own, docType, priority, classification };
  const values = {
    location: sanitizeToken(cfg.location),
    case: sanitizeToken(cfg.caseFolder),
    date: qelFormatFileNamingDateToken(chosen.date, naming.dateFormat),
    time: normalizeCompact24Hour(chosen.time) || event.time,
    description: sanitizeDescriptionToken(chosen.desc || sanitizeDescriptionToken(stem) || 'Description'),
    docType: sanitizeToken(chosen.docType),
    priority: sanitizeToken(chosen.priority),
    classification: sanitizeToken(chosen.classification),
    initials: sanitizeToken(cfg.initials),
  };
  const scheme = { ...naming, includeTime: cfg.includeTime };
  const name = `${joinNameSegments(nameSegments(values, scheme), scheme)}.${sanitizeToken(extension) || 'dat'}`;
  return maybeApplyAutoSequenceToName(name, cfg, naming.separator, isReserved);
}

/** With auto sequence on, a reserved name gets the first free number before its extension. */
export function maybeApplyAutoSequenceToName(
  name: string,
  { autoSequence }: Pick<IntakeConfig, 'autoSequence'>,
  separator: string,
  isReserved: NameRequest['isReserved'],
): string {
  if (!autoSequence) return name;
  const [stem, extension] = splitExtension(name);
  return firstFreeName((sequence) => stem + sequence + extension, separator, isReserved);
}
