import { QelError } from '../errors.ts';

const MAX_LINE_LENGTH = 1000;
const MAX_TEXT_LENGTH = 1_000_000;

/** The fields whose text may be long: what is written in several lines, paths, and lists in one text. */
const LONG_FIELDS = new Set([
  // Notes and reasons
  ...['body', 'bodyHtml', 'description', 'message', 'note', 'notes', 'reviewNote', 'expected'],
  ...['intake', 'investigation', 'conclusion', 'reason', 'exceptionReason', 'excludeReason'],
  // Records of many values
  ...['details', 'lossImpact', 'mappedHeaders', 'originalHeaders', 'parseWarnings', 'refs'],
  ...['signoff', 'value', 'viewStateJson'],
  // Names and paths of files, which the system limits
  ...['defaultName', 'defaultPath', 'filePath', 'filePaths', 'sourcePath', 'zipPath'],
  // Never stored as text
  ...['packagePassword', 'passphrase', 'password', 'query', 'search'],
]);

/** Whole files, pictures and tables; each has a limit of its own. */
const FILE_FIELDS = new Set(['html', 'originalDataUrl', 'photo', 'rows']);

/**
 * Throws if a text that the page has sent is too long: a giant one would slow everyone who opens the workspace. What
 * lies below a long field may be as long as the field.
 */
export function assertTextLimits(payload: unknown): void {
  // A list instead of recursion: the page may nest its payload as deep as it likes.
  const rest: [value: unknown, limit: number][] = [[payload, MAX_LINE_LENGTH]];
  for (let next = rest.pop(); next; next = rest.pop()) {
    const [value, limit] = next;
    if (typeof value === 'string') {
      if (value.length > limit) throw tooLong(limit);
    } else if (Array.isArray(value)) {
      for (const member of value) rest.push([member, limit]);
    } else if (typeof value === 'object' && value !== null) {
      for (const [key, member] of Object.entries(value)) {
        if (key.length > limit) throw tooLong(limit);
        if (!FILE_FIELDS.has(key)) rest.push([member, LONG_FIELDS.has(key) ? MAX_TEXT_LENGTH : limit]);
      }
    }
  }
}

const tooLong = (limit: number) =>
  new QelError(
    'QEL_TEXT_TOO_LONG',
    `The text is too long. At most ${limit.toLocaleString('en-US')} characters fit here.`,
  );
