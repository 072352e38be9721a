/*
 * Runs the timeline export in a test workspace with a printer that returns fixed bytes, and checks
 * the answer, the saved files and the audit rows. The test's own attach catches the registered
 * handlers. A hook that runs during the print lets a test make it fail or change the workspace
 * halfway.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { registerTimelineExportHandlers } from './timeline-export-handlers.ts';

function openChannel(t: TestContext, duringPrint: () => void = () => {}) {
  const workspace = openExportWorkspace();
  t.after(() => workspace.db.db.close());
  let handlers: Record<string, (payload: object, call: unknown) => Promise<unknown>> = {};
  const attach = (_: unknown, given: typeof handlers) => {
    handlers = given;
  };
  const printHtml = async () => {
    duringPrint();
    return Buffer.from('PDF');
  };
  registerTimelineExportHandlers({ ...workspace.context, attach, printer: { printHtml } } as never);
  return {
    ...workspace,
    exportPdf: (caseId: number) => handlers['timeline:exportPdf']?.({ caseId }, workspace.call),
  };
}

test('an export that fails answers why, and saves and records nothing', async (t) => {
  let duringPrint = () => {};
  // The wrapper looks up `duringPrint` at each print, so a function assigned later takes effect
  // without opening another channel.
  const { exportPdf, state, outputs, auditRows } = openChannel(t, () => duringPrint());
  const refusal = (error: string) => ({ ok: false, error });
  // Id 0 counts as none given, and this workspace has no active case to fall back on. Id 9 gets
  // past that check but has no bundle.
  assert.deepEqual(await exportPdf(0), refusal('No active case selected.'));
  assert.deepEqual(await exportPdf(9), refusal('Unable to load the active case for timeline export.'));
  duringPrint = () => assert.fail('No paper.');
  assert.deepEqual(await exportPdf(1), refusal('No paper.'));
  duringPrint = () => {
    // The workspace changes while the PDF is being made, so the finished bytes must not be saved.
    state.evidenceRoot = join(state.evidenceRoot, 'moved');
  };
  assert.deepEqual(await exportPdf(1), refusal('The workspace changed during export. Reload and try again.'));
  state.chosenPath = '';
  assert.deepEqual(await exportPdf(1), { ok: false, reason: 'cancelled' });
  assert.deepEqual([outputs(), auditRows()], [{}, []]);
});

test('the audit row counts the printed events, not the technical rows', async (t) => {
  const { exportPdf, db, auditRows, dialogs } = openChannel(t);
  // Two rows go into the log but one event is printed, hence the record count of 1 below.
  for (const category of ['Case', 'Trace'] as const)
    db.addLog({ level: 'Audit', category, caseId: 1, actor: 'Ana', message: 'Edited' });
  await exportPdf(1);
  assert.match(dialogs[0]?.defaultPath ?? '', /C-1_Timeline_\d\d_\d\d_\d\d\.pdf$/);
  assert.deepEqual(
    auditRows().map(({ actor, message, meta }) => [actor, message, meta.fileName, meta.recordCount]),
    [['Ana', 'Audit Timeline PDF exported', 'saved', 1]],
  );
});
