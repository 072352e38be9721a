import { onFindKept } from './pending-edits.ts';
import { onOtherUser } from './session.ts';

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
/** By the ids of the fields, in their order. */
type Texts = ReadonlyMap<string, string>;

const FIELDS = ':is(input:not([type="password"]), select, textarea)[id]';

interface TypedText {
  readonly text: string;
  /** What the field showed before. */
  readonly before: string;
  /** Whether it is an entry of a list, which is quickly chosen again. */
  readonly isChoice: boolean;
}

/** What was typed into dialogs that a workstation lock has closed, by what the text is about and the field's id. */
const drafts = new Map<string, ReadonlyMap<string, TypedText>>();
onOtherUser(() => drafts.clear());
onFindKept(() => [...drafts.values()].some((typed) => [...typed.values()].some(isWritten)));

const isWritten = ({ text, before, isChoice }: TypedText): boolean =>
  !isChoice && text.trim() !== before.trim();

const fieldsOf = (dialog: HTMLElement): Field[] => [...dialog.querySelectorAll<Field>(FIELDS)];

export const readTexts = (dialog: HTMLElement): Texts =>
  new Map(fieldsOf(dialog).map(({ id, value }) => [id, value]));

/** Keeps what differs from the texts that the dialog showed first. */
export function keepDraft(about: string, dialog: HTMLElement, shownFirst: Texts): void {
  const typed = fieldsOf(dialog)
    .map((field) => {
      const { id, value: text } = field;
      const isChoice = field instanceof HTMLSelectElement;
      return [id, { text, before: shownFirst.get(id) ?? '', isChoice }] as const;
    })
    .filter(([, { text, before }]) => text !== before);
  if (typed.length) drafts.set(about, new Map(typed));
}

/**
 * Types the kept text again, field by field: a choice may bring the fields that follow it. A field in which a colleague
 * has stored something else meanwhile shows that. Returns what was typed there.
 */
export function restoreDraft(about: string, beforeTyping: (field: Field) => void): string {
  const typed = drafts.get(about) ?? [];
  const left: string[] = [];
  drafts.delete(about);
  for (const [id, { text, before }] of typed) {
    const field = document.getElementById(id) as Field | null;
    if (field?.value === text) continue;
    if (field?.value !== before) {
      left.push(nameText(text, field));
      continue;
    }
    beforeTyping(field);
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  return left.join('\n');
}

/** "Role: Officer", as the user has seen it. */
function nameText(text: string, field: Field | null): string {
  const options = field instanceof HTMLSelectElement ? [...field.options] : [];
  const shown = options.find(({ value }) => value === text)?.text ?? text;
  const label = field?.labels?.[0]?.textContent.trim();
  return label ? `${label}: ${shown}` : shown;
}

/** To be called when the text has been stored after all, since its request outlasts the lock. */
export const dropDraft = (about: string): void => void drafts.delete(about);
