import { seenAfterRefusal } from '../cases/case-changes.ts';
import { changedMembers } from '../page/changed-members.ts';
import { confirmDiscard } from '../page/dialogs.ts';
import { make } from '../page/elements.ts';
import type { ListRow } from '../page/growing-list.ts';
import { onListUnsaved } from '../page/pending-edits.ts';
import { onOtherUser } from '../page/session.ts';
import { actionButton } from './entry-parts.ts';
import { type Entry, findEntry, openCaseId } from './workstream-changes.ts';

export type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
/** Trimmed field values by field name. */
export type Values = Readonly<Record<string, string>>;

export const fieldsOf = (form: HTMLElement): Field[] => [...form.querySelectorAll<Field>('[name]')];

/** Returns undefined, and shows the browser's message, if a date is half typed or impossible. */
export function readForm(form: HTMLElement): Values | undefined {
  const fields = fieldsOf(form);
  if (!fields.every((field) => field.reportValidity())) return undefined;
  return Object.fromEntries(fields.map(({ name, value }) => [name, value.trim()]));
}

/** Blocks edits and a second submit while the form is saved. After a failure the focus returns to where it was. */
export async function submitForm(form: HTMLElement, save: () => Promise<boolean>): Promise<boolean> {
  const focused = document.activeElement as HTMLElement;
  form.inert = true;
  const isSaved = await save().finally(() => {
    form.inert = false;
  });
  if (!isSaved) focused.focus();
  return isSaved;
}

/** A stored value that isn't among the choices becomes an extra option, so that saving leaves it as it is. */
export function choiceField(
  attributes: Parameters<typeof make>[1],
  choices: readonly string[],
  stored: string,
): HTMLElement {
  const options = (choices.includes(stored) ? choices : [...choices, stored]).map((value) =>
    make('option', { value, selected: value === stored }, value),
  );
  return make('select', attributes, ...options);
}

export const labelled = (label: string, field: HTMLElement): HTMLElement =>
  make('label', { class: 'field' }, make('span', { class: 'field-label' }, label), field);

/** Keeps the fields, so that their text can be copied, and says why it can't be saved. */
export function markDeleted(form: HTMLElement, noun: string): HTMLElement {
  if (form.querySelector('.banner')) return form;
  for (const button of form.querySelectorAll('button')) button.remove();
  const reason = `Another user has deleted this ${noun}, so your changes can't be saved. Copy what you want to keep.`;
  form.prepend(make('p', { class: 'banner tone-warning', role: 'alert' }, reason));
  (form.querySelector('.wkst-form-row') ?? form).append(
    actionButton(`close-${noun}`, { class: 'btn' }, 'Close'),
  );
  return form;
}

/**
 * The one open editor of a list. The same element is shown at every redraw, so its text and focus stay; it also
 * survives a filter, another case and a workstation lock.
 */
export function createRowEditor<Tab extends 'findings' | 'tasks'>(
  tab: Tab,
  redraw: () => void,
  openerOf: (id: number) => HTMLElement | null,
) {
  let open:
    | {
        readonly caseId: number | null;
        readonly id: number;
        readonly form: HTMLElement;
        readonly initial: Values;
        /** The entry that the user has begun to edit, with what a refusal has named since. */
        entry: Entry<Tab>;
        isRefused: boolean;
      }
    | undefined;
  onOtherUser(() => {
    open = undefined;
  });

  const isEdited = (): boolean =>
    open !== undefined && fieldsOf(open.form).some(({ name, value }) => value.trim() !== open?.initial[name]);
  onListUnsaved(() => isEdited() && 'changes to a finding or task');

  function close(id: number): void {
    if (open?.id !== id) return;
    open = undefined;
    redraw();
    if (document.activeElement === document.body) openerOf(id)?.focus({ preventScroll: true });
  }

  return {
    close,
    isOpen: (id: number): boolean => open?.id === id,
    /** The rows to draw below the entry: its editor, or none. */
    rowsFor(id: number): ListRow[] {
      const form = open?.id === id && open.form;
      return form ? [{ key: `editor-${id}`, draw: () => form }] : [];
    },
    /** The edited form of an entry that another user has deleted, or none. Its Close button is `close-<noun>`. */
    rowsOfDeleted(noun: 'finding' | 'task', entries: readonly { readonly id: number }[]): ListRow[] {
      if (!open || open.caseId !== openCaseId()) return [];
      const { id, form } = open;
      if (!isEdited() || entries.some((entry) => entry.id === id)) return [];
      return [{ key: `editor-${id}`, draw: () => markDeleted(form, noun) }];
    },
    /** Closes the entry's editor, or opens it and returns it. Asks before edits in the open one are dropped. */
    async toggle(
      entry: Entry<Tab>,
      build: (entry: Entry<Tab>) => HTMLElement,
    ): Promise<HTMLElement | undefined> {
      const { id } = entry;
      if (isEdited() && !(await confirmDiscard())) return undefined;
      if (open?.id === id) return void close(id);
      const form = build(entry);
      open = { caseId: openCaseId(), id, form, initial: readForm(form) ?? {}, entry, isRefused: false };
      redraw();
      form.scrollIntoView({ block: 'nearest' });
      return form;
    },
    /** Stores only the edited fields, so that another user's changes to the others are kept. */
    async save(store: (id: number, patch: Values, shown: object) => Promise<boolean>): Promise<void> {
      const values = open && readForm(open.form);
      if (!open || !values) return;
      const edited = open;
      const { id, form, initial, entry } = edited;
      const patch = changedMembers(values, initial) as Values;
      const now = edited.isRefused && findEntry(tab, id);
      if (now) {
        // A refusal that names a new title names no other change: those are still unseen.
        edited.entry =
          now.title === entry.title
            ? seenAfterRefusal<Entry<Tab>>(entry, now, ({ title }) => title)
            : { ...entry, title: now.title };
      }
      edited.isRefused =
        Object.keys(patch).length > 0 && !(await submitForm(form, () => store(id, patch, edited.entry)));
      if (!edited.isRefused) close(id);
    },
  };
}
