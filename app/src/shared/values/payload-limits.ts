import type { ListField } from '../channels/index.ts';
import { QelError } from '../errors.ts';

const MAX_LINE_LENGTH = 1000;
const MAX_TEXT_LENGTH = 1_000_000;

/** The fields whose text may be long: what is written in several lines, paths, and lists in one text. */
const LONG_FIELDS = new Set([
  // Notes and reasons
  ...['body', 'bodyHtml', 'description', 'message', 'note', 'notes', 'reviewNote'],
  ...['intake', 'investigation', 'conclusion', 'reason', 'exceptionReason', 'excludeReason'],
  // Records of many values
  ...['details', 'lossImpact', 'mappedHeaders', 'originalHeaders', 'parseWarnings', 'refs'],
  ...['signoff', 'value', 'viewStateJson'],
  // Names and paths of files, which the system limits
  ...['defaultName', 'defaultPath', 'filePath', 'filePaths', 'newName', 'sourcePath', 'zipPath'],
  // What the page makes of several stored lines, and ids that hold a line
  ...['providerName', 'anchorNodeId', 'hiddenNodeIds', 'linkAnalysisPositions', 'nodePositions'],
  // Never stored as text
  ...['packagePassword', 'passphrase', 'password', 'query', 'search'],
]);

/**
 * What the page sends back as it was shown. It is only compared, never stored, and has no limit: two merged notes are
 * longer than either, and an earlier version may have stored more than fits today.
 */
const isShown = (field: string): boolean => field.startsWith('expected');

/** The data URL of a thumbnail, for which the host makes a JPEG of at most 1 MiB. */
const MAX_PHOTO_LENGTH = 1_400_000;

/** Whole files and tables, if they stand at the top of a payload. Their handlers limit them. */
const FILE_FIELDS = ['html', 'originalDataUrl', 'rows'] as const;

const MAX_ENTRIES = 1000;
/** Files, cases, log rows or map items that the user has selected, or sees. */
const MAX_SELECTED = 100_000;
/** As many columns as a log may have. */
const MAX_COLUMNS = 16_384;

/**
 * How many entries each list may have: far more than anyone needs, and too few to slow everyone who opens the workspace.
 * A channel whose payload has a new list doesn't compile without a line here. Lists that no type names, such as those
 * within a setting, may have `MAX_ENTRIES`.
 */
const LIST_LIMITS = new Map(
  Object.entries({
    tags: 500,
    flags: 500,
    add: 500,
    remove: 500,
    vehicles: MAX_ENTRIES,
    removedVehicleIds: MAX_ENTRIES,
    orgs: MAX_ENTRIES,
    pathPoints: MAX_ENTRIES,
    originalHeaders: MAX_COLUMNS,
    mappedHeaders: MAX_COLUMNS,
    parseWarnings: MAX_ENTRIES,
    value: 10_000, // A setting, such as the locations of a large company.

    filePaths: MAX_SELECTED,
    evidenceId: MAX_SELECTED,
    evidenceIds: MAX_SELECTED,
    caseIds: MAX_SELECTED,
    expandedCaseIds: MAX_SELECTED,
    scopeCaseIds: MAX_SELECTED,
    ids: MAX_SELECTED,
    mapItems: MAX_SELECTED,
    sourceIds: MAX_SELECTED,
    clipIds: MAX_SELECTED,
    hiddenNodeIds: MAX_SELECTED,
    nodePositions: MAX_SELECTED,
    linkAnalysisPositions: MAX_SELECTED,
    nodeTypes: MAX_ENTRIES,
    pinTypes: MAX_ENTRIES,
    filters: MAX_ENTRIES,
    extensions: MAX_ENTRIES,
    properties: MAX_ENTRIES,
    endedWork: MAX_ENTRIES,
    details: MAX_ENTRIES,
  } satisfies Record<Exclude<ListField, (typeof FILE_FIELDS)[number]>, number> & Record<string, number>),
);

/** The page never nests more than ten levels. A change that is nested some thousand deep couldn't be printed any more. */
const MAX_DEPTH = 50;

/** Also of what is only compared: an audit row may quote it. */
function assertNotNestedDeeply(payload: unknown): void {
  const isNested = (value: unknown) => typeof value === 'object' && value !== null;
  let level = [payload].filter(isNested);
  for (let depth = 1; level.length; depth += 1) {
    if (depth > MAX_DEPTH) {
      throw new QelError('QEL_NESTED_TOO_DEEPLY', 'The request is nested too deeply.');
    }
    level = level.flatMap((value) => Object.values(value as object).filter(isNested));
  }
}

/**
 * Throws if the page has sent a text that is too long, a list with too many entries, or records that are nested too
 * deeply. What lies below a long field may be as long as the field.
 */
export function assertPayloadLimits(payload: unknown): void {
  assertNotNestedDeeply(payload);
  const rest: [value: unknown, field: string, longest: number][] = [[payload, '', MAX_LINE_LENGTH]];
  for (let next = rest.pop(); next; next = rest.pop()) {
    const [value, field, longest] = next;
    if (typeof value === 'string') {
      if (value.length > longest) throw tooLong(longest);
    } else if (Array.isArray(value)) {
      assertListFits(field, value.length);
      for (const entry of value) rest.push([entry, field, longest]);
    } else if (typeof value === 'object' && value !== null) {
      const members = Object.entries(value);
      assertListFits(field, members.length);
      for (const [key, member] of members) {
        if (key.length > longest) throw tooLong(longest);
        if (isShown(key)) continue;
        if (value === payload && FILE_FIELDS.some((file) => file === key)) continue;
        rest.push([member, key, lengthOf(key) ?? longest]);
      }
    }
  }
}

function lengthOf(field: string): number | undefined {
  if (field === 'photo') return MAX_PHOTO_LENGTH;
  return LONG_FIELDS.has(field) ? MAX_TEXT_LENGTH : undefined;
}

/** For a stored list that has grown by single entries. One that an earlier version has let grow may still shrink. */
export function assertListMayGrow(field: ListField, before: readonly unknown[], after: readonly unknown[]) {
  if (after.length > before.length) assertListFits(field, after.length);
}

function assertListFits(field: string, length: number): void {
  const limit = LIST_LIMITS.get(field) ?? MAX_ENTRIES;
  if (length <= limit) return;
  throw new QelError(
    'QEL_LIST_TOO_LONG',
    `The list is too long. At most ${limit.toLocaleString('en-US')} entries fit here.`,
  );
}

const tooLong = (limit: number) =>
  new QelError(
    'QEL_TEXT_TOO_LONG',
    `The text is too long. At most ${limit.toLocaleString('en-US')} characters fit here.`,
  );
