/*
 * Runs the physical item handlers against a real workspace, with the channel layer and the file
 * dialog replaced. Registration fills a table of handlers, and ask calls them from there. A test
 * attaches media by queueing a file that the dialog then hands out, and reads the outcome through
 * row, baseline and audit.
 */
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { bytesOf, RED } from '../../../../tests/cases/photos.ts';
import { MEDIA_COLUMNS, type MediaRole } from '../../db/custody/baseline-records.ts';
import { resolveCustodyBaseline } from '../../db/custody/custody-media-baselines.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { registerPhysicalItemHandlers } from './physical-item-handlers.ts';

/** For tests: the physical item channels on a real workspace, whose case 1 holds the physical item 1. */
export function openMediaWorkspace() {
  const workspace = openExportWorkspace();
  const { db, call, state, outputFolder } = workspace;
  const picked: string[] = [];
  const handlers: Record<string, (payload: object, call: Call) => Promise<Record<string, unknown>>> = {};
  // Ignores the channel table and only collects the handlers, so it has to be in the context
  // before they are registered.
  const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
  const context = { ...workspace.context, attach } as IpcHandlerContext;
  // Takes the oldest path out of the queue, so one picked file serves one dialog. With an empty
  // queue the dialog returns no path.
  Object.assign(context.shell.dialogs, { showOpenDialog: async () => ({ filePaths: picked.splice(0, 1) }) });
  registerPhysicalItemHandlers(context);
  db.addPhysicalEvidence(1, { originalName: 'Phone' });

  // Fields of the payload override the two default ids. An unknown verb gives an empty object
  // instead of an error.
  const ask = async (verb: string, payload: object = {}) =>
    Object(await handlers[`evidence:${verb}`]?.({ caseId: 1, evidenceId: 1, ...payload }, call));
  const row = (evidenceId = 1) => db.requireEvidence({ caseId: 1, evidenceId });

  return {
    ...workspace,
    context,
    ask,
    row,
    root: state.evidenceRoot,
    otherRoot: join(context.dataDir, 'other'),
    attachMedia(
      role: MediaRole,
      name: string,
      content: string | Uint8Array = role === 'photo' ? bytesOf(RED) : name,
    ) {
      picked.push(writeFile(join(dirname(outputFolder), name), content));
      return ask(role === 'photo' ? 'attachImage' : 'attachFile');
    },
    baseline: (role: MediaRole) =>
      resolveCustodyBaseline(db.readCustodyBaselineHistory(row()), row(), role, row()[MEDIA_COLUMNS[role]]),
    /** The metadata of the audit rows whose message holds these words. */
    audit: (words: string) =>
      db.db
        .prepare<[string], string>('SELECT meta_json FROM logs WHERE instr(message, ?) ORDER BY id')
        .pluck()
        .all(words)
        .map((meta) => JSON.parse(meta)),
    // SQLite counts the rows changed since this connection was opened, so only the difference
    // between two readings tells whether something was written.
    countWrites: () => db.db.prepare('SELECT total_changes()').pluck().get(),
  };
}

export type MediaWorkspace = ReturnType<typeof openMediaWorkspace>;

export function writeFile(path: string, content: string | Uint8Array): string {
  fs.mkdirSync(dirname(path), { recursive: true });
  fs.writeFileSync(path, content);
  return path;
}
