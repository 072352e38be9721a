/*
 * Changes tasks, findings and comments in a test database and checks both the stored records and
 * the audit rows that the changes leave. `openWork` merges the three repositories over one unit,
 * so they share a database and its log. Cases 1 and 2 can be changed, while case 3 is archived and
 * refuses changes. Each test opens its own database, so ids start again at 1.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { localDateOf, startOfLocalDate } from '../../shared/values/local-date.ts';
import { openTestDatabase } from '../test-database.ts';
import { createComments } from './comments.ts';
import { createFindings } from './findings.ts';
import { createTasks } from './tasks.ts';

function openWork() {
  const { db, unit, audit } = openTestDatabase(
    {},
    { status: 'In Review' },
    { status: 'Archived', archived: 1 },
  );
  const lastRow = () =>
    db.prepare('SELECT * FROM logs ORDER BY id DESC').get() as { level: string; meta_json: string };
  return { db, audit, lastRow, ...createTasks(unit), ...createFindings(unit), ...createComments(unit) };
}

const today = localDateOf(new Date());
const yesterday = localDateOf(startOfLocalDate(today, -1));

test('a task is overdue from the day after its due date, until it is done', () => {
  const { db, addTask, updateTask, listOverdueTasks, countOverdueTasks } = openWork();
  const add = (title: string, dueDate: string) => addTask(1, { title, dueDate }, 'Ana');
  // Spaces around the date don't keep the task from being listed.
  add('late', ` ${yesterday} `);
  add('longer late', '2020-01-31');
  add('today', today);
  add('whenever', '');
  updateTask(1, add('done', yesterday), { status: 'Done', completedAt: new Date().toISOString() }, 'Ana');
  // Written by SQL, because `addTask` refuses an archived case and a due date that isn't a date.
  // Neither task may appear in the list or the count.
  db.exec(
    `INSERT INTO tasks (case_id, title, due_date) VALUES (3, 'archived', '${yesterday}'), (1, 'unreadable', 'soon')`,
  );
  // The earliest due date comes first, though that task was added second.
  assert.deepEqual(
    listOverdueTasks().map(({ title, case_no }) => [title, case_no]),
    [
      ['longer late', 'CASE-1'],
      ['late', 'CASE-1'],
    ],
  );
  // The argument limits the list: 1 gives one of the two tasks, 0 gives both.
  assert.deepEqual([countOverdueTasks(), listOverdueTasks(1).length, listOverdueTasks(0).length], [2, 1, 2]);
});

describe('a patch of a task', () => {
  const stored = {
    title: 'Call',
    due_date: '2026-02-01',
    status: 'Done',
    completed_at: '2026-01-01T00:00:00.000Z',
  };
  // An empty due date is stored as null and an empty title as it is, and both count as cleared. An
  // empty `completedAt` and a null title change nothing, but the audit row still holds the patch.
  // `was` uses the names of the patch, not those of the columns.
  const rows: [patch: object, changed: object, was?: object, cleared?: string][] = [
    [{ status: 'Open' }, { status: 'Open' }, { status: 'Done' }],
    [{ title: '', other: 1 }, { title: '' }, { title: 'Call' }, 'title'],
    [{ dueDate: '' }, { due_date: null }, { dueDate: stored.due_date }, 'dueDate'],
    [{ dueDate: ' 2026-03-01 ' }, { due_date: '2026-03-01' }, { dueDate: stored.due_date }],
    [{ completedAt: '', title: null }, {}],
    [{ completedAt: null }, { completed_at: null }, { completedAt: stored.completed_at }, 'completedAt'],
  ];
  for (const [patch, changed, was, cleared] of rows) {
    test(JSON.stringify(patch), () => {
      const { db, updateTask, lastRow } = openWork();
      // Direct SQL fixes the completion time and adds no audit row, so the newest row is the one
      // of the update.
      db.exec(`INSERT INTO tasks (case_id, title, due_date, status, completed_at)
        VALUES (1, '${stored.title}', '${stored.due_date}', '${stored.status}', '${stored.completed_at}')`);
      updateTask(1, 1, patch, 'Ana');
      const row = db.prepare('SELECT title, due_date, status, completed_at FROM tasks').get();
      assert.deepEqual(row, { ...stored, ...changed });
      // Keys without a value are left out, as strict equality tells an undefined key from one that
      // the parsed JSON lacks.
      const meta = { taskId: 1, patch, ...(was && { was }), ...(cleared && { cleared: [cleared] }) };
      assert.deepEqual(JSON.parse(lastRow().meta_json), meta);
    });
  }
});

test('what is refused leaves no trace', () => {
  const work = openWork();
  // The task and the comment belong to case 2, so requests for them through case 1 must fail.
  const taskId = work.addTask(2, { title: 'Call' }, 'Ana');
  const commentId = work.addComment(2, { body: 'Seen' }, 'Ana');
  const before = work.audit();
  const refusals: [work: () => unknown, message: RegExp][] = [
    [() => work.addTask(1, { title: ' ' }, 'Ana'), /Task title required/],
    [() => work.addTask(1, { title: 'x', dueDate: '2025-02-30' }, 'Ana'), /due date must be a valid date/],
    [() => work.updateTask(2, taskId, { dueDate: '30/01/2025' }, 'Ana'), /due date must be a valid date/],
    [
      () => work.updateTask(1, taskId, { completedAt: null, dueDate: '' }, 'Ana'),
      /Task not found in the requested case/,
    ],
    [() => work.deleteTask(1, taskId, 'Ana'), /Task not found in the requested case/],
    [() => work.addFinding(1, {}, 'Ana'), /Finding title required/],
    [() => work.updateFinding(1, 1, {}, 'Ana'), /Finding not found/],
    [() => work.addComment(1, { body: '\n' }, 'Ana'), /Comment body required/],
    [() => work.addComment(1, { body: 'x', replyTo: commentId }, 'Ana'), /Reply target not found/],
    [() => work.deleteComment(1, commentId, 'Ana'), /Comment not found/],
    [() => work.addTask(3, { title: 'x' }, 'Ana'), /Archived cases are read-only/],
  ];
  for (const [refused, message] of refusals) assert.throws(refused, message);
  assert.deepEqual(work.audit(), before);
  // Still the one task and the one comment from the start.
  assert.equal(work.listTasks(2).length + work.listComments(2).length, 2);
});

test('nothing is deleted that another user has changed since it was shown', () => {
  const work = openWork();
  const taskId = work.addTask(1, { title: 'Call' }, 'Ana');
  work.updateTask(1, taskId, { title: 'Call the lab' }, 'Ben');
  // The deletion is refused when the given time differs from the stored one. A fixed text differs
  // whatever the clock says, whereas two changes in the same millisecond could share a time.
  assert.throws(
    () => work.deleteTask(1, taskId, 'Ana', { updatedAt: 'earlier' }),
    /“Call the lab” has changed \(Ben, .*Task updated: Call the lab \(was Call\)\)/,
  );
  work.deleteTask(1, taskId, 'Ana', { updatedAt: work.listTasks(1)[0]?.updated_at });

  const question = work.addComment(1, { body: 'Who?' }, 'Ana');
  const seen = work.addComment(1, { body: 'Me', replyTo: question }, 'Ben');
  const late = work.addComment(1, { body: 'Me, too', replyTo: question }, 'Eva');
  const replies = [seen];
  // Eva's reply isn't among those listed, so deleting the question would take along something that
  // Ana hasn't seen.
  assert.throws(
    () => work.deleteComment(1, question, 'Ana', { replies }),
    /This comment has a new reply \(Eva, .*Comment added/,
  );
  work.deleteComment(1, question, 'Ana', { replies: [...replies, late] });
  assert.deepEqual(work.listComments(1), []);
});

test('only a critical finding is an error', () => {
  const { addFinding, lastRow, deleteFinding, audit } = openWork();
  // The match is exact: `critical` in lower case gives only a warning, and an empty severity is
  // logged as Medium.
  const levels = ['Critical', 'critical', ''].map((severity) => {
    addFinding(1, { title: 'Gap', severity }, 'Ana');
    return lastRow().level;
  });
  assert.deepEqual(levels, ['Error', 'Warning', 'Warning']);
  deleteFinding(1, 3, 'Ana');
  assert.deepEqual(audit().slice(2), ['Finding added (Medium): Gap', 'Finding deleted: Gap']);
});

test('a comment goes with its direct replies', () => {
  const { addComment, deleteComment, listComments, audit, lastRow } = openWork();
  const body = 'x'.repeat(200);
  const first = addComment(1, { body, author: 'Somebody else' }, 'Ana');
  // The author is the acting user, whatever the input says. The body is stored whole; only the
  // audit row cuts it to 140 characters.
  assert.deepEqual([listComments(1)[0]?.body, listComments(1)[0]?.author], [body, 'Ana']);
  assert.deepEqual(JSON.parse(lastRow().meta_json), { context: 'All evidence', body: 'x'.repeat(140) });
  const reply = addComment(1, { body: 'one', replyTo: first }, 'Ben');
  addComment(1, { body: 'two', replyTo: first }, 'Ben');
  // This answers a reply, not the first comment itself, so it outlives both and isn't in the count
  // of 2 replies.
  const nested = addComment(1, { body: 'nested', replyTo: reply }, 'Ben');
  deleteComment(1, first, 'Ana');
  assert.deepEqual(
    listComments(1).map(({ id }) => id),
    [nested],
  );
  // A comment whose parent is gone can still be answered, and its deletion takes its own direct
  // reply along.
  addComment(1, { body: 'again', replyTo: nested }, 'Ben');
  deleteComment(1, nested, 'Ana');
  assert.deepEqual(
    audit().filter((message) => String(message).startsWith('Comment deleted')),
    ['Comment deleted (and 2 replies)', 'Comment deleted (and 1 reply)'],
  );
});
