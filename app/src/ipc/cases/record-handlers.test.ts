import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelDb } from '../../db/qel-db.ts';
import { openTestDatabase } from '../../db/test-database.ts';
import { createTasks } from '../../db/workstream/tasks.ts';
import type { Call } from '../access/call.ts';
import { recordHandlers } from './record-handlers.ts';

test('the audit row of an update names who sent it, whatever the page says', () => {
  const { db, unit } = openTestDatabase({});
  const tasks = createTasks(unit);
  const taskId = tasks.addTask(1, { title: 'Call' }, 'Ana');
  const task = recordHandlers({ ensureDb: () => tasks as QelDb }, 'task', []);
  const update = task.update((open) => open.updateTask);
  const call = { actor: 'Ana' } as Call;
  const { updated } = update({ caseId: 1, taskId, patch: { status: 'Done', actor: 'Ben' } }, call);
  assert.deepEqual(updated, [{ entity: 'task', id: taskId, caseId: 1, fields: ['status'] }]);
  const [actor, meta] = db
    .prepare('SELECT actor, meta_json FROM logs ORDER BY id DESC')
    .raw()
    .get() as string[];
  const expected = { taskId, patch: { status: 'Done', actor: 'Ana' }, was: { status: 'Open' } };
  assert.deepEqual([actor, meta], ['Ana', JSON.stringify(expected)]);
});
