import { onOtherUser } from '../page/session.ts';

/** What stands in fields, by their ids. */
type Texts = Readonly<Record<string, string>>;

/**
 * Keeps what users type into fields of a case until it is stored: while another case is open, and while the workstation
 * is locked. Fields that they leave alone show what is stored, also when others change it.
 */
export function createFieldDrafts() {
  const drafts = new Map<number, Texts>();
  onOtherUser(() => drafts.clear());

  const typedIn = (caseId: number): Texts => drafts.get(caseId) ?? {};
  return {
    typedIn,
    keep(caseId: number, { id, value }: HTMLInputElement): void {
      drafts.set(caseId, { ...typedIn(caseId), [id]: value });
    },
    show(caseId: number, field: HTMLInputElement, stored: string): void {
      const text = typedIn(caseId)[field.id] ?? stored;
      // A date or number that is only half typed has no value yet, and would lose what is there.
      if (field.value !== text) field.value = text;
    },
    /** What has been typed since stays. */
    forget(caseId: number, stored: Texts): void {
      const left = Object.entries(typedIn(caseId)).filter(([id, text]) => text !== stored[id]);
      drafts.set(caseId, Object.fromEntries(left));
    },
  };
}
