/*
 * Connects the system log channels to the database and the CSV export. Lists are answered from the
 * open database, while the channel, not the sent options, decides whether an export covers all
 * history.
 */
import { systemLogReader } from '../../db/workstream/system-log-jobs.ts';
import { workstreamChannels } from '../../shared/channels/workstream.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { exportSystemLogs } from './system-log-export.ts';

export function registerSystemLogHandlers(context: IpcHandlerContext): void {
  const { attach, caseDb } = context;
  // Ends the reader before the case database closes under it.
  caseDb.beforeClose(systemLogReader.end);
  attach(workstreamChannels, {
    'logs:listSystem': ({ opts }) => caseDb.ensureDb().listLogsSystem(opts),
    'logs:listSystemFiltered': ({ opts }) => caseDb.ensureDb().listLogsSystemFiltered(opts),
    'logs:exportSystem': ({ opts }, call) => exportSystemLogs(context, call, { opts, allHistory: false }),
    'logs:exportSystemFiltered': ({ opts }, call) =>
      exportSystemLogs(context, call, { opts, allHistory: true }),
  });
}
