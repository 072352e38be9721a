/*
 * Draws the tasks in groups and answers the clicks that complete, reopen, edit and delete them. A
 * click on a row toggles its editor and a double click on a completed row reopens the task, so the
 * handlers depend on the click count and on `clickedTaskId` to know which task was meant.
 * `renderWorkstreamTasks` builds the rows from the tasks and the filter, and weaves in the rows
 * that `editor` supplies. `toggling` holds back a second change of a task while the first is still
 * running.
 */
import type { CaseTask } from '../../src/shared/cases/case-bundle.ts';
import { workstreamChannels } from '../../src/shared/channels/workstream.ts';
import { initials } from '../../src/shared/text.ts';
import { formatLocalDateLabel } from '../../src/shared/values/local-date.ts';
import { el, make } from '../page/elements.ts';
import { type ListRow, showRows } from '../page/growing-list.ts';
import { onMarkup } from '../page/markup.ts';
import { perform } from '../page/operations.ts';
import { qelRoleActions } from '../page/role-actions.ts';
import { gateOf } from '../page/role-gates.ts';
import { choiceField, createRowEditor, fieldsOf, labelled } from './entry-forms.ts';
import { actionButton, creationStamp, orEmptyState, priorityMark } from './entry-parts.ts';
import { deleteTask, entryAt, idAt, toggleTaskComplete, updateTask } from './workstream-changes.ts';
import { groupTasks, isTaskDone, isTaskOverdue, selectTasks } from './workstream-filters.ts';

const PRIORITIES = ['Critical', 'High', 'Medium', 'Low'];
const GATE = gateOf(workstreamChannels.tasksUpdate);

/**
 * The last function finds a task's row button by the id that `rowOf` gives it, so the two must
 * change together.
 */
const editor = createRowEditor(
  'tasks',
  () => perform('renderWorkstreamFull'),
  (id) => document.getElementById(`wkst-task-${id}`),
);
/** The tasks that are being completed or reopened. */
const toggling = new Set<number>();
/** The task under the first click of a double click. Rows can move before the second click lands. */
let clickedTaskId: number | undefined;

export const qelTaskListUi = Object.freeze({
  init(): void {
    onMarkup('data-bridge-action', {
      'complete-task': completeTask,
      'edit-task': answerRowClick,
      'save-task'(button) {
        // Takes the first field for the title, which relies on `editorOf` placing it before the
        // others.
        const [title] = fieldsOf(button.closest('.wkst-editor') as HTMLElement);
        // A blank title is not saved. The field gets the focus instead and the editor stays open.
        return title?.value.trim() ? editor.save(updateTask) : title?.focus();
      },
      async 'delete-task'(button) {
        const task = entryAt('tasks', button);
        // The editor closes only if the deletion went through, so a refused one leaves the user's
        // input in place.
        if (task && (await deleteTask(task))) editor.close(task.id);
      },
      'close-task': (button) => editor.close(idAt('tasks', button)),
    });
  },
});

/**
 * `detail` is the browser's click count: 1 for a single click, 2 for the second of a double click,
 * 0 for the keyboard. A single mouse click on the check of a completed task therefore does
 * nothing.
 */
async function completeTask(check: HTMLElement, { detail: clicks }: MouseEvent): Promise<void> {
  const task = entryAt('tasks', check);
  // If the row moves away and the second click lands on another task's row, `answerRowClick` finds
  // no match for it and ignores it.
  clickedTaskId = undefined;
  // A completed row moves away, so the second click of a double click would complete the next task.
  if (!task || clicks > 1) return;
  // The keyboard has no double click, so it reopens a task with the check button.
  if (!isTaskDone(task) || clicks === 0) await toggle(task);
}

async function answerRowClick(row: HTMLElement, { detail: clicks }: MouseEvent): Promise<void> {
  const task = entryAt('tasks', row);
  // Say the first click hits task 4 and opens its editor, which pushes the rows about. If the
  // second lands on task 9 with a count of 2, it is dropped, because 9 isn't the remembered task.
  if (!task || (clicks > 1 && task.id !== clickedTaskId)) return;
  clickedTaskId = task.id;
  await editor.toggle(task, editorOf);
  // Both clicks of a double click pass the editor's toggle above before the task is reopened. A
  // third quick click has a count of 3 and doesn't change the task again.
  if (clicks === 2 && isTaskDone(task)) await toggle(task);
}

async function toggle(task: CaseTask): Promise<void> {
  // Nothing is awaited between this check and the `add`, so two quick calls for one task can't
  // both get through.
  if (toggling.has(task.id) || !qelRoleActions.require('officer', 'update tasks')) return;
  toggling.add(task.id);
  // The mark is removed on failure as well, or the task could not be toggled again until the page
  // is reloaded.
  await toggleTaskComplete(task).finally(() => toggling.delete(task.id));
}

export function renderWorkstreamTasks(tasks: readonly CaseTask[], filter: string): void {
  // Forms left over from deleted tasks come first, outside the groups, since their tasks no longer
  // belong to one. Groups without tasks get no heading.
  const rows = [
    ...editor.rowsOfDeleted('task', tasks),
    ...Object.entries(groupTasks(selectTasks(tasks, filter))).flatMap(([name, group]) =>
      group.length ? rowsOfGroup(name, group) : [],
    ),
  ];
  const none =
    filter === 'all' ? 'No tasks yet. Click + Task above to add one.' : 'No tasks match the current filter.';
  // `rows` also holds what is left of deleted tasks, so the list can have content although no task
  // matches the filter.
  showRows(el('wkst-tasks'), orEmptyState(rows, 'list-check', none));
}

function rowsOfGroup(name: string, tasks: readonly CaseTask[]): ListRow[] {
  // The name has to equal the group's key in `groupTasks`, or the heading loses its warning
  // colour.
  const look = `section-label wkst-group${name === 'Overdue' ? ' tone-danger tone-text' : ''}`;
  // Whatever the editor has for a task follows directly after that task's row, so an open form
  // stays with it when the groups change.
  return [
    { key: name, draw: () => make('h3', { class: look }, name) },
    ...tasks.flatMap((task) => [{ key: task.id, draw: () => rowOf(task) }, ...editor.rowsFor(task.id)]),
  ];
}

/** The check button of a task. An element around it must carry `data-task-id`. */
export function taskCheck(task: CaseTask): HTMLElement {
  const isDone = isTaskDone(task);
  return actionButton('complete-task', {
    class: `checkbox task-check${isTaskOverdue(task) ? ' overdue' : ''}`,
    role: 'checkbox',
    'aria-checked': String(isDone),
    'aria-label': `Complete ${task.title}`,
    title: isDone ? 'Double-click task row to reopen' : 'Mark complete',
    ...GATE,
  });
}

function rowOf(task: CaseTask): HTMLElement {
  const { id, title, dueDate, completedAt, createdAt, assignee, priority } = task;
  const isDone = isTaskDone(task);
  const isLate = isTaskOverdue(task);
  // A completed task shows when it was finished in place of its due date.
  const when = isDone
    ? `Completed ${formatLocalDateLabel(completedAt)}`
    : `Due ${formatLocalDateLabel(dueDate) || 'No due date'}`;
  const who = assignee || 'Unassigned';
  const opener = actionButton(
    'edit-task',
    {
      class: 'wkst-task-body',
      id: `wkst-task-${id}`,
      title: isDone && 'Double-click to reopen task',
      'aria-expanded': String(editor.isOpen(id)),
    },
    make(
      'span',
      { class: 'list-row-body' },
      make('span', { class: 'wkst-title block' }, title),
      make(
        'span',
        { class: 'wkst-meta' },
        make('span', { class: isLate && 'tone-danger tone-text' }, when),
        createdAt ? ` · Created ${creationStamp(createdAt)}` : '',
      ),
    ),
    ...(isLate ? [make('span', { class: 'chip tone-danger' }, 'Overdue')] : []),
    make(
      'span',
      { class: 'comment-initials', role: 'img', title: who, 'aria-label': who },
      assignee ? initials(assignee) : 'U',
    ),
    priorityMark(priority),
  );
  // The check and the opener are siblings, so a click on the check isn't also a click on the
  // opener. Both find their task through the `data-task-id` around them.
  return make(
    'div',
    { class: `wkst-task${isDone ? ' done' : ''}`, 'data-task-id': id },
    taskCheck(task),
    opener,
  );
}

function editorOf({ id, title, dueDate, assignee, priority }: CaseTask): HTMLElement {
  const input = (name: string, value: string, more = {}) => make('input', { name, value, ...more, ...GATE });
  // The title must stay the first field, as saving checks that one. The date input accepts a plain
  // calendar day, hence only the first 10 characters of the due date, and a task without a
  // priority starts at "Medium".
  return make(
    'div',
    { class: 'wkst-editor wkst-task-editor', 'data-task-id': id },
    labelled('Title', input('title', title)),
    make(
      'div',
      { class: 'wkst-form-row' },
      labelled('Due date', input('dueDate', dueDate.slice(0, 10), { type: 'date' })),
      labelled('Assignee', input('assignee', assignee, { placeholder: 'Assignee' })),
      labelled('Priority', choiceField({ name: 'priority', ...GATE }, PRIORITIES, priority || 'Medium')),
      make('span', { class: 'spacer' }),
      actionButton(
        'delete-task',
        { class: 'btn btn-ghost', ...gateOf(workstreamChannels.tasksDelete) },
        'Delete',
      ),
      actionButton('save-task', { class: 'btn btn-primary', ...GATE }, 'Save'),
    ),
  );
}
