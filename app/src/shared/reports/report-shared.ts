/** The rows and summaries of a case report. The printed PDF and the page's preview are both built from them. */
import { priorityLabel } from '../cases/priorities.ts';
import { readList, readRecord, readText } from '../values/read.ts';
import { buildLossImpactSummary, type LossImpactSummary } from './loss-impact-summary.ts';

/** The members of a case that the report reads. Lists may also be given as JSON text. */
export type ReportCaseData = {
  /**
   * All members are optional and `unknown`, so each must pass through `cleanText`, `safeArray` or
   * another reader before it is used.
   */
  readonly [Field in
    | 'status'
    | 'priority'
    | 'type'
    | 'locationName'
    | 'locationCode'
    | 'investigator'
    | 'assignedTo'
    | 'secondaryInvestigator'
    | 'finalReviewer'
    | 'refs'
    | 'tags'
    | 'lossImpact'
    | PartyList]?: unknown;
};

/**
 * These names are both members of the case and keys of `entities`. A name added here doesn't
 * compile until `buildReportViewModel` fills its list.
 */
type PartyList = 'people' | 'vehicles' | 'assets' | 'orgs' | 'places';

/** Already formatted: this module formats no dates and reads no settings. */
export interface DateDisplays {
  /**
   * Takes precedence over the name and the code of the location in the case.
   */
  readonly locationDisplay?: string;
  /**
   * Without this text the row still prints, with "-". The rows of the dates below are left out
   * instead.
   */
  readonly openedDisplay?: string;
  readonly closedDisplay?: string;
  readonly incidentStartDisplay?: string;
  readonly incidentEndDisplay?: string;
  readonly reportedDisplay?: string;
}

export interface ReportRow {
  readonly label: string;
  readonly value: string;
}

export interface ReferenceRow {
  readonly label: string;
  /**
   * Only complaints are "amber".
   */
  readonly kind: 'tag' | 'amber';
  /** Never empty. */
  readonly values: readonly string[];
}

/** A comment as the case bundle or the database holds it. */
export interface ThreadableComment {
  readonly id: number;
  /**
   * `createdAt` is read first, then `created_at`. Times are compared as plain text, so all of them
   * must share one format that sorts by time.
   */
  readonly createdAt?: string | null;
  readonly created_at?: string | null;
  /**
   * The first of the three parent members that is neither null nor 0 counts.
   */
  readonly parentId?: number | null;
  readonly replyTo?: number | null;
  readonly reply_to?: number | null;
}

/**
 * The list of replies is itself writable, because `buildCommentThread` fills it after the node has
 * been made.
 */
export type CommentNode<Comment> = Comment & { readonly replies: CommentNode<Comment>[] };

export interface ReportViewModel<Comment> {
  readonly caseDetailRows: readonly ReportRow[];
  readonly referenceRows: readonly ReferenceRow[];
  readonly investigatorReviewRows: readonly ReportRow[];
  readonly commentRoots: readonly CommentNode<Comment>[];
  readonly entities: Readonly<Record<PartyList, readonly unknown[]>>;
  readonly lossImpact: LossImpactSummary;
  readonly referenceTagSummary: { readonly tagCount: number };
  readonly tags: readonly string[];
}

/** Returns a list, or the list in a JSON text. Anything else gives an empty list. */
export function safeArray(value: unknown): readonly unknown[] {
  // Catches the error that `JSON.parse` throws for ordinary or empty text, so a broken list costs
  // only its own entries and not the whole report.
  try {
    return readList(typeof value === 'string' ? JSON.parse(value) : value);
  } catch {
    return [];
  }
}

/** The trimmed text of a value. An object gives its `label`, `name` or `value`. */
export function cleanText(given: unknown): string {
  // `null` and arrays have the type "object", too, and so take the path through `readRecord`.
  if (typeof given !== 'object') return readText(given);
  const { label, name, value } = readRecord(given);
  // The first member that is a string wins, even a blank one: `{ label: '', name: 'x' }` gives an
  // empty text. Numbers are passed over.
  return readText([label, name, value].find((member) => typeof member === 'string'));
}

/**
 * Texts are trimmed before the empty ones are dropped, so an entry of blanks goes as well.
 * Repeated tags stay.
 */
export const normalizeTagList = (tags: unknown): string[] => safeArray(tags).map(cleanText).filter(Boolean);

/**
 * Returns a list of one row or none, so that callers can spread it and a missing value leaves no
 * gap.
 */
const rowIfPresent = (label: string, given: unknown): ReportRow[] =>
  cleanText(given) ? [{ label, value: cleanText(given) }] : [];

function formatCaseDetailRows(caseData: ReportCaseData, displays: DateDisplays): ReportRow[] {
  // For the rows that every report shows: a missing value prints as "-".
  const row = (label: string, given: unknown) => ({ label, value: cleanText(given) || '-' });
  return [
    row('Status', caseData.status),
    row('Priority', priorityLabel(caseData.priority)),
    row('Type', caseData.type),
    row('Location', displays.locationDisplay || caseData.locationName || caseData.locationCode),
    row('Lead Investigator', caseData.investigator),
    ...rowIfPresent('Assigned To', caseData.assignedTo),
    row('Opened', displays.openedDisplay),
    ...rowIfPresent('Closed', displays.closedDisplay),
    ...rowIfPresent('Incident Start', displays.incidentStartDisplay),
    ...rowIfPresent('Incident End', displays.incidentEndDisplay),
    ...rowIfPresent('Reported', displays.reportedDisplay),
  ];
}

export function buildReferenceRows({ refs, tags }: ReportCaseData): ReferenceRow[] {
  const { police, legal, complaint, other } = readRecord(refs);
  // One text may hold several references: "A, B,, C" gives A, B and C.
  const split = (text: unknown) => normalizeTagList(readText(text).split(','));
  const rows: ReferenceRow[] = [
    { label: 'Police Ref', kind: 'tag', values: split(police) },
    { label: 'Legal File', kind: 'tag', values: split(legal) },
    { label: 'Complaint', kind: 'amber', values: split(complaint) },
    { label: 'Other Ref', kind: 'tag', values: split(other) },
    { label: 'Tags', kind: 'tag', values: normalizeTagList(tags) },
  ];
  // Keeps the promise that `values` is never empty.
  return rows.filter(({ values }) => values.length);
}

/**
 * The list is empty if the case names none of the three; there is no "-" here, unlike in the case
 * details.
 */
export const buildInvestigatorReviewRows = (caseData: ReportCaseData): ReportRow[] => [
  ...rowIfPresent('Lead Investigator', caseData.investigator),
  ...rowIfPresent('Secondary Investigator', caseData.secondaryInvestigator),
  ...rowIfPresent('Final Reviewer', caseData.finalReviewer),
];

/** Returns the threads, oldest first. A reply whose parent isn't in the list starts a thread. */
export function buildCommentThread<Comment extends ThreadableComment>(
  comments: readonly Comment[],
): CommentNode<Comment>[] {
  const timeOf = (comment: Comment) => comment.createdAt || comment.created_at || '';
  // The nodes are copies with reply lists of their own, and `map` makes a new array, so neither
  // the caller's comments nor their order change. The comparison gives -1, 0 or 1; comments of
  // equal time keep the order in which they came.
  const nodes = comments
    .map((comment): CommentNode<Comment> => ({ ...comment, replies: [] }))
    .sort((one, other) => Number(timeOf(one) > timeOf(other)) - Number(timeOf(one) < timeOf(other)));
  // All nodes must be in the map before any is linked, since a reply may sort before its parent.
  // If an id occurs twice, the later node receives the replies.
  const byId = new Map<unknown, CommentNode<Comment>>(nodes.map((node) => [node.id, node]));
  const roots: CommentNode<Comment>[] = [];
  for (const node of nodes) {
    // Without a parent the lookup finds nothing, and the node goes to the roots. Keys match
    // strictly, so the text "1" doesn't find the id 1.
    const parent = byId.get(node.parentId || node.replyTo || node.reply_to);
    // The nodes arrive sorted, so pushing keeps the roots and each list of replies in order of
    // time without another sort.
    (parent?.replies ?? roots).push(node);
  }
  return roots;
}

/**
 * The defaults stand in for omitted members only; null isn't replaced.
 */
export function buildReportViewModel<Comment extends ThreadableComment>({
  caseData = {},
  comments = [],
  dateDisplays = {},
}: {
  readonly caseData?: ReportCaseData;
  readonly comments?: readonly Comment[];
  readonly dateDisplays?: DateDisplays;
}): ReportViewModel<Comment> {
  // Read once for both `tags` and `tagCount`, which therefore agree. The "Tags" row comes from the
  // same function and so has the same entries.
  const tags = normalizeTagList(caseData.tags);
  return {
    caseDetailRows: formatCaseDetailRows(caseData, dateDisplays),
    referenceRows: buildReferenceRows(caseData),
    investigatorReviewRows: buildInvestigatorReviewRows(caseData),
    commentRoots: buildCommentThread(comments),
    entities: {
      people: safeArray(caseData.people),
      vehicles: safeArray(caseData.vehicles),
      assets: safeArray(caseData.assets),
      orgs: safeArray(caseData.orgs),
      places: safeArray(caseData.places),
    },
    lossImpact: buildLossImpactSummary(caseData),
    referenceTagSummary: { tagCount: tags.length },
    tags,
  };
}
