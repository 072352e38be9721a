import type { MergedText } from '../../src/shared/cases/note-merge.ts';

interface Options<Key> {
  /** What its user has typed and the host hasn't stored yet. */
  readonly typed: (key: Key) => string | undefined;
  /** Without it, the host refuses a text that another user has changed meanwhile. */
  readonly merging?: {
    /** `reconcileTexts`, or `reconcileNotes` for a text with markup. */
    readonly merge: (before: string, theirs: string, mine: string) => MergedText;
    /** Shows a text that holds another user's words, too. With `isUnsaved`, it also holds some that wait to be saved. */
    readonly adopt: (key: Key, text: string, isUnsaved: boolean) => void;
    readonly tell: (key: Key, hasConflict: boolean) => void;
  };
}

/**
 * Texts that save themselves while other users may change them, too: the notes of a case, a file, a map item. With each
 * save, the host gets the stored text that the page's own began with, and merges what others have written since.
 *
 * It has neither fields nor timers: `createAutosave` keeps what is typed, and its `save` calls this one's.
 */
export function createSharedText<Key>({ typed, merging }: Options<Key>) {
  /** The stored text that each text on the page began with. */
  const bases = new Map<Key, string>();
  /** Texts under way to the host. What a closing window sends after them replaces these. */
  const sent = new Map<Key, string>();
  /** The text that the next save replaces: the one under way, or the stored one that the page's own began with. */
  const baseOf = (key: Key): string | undefined => sent.get(key) ?? bases.get(key);

  return {
    baseOf,
    /** Call it at each redraw with the stored text. Returns the one to show: what is being typed stays. */
    show(key: Key, stored: string): string {
      const text = typed(key);
      if (text === undefined) bases.set(key, stored);
      return text ?? stored;
    },
    /** `send` passes `expected` to the host, and resolves to what is stored now. Returns the stored text. */
    async save(
      key: Key,
      text: string,
      send: (expected: string | undefined) => Promise<MergedText>,
    ): Promise<string> {
      const expected = baseOf(key);
      sent.set(key, text);
      const { text: stored, hasConflict } = await send(expected).finally(() => {
        if (sent.get(key) === text) sent.delete(key);
      });
      bases.set(key, text);
      if (!merging || stored === text) return stored;
      const now = typed(key);
      // While the workstation is locked, nothing can be merged into what has been typed since: that still follows `text`.
      const both = now === undefined ? undefined : merging.merge(text, stored, now);
      if (both) {
        bases.set(key, stored);
        merging.adopt(key, both.text, now !== text);
      }
      merging.tell(key, hasConflict || both?.hasConflict === true);
      return stored;
    },
    /** The next `show` begins anew, and a save before it replaces whatever is stored. */
    forget(key: Key): void {
      bases.delete(key);
    },
  };
}
