/**
 * Events that print as one. While someone writes a note, each pause saves it, and the log gets a row: these rows would
 * bury everything else.
 */
import { sameEnds } from '../../shared/same-ends.ts';
import { toLocalParts } from '../../shared/values/local-date.ts';
import { isRecord, readRecord, readText } from '../../shared/values/read.ts';
import { LONGEST_VALUE } from '../../shared/workstream/audit-changes.ts';
import { readAuditMetadata } from '../../shared/workstream/audit-timeline.ts';
import { sanitizeAuditExportValue } from './audit-redaction.ts';
import type { AuditLogEntry } from './audit-timeline-data.ts';

/** Events of one user and day: equal ones that follow each other, or the saves of one note. */
export interface EventRun<Entry> {
  /** The newest event. */
  readonly event: Entry;
  /** The oldest one; the same if there is only one. */
  readonly first: Entry;
  readonly count: number;
  /** What all these saves have changed of a note, if their rows tell it. */
  readonly change?: TextChange | undefined;
  /** What they have taken out again, in the note as it was before the oldest of them. */
  readonly removals?: readonly Removal[];
}

/** Both texts begin at the same place of the note, with "…" if it isn't the first, and go to the note's end. */
interface TextChange {
  readonly before: string;
  readonly after: string;
}

interface Removal {
  /** The places of the text, counted from the note's end. */
  readonly from: number;
  readonly to: number;
  readonly at: number;
}

/** What stood there for longer is told. */
const LONGEST_UNTOLD_MS = 60_000;

/** Joins the events that print as one. */
export function joinEqualEvents<Entry extends AuditLogEntry>(
  newestFirst: readonly Entry[],
): readonly EventRun<Entry>[] {
  const { runs, add } = createEventRuns<Entry>();
  for (const event of newestFirst) add(event);
  return runs;
}

/** The same for events that come one by one, the newest first. */
export function createEventRuns<Entry extends AuditLogEntry>() {
  const runs: EventRun<Entry>[] = [];
  /** The places of the runs that an older event may still join, by what they are about. */
  const open = new Map<string, { readonly place: number; readonly content: string }>();
  let [contentAbove, isSaveAbove] = ['', false];
  let runAbove: EventRun<Entry> | undefined;

  function add(event: Entry): void {
    const save = readNoteSave(event);
    const content = save?.content ?? contentOf(event, event.meta_json ?? event.meta);
    const about = save?.about ?? content;
    // Several people may write at the same time. Whatever else was done keeps its place between the saves.
    if (content !== contentAbove && !(save && isSaveAbove)) open.clear();
    [contentAbove, isSaveAbove] = [content, save !== undefined];

    const last = open.get(about);
    const run = last?.content === content ? runs[last.place] : undefined;
    const isPause = run !== undefined && timeOf(run.first) - timeOf(event) >= LONGEST_UNTOLD_MS;
    // After a pause, what others have done meanwhile would stand in the wrong order.
    const isApart = isPause && (save?.change !== undefined || run !== runAbove);
    const joined = run && !isApart ? joinEvent(run, event, save?.change) : undefined;
    runAbove = joined ?? { event, first: event, count: 1, change: save?.change };
    if (last && joined) runs[last.place] = joined;
    else {
      open.set(about, { place: runs.length, content });
      runs.push(runAbove);
    }
  }
  return { runs: runs as readonly EventRun<Entry>[], add };
}

function joinEvent<Entry extends AuditLogEntry>(
  run: EventRun<Entry>,
  event: Entry,
  older: TextChange | undefined,
): EventRun<Entry> | undefined {
  if (dayOf(run.first) !== dayOf(event)) return undefined;
  const joined = { event: run.event, first: event, count: run.count + 1 };
  if (!older || !run.change) return joined;
  const change = joinChanges(older, run.change);
  const removed = run.removals ?? removalsOf(run.change, timeOf(run.first));
  const removals = traceRemovals(removed, older, timeOf(event));
  const isTold =
    change && removals && change.before !== change.after && isPrintedLike(change, [older, run.change]);
  return isTold ? { ...joined, change, removals } : undefined;
}

/** Whether the joined change is printed as far as each of the two would be. A text that mentions a path isn't printed. */
function isPrintedLike(joined: TextChange, changes: readonly TextChange[]): boolean {
  const isOmitted = ({ before, after }: TextChange) =>
    [before, after].some(
      (note) => /[\\/]/.test(note) && readRecord(sanitizeAuditExportValue({ note })).note !== note,
    );
  const isShort = Math.max(joined.before.length, joined.after.length) <= LONGEST_VALUE;
  return isShort && changes.every((change) => isOmitted(change) === isOmitted(joined));
}

/** What the save has taken out of the note. */
function removalsOf({ before, after }: TextChange, at: number): Removal[] {
  const [start, end] = sameEnds(before, after, Object.is);
  return before.length > start + end ? [{ from: end, to: before.length - start, at }] : [];
}

/**
 * Finds what later saves have taken out in the note as it was before this save, and adds what this one took out. Undefined if
 * this one had written some of it, and it then stood there for too long to remain untold.
 */
function traceRemovals(
  removals: readonly Removal[],
  save: TextChange,
  savedAt: number,
): Removal[] | undefined {
  const { before, after } = save;
  const [start, end] = sameEnds(before, after, Object.is);
  const written = { from: end, to: after.length - start };
  const isWritten = ({ from, to }: Removal) => from < written.to && to > written.from;
  if (removals.some((removal) => isWritten(removal) && removal.at - savedAt >= LONGEST_UNTOLD_MS))
    return undefined;
  const shift = before.length - after.length;
  const traced = removals.flatMap(({ from, to, at }) => [
    { from, to: Math.min(to, written.from), at },
    { from: Math.max(from, written.to) + shift, to: to + shift, at },
  ]);
  return [...traced.filter(({ from, to }) => from < to), ...removalsOf(save, savedAt)];
}

const contentOf = ({ actor, level, category, message }: AuditLogEntry, meta: unknown): string =>
  JSON.stringify([actor, level, category, message, meta]);

const dayOf = ({ ts }: AuditLogEntry): string => toLocalParts(ts).date;
const timeOf = ({ ts }: AuditLogEntry): number => Date.parse(ts ?? '');

interface NoteSave {
  /** The note; with its writer, unless the row tells the text, which somebody else may have changed in between. */
  readonly about: string;
  /** What the row tells besides the note. */
  readonly content: string;
  readonly change?: TextChange;
}

const NOTE_SAVE = /^(Case notes|Evidence note|Map item) (?:updated|cleared)\b/;

/** Reads the row of a note that saves itself. Only those of map items tell the text. */
function readNoteSave(event: AuditLogEntry): NoteSave | undefined {
  const [, kind] = NOTE_SAVE.exec(readText(event.message)) ?? [];
  if (!kind) return undefined;
  const { noteLength, before, was, patch, ...others } = readAuditMetadata(event);
  if (kind !== 'Map item') {
    const content = contentOf(event, noteLength === undefined ? (event.meta_json ?? event.meta) : others);
    return { about: JSON.stringify([event.actor, kind, others.evidenceId]), content };
  }
  const [{ note: former, ...edited }, { note, ...edits }] = [readRecord(was), readRecord(patch)];
  if (typeof note !== 'string' || !isRecord(before) || others.cleared) return undefined;
  // After a mere blank, older rows don't repeat what the note had said.
  const change = { before: readText(former ?? (before.note && note)), after: readText(note) };
  if (!reachesEnd(change)) return undefined;
  try {
    return { about: `item ${others.itemId}`, content: contentOf(event, [others, edited, edits]), change };
  } catch {
    return undefined; // Nested too deeply to be compared.
  }
}

/** False for parts from the middle of a long note: nobody could tell how they follow each other. */
const reachesEnd = ({ before, after }: TextChange): boolean =>
  !before.endsWith('…') && !after.endsWith('…') && before.startsWith('…') === after.startsWith('…');

/** Two changes of a note, one after the other, as one. Undefined if the second didn't begin with what the first had left. */
function joinChanges(older: TextChange, newer: TextChange): TextChange | undefined {
  const lead = leadOf(older.after, newer.before);
  if (lead !== undefined) return { before: older.before, after: lead + withoutMark(newer.after) };
  const newerLead = leadOf(newer.before, older.after);
  if (newerLead === undefined) return undefined;
  return { before: newerLead + withoutMark(older.before), after: newer.after };
}

/** What the text holds before its end; undefined if that isn't its end. */
function leadOf(text: string, end: string): string | undefined {
  const isEnd = end.startsWith('…') ? withoutMark(text).endsWith(withoutMark(end)) : text === end;
  return isEnd ? text.slice(0, text.length - withoutMark(end).length) : undefined;
}

const withoutMark = (part: string): string => part.replace(/^…/, '');

/** The newest event as if its save had made the whole change. */
export function eventOfRun<Entry extends AuditLogEntry>({ event, count, change }: EventRun<Entry>): Entry {
  if (!change || count === 1) return event;
  const { was, patch, ...meta } = readAuditMetadata(event);
  const { note, ...others } = readRecord(was);
  const told = {
    ...meta,
    patch: { ...readRecord(patch), note: change.after },
    was: { ...others, ...(change.before && { note: change.before }) },
  };
  return { ...event, meta_json: JSON.stringify(told) };
}
