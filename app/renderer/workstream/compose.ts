import { createFieldDrafts } from '../cases/field-drafts.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { revealRow } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, onCaseSections } from '../page/open-case.ts';
import { onFindKept, onListUnsaved } from '../page/pending-edits.ts';
import { type Field, fieldsOf, readForm, type Values } from './entry-forms.ts';
import { addComment, addFinding, addTask } from './workstream-changes.ts';
import type { WorkstreamTab } from './workstream-filters.ts';

interface ComposeForm {
  add(values: Values): Promise<boolean>;
  /** The fields that are emptied after an add; the others keep their values for the next entry. */
  readonly emptied: readonly string[];
  /** The warning for an empty first field. */
  readonly required?: string;
  readonly afterAdd?: () => void;
}

const findingOf = ({ title = '', description = '', severity = '', status = '' }: Values) => ({
  title,
  description,
  severity,
  status,
});
const taskOf = ({ title = '', dueDate = '', priority = '', assignee = '' }: Values) => ({
  title,
  dueDate,
  priority,
  assignee,
});
const COMMENT: ComposeForm = { add: ({ body = '' }) => addComment(body), emptied: ['body'] };

/** The add forms by their ids: three beside the case, three in the Workstream view. */
const FORMS: Readonly<Record<string, ComposeForm>> = {
  'ws-quick-finding': {
    add: (values) => addFinding(findingOf(values), { failurePrefix: 'Failed: ', success: 'Finding added' }),
    emptied: ['title'],
  },
  'ws-quick-task': {
    add: (values) => addTask(taskOf(values), { failurePrefix: 'Failed: ', success: 'Task added' }),
    emptied: ['title'],
  },
  'ws-quick-comment': COMMENT,
  'finding-compose': {
    add: (values) => addFinding(findingOf(values), { failurePrefix: 'Failed to add finding: ' }),
    emptied: ['title', 'description'],
    required: 'Finding title is required',
    afterAdd: () => revealAdded('findings'),
  },
  'task-compose': {
    add: (values) => addTask(taskOf(values), { failurePrefix: 'Failed to add task: ' }),
    emptied: ['title', 'dueDate', 'assignee'],
    required: 'Task title is required',
    afterAdd: () => revealAdded('tasks'),
  },
  'comment-compose': {
    ...COMMENT,
    afterAdd: () => revealAdded('comments'),
  },
};

let context: Pick<PageContext, 'state' | 'showToast'>;
const drafts = createFieldDrafts();
/** The forms whose entry is being stored. The second press of a double click finds them empty. */
const sending = new Set<string>();

/** The forms that add findings, tasks and comments. Their text belongs to the case in which it was typed. */
export const qelWorkstreamComposeUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseSections(
      (bundle) => [bundle.case.id],
      (bundle) => showDrafts(bundle.case.id),
    );
    onListUnsaved(() => hasUnsentEntry() && 'findings, tasks or comments that were not added');
    onFindKept(hasLongText);
    onMarkup('data-qel-input', {
      'keep-workstream-draft'(field: HTMLInputElement) {
        const { bundle } = context.state;
        if (bundle) drafts.keep(bundle.case.id, field);
      },
    });
    onMarkup('data-qel-keydown', {
      'add-on-enter'(field, event) {
        if (event.key !== 'Enter' || event.isComposing) return;
        event.preventDefault();
        formOf(field).querySelector<HTMLElement>('[data-qel-action="add-to-workstream"]')?.click();
      },
    });
    onMarkup('data-qel-action', {
      'add-to-workstream': (button) => submit(formOf(button)),
      'toggle-finding-form': (button) => toggleForm(el('finding-compose'), button),
      'toggle-task-form': (button) => toggleForm(el('task-compose'), button),
    });
  },
});

function hasUnsentEntry(): boolean {
  const texts = Object.keys(FORMS).map((id) => fieldsOf(el(id))[0]?.id ?? '');
  return drafts.all().some((draft) => texts.some((id) => draft[id]?.trim()));
}

/** Such as the description of a finding that has no title yet. */
function hasLongText(): boolean {
  const fields = Object.keys(FORMS).flatMap((id) => [...el(id).querySelectorAll('textarea')]);
  return drafts.all().some((draft) => fields.some(({ id }) => draft[id]?.trim()));
}

const formOf = (control: HTMLElement) => control.closest('.ws-compose') as HTMLElement;

const presetOf = (field: Field): string => field.querySelector<HTMLOptionElement>('[selected]')?.value ?? '';

/** The case for which `showDrafts` has opened and closed the forms. */
let shownCaseId: number | null = null;

function showDrafts(caseId: number): void {
  for (const field of Object.keys(FORMS).flatMap((id) => fieldsOf(el(id)))) {
    drafts.show(caseId, field as HTMLInputElement, presetOf(field));
  }
  if (shownCaseId === caseId) return;
  shownCaseId = caseId;
  for (const form of [el('finding-compose'), el('task-compose')]) {
    const { emptied } = FORMS[form.id] as ComposeForm;
    showForm(
      form,
      fieldsOf(form).some(({ name, value }) => emptied.includes(name) && value.trim()),
    );
  }
}

function showForm(form: HTMLElement, isShown: boolean): void {
  form.hidden = !isShown;
  el(`${form.id}-toggle`).ariaExpanded = String(isShown);
}

/** The form stays open after an entry. Whoever presses its button for the next one must not close it by that. */
function toggleForm(form: HTMLElement, button: HTMLElement): void {
  showForm(form, !form.contains(button));
  if (form.hidden) el(`${form.id}-toggle`).focus();
  else fieldsOf(form)[0]?.focus();
}

/** A new task or comment stands behind all older ones, perhaps far below. */
function revealAdded(tab: WorkstreamTab): void {
  const ids = context.state.bundle?.[tab].map(({ id }) => id) ?? [];
  revealRow(el(`wkst-${tab}`), Math.max(...ids))?.classList.add('active');
}

async function submit(form: HTMLElement): Promise<void> {
  const { add, emptied, required, afterAdd } = FORMS[form.id] as ComposeForm;
  const { bundle } = context.state;
  const values = readForm(form);
  if (!bundle || !values || form.hidden) return;
  const fields = fieldsOf(form);
  fields[0]?.focus();
  if (!fields[0]?.value.trim()) {
    if (required && !sending.has(form.id)) context.showToast(required, 'warning');
    return;
  }
  const isCurrent = followCase();
  const entry = fields.filter(({ name }) => emptied.includes(name)) as HTMLInputElement[];
  // The form stays open: its user may already be typing the next entry.
  sending.add(form.id);
  const isStored = await drafts.send(bundle.case.id, entry, () => add(values));
  sending.delete(form.id);
  if (isStored && isCurrent()) afterAdd?.();
}
