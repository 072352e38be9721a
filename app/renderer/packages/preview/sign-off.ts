/** The sign-off fields. They are never redrawn, so what is typed in them survives every render. */
import { el } from '../../page/elements.ts';

type Values = Readonly<Record<string, string>>;

/** What was typed for each case, until another user signs in. */
const typed = new Map<number, Values>();
let shownCaseId: number | undefined;

const fields = () => [...el('view-export-preview').querySelectorAll<HTMLInputElement>('[data-exp-field]')];

export const collectExportSignoffValues = (): Values =>
  Object.fromEntries(fields().map(({ dataset, value }) => [dataset.expField, value.trim()]));

/** Shows what was typed for this case. Nobody has signed a new one: its fields are empty. */
export function showSignoffOf(caseId: number): void {
  if (caseId === shownCaseId) return;
  if (shownCaseId !== undefined) typed.set(shownCaseId, collectExportSignoffValues());
  shownCaseId = caseId;
  fill(typed.get(caseId));
}

/** Otherwise the next user's report would carry this user's job title and manager. */
export function clearExportSignoff(): void {
  typed.clear();
  shownCaseId = undefined;
  fill({});
}

function fill(values: Values = {}): void {
  for (const field of fields()) field.value = values[field.dataset.expField ?? ''] ?? '';
}
