import { codeOf } from '../../src/shared/errors.ts';
import { debounce } from './debounce.ts';
import { createEvent } from './event.ts';
import { isPageClosing, onFindKept, onListUnsaved } from './pending-edits.ts';
import { onOtherUser, onSessionEnd, onSessionStart } from './session.ts';

const RETRY_MS = 10_000;

interface Options<Draft> {
  /** A plural noun for the edited texts: "notes"; a function where it depends on what isn't stored yet. */
  readonly what: string | ((drafts: readonly Draft[]) => string);
  /** How long the user has to pause before a draft is sent. */
  readonly pauseMs: number;
  /** Rejects when the host hasn't stored the draft, or returns `GIVEN_UP`. The key is the id of the edited record. */
  readonly save: (key: number, draft: Draft) => Promise<unknown>;
  /** Tells the user. Not called again when an automatic retry fails. */
  readonly onFailed: (error: unknown) => void;
}

/** The refused drafts and why they were refused, by key; one map for each autosave. */
const allRefused: Map<number, unknown>[] = [];
const refusalsChanged = createEvent();

/**
 * Runs when `isRefused` may have changed for any autosave, and when a refused draft is tried again: the place to show
 * or hide "Not saved".
 */
export const onRefusalsChanged = refusalsChanged.on;
export const hasRefusedEdits = (): boolean => allRefused.some(({ size }) => size > 0);

/** The code with which `save` rejects a draft that its user hasn't finished typing. */
export const UNFINISHED = 'QEL_DRAFT_UNFINISHED';

/** What `save` returns for a draft whose record is gone, once the user knows. */
export const GIVEN_UP = Symbol('given up');

const savedAfterAll = createEvent();
/** Runs when a draft has been stored that the host had refused before. */
export const onSavedAfterAll = savedAfterAll.on;

const recordsReplaced = createEvent();

/** Call it when the records that the drafts belong to are gone for good. No draft of any editor is sent any more. */
export const dropAllDrafts = recordsReplaced.emit;

/**
 * Saves drafts after a pause, one after the other. A refused draft is kept and retried every ten seconds; meanwhile the
 * top bar shows "Not saved" and the window asks before it closes (`refused-edits.ts`). Drafts outlast a locked
 * workstation, but are only ever sent for the user who typed them.
 */
export function createAutosave<Draft>({ what, pauseMs, save, onFailed }: Options<Draft>) {
  type Entries = Iterable<[key: number, draft: Draft]>;
  let drafts = new Map<number, Draft>();
  /** The drafts of the last session, until the next sign-in shows whether its user is back. */
  let suspended = new Map<number, Draft>();
  const refused = new Map<number, unknown>();
  allRefused.push(refused);
  const nameUnsaved = () => (typeof what === 'string' ? what : what([...drafts.values()]));
  onListUnsaved(() => [...drafts.keys()].some((key) => refused.has(key)) && nameUnsaved());
  let savingKey: number | undefined;
  let lastSave = Promise.resolve(true);
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  /** Text typed during a save is saved at the next pause. */
  const saveAfterPause = debounce(() => saveNext(() => [...drafts], onFailed), pauseMs);

  function saveNext(entries: () => Entries, report?: typeof onFailed): Promise<boolean> {
    lastSave = lastSave.then(() => saveDrafts(entries(), report));
    return lastSave;
  }

  async function saveDrafts(entries: Entries, report?: typeof onFailed): Promise<boolean> {
    const ofThisSession = drafts;
    for (const [key, draft] of entries) {
      if (drafts !== ofThisSession) return false;
      if (drafts.get(key) !== draft) continue; // Discarded or typed further while others were saved.
      savingKey = key;
      if (refused.has(key)) refusalsChanged.emit();
      try {
        const answer = await save(key, draft).finally(() => {
          savingKey = undefined;
        });
        if (ofThisSession.get(key) === draft) ofThisSession.delete(key);
        const reason = refused.get(key);
        if (refused.delete(key)) {
          updateRefusals();
          if (answer !== GIVEN_UP && codeOf(reason) !== UNFINISHED) savedAfterAll.emit();
        }
      } catch (error) {
        if (drafts !== ofThisSession) return false;
        const isCaseGone = codeOf(error) === 'QEL_CASE_NOT_FOUND'; // No retry can succeed.
        if (isCaseGone) {
          drafts.delete(key);
          refused.delete(key);
        } else refused.set(key, error);
        updateRefusals();
        (isCaseGone ? onFailed : report)?.(error);
      }
    }
    return ofThisSession.size === 0;
  }

  function updateRefusals(): void {
    clearTimeout(retryTimer);
    const refusedDrafts = () => [...drafts].filter(([key]) => refused.has(key));
    if (refusedDrafts().length) retryTimer = setTimeout(() => saveNext(refusedDrafts), RETRY_MS);
    refusalsChanged.emit();
  }

  onSessionEnd(() => {
    if (drafts.size) suspended = drafts;
    drafts = new Map();
    updateRefusals();
  });
  onOtherUser(() => suspended.clear());
  onFindKept(() => suspended.size > 0);
  recordsReplaced.on(() => {
    drafts = new Map();
    refused.clear();
    updateRefusals();
  });
  onSessionStart(() => {
    drafts = new Map(suspended);
    suspended = new Map();
    refused.clear();
    for (const key of drafts.keys()) refused.set(key, undefined);
    updateRefusals();
  });

  return {
    nameUnsaved,
    queue(key: number, draft: Draft): void {
      drafts.delete(key); // Moves the key to the end, so that a running flush still reaches the new draft.
      drafts.set(key, draft);
      saveAfterPause();
    },
    /** Saves all drafts now, including those queued meanwhile. Returns whether all are stored. */
    async flush(): Promise<boolean> {
      if (!isPageClosing()) return saveNext(() => drafts, onFailed);
      // A closing page gets no more answers, so no draft can wait for the save before it.
      await Promise.all([...drafts].map(([key, draft]) => save(key, draft)));
      return true;
    },
    /** Drops all drafts, once the running save has ended. */
    async discard(): Promise<void> {
      const ofThisSession = drafts;
      await lastSave;
      ofThisSession.clear();
      if (drafts === ofThisSession) refused.clear();
      updateRefusals();
    },
    /** Drops one draft and returns true; false while it is being saved, and when there is none. */
    discardDraft(key: number): boolean {
      if (savingKey === key || !drafts.delete(key)) return false;
      refused.delete(key);
      updateRefusals();
      return true;
    },
    waiting: (): readonly [key: number, draft: Draft][] => [...drafts],
    /** Text that the user has typed and the host hasn't stored yet. */
    draftOf: (key: number): Draft | undefined => drafts.get(key),
    /** Whether the last attempt to save this record's draft failed. */
    isRefused: (key: number): boolean => refused.has(key),
    /** What the last attempt failed with; undefined where another session made it. */
    refusalOf: (key: number): unknown => refused.get(key),
    isSaving: (key: number): boolean => savingKey === key,
  };
}
