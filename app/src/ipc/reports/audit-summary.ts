import { readRecord, readText } from '../../shared/values/read.ts';
import {
  describeAuditChanges,
  describeAuditFields,
  describeFile,
  describeFileNames,
  wordValue,
} from '../../shared/workstream/audit-changes.ts';
import { readAuditMetadata } from '../../shared/workstream/audit-timeline.ts';
import { sanitizeAuditExportValue } from './audit-redaction.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';

type Metadata = Readonly<Record<string, unknown>>;

const MAX_TEXT_LENGTH = 240;
/** The application has worded the summary, and people the others. */
const PROSE_KEYS = ['summary', 'description', 'note', 'details', 'reason', 'purpose'];

/** Begins in Arabic or Hebrew. */
const FROM_RIGHT = /^\P{L}*[\u0590-\u08ff]/u;

/**
 * Without the left-to-right mark, "A threatened B" would read "B threatened A" on paper if A's name is Arabic or Hebrew.
 */
const readFromLeft = (worded: string): string => worded.replace(FROM_RIGHT, '\u200e$&');

/** A link whose names and relationship are all Arabic or Hebrew. It reads from the right, also with "(no. 2)" in it. */
const LINK_FROM_RIGHT = /^(?=.*[\u0590-\u08ff])(?:[\P{L}\u0590-\u08ff]|\(no\. \d+\))*$/u;

/** Behind Arabic or Hebrew, the parts of "+971 50 123 4567" would change places without a left-to-right mark. */
const NUMBER_FROM_RIGHT =
  /(?<=[\u0590-\u08ff\u200f]\P{L}*)[(\p{Sc}]*(?:\+|\p{Nd}+[^\p{L}\p{Nd}])\P{L}*\p{Nd}/gu;

/** Behind Arabic, "$1,500" and "2026-02-01" would begin at the other end without a right-to-left mark. */
const MARKED_PRICE_OR_DATE = /\p{Sc}\p{Nd}+(?:[.,]\p{Nd}+)*|\p{Nd}{1,4}-\p{Nd}{1,2}-\p{Nd}{1,4}/gu;
const DATE_TIME_OR_PRICE = /\p{Nd}+(?:[.,:/]\p{Nd}+)+/gu;

/** Dates, times and prices get no left-to-right mark: the first of "10:00 - 12:30" would become the last. */
function orderNumber(number: string): string {
  const others = number.replace(MARKED_PRICE_OR_DATE, '').replace(DATE_TIME_OR_PRICE, '');
  return /[+\p{Nd}]/u.test(others) ? `\u200e${number}` : number.replace(MARKED_PRICE_OR_DATE, '\u200f$&');
}

/** As it was typed. A number at either end would make an Arabic or Hebrew text read from the left. */
const orderText = (text: string): string =>
  (FROM_RIGHT.test(text) ? `\u200f${text}\u200f` : text).replace(NUMBER_FROM_RIGHT, orderNumber);

/** Of a person or thing, or a whole link that can't be taken apart. */
const orderName = (name: string): string => readFromLeft(name).replace(NUMBER_FROM_RIGHT, orderNumber);

/** Texts that are printed one after the other, each with a direction of its own. */
type Texts = string | readonly string[];

/** In one text with a Latin name, the words of an Arabic or Hebrew relationship would change places around a number. */
function orderLink(link: string, relationship: string): Texts {
  if (LINK_FROM_RIGHT.test(link)) return orderText(link);
  const [source = '', ...target] = link.split(` ${relationship} `);
  if (!target.length) return orderName(link);
  return [orderName(source), ' ', orderText(relationship), ' ', orderName(target.join(` ${relationship} `))];
}

/** "Manual link created: " and the relationship. */
const splitLinkMessage = (message: string): readonly string[] => message.split(/(?<=^[^:]*: )/);

/** The row's message, as it is printed. */
export function wordAuditMessage(row: AuditLogEntry): Texts {
  const message = readText(row.message) || 'Audit event';
  return readAuditMetadata(row).linkId ? splitLinkMessage(message).map(orderText) : message;
}

/** The summary of the row's metadata, as it is printed. */
export function wordAuditSummary(row: AuditLogEntry): Texts {
  const summary = summarizeAuditMetadata(row);
  if (!readAuditMetadata(row).linkId) return summary;
  return orderLink(summary, wordValue(splitLinkMessage(readText(row.message))[1]));
}

/**
 * What is printed about a row's metadata. Unlike the summary on screen, it is redacted. A row that can't be put into words,
 * since it is nested some thousand levels deep, has none: nobody can correct it, and its case must still be printed.
 */
export function summarizeAuditMetadata(row: AuditLogEntry): string {
  try {
    return wordMetadata(row);
  } catch {
    return '';
  }
}

function wordMetadata(row: AuditLogEntry): string {
  const meta = readRecord(sanitizeAuditExportValue(readAuditMetadata(row)));
  // A reason doesn't say to whom an item went.
  if (meta.custodyEventId) return readFromLeft(describeAuditFields(meta));
  const key = PROSE_KEYS.find((one) => wordValue(meta[one]));
  if (!key)
    return readFromLeft(describeAuditChanges(meta) || describeNamedFile(meta) || describeAuditFields(meta));
  const prose = [limitSummary(wordValue(meta[key])), describeFileNames(meta)].filter(Boolean).join(' ');
  return key === 'summary' && !meta.linkId ? readFromLeft(prose) : prose;
}

export function limitSummary(text: string): string {
  if (text.length <= MAX_TEXT_LENGTH) return text;
  const kept = text.slice(0, MAX_TEXT_LENGTH - 3).replace(/[\ud800-\udbff]$/, ''); // Half an emoji would print as a box.
  return `${kept.trimEnd()}...`;
}

function describeNamedFile({ fileName, filename, originalName, storedName, ...file }: Metadata): string {
  const name = limitSummary(wordValue(fileName || filename || originalName || storedName));
  return describeFile(name, file.sizeBytes, file.sha256);
}
