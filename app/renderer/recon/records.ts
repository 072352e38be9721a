import {
  joinEventColumns,
  type ReconEventColumns,
  type ReconEventQuery,
  replaceEvents,
  splitEventColumns,
  unpackReconEvents,
} from '../../src/shared/recon/event-columns.ts';
import type { ReconSessionUpdated } from '../../src/shared/recon/recon-answers.ts';
import type { ReconEvent, ReconSession, ReconSource } from '../../src/shared/recon/recon-records.ts';
import type { PageContext } from '../page/context.ts';
import { drawRecon, holdEvents, leaveReconSession, onReconSessionLeft, recon, timeOf } from './state.ts';

export type ReconPart = 'sources' | 'events' | 'clips' | 'mapClips';

let api: PageContext['api'];
let visit = 0;
let newestLoad = 0;
/** The newest read of each part of a session, by both. */
const newestReads = new Map<string, object>();
let newestEventRead: Promise<unknown> = Promise.resolve();

/** The records of the session that Timeline Reconstruction shows. */
export const qelReconRecords = Object.freeze({
  init(context: Pick<PageContext, 'api'>): void {
    ({ api } = context);
    onReconSessionLeft(() => {
      visit += 1;
    });
  },
});

/** Returns a check to call after each await: whether the same reconstruction session is still shown. */
export function followReconSession(): () => boolean {
  const thisVisit = visit;
  return () => visit === thisVisit;
}

/**
 * The same for long work on a session, such as reading a log: whether that session is shown when the work ends. Its user
 * may have looked at another one meanwhile.
 */
export const isReconSessionShown = (sessionId: number): boolean => recon.session?.id === sessionId;

/**
 * Shows a session, or the one that is shown with all its records read again: that keeps the playhead and the span. Until
 * everything has been read, the page keeps what it has. `late`: another session was chosen, or left, meanwhile.
 */
export async function loadReconSession(sessionId: number): Promise<'shown' | 'late' | 'deleted'> {
  newestLoad += 1;
  const thisLoad = newestLoad;
  const isSame = followReconSession();
  const isCurrent = () => thisLoad === newestLoad && isSame();
  const [session, store] = await Promise.all([
    api.reconSessionGet(sessionId),
    readParts(sessionId, ['sources', 'events', 'clips', 'mapClips']),
  ]).catch((error) => {
    if (isCurrent()) throw error;
    return [null, () => {}] as const;
  });
  if (!isCurrent()) return 'late';
  if (!session) return 'deleted';
  if (recon.session?.id !== sessionId) leaveReconSession();
  recon.session = session;
  store();
  drawRecon();
  return 'shown';
}

/**
 * Stores a change of a session, and shows it where the session is listed or open. The answer has the notes, if
 * they were changed: they may hold another user's, too.
 */
export async function storeInSession(
  sessionId: number,
  patch: Partial<Pick<ReconSession, 'title' | 'notes' | 'incidentStart' | 'incidentEnd'>>,
  expected?: Partial<Pick<ReconSession, 'title' | 'notes'>>,
): Promise<ReconSessionUpdated> {
  const answer = await api.reconSessionUpdate(sessionId, { ...patch, ...(expected && { expected }) });
  const stored = { ...patch, ...(answer.notes !== undefined && { notes: answer.notes }) };
  const change = (one: ReconSession) => (one.id === sessionId ? { ...one, ...stored } : one);
  recon.sessions = recon.sessions.map(change);
  recon.session &&= change(recon.session);
  drawRecon();
  return answer;
}

/** Reads parts of the shown session again, after a stored change, and draws them. */
export async function reloadRecon(...parts: readonly ReconPart[]): Promise<void> {
  if (!recon.session) return;
  const isSame = followReconSession();
  const store = await readParts(recon.session.id, parts);
  if (!isSame()) return;
  store();
  drawRecon();
}

/** Single events are read one by one; so many take longer than the whole list. */
const MOST_SINGLE_EVENTS = 20;

/**
 * Shows what another user has changed of the session. Its events are read as a whole only if a log was: there may be a
 * million. `eventIds` are those that were corrected.
 */
export async function showColleaguesChanges(
  eventIds: readonly number[],
): Promise<'shown' | 'late' | 'deleted'> {
  if (!recon.session) return 'late';
  const { id } = recon.session;
  const isSame = followReconSession();
  const [session, sources, store] = await Promise.all([
    api.reconSessionGet(id),
    api.reconSourceList(id),
    readParts(id, ['sources', 'clips', 'mapClips']),
  ]);
  const areSingle = stateOf(sources) === stateOf(recon.sources) && eventIds.length <= MOST_SINGLE_EVENTS;
  const storeEvents = areSingle ? () => {} : await readParts(id, ['events']);
  if (!isSame()) return 'late';
  if (!session) return 'deleted';
  recon.session = session;
  store();
  storeEvents();
  drawRecon('colleague');
  if (areSingle) for (const eventId of eventIds) await reloadEvent(eventId);
  return 'shown';
}

const stateOf = (sources: readonly ReconSource[]): string =>
  sources.map(({ id, updatedAt }) => `${id} ${updatedAt}`).join();

/** Reads one log again after a change of its clock, its order or its mapping: its row and its events. */
export async function reloadSource(sourceId: number): Promise<void> {
  if (!recon.session) return;
  const isSame = followReconSession();
  const { id } = recon.session;
  const [store, changed] = await Promise.all([readParts(id, ['sources']), readColumns(id, sourceId)]);
  if (!isSame()) return;
  store();
  holdChanged(changed, (row) => recon.events.sourceId[row] === sourceId);
}

/** Reads one event again after a correction, and returns its whole record; null if it is gone. */
export async function reloadEvent(eventId: number): Promise<ReconEvent | null> {
  if (!recon.session) return null;
  const isSame = followReconSession();
  const answer = await readEvents(recon.session.id, { eventId });
  const [event] = 'packed' in answer ? [] : answer;
  if (!event || !isSame()) return null;
  const values = {
    ...event,
    time: timeOf(event.reconTs) ?? Number.NaN,
    manualOrder: event.manualOrderOverride,
  };
  const changed = splitEventColumns(joinEventColumns(1, [values]).buffer);
  holdChanged(changed, (row) => recon.events.id[row] === eventId);
  return event;
}

function holdChanged(changed: ReconEventColumns, isReplaced: (row: number) => boolean): void {
  const precedences = new Map(recon.sources.map((source) => [source.id, source.sourcePrecedence]));
  const precedenceOf = (sourceId: number) => precedences.get(sourceId) ?? 0;
  holdEvents(replaceEvents(recon.events, { changed, isReplaced, precedenceOf }));
  drawRecon();
}

/** Returns what puts the records into the page's state, except for parts that have been read again meanwhile. */
async function readParts(sessionId: number, parts: readonly ReconPart[]): Promise<() => void> {
  const stores = await Promise.all(
    parts.map(async (part) => {
      const key = `${part} ${sessionId}`;
      const thisRead = {};
      newestReads.set(key, thisRead);
      const store = await readers[part](sessionId);
      return () => newestReads.get(key) === thisRead && store();
    }),
  );
  return () => {
    for (const store of stores) store();
  };
}

const readers: Readonly<Record<ReconPart, (sessionId: number) => Promise<() => void>>> = {
  async sources(sessionId) {
    const sources = await api.reconSourceList(sessionId);
    return () => Object.assign(recon, { sources });
  },
  async events(sessionId) {
    const events = await readColumns(sessionId);
    return () => holdEvents(events);
  },
  async clips(sessionId) {
    const clips = await api.reconClipList(sessionId);
    return () => Object.assign(recon, { clips });
  },
  async mapClips(sessionId) {
    const mapClips = await api.reconMapClipList(sessionId);
    return () => Object.assign(recon, { mapClips });
  },
};

/** Reads events after the reads before this one, since a small answer would otherwise overtake a large, older one. */
function readEvents(sessionId: number, wanted: ReconEventQuery) {
  const read = newestEventRead.then(() => api.reconEventList(sessionId, true, wanted));
  newestEventRead = read.catch(() => {});
  return read;
}

async function readColumns(sessionId: number, sourceId?: number): Promise<ReconEventColumns> {
  const answer = await readEvents(sessionId, { columns: true, ...(sourceId && { sourceId }) });
  if (!('packed' in answer)) throw new Error('The events could not be read.');
  return unpackReconEvents(answer);
}
