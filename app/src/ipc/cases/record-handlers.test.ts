/*
 * Runs the update handlers for tasks and findings against a test database. A single store stands
 * in for the whole database, which is enough because the handler calls just the operation that the
 * test picks. One test follows the actor into the audit row, the other follows two saves that
 * started from the same text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelDb } from '../../db/qel-db.ts';
import { openTestDatabase } from '../../db/test-database.ts';
import { createFindings } from '../../db/workstream/findings.ts';
import { createTasks } from '../../db/workstream/tasks.ts';
import { BOTH_KEPT } from '../../shared/cases/note-merge.ts';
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
  // `actor` isn't among the fields, because they are read from the patch after the page's actor
  // was taken out.
  assert.deepEqual(updated, [{ entity: 'task', id: taskId, caseId: 1, fields: ['status'] }]);
  const [actor, meta] = db
    .prepare('SELECT actor, meta_json FROM logs ORDER BY id DESC')
    .raw()
    .get() as string[];
  const expected = { taskId, patch: { status: 'Done', actor: 'Ana' }, was: { status: 'Open' } };
  // Compared as text, so the order of the keys counts too.
  assert.deepEqual([actor, meta], ['Ana', JSON.stringify(expected)]);
});

test('whoever saves second is told of a line that now stands there twice, and the next save adds no third', () => {
  const { unit } = openTestDatabase({});
  const findings = createFindings(unit);
  const findingId = findings.addFinding(1, { title: 'Gap', description: 'Red car' }, 'Ana');
  const finding = recordHandlers({ ensureDb: () => findings as QelDb }, 'finding', []);
  // `shown` is the text the user had on screen when starting to edit; it is sent as the expected
  // value.
  const save = (description: string, shown: string) => {
    const expected = { title: 'Gap', description: shown };
    const patch = { description, expected };
    const call = { actor: 'Ana' } as Call;
    const answer = finding.update((open) => open.updateFinding)({ caseId: 1, findingId, patch }, call);
    return [answer.merged.description, answer.warnings.map(({ message }) => message)];
  };
  // The stored text is still the one shown, so this is a plain save without a merge.
  assert.deepEqual(save('Red van', 'Red car'), [undefined, []]);
  // “Red van” has replaced the “Red car” shown here, so both lines are kept and the user is
  // warned.
  assert.deepEqual(save('Red bus', 'Red car'), ['Red van\nRed bus', [BOTH_KEPT]]);
  // This user has seen the merged text, so the edit replaces it instead of being joined to it.
  assert.deepEqual(save('Red van\nRed bus, empty', 'Red van\nRed bus'), [undefined, []]);
  assert.equal(findings.listFindings(1)[0]?.description, 'Red van\nRed bus, empty');
});
