import { ofCase, toCase } from './common-payloads.ts';
import { channel, ifGiven, nothing } from './define.ts';

interface AuditTimelineQuery {
  readonly page?: number;
  readonly range?: string;
  readonly filter?: string;
  readonly window?: { readonly fromDate: string; readonly toDate: string };
  /** From an earlier answer, so that later pages show the same state. */
  readonly snapshot?: { readonly maxId: number; readonly endIso: string };
}

interface SystemLogQuery {
  readonly startIso?: string;
  readonly endIso?: string;
  readonly limit?: number;
}

interface FilteredSystemLogQuery extends SystemLogQuery {
  readonly ids?: readonly number[];
  readonly filters?: object;
  readonly allHistory?: boolean;
}

const filteredLogs = (opts: FilteredSystemLogQuery = {}) => ({ opts });

export const workstreamChannels = {
  tasksAdd: channel('tasks:add', 'officer', toCase),
  tasksUpdate: channel('tasks:update', 'officer', (caseId: number, taskId: number, patch: object) => ({
    caseId,
    taskId,
    patch,
  })),
  tasksList: channel('tasks:list', 'viewer', ofCase),
  tasksOverdue: channel('tasks:overdue', 'viewer', (limit?: number) => ({ limit })),
  tasksOverdueCount: channel('tasks:overdueCount', 'viewer', nothing),
  tasksDelete: channel('tasks:delete', 'officer', (caseId: number, taskId: number, actor?: string) => ({
    caseId,
    taskId,
    actor,
  })),

  findingsAdd: channel('findings:add', 'investigator', toCase),
  findingsUpdate: channel(
    'findings:update',
    'investigator',
    (caseId: number, findingId: number, patch: object) => ({ caseId, findingId, patch }),
  ),
  findingsList: channel('findings:list', 'viewer', ofCase),
  findingsDelete: channel(
    'findings:delete',
    'investigator',
    (caseId: number, findingId: number, actor?: string) => ({ caseId, findingId, actor }),
  ),

  commentsAdd: channel('comments:add', 'officer', toCase),
  commentsList: channel('comments:list', 'viewer', ofCase),
  commentsDelete: channel(
    'comments:delete',
    'officer',
    (caseId: number, commentId: number, actor?: string) => ({ caseId, commentId, actor }),
  ),

  logsListCase: channel('logs:listCase', 'viewer', (caseId: number, opts: AuditTimelineQuery = {}) => ({
    caseId,
    opts,
  })),
  logsListSystem: channel('logs:listSystem', 'officer', (opts: SystemLogQuery = {}) => ({ opts })),
  logsListSystemFiltered: channel('logs:listSystemFiltered', 'officer', filteredLogs),
  logsExportSystem: channel(
    'logs:exportSystem',
    'investigator',
    ifGiven<{ readonly opts?: FilteredSystemLogQuery }>,
  ),
  logsExportSystemFiltered: channel('logs:exportSystemFiltered', 'investigator', filteredLogs),
} as const;
