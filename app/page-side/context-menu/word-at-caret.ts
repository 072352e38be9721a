export interface WordAtCaret {
  readonly text: string;
  /** Replaces the word as typing would, so that the page sees an `input` event and Undo works. */
  replaceWith(replacement: string): void;
}

/** Longer runs of letters are hashes and the like. */
const LONGEST_WORD = 40;
const SPELLED_WORD = /^\p{Script=Latin}[\p{Script=Latin}\p{M}'’]+$/u;

/** The word that the caret is in, or that is selected. A right-click has moved the caret to the pointer. */
export function wordAtCaret(field: HTMLElement): WordAtCaret | undefined {
  if (!field.spellcheck) return undefined;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    if (!['text', 'search', 'textarea'].includes(field.type)) return undefined;
    const { value, selectionStart, selectionEnd } = field;
    return findWord(value, selectionStart ?? 0, selectionEnd ?? 0, (start, end) =>
      field.setSelectionRange(start, end),
    );
  }
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  const node = range?.startContainer;
  if (!range || !(node instanceof Text) || node !== range.endContainer) return undefined;
  return findWord(node.data, range.startOffset, range.endOffset, (start, end) =>
    selection?.setBaseAndExtent(node, start, node, end),
  );
}

function findWord(
  text: string,
  from: number,
  to: number,
  select: (start: number, end: number) => void,
): WordAtCaret | undefined {
  const segments = new Intl.Segmenter('en', { granularity: 'word' }).segment(text);
  // The caret may stand right after the word.
  const word = [segments.containing(from), segments.containing(from - 1)].find((one) => one?.isWordLike);
  if (!word || word.segment.length > LONGEST_WORD || !SPELLED_WORD.test(word.segment)) return undefined;
  const end = word.index + word.segment.length;
  if (text.slice(end, Math.max(end, to)).trim()) return undefined; // More than this word is selected.
  return {
    text: word.segment,
    replaceWith(replacement) {
      select(word.index, end);
      document.execCommand('insertText', false, replacement);
    },
  };
}
