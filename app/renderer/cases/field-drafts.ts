import { onOtherUser } from '../page/session.ts';

/** Field values by field id. */
type Texts = Readonly<Record<string, string>>;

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

  return {
    typedIn,
    /** The drafts of all cases. */
    all: (): readonly Texts[] => [...drafts.values()],
    hasAny: (): boolean => [...drafts.values()].some((typed) => Object.keys(typed).length > 0),
    forget,
    keep(caseId: number, { id, value }: HTMLInputElement): void {
      drafts.set(caseId, { ...typedIn(caseId), [id]: value });
    },
    show(caseId: number, field: HTMLInputElement, stored: string): void {
      forget(caseId, { [field.id]: stored });
      const text = typedIn(caseId)[field.id] ?? stored;
      // A half-typed date has the value '', and setting that value would clear the field.
      if (field.value !== text) field.value = text;
    },
  };
}
