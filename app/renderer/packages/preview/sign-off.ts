/** The sign-off fields are never redrawn, so what is typed in them survives every render and a change of case. */
import { el } from '../../page/elements.ts';

const fields = () => [...el('view-export-preview').querySelectorAll<HTMLInputElement>('[data-exp-field]')];

export const collectExportSignoffValues = (): Readonly<Record<string, string>> =>
  Object.fromEntries(fields().map(({ dataset, value }) => [dataset.expField, value.trim()]));

/** Otherwise the next user's report would carry this user's job title and manager. */
export function clearExportSignoff(): void {
  for (const field of fields()) field.value = '';
}
