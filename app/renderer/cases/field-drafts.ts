import { followCase } from '../page/open-case.ts';
import { onOtherUser } from '../page/session.ts';

/** Field values by field id. */
type Texts = Readonly<Record<string, string>>;
type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * Keeps the text typed into a case's fields until it is stored, also while another case is open or the workstation is
 * locked. Fields without a draft show the stored value.
 */
export function createFieldDrafts() {
  const drafts = new Map<number, Texts>();
  onOtherUser(() => drafts.clear());

  const typedIn = (caseId: number): Texts => drafts.get(caseId) ?? {};

  /** Drops the drafts that equal the given texts; text typed since then is kept. */
  function forget(caseId: number, stored: Texts): void {
    const left = Object.entries(typedIn(caseId)).filter(([id, text]) => text !== stored[id]);
    drafts.set(caseId, Object.fromEntries(left));
  }

  const show = (caseId: number, field: TextField, stored: string): void => showAsOne(caseId, [field, stored]);

  /** For fields that are one value, such as a date and its time: all show what was typed, or all what is stored. */
  function showAsOne(
    caseId: number,
    ...fields: readonly (readonly [field: TextField, stored: string])[]
  ): void {
    const typed = typedIn(caseId);
    const texts = fields.map(([{ id }, stored]) => typed[id] ?? stored);
    if (fields.every(([, stored], index) => texts[index] === stored)) {
      forget(caseId, Object.fromEntries(fields.map(([{ id }, stored]) => [id, stored])));
    }
    for (const [index, [field]] of fields.entries()) {
      const text = texts[index] ?? '';
      // A half-typed date has the value '', and setting that value would clear the field.
      if (field.value !== text) field.value = text;
    }
  }

  return {
    typedIn,
    /** The drafts of all cases. */
    all: (): readonly Texts[] => [...drafts.values()],
    hasAny: (): boolean => [...drafts.values()].some((typed) => Object.keys(typed).length > 0),
    forget,
    keep(caseId: number, ...fields: readonly TextField[]): void {
      const typed = Object.fromEntries(fields.map(({ id, value }) => [id, value]));
      drafts.set(caseId, { ...typedIn(caseId), ...typed });
    },
    show,
    showAsOne,
    /**
     * Empties the fields of a new entry at once, so that the next one can be typed while this one is stored. If it can't
     * be stored, its text comes back, before what was typed since.
     */
    async send(
      caseId: number,
      fields: readonly TextField[],
      store: () => Promise<boolean>,
    ): Promise<boolean> {
      const isCurrent = followCase();
      const sent = fields.map((field) => [field, field.value] as const);
      const storing = store();
      for (const field of fields) {
        forget(caseId, { [field.id]: field.value });
        field.value = '';
      }
      if (await storing) return true;
      for (const [field, text] of sent) {
        const texts = joined(field, text, typedIn(caseId)[field.id] ?? '');
        drafts.set(caseId, { ...typedIn(caseId), [field.id]: texts });
        if (isCurrent()) show(caseId, field, '');
      }
      return false;
    },
  };
}

function joined(field: TextField, sent: string, typedSince: string): string {
  if (!sent || !typedSince) return sent || typedSince;
  if (field.type === 'date') return typedSince;
  return sent + (field.type === 'textarea' ? '\n' : ', ') + typedSince;
}
