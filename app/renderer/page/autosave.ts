import { debounce } from './debounce.ts';
import { onSessionEnd } from './session.ts';

interface Options<Draft> {
  /** How long the user has to pause before their change is sent. */
  readonly pauseMs: number;
  /** Rejects when the host hasn't stored the draft. */
  readonly save: (caseId: number, draft: Draft) => Promise<unknown>;
  /** Tells the user. The draft waits for the next change or `flush`. */
  readonly onFailed: (error: unknown) => void;
}

/** Sends what the user edits to the case in which they edited it: one save after the other, and nothing is lost that fails. */
export function createAutosave<Draft>({ pauseMs, save, onFailed }: Options<Draft>) {
  let drafts = new Map<number, Draft>();
  let lastSave = Promise.resolve(true);
  /** Who types on meanwhile is saved at their next pause. */
  const saveAfterPause = debounce(() => saveNext(() => [...drafts]), pauseMs);
  /** Saves also what comes meanwhile. Answers whether everything is stored. */
  const flush = () => saveNext(() => drafts);

  function saveNext(waiting: () => Iterable<[caseId: number, draft: Draft]>): Promise<boolean> {
    lastSave = lastSave.then(() => saveDrafts(waiting()));
    return lastSave;
  }

  async function saveDrafts(waiting: Iterable<[caseId: number, draft: Draft]>): Promise<boolean> {
    const ofThisSession = drafts;
    for (const [caseId, draft] of waiting) {
      if (drafts !== ofThisSession) return false;
      try {
        await save(caseId, draft);
        if (ofThisSession.get(caseId) === draft) ofThisSession.delete(caseId);
      } catch (error) {
        if (drafts === ofThisSession) onFailed(error);
      }
    }
    return ofThisSession.size === 0;
  }

  // What was typed in an ended session is never sent under the next one.
  onSessionEnd(() => {
    drafts = new Map();
  });

  return {
    queue(caseId: number, draft: Draft): void {
      drafts.delete(caseId); // So that the turn of the new draft comes last, also while an older one is being saved.
      drafts.set(caseId, draft);
      saveAfterPause();
    },
    flush,
    /** Gives up all that isn't stored, once the save that is under way has ended. */
    async discard(): Promise<void> {
      const ofThisSession = drafts;
      await lastSave;
      ofThisSession.clear();
    },
    waiting: (): readonly [caseId: number, draft: Draft][] => [...drafts],
    /** What the user has typed and the host not yet stored. */
    draftOf: (caseId: number): Draft | undefined => drafts.get(caseId),
  };
}
