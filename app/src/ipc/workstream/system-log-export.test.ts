/*
 * The tests run the system log export against a temporary workspace seeded with one log row from
 * 2020, then compare the saved file and the audit rows. They cover the CSV text, the moment that
 * fixes which rows are taken, the answers that save nothing, and failures after the destination is
 * chosen.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { systemLogReader } from '../../db/workstream/system-log-jobs.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { exportSystemLogs } from './system-log-export.ts';

const OLD_ROW = { filters: { user: '@ana' } };

function openExport(t: TestContext) {
  const workspace = openExportWorkspace();
  // The reader ends before the database closes, the same order the handlers set up with
  // `beforeClose`.
  t.after(() => {
    systemLogReader.end();
    workspace.db.db.close();
  });
  workspace.db.addLogOnce({
    timestamp: '2020-01-02T03:04:05.000Z',
    actor: '@ana',
    message: '=HYPERLINK("x")\nÖ',
    meta: { a: 1 },
  });
  const run = (opts: object, allHistory = true) =>
    exportSystemLogs(workspace.context, workspace.call, { opts, allHistory });
  return { ...workspace, run };
}

test('the full export defuses formulas, and is audited with the hash of the file', async (t) => {
  const { run, outputs, auditRows, dialogs } = openExport(t);
  const answer = await run({ ...OLD_ROW, endIso: '2999-01-01T00:00:00Z' });
  assert.ok(answer.ok);
  // An end in 2999 is not before now, so the export falls back to its own clock and `snapshotAt`
  // can't lie in the future.
  assert.ok(answer.count === 1 && answer.snapshotAt <= new Date().toISOString());
  // A leading `@` or `=` gets an apostrophe, quotes are doubled, and the line break inside the
  // message stays `\n` while rows end in `\r\n`.
  const csv =
    '"Timestamp","Level","Category","Case Number","User","Message","Metadata"\r\n' +
    `"2020-01-02T03:04:05.000Z","Info","System","","'@ana","'=HYPERLINK(""x"")\nÖ","{""a"":1}"\r\n`;
  assert.deepEqual(outputs(), { saved: csv });
  assert.match(dialogs[0]?.defaultPath ?? '', /QEL_System_Logs_Full_\d{8}_\d{6}\.csv$/);
  assert.deepEqual(
    auditRows().map(({ actor, message, meta }) => [actor, message, meta.sha256, meta.filters]),
    [
      [
        'Ana',
        'System log full CSV exported',
        createHash('sha256').update(csv).digest('hex'),
        OLD_ROW.filters,
      ],
    ],
  );
});

test('a long history is complete, in order, and as it was when the dialog opened', async (t) => {
  const { run, db, state, context, outputs } = openExport(t);
  for (let number = 0; number < 2100; number++) db.addLog({ actor: 'bulk', message: `Row ${number}` });
  // Row 2100 is added while the dialog is open, after the last id was found, so the file must run
  // from 2099 down to 0 without it.
  t.mock.method(context.shell.dialogs, 'showSaveDialog', async () => {
    db.addLog({ actor: 'bulk', message: 'Row 2100' });
    return { canceled: false, filePath: state.chosenPath };
  });
  await run({ filters: { user: 'bulk' } });
  const numbers = [...(outputs().saved ?? '').matchAll(/"Row (\d+)"/g)].map(([, number]) => Number(number));
  assert.deepEqual(
    numbers,
    Array.from({ length: 2100 }, (_, index) => 2099 - index),
  );
});

test('without rows or a destination nothing is saved or recorded', async (t) => {
  const { run, state, outputs, auditRows, dialogs } = openExport(t);
  // The `allHistory: true` inside the options must lose to the `false` of the call. The refusal
  // comes before any dialog.
  const refusal = await run({ ...OLD_ROW, allHistory: true }, false);
  assert.deepEqual([refusal, dialogs], [{ ok: false, error: 'No rows to export' }, []]);
  state.chosenPath = '';
  assert.deepEqual(await run(OLD_ROW), { ok: false, canceled: true });
  assert.deepEqual([outputs(), auditRows()], [{}, []]);
});

test('a failed export is recorded, unless the workspace has changed', async (t) => {
  const { run, call, state, auditRows } = openExport(t);
  /** Runs the export, and `fault` at the first check after those of the dialog. */
  function runWith(fault: () => void) {
    // Calls count from 0, so the first check passes through and the second runs the fault.
    // Restoring the mock lets the next run count afresh.
    const revalidate = t.mock.method(call, 'revalidate');
    revalidate.mock.mockImplementationOnce(async () => {
      fault();
      return call;
    }, 1);
    return run(OLD_ROW).finally(() => revalidate.mock.restore());
  }

  const changed = await runWith(() =>
    Object.assign(state, { evidenceRoot: join(state.evidenceRoot, 'moved') }),
  );
  assert.deepEqual(changed, {
    ok: false,
    error: 'The workspace changed during export. Reload and try again.',
  });
  assert.deepEqual(auditRows(), []);

  // The name is taken after it was chosen, so publishing fails once the rows are written; hence a
  // count of 1 in the failure's row.
  const taken = await runWith(() => fs.writeFileSync(state.chosenPath, 'from another program'));
  assert.ok('error' in taken);
  assert.deepEqual(
    auditRows().map(({ message, meta }) => [message, meta.error, meta.recordCount]),
    [['System log full CSV export failed', taken.error, 1]],
  );
});
